import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { parseWikilinkTarget } from "../../note/links/wikilinks";
import { notePath } from "../index/path-rules";
import type { NoteMeta } from "../index/records";
import type { DataLayerDeps } from "./deps";
import { parseNoteFile } from "./notes/note-files";
import { openTestVault, type TestVault } from "./test-vault";

/** Few, so that names clash all the time. */
const TITLES = ["Plan", "plan", "Road", "Ä", "A b", "Plan-2", "Untitled", "x.y", "100% (sure)"];
const FOLDERS = ["", "Work", "Work/Deep", "Home"];

/** What may be refused, in the middle of everything else that goes on. */
const REFUSALS =
  /not found|collid|newer copy|Another note is|keeps changing|already exists|into itself|is not empty|Not a folder|Another file is there now|still in the vault|differs in case/i;

interface Link {
  readonly alias: string;
  /** The note that it means. */
  readonly targetId: string;
}

/**
 * A vault to which random things happen: what people do, what other programs do, failures of the disk, and the end of
 * the application at any moment. Beside it a plain model: which words were ever written, which of them each note holds
 * now, and which note each link means. `check` compares the two.
 */
export class ModelRun {
  readonly log: string[] = [];
  private readonly random: () => number;
  private readonly folds: boolean;
  private readonly deps: Partial<DataLayerDeps>;
  private fs: MemoryVaultFs;
  private vault!: TestVault;
  private count = 0;
  /** Every word that was ever written, for good. */
  private readonly words = new Set<string>();
  /** The words of each note's text. */
  private readonly texts = new Map<string, readonly string[]>();
  private readonly links = new Map<string, readonly Link[]>();

  constructor(seed: number) {
    this.random = randomFrom(seed);
    this.folds = this.random() < 0.3;
    let time = Date.parse("2026-01-01T00:00:00Z");
    const now = () => {
      time += 7;
      return time;
    };
    this.deps = {
      createId: () => `n${Math.floor(this.random() * 1e12).toString(36)}`,
      ...(this.random() < 0.5 && { referencesBeforeMove: 0 }),
    };
    this.fs = new MemoryVaultFs({}, { now, caseFolding: this.folds });
  }

  /** Opens the vault, lets so many things happen to it and compares it after each. */
  async run(steps: number): Promise<void> {
    await this.open();
    for (let step = 0; step < steps; step += 1) {
      await this.step();
      await this.check();
    }
    await this.checkIndex();
    await this.vault.data.shutdown();
  }

  private async open(): Promise<void> {
    this.vault = await openTestVault(this.fs, this.deps);
  }

  /** The next start, and what it still finds to do. */
  private async restart(): Promise<void> {
    this.fs.beforeStep = () => new Promise(() => {});
    this.fs = this.fs.restart();
    await this.open();
    await this.settle();
    await this.vault.data.retryFileReferenceRepair();
  }

  /** Some links follow after the answer. */
  private async settle(): Promise<void> {
    const isAtWork = () =>
      Object.keys(this.fs.texts()).some((path) => /^\.quimbel\/state\/file-operations\//.test(path));
    for (let turn = 0; isAtWork() && turn < 1000; turn += 1) await new Promise((resolve) => setTimeout(resolve));
  }

  private async step(): Promise<void> {
    const { fs } = this;
    const kind = this.random();
    const size = 1 + this.below(3);
    const work = () => Promise.allSettled(Array.from({ length: size }, () => this.act(size === 1)));
    if (kind < 0.15) {
      const at = 1 + this.below(40);
      this.log.push(`-- the disk fails at step ${at}`);
      fs.failAt(at);
      await work();
      fs.beforeStep = null;
      this.log.push("-- restart");
      await this.vault.data.shutdown();
      await this.restart();
      await this.learn();
    } else if (kind < 0.35) {
      const at = 1 + this.below(60);
      this.log.push(`-- killed at step ${at}`);
      const stopped = fs.stopAt(at);
      await Promise.race([stopped, work()]);
      await this.restart();
      await this.learn();
    } else {
      for (const result of await work()) {
        if (result.status === "rejected" && !REFUSALS.test(String(result.reason))) throw result.reason;
      }
      await this.settle();
    }
  }

  // What happens

  private async act(isAlone: boolean): Promise<void> {
    const { data } = this.vault;
    const notes = data.listAllMeta();
    const note = notes.length > 0 ? this.pick(notes) : null;
    if (!note || (notes.length < 12 && this.random() < 0.15)) return this.create();
    const actions: readonly (readonly [number, (note: NoteMeta) => Promise<void>])[] = [
      [6, (meta) => this.write(meta)],
      // Who links to a note that gets another name at this moment, links to its old one.
      [isAlone ? 8 : 0, (meta) => this.link(meta)],
      [4, (meta) => this.rename(meta)],
      [3, (meta) => this.move(meta)],
      [1, (meta) => this.renameAndMove(meta)],
      [2, () => this.moveMany()],
      [3, () => this.changeFolder()],
      [2, (meta) => this.remove(meta)],
      [2, () => this.restoreFromTrash(isAlone)],
      // It brings back old links, which nobody could tell from those of another change.
      [isAlone ? 2 : 0, (meta) => this.restoreVersion(meta)],
      [3, (meta) => this.writeOutside(meta)],
      [1, () => this.createOutside()],
    ];
    let left = this.random() * actions.reduce((sum, [weight]) => sum + weight, 0);
    for (const [weight, action] of actions) {
      left -= weight;
      if (left < 0) return action(note);
    }
  }

  private async create(): Promise<void> {
    const word = this.word();
    const title = this.pick(TITLES);
    const folder = this.pick(FOLDERS);
    this.log.push(`create "${title}" in "${folder}": ${word}`);
    const id = await this.vault.data.create("note", { title }, word, folder);
    this.words.add(word);
    this.texts.set(id, [word]);
  }

  private async write(meta: NoteMeta): Promise<void> {
    const word = this.word();
    const replaces = this.random() < 0.3;
    this.log.push(`${replaces ? "replace" : "add to"} ${at(meta)}: ${word}`);
    await this.changeBody(meta.id, (body) => (replaces ? word : `${body}\n${word}`));
    this.words.add(word);
  }

  private async link(meta: NoteMeta): Promise<void> {
    const { data } = this.vault;
    const target = this.pick(data.listAllMeta());
    const alias = this.word("L");
    const path = notePath(target);
    const text = this.pick([
      `[[${target.title}|${alias}]]`,
      `[[${path.slice(0, -".md".length)}|${alias}]]`,
      `[${alias}](/${path.split("/").map(encodeURIComponent).join("/")})`,
    ]);
    this.log.push(`link ${at(meta)} to ${at(target)}: ${text}`);
    await this.changeBody(meta.id, (body) => `${body}\n${text}`);
  }

  /** Changes a text as an editor does, that knows what it changes. */
  private async changeBody(noteId: string, change: (body: string) => string): Promise<void> {
    const { data } = this.vault;
    await data._lockedWrite(noteId, async () => {
      const note = await data.get(noteId);
      if (!note) throw new Error("Note not found");
      const body = change(note.content);
      await data._doUpdate(noteId, {}, body, "manual");
      this.learnText(noteId, body);
    });
  }

  private async rename(meta: NoteMeta): Promise<void> {
    const title = this.pick(TITLES);
    this.log.push(`rename ${at(meta)} to "${title}"`);
    if (this.random() < 0.5) await this.vault.data.rename(meta.id, title);
    else await this.vault.data.update(meta.id, { title });
  }

  private async move(meta: NoteMeta): Promise<void> {
    const folder = this.pick(FOLDERS);
    this.log.push(`move ${at(meta)} to "${folder}"`);
    await this.vault.data.moveFile(meta.id, folder);
  }

  private async renameAndMove(meta: NoteMeta): Promise<void> {
    const [title, folder] = [this.pick(TITLES), this.pick(FOLDERS)];
    this.log.push(`rename ${at(meta)} to "${title}" in "${folder}"`);
    await this.vault.data.renameAndMove(meta.id, title, folder);
  }

  private async moveMany(): Promise<void> {
    const { data } = this.vault;
    const items = data.listAllMeta().flatMap(({ id }) => (this.random() < 0.5 ? [id] : []));
    const folder = this.pick(FOLDERS);
    const onConflict = this.pick([undefined, "keep-both"] as const);
    this.log.push(`move ${items.join(", ")} to "${folder}" ${onConflict ?? ""}`);
    await data.moveFiles(items, folder, onConflict && { onConflict });
  }

  private async changeFolder(): Promise<void> {
    const { data } = this.vault;
    const folder = this.pick(FOLDERS.slice(1));
    if (this.random() < 0.5) {
      const name = this.pick(["Work", "Home", "work", "Deep"]);
      this.log.push(`rename folder "${folder}" to "${name}"`);
      await data.renameFolder(folder, name);
    } else {
      const target = this.pick(FOLDERS);
      this.log.push(`move folder "${folder}" to "${target}"`);
      await data.moveFolder(folder, target);
    }
  }

  private async remove(meta: NoteMeta): Promise<void> {
    this.log.push(`delete ${at(meta)}`);
    await this.vault.data.delete_(meta.id);
    this.forget(meta.id);
  }

  private async restoreFromTrash(isAlone: boolean): Promise<void> {
    const { data } = this.vault;
    const entries = (await data.listTrash()).filter(({ kind }) => kind === "note-trash");
    if (entries.length === 0) return;
    const entry = this.pick(entries);
    this.log.push(`restore ${entry.originalPath} ${entry.id}`);
    // An old text has old links.
    this.links.delete(entry.id!);
    await data.restoreTrashEntry(entry);
    await this.learnNote(entry.id!);
    if (!isAlone) this.links.delete(entry.id!);
  }

  private async restoreVersion(meta: NoteMeta): Promise<void> {
    const { data } = this.vault;
    const versions = await data.getVersions(meta.id);
    if (versions.length === 0) return;
    const { filename } = this.pick(versions);
    this.log.push(`restore version ${filename} of ${at(meta)}`);
    this.links.delete(meta.id);
    await data.restoreVersion(meta.id, filename);
    await this.learnNote(meta.id);
  }

  /** Another program adds a line, all at once. */
  private async writeOutside({ id }: NoteMeta): Promise<void> {
    const meta = this.vault.data.index.getNoteMeta(id);
    const path = meta && notePath(meta);
    const text = path ? this.fs.texts()[path] : undefined;
    if (!path || text === undefined || parseNoteFile(encode(text)).frontmatter["id"] !== id) return;
    const word = this.word();
    this.log.push(`another program adds to ${path}: ${word}`);
    this.putOutside(path, `${text}\n${word}`);
    this.texts.set(id, [...(this.texts.get(id) ?? []), word]);
  }

  private async createOutside(): Promise<void> {
    const { data } = this.vault;
    const word = this.word();
    const path = `Found ${this.count}.md`;
    this.log.push(`another program creates ${path}`);
    this.putOutside(path, word);
    await data._catchUpVault();
    const bare = data.listBare().find(({ filename }) => filename === path);
    if (!bare || this.random() < 0.3) return;
    const id = await data.adoptAndOpen(bare);
    this.log.push(`adopted ${path} as ${id}`);
    this.texts.set(id, [word]);
  }

  private putOutside(path: string, text: string): void {
    this.fs.put(path, text);
    for (const word of wordsIn(text)) this.words.add(word);
  }

  // The model

  private learnText(noteId: string, body: string): void {
    const { data } = this.vault;
    this.texts.set(noteId, wordsIn(body));
    const known = new Map(this.links.get(noteId)?.map(({ alias, targetId }) => [alias, targetId]));
    const links = linksIn(body).flatMap(({ alias, ...link }) => {
      const targetId = known.get(alias) ?? resolve(data, noteId, link);
      return targetId === null ? [] : [{ alias, targetId }];
    });
    this.links.set(noteId, links);
  }

  private async learnNote(noteId: string): Promise<void> {
    const note = await this.vault.data.get(noteId);
    if (note) this.learnText(noteId, note.content);
  }

  /** After a failure, what it concerned may or may not have happened. Links have no such excuse. */
  private async learn(): Promise<void> {
    const present = new Set(this.vault.data.listAllMeta().map(({ id }) => id));
    for (const id of [...this.texts.keys()]) if (!present.has(id)) this.forget(id);
    for (const id of present) await this.learnNote(id);
  }

  private forget(noteId: string): void {
    this.texts.delete(noteId);
    this.links.delete(noteId);
    // Another note may take its title, and what it was meant for.
    for (const [source, links] of this.links) {
      this.links.set(
        source,
        links.filter(({ targetId }) => targetId !== noteId),
      );
    }
  }

  private async check(): Promise<void> {
    const { data } = this.vault;
    const files = this.fs.texts();
    const everything = Object.values(files).join("\n");
    for (const word of this.words) if (!everything.includes(word)) this.fail(`The word ${word} is lost.`);

    const paths = new Set<string>();
    for (const meta of data.listAllMeta()) {
      const path = notePath(meta);
      const key = this.folds ? path.toLowerCase() : path;
      if (paths.has(key)) this.fail(`Two notes share the file ${path}.`);
      paths.add(key);
      const text = files[path];
      if (text === undefined) this.fail(`The file of ${at(meta)} is missing.`);
      const { frontmatter, content } = parseNoteFile(encode(text!));
      if (frontmatter["id"] !== meta.id) this.fail(`Another note is in the file of ${at(meta)}.`);
      const words = this.texts.get(meta.id) ?? [];
      if (wordsIn(content).join() !== words.join())
        this.fail(`${at(meta)} should hold ${words}, but it says ${content}`);

      const links = new Map(linksIn(content).map((link) => [link.alias, link]));
      for (const { alias, targetId } of this.links.get(meta.id) ?? []) {
        const link = links.get(alias);
        if (!link) this.fail(`The link ${alias} is gone from ${at(meta)}.`);
        const found = resolve(data, meta.id, link!);
        if (found !== targetId) {
          const target = data.index.getNoteMeta(targetId);
          this.fail(`The link ${link!.text} in ${at(meta)} should lead to ${target && at(target)}, not ${found}.`);
        }
      }
    }
    for (const id of this.texts.keys()) if (!data.index.getNoteMeta(id)) this.fail(`The note ${id} is gone.`);
  }

  /** The index that grew with the changes is the one that a look at all files gives. */
  private async checkIndex(): Promise<void> {
    const describe = ({ data }: TestVault) =>
      data
        .listAllMeta()
        .map(({ id, title, subdir, filename }) => {
          const links = data.index.links.getOutgoingLinks(id).map(({ targetId }) => targetId);
          return `${id} ${subdir}/${filename} "${title}" ${links.sort()}`;
        })
        .sort()
        .join("\n");
    await this.vault.data._catchUpVault();
    const grown = describe(this.vault);
    await this.vault.data.shutdown();
    this.fs = this.fs.restart();
    await this.fs.delete(".quimbel/index.json");
    await this.open();
    const fresh = describe(this.vault);
    if (grown !== fresh) this.fail(`The index is\n${grown}\nand should be\n${fresh}`);
  }

  private fail(problem: string): never {
    throw new Error(problem);
  }

  private word(kind = "w"): string {
    this.count += 1;
    return `${kind}${this.count}_`;
  }

  private below(limit: number): number {
    return Math.floor(this.random() * limit);
  }

  private pick<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!;
  }
}

interface WrittenLink {
  readonly text: string;
  readonly alias: string;
  readonly wiki?: string | undefined;
  readonly path?: string | undefined;
}

function linksIn(text: string): WrittenLink[] {
  const found = text.matchAll(/\[\[([^|\]]+)\|(L\d+_)\]\]|\[(L\d+_)\]\((\S+)\)(?=\s|$)/g);
  return [...found].map(([whole, wiki, wikiAlias, alias, path]) => ({
    text: whole,
    alias: (wikiAlias ?? alias)!,
    wiki,
    path,
  }));
}

function resolve(data: TestVault["data"], sourceNoteId: string, { wiki, path }: Omit<WrittenLink, "alias">) {
  if (path !== undefined) {
    return data.index.getNoteMetaByPath(decodeURIComponent(path).replace(/^\//, ""))?.id ?? null;
  }
  const target = parseWikilinkTarget(wiki!);
  return data._resolveWikilinkNoteId(target, { sourceNoteId, targetSpec: target }).noteId;
}

function wordsIn(text: string): string[] {
  return text.match(/\bw\d+_/g) ?? [];
}

function at(meta: NoteMeta): string {
  return `${meta.id} (${notePath(meta)})`;
}

function encode(text: string): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(text);
}

/** The same numbers between 0 and 1 for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
