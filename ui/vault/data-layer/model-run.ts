/*
 * Sets off random operations, outside writes, disk failures and sudden stops on a vault in memory,
 * and compares the vault with a simple model of what it should hold. `run` opens the vault,
 * alternates `step` and `check`, and ends with `checkIndex`. Texts are made of numbered tokens:
 * `w12_` marks content and `L13_` names a link, so both can be traced through renames, moves and
 * copies. Actions change the vault and then tell the model. After a failure or a stop, `learn`
 * reads the model's notes anew from the files, while the set of words ever written stays as a
 * check on losses.
 */
import type { CalendarReconcileOperation } from "../../../shared/calendar/operations";
import { sampleEvent } from "../../../shared/calendar/sample-event";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { parseWikilinkTarget } from "../../note/links/wikilinks";
import { PROPERTY_DEFINITIONS_PATH, TAG_REGISTRY_PATH } from "../../note/registry-files";
import { fileKeyOf, notePath, pathOfFileKey } from "../index/path-rules";
import type { NoteMeta } from "../index/records";
import type { DataLayerDeps } from "./deps";
import { parseNoteFile } from "./notes/note-files";
import { knownFolder } from "./notes/note-names";
import { openTestVault, type TestVault } from "./test-vault";
import { PLACEMENTS_PATH } from "./vault-files";

/** Few, so that names clash all the time. */
const TITLES = ["Plan", "plan", "Road", "Ä", "A b", "Plan-2", "Untitled", "x.y", "100% (sure)"];
/**
 * The empty string is the top of the vault. It has to stay first, because `changeFolder` leaves it
 * out with `slice(1)`: the top can be a target, but not the folder that is renamed or moved.
 */
const FOLDERS = ["", "Work", "Work/Deep", "Home"];
/** Of files that other programs write. Signs that end a link are what nobody can link to by name. */
const FILE_NAMES = ["Plan", "found-1", "C# notes", "a^b", "ü ß", "x.y", "Road", "100% done"];

/** What may be refused, in the middle of everything else that goes on. */
const REFUSALS =
  /not found|collid|newer copy|Another note is|keeps changing|already exists|into itself|is not empty|Not a folder|Another file is there now|still in the vault|differs in case/i;

interface Link {
  /**
   * A token from `word("L")`, such as `L12_`. It stays the same when the vault rewrites the
   * target, so the link can be found again. Its number also tells its age, which
   * `forgetChangedLinks` reads.
   */
  readonly alias: string;
  /** The note that it means. A file without an id goes by its own word. */
  readonly targetId: string;
}

/**
 * A vault to which random things happen: what people do, what other programs do, failures of the disk, and the end of
 * the application at any moment. Beside it a plain model: which words were ever written, which of them each note holds
 * now, and which note each link means. `check` compares the two.
 */
export class ModelRun {
  /**
   * Most entries are pushed before the call that they describe, so that an operation that is
   * refused or cut off stands here too.
   */
  readonly log: string[] = [];
  /**
   * Note ids, choices, step numbers and group sizes all draw from this one generator. A draw added
   * or taken out anywhere changes what follows it under the same seed.
   */
  private readonly random: () => number;
  /**
   * Whether names that differ only in case are one file. The file system gets it as `caseFolding`,
   * and `check` folds paths the same way when it looks for two notes in one file.
   */
  private readonly folds: boolean;
  private readonly deps: Partial<DataLayerDeps>;
  /**
   * `restart` and `checkIndex` put a new one here, so a reference taken before them belongs to the
   * application that has ended.
   */
  private fs: MemoryVaultFs;
  private vault!: TestVault;
  /**
   * Shared by words, link aliases and document entries, so a higher number means a later token
   * whatever its kind. `removedAt` and `forgetChangedLinks` rely on that order.
   */
  private count = 0;
  /** Every word that was ever written, for good. */
  private readonly words = new Set<string>();
  /** The words of each note's text. */
  private readonly texts = new Map<string, readonly string[]>();
  /**
   * By the note's id, or by its word for a file without an id. Only links whose target the model
   * is sure of are here. One that led nowhere when it was learnt, or whose meaning may rightly
   * have changed, is left out, and `checkLinks` doesn't ask about it.
   */
  private readonly links = new Map<string, readonly Link[]>();
  /** Notes restored while other things happen: where their old links lead is known once all has settled. */
  private readonly returned = new Set<string>();
  /** How many words there were when a note was deleted. */
  private readonly removedAt = new Map<string, number>();
  /** The words of the files without an id, each in no other file. */
  private readonly bare = new Set<string>();
  /** Those of them that were to be deleted. */
  private readonly leaving = new Set<string>();

  /** Of copies that sync programs made, by the word that each has for itself. */
  private readonly copies = new Map<string, string>();

  constructor(seed: number) {
    // Has to come first: the next lines and `createId` draw from it.
    this.random = randomFrom(seed);
    this.folds = this.random() < 0.3;
    let time = Date.parse("2026-01-01T00:00:00Z");
    // Each look at the clock is 7 milliseconds later than the last, so no two times are equal and
    // none depends on the real clock.
    const now = () => {
      time += 7;
      return time;
    };
    this.deps = {
      // Ids come from the seeded generator and begin with `n`. Those that `changeId` makes up
      // begin with `x`, so the two kinds can't clash.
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
    // Comes after the last step because it shuts the vault down, deletes the index and opens the
    // vault again.
    await this.checkIndex();
    await this.vault.data.shutdown();
  }

  private async open(): Promise<void> {
    this.vault = await openTestVault(this.fs, this.deps);
  }

  /** The next start, and what it still finds to do. */
  private async restart(): Promise<void> {
    // A promise that never settles holds whatever the old application still had under way at its
    // next step, so that it can't go on beside the new one.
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
    // Work counts as done when no file is left in that folder. Each turn lets waiting tasks run.
    // After 1000 turns it gives up without an error, and the next `check` judges what is there.
    for (let turn = 0; isAtWork() && turn < 1000; turn += 1) await new Promise((resolve) => setTimeout(resolve));
  }

  /**
   * Of the draws, 15% make the disk fail, 20% end the application in the middle, and the other 65%
   * let the work finish. One to three operations start at once, and `act` is told when there is
   * only one, as some can't be modelled beside others.
   */
  private async step(): Promise<void> {
    const { fs } = this;
    const kind = this.random();
    const size = 1 + this.below(3);
    // `allSettled` doesn't reject, so an error within the work reaches nobody by itself. The
    // branches with a failure or a stop ignore the results, and the last branch looks through
    // them.
    const work = () => Promise.allSettled(Array.from({ length: size }, () => this.act(size === 1)));
    if (kind < 0.15) {
      const at = 1 + this.below(40);
      this.log.push(`-- the disk fails at step ${at}`);
      fs.failAt(at);
      await work();
      // The fault is lifted before `shutdown`, so that it strikes the work and not the orderly
      // end.
      fs.beforeStep = null;
      this.log.push("-- restart");
      await this.vault.data.shutdown();
      await this.restart();
      await this.learn();
    } else if (kind < 0.35) {
      const at = 1 + this.below(60);
      this.log.push(`-- killed at step ${at}`);
      const stopped = fs.stopAt(at);
      // Work that was stopped may never settle, so waiting for it alone could hang. If the work is
      // done before that step comes, the race ends too. There is no `shutdown` here, unlike above:
      // the next start has to cope with whatever was left.
      await Promise.race([stopped, work()]);
      await this.restart();
      await this.learn();
    } else {
      for (const result of await work()) {
        // A refusal is a proper answer and changes nothing in the model. Any other error ends the
        // run.
        if (result.status === "rejected" && !REFUSALS.test(String(result.reason))) throw result.reason;
      }
      await this.settle();
      // The set is copied and emptied before the loop, because `learnLinks` passes over every
      // source that is still in it. A note deleted in the meantime has no entry in `texts` and is
      // left out.
      const returned = [...this.returned];
      this.returned.clear();
      for (const id of returned) if (this.texts.has(id)) this.learnLinks(id, this.textOf(id));
    }
  }

  // What happens

  private async act(isAlone: boolean): Promise<void> {
    const { data } = this.vault;
    const notes = data.listAllMeta();
    const note = notes.length > 0 ? this.pick(notes) : null;
    // Without a note there is nothing to act on, so one is created. Below 12 notes, about 15% of
    // the calls create another, which refills what deletions take away.
    if (!note || (notes.length < 12 && this.random() < 0.15)) return this.create();
    // The numbers are weights relative to each other. A weight of 0 keeps an action from being
    // chosen while others run beside it.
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
      [isAlone ? 4 : 0, () => this.createOutside()],
      [isAlone ? 3 : 0, () => this.moveBareFile()],
      [isAlone ? 2 : 0, () => this.changeBareFile()],
      [isAlone ? 2 : 0, (meta) => this.copyOutside(meta)],
      [isAlone ? 2 : 0, () => this.changeDocument()],
      [isAlone ? 2 : 0, (meta) => this.changeId(meta)],
      [2, () => this.importEvents()],
    ];
    // The weights add up to 53 for an action alone and to 28 beside others. A draw of 0.2 alone
    // gives 10.6: after `write` 4.6 is left, and after `link` -3.4, so `link` is chosen. Beside
    // others it gives 5.6, which `write` already takes below 0. An entry of weight 0 takes nothing
    // away and so can't be the one that crosses.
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
    // Entered only once the vault has answered. If the creation is refused, the word was never
    // promised, and `check` would otherwise report it as lost.
    this.words.add(word);
    this.texts.set(id, [word]);
  }

  private async write(meta: NoteMeta): Promise<void> {
    const word = this.word();
    const replaces = this.random() < 0.3;
    this.log.push(`${replaces ? "replace" : "add to"} ${at(meta)}: ${word}`);
    // The change gets the text that `changeBody` reads at that moment and not the one known when
    // the action was chosen, so additions made at the same time build on each other. A replaced
    // text leaves `texts`, but its words stay in `words` and must still be in some file.
    await this.changeBody(meta.id, (body) => (replaces ? word : `${body}\n${word}`));
    this.words.add(word);
  }

  private async link(meta: NoteMeta): Promise<void> {
    const { data } = this.vault;
    const alias = this.word("L");
    const text = this.linkTo(alias);
    // Only the `[[...]]` forms go into a property. The alias serves as the name of the field too,
    // so each such link has a field of its own.
    const isProperty = text.startsWith("[[") && this.random() < 0.3;
    this.log.push(`link ${at(meta)}${isProperty ? " in a property" : ""}: ${text}`);
    if (!isProperty) return this.changeBody(meta.id, (body) => `${body}\n${text}`);
    // Writing and reading back happen within one `_lockedWrite`, so that the model learns the text
    // that this update left.
    await data._lockedWrite(meta.id, async () => {
      await data._doUpdate(meta.id, { fields: { [alias]: text }, source: "manual" });
      this.learnText(meta.id, this.fs.texts()[notePath(requireMeta(data, meta.id))]!);
    });
  }

  /** In one of the ways in which people and programs write links. */
  private linkTo(alias: string): string {
    const { data } = this.vault;
    // The model knows a file without an id by its word. One without a known word, such as a sync
    // copy, could not be named as a target.
    const bare = data.index.listBareFiles().filter((file) => this.wordOf(notePath(file)) !== null);
    const pictures = data.index.listAssetMeta().filter(({ path }) => this.wordOf(path) !== null);
    const target = this.pick([...data.listAllMeta(), ...bare, ...pictures]);
    const path = notePath(target);
    const name = path.slice(path.lastIndexOf("/") + 1);
    // Each part of the path is encoded by itself so that the slashes stay: `Work/A b.md` becomes
    // `Work/A%20b.md`. Parentheses are not encoded, which `linksIn` has to allow for.
    const address = path.split("/").map(encodeURIComponent).join("/");
    if (!("title" in target)) return this.pick([`![${alias}](/${address})`, `<br>\n![${alias}](/${address})`]);
    return this.pick([
      `[[${target.title}|${alias}]]`,
      `[[${path.replace(/\.md$/, "")}|${alias}]]`,
      `[[${name.replace(/\.md$/, "")}|${alias}]]`,
      `[[${name}|${alias}]]`,
      `[${alias}](/${address})`,
      `<br>\n[${alias}](/${address})`,
    ]);
  }

  /** Changes a text as an editor does, that knows what it changes. */
  private async changeBody(noteId: string, change: (body: string) => string): Promise<void> {
    const { data } = this.vault;
    await data._lockedWrite(noteId, async () => {
      const note = await data.get(noteId);
      // Another operation may have deleted the note since it was picked. This message is among the
      // `REFUSALS`, so the run goes on.
      if (!note) throw new Error("Note not found");
      const body = change(note.content);
      await data._doUpdate(noteId, { body, source: "manual" });
      this.learnText(noteId, this.fs.texts()[notePath(requireMeta(data, noteId))]!);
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
      // `work` differs from `Work` only in case, which matters where the file system folds names.
      const name = this.pick(["Work", "Home", "work", "Deep"]);
      this.log.push(`rename folder "${folder}" to "${name}"`);
      await data.renameFolder(folder, name);
    } else {
      // The target may be the folder itself or one inside it. The vault may refuse that, and
      // `REFUSALS` covers it.
      const target = this.pick(FOLDERS);
      this.log.push(`move folder "${folder}" to "${target}"`);
      await data.moveFolder(folder, target);
    }
  }

  private async remove(meta: NoteMeta): Promise<void> {
    this.log.push(`delete ${at(meta)}`);
    await this.vault.data.delete_(meta.id);
    // Links with a number up to this one were written before the deletion and may have meant this
    // note. `restoreFromTrash` looks at them again when it comes back.
    this.removedAt.set(meta.id, this.count);
    this.forget(meta.id);
    // A copy of its file is the note now.
    await this.learnNote(meta.id);
  }

  private async restoreFromTrash(isAlone: boolean): Promise<void> {
    const { data } = this.vault;
    const entries = (await data.listTrash()).filter(({ kind }) => kind === "note-trash");
    if (entries.length === 0) return;
    const entry = this.pick(entries);
    this.log.push(`restore ${entry.originalPath} ${entry.id}`);
    // An old text has old links.
    this.links.delete(entry.id!);
    // Marked before the call, so that the links are not learnt while other operations still change
    // names. `learnNote` below still takes in the words. `step` learns the links once all has
    // settled.
    if (!isAlone) this.returned.add(entry.id!);
    const path = await data.restoreTrashEntry(entry);
    // A copy of it may have its id by now.
    const id = data.index.getNoteMetaByPath(path)?.id ?? entry.id!;
    if (!isAlone) this.returned.add(id);
    // Older links with its name may have meant it.
    this.forgetChangedLinks(this.removedAt.get(entry.id!));
    await this.learnNote(id);
  }

  private async restoreVersion(meta: NoteMeta): Promise<void> {
    const { data } = this.vault;
    const versions = await data.getVersions(meta.id);
    if (versions.length === 0) return;
    const { filename } = this.pick(versions);
    this.log.push(`restore version ${filename} of ${at(meta)}`);
    // With the old entries gone, `learnLinks` takes each link of the restored text for a new one
    // and notes where it leads now.
    this.links.delete(meta.id);
    await data.restoreVersion(meta.id, filename);
    await this.learnNote(meta.id);
  }

  /** Another program adds a line, all at once. */
  private async writeOutside({ id }: NoteMeta): Promise<void> {
    const meta = this.vault.data.index.getNoteMeta(id);
    const path = meta && notePath(meta);
    const text = path ? this.fs.texts()[path] : undefined;
    // An operation running at the same time may have moved the note or put another in its place,
    // so the id in the file has to match. Nothing is awaited between this look and `putOutside`,
    // so the file can't change in between.
    if (!path || text === undefined || parseNoteFile(encode(text)).frontmatter["id"] !== id) return;
    const word = this.word();
    this.log.push(`another program adds to ${path}: ${word}`);
    this.putOutside(path, `${text}\n${word}`);
    this.texts.set(id, [...(this.texts.get(id) ?? []), word]);
  }

  private async createOutside(): Promise<void> {
    const { data } = this.vault;
    const word = this.word();
    const isPicture = this.random() < 0.3;
    const name = `${this.pick(FILE_NAMES)}${isPicture ? ".png" : ".md"}`;
    const path = [knownFolder(data, this.pick(FOLDERS)), name].filter(Boolean).join("/");
    // Compared without regard to case on both kinds of file system, so that the new file can't
    // replace one that is there: `work/plan.md` counts as `Work/Plan.md`.
    if (Object.keys(this.fs.texts()).some((other) => other.toLowerCase() === path.toLowerCase())) return;
    if (isPicture) {
      this.log.push(`another program creates ${path}: ${word}`);
      this.putOutside(path, word);
      await data._catchUpVault();
      this.bare.add(word);
      return;
    }
    const [inText, inHeader] = [this.word("L"), this.word("L")];
    const link = data.listAllMeta().length > 0 ? this.linkTo(inText) : "";
    const header = this.random() < 0.5 ? `---\nup: "[[${this.pick(TITLES)}|${inHeader}]]"\n# mine\n---\n` : "";
    this.log.push(`another program creates ${path}: ${header}${word} ${link}`);
    this.putOutside(path, `${header}${word}\n${link}\n`);
    await data._catchUpVault();
    // Has to come before the links are learnt: `keyOf` tells by this set that the source goes by
    // its path and not by an id.
    this.bare.add(word);
    // Nobody could keep links from meaning a file that somebody else gives their name.
    this.forgetChangedLinks();
    this.learnLinks(word, this.fs.texts()[path]!);
    const file = data.index.getBareFile(path);
    if (!file || this.random() < 0.6) return;
    const id = await data.ensureId(file.id);
    this.log.push(`adopted ${path} as ${id}`);
    this.adopted(word, id);
  }

  /** A sync program puts another device's text beside a note. It stays there, whatever becomes of the note. */
  private async copyOutside(meta: NoteMeta): Promise<void> {
    const text = this.fs.texts()[notePath(meta)];
    const path = notePath(meta).replace(/\.md$/, `.sync-conflict-${this.below(3)}.md`);
    if (text === undefined || this.fs.texts()[path] !== undefined) return;
    const word = this.word();
    this.log.push(`another program copies ${at(meta)} to ${path}: ${word}`);
    this.putOutside(path, `${text}\n${word}`);
    // The whole text is kept, not just the word, since `check` wants a visible file with exactly
    // this content for as long as the copy is watched.
    this.copies.set(word, `${text}\n${word}`);
    await this.vault.data._catchUpVault();
  }

  /** Another program, or another device, has an id of its own for the note. */
  private async changeId(meta: NoteMeta): Promise<void> {
    const path = notePath(meta);
    const text = this.fs.texts()[path];
    // An event of another calendar is known by its id, and a copy with the old id would be the note then.
    if (text === undefined || meta.type === "event" || this.vault.data.index.isDuplicateNoteId(meta.id)) return;
    const id = `x${this.below(1e9)}`;
    this.log.push(`another program gives ${at(meta)} the id ${id}`);
    // Without the `g` flag only the first line that begins with `id: ` changes. The rest of the
    // file stays as it was.
    this.putOutside(path, text.replace(/^id: .*$/m, `id: ${id}`));
    await this.vault.data._catchUpVault();
    // The model follows by hand: the words move to the new id, and `hasNewKey` does the same for
    // links from the note and links to it.
    this.texts.set(id, this.texts.get(meta.id) ?? []);
    this.texts.delete(meta.id);
    this.hasNewKey(meta.id, id);
  }

  /** Another program adds to the same document at any moment. */
  private async changeDocument(): Promise<void> {
    const { data } = this.vault;
    const { fs } = this;
    const [mine, theirs] = [this.word("s"), this.word("s")];
    // `Object.assign` returns the object it was given, so the comparison in the second entry is
    // true. The callback thereby reports a change, as the one in `forgetTags` does when it has
    // removed a tag.
    const [path, write] = this.pick<readonly [string, () => Promise<unknown>]>([
      [PROPERTY_DEFINITIONS_PATH, () => data.registerPropertyDefs({ [mine]: {} })],
      [TAG_REGISTRY_PATH, () => data.changeTagRegistry((tags) => Object.assign(tags, { [mine]: {} }) === tags)],
      [PLACEMENTS_PATH, () => data.createFileCollection(mine, { kind: "folder", path: "" })],
    ]);
    // One of the next eight steps: with 20 steps done, one from 21 to 28. If that step isn't
    // reached while this hook is set, the other program adds nothing, so its word is entered only
    // where it is written.
    const at = fs.steps + 1 + this.below(8);
    this.log.push(`add ${mine} to ${path}; at step ${at} another program adds ${theirs}`);
    // A failure or a stop may already be set here. The new hook calls it after its own work, and
    // it is put back when the write ends, even with an error.
    const fault = fs.beforeStep;
    fs.beforeStep = (step) => {
      if (step.index === at) {
        fs.put(path, JSON.stringify({ ...JSON.parse(fs.texts()[path] ?? "{}"), [theirs]: {} }));
        this.words.add(theirs);
      }
      return fault?.(step);
    };
    await write().finally(() => {
      fs.beforeStep = fault;
    });
    this.words.add(mine);
  }

  /** Whoever else has the calendar adds events, changes them and calls them off. */
  private async importEvents(): Promise<void> {
    const { data } = this.vault;
    // Each of the four events is left out half the time, brought in or changed in 35% of cases and
    // called off in 15%. The ids stay `event1` to `event4`, so later imports meet the same events
    // again. The list may be empty.
    const events = [1, 2, 3, 4].flatMap((number): CalendarReconcileOperation[] => {
      if (this.random() < 0.5) return [];
      const record = sampleEvent({ providerEventId: `event${number}`, title: this.pick(TITLES) });
      if (this.random() < 0.7) return [{ version: 1, kind: "upsert", record }];
      const { eventKey, provider, calendarId, providerEventId, recurrenceId, feedVersion, changedAt } = record;
      const identity = { eventKey, provider, calendarId, providerEventId, recurrenceId };
      return [
        {
          version: 1,
          kind: "tombstone",
          change: { version: 1, kind: "tombstone", feedVersion, changedAt, ...identity },
        },
      ];
    });
    const titles = events.map((event) => (event.kind === "upsert" ? `"${event.record.title}"` : "none"));
    this.log.push(`import the events ${titles.join(", ")}`);
    const { results } = await data.reconcileCalendarEvents(events);
    this.log.push(results.map(({ noteId, outcome }) => `${noteId} ${outcome}`).join(", "));
    // A new event's note holds no words yet, so it starts with an empty list. Outcomes other than
    // these two leave the model as it is, so words and links added to the note earlier must
    // outlast an update.
    for (const { noteId, outcome } of results) {
      if (outcome === "trashed") this.forget(noteId);
      if (outcome === "created") this.texts.set(noteId, []);
    }
  }

  private async moveBareFile(): Promise<void> {
    const { data } = this.vault;
    const files = [...data.index.listBareFiles(), ...data.index.listAssetMeta()];
    if (files.length === 0) return;
    const path = notePath(this.pick(files));
    const [name, folder] = [`${this.pick(FILE_NAMES)}${path.slice(path.lastIndexOf("."))}`, this.pick(FOLDERS)];
    const isRename = this.random() < 0.5;
    this.log.push(isRename ? `rename ${path} to ${name}` : `move ${path} to "${folder}"`);
    // The model needs no change: it knows the file by its word, and `pathOf` finds it wherever it
    // went.
    if (isRename) await data.renameVaultFile(path, name);
    else await data.moveVaultFile(path, folder);
  }

  /** As whoever doesn't ask whether a file has an id. */
  private async changeBareFile(): Promise<void> {
    const { data } = this.vault;
    const files = data.index.listBareFiles().filter((file) => this.wordOf(notePath(file)) !== null);
    if (files.length === 0) return;
    const { id: key } = this.pick(files);
    const word = this.wordOf(pathOfFileKey(key)!)!;
    if (this.random() < 0.3) {
      this.log.push(`delete ${key}`);
      // Noted before the deletion starts. If the application ends in the middle, `learn` can then
      // tell a deletion that went through from a file that was lost.
      this.leaving.add(word);
      await data.delete_(key);
      this.forgetBareFile(word);
      return;
    }
    const added = this.word();
    this.log.push(`add to ${key}: ${added}`);
    await data.update(key, {}, `${(await data.get(key))!.content}\n${added}`);
    this.words.add(added);
    const { id } = data.getFile(key)!;
    // First the file's links pass from its word to its id, so that `learnText` finds the targets
    // already known and keeps them. In the other order the links would be followed anew, and a
    // wrong target would be taken as right.
    this.adopted(word, id);
    this.learnText(id, this.textOf(id));
  }

  private forgetBareFile(word: string): void {
    this.bare.delete(word);
    this.forget(word);
  }

  /** From now on the file goes by its id. */
  private adopted(word: string, id: string): void {
    this.bare.delete(word);
    this.texts.set(id, [word]);
    this.hasNewKey(word, id);
  }

  private hasNewKey(word: string, id: string): void {
    // The key may stand on both sides: the file's own links move to the new one, and links
    // elsewhere that lead to the file are pointed at it.
    this.links.set(id, this.links.get(word) ?? []);
    this.links.delete(word);
    for (const [source, links] of this.links) {
      this.links.set(
        source,
        links.map((link) => (link.targetId === word ? { ...link, targetId: id } : link)),
      );
    }
  }

  /** The word of the file without an id at a path. */
  private wordOf(path: string): string | null {
    const text = this.fs.texts()[path] ?? "";
    return wordsIn(text).find((word) => this.bare.has(word)) ?? null;
  }

  private pathOf(word: string): string | null {
    return Object.entries(this.fs.texts()).find(([path, text]) => !isHidden(path) && text.includes(word))?.[0] ?? null;
  }

  private textOf(source: string): string {
    const meta = this.vault.data.index.getNoteMeta(source);
    const path = meta ? notePath(meta) : this.pathOf(source);
    return (path === null ? undefined : this.fs.texts()[path]) ?? "";
  }

  /** Where a link leads, in the model's words. */
  private follow(source: string, link: Omit<WrittenLink, "alias">): string | null {
    // The vault answers with a note's id or with a key made of a path. An id is returned as it is.
    // A path is turned into the word of its file, so that the answer can be compared after the
    // file has moved. Null means that the link leads nowhere, or to a file the model doesn't know.
    const key = resolve(this.vault.data, source, link);
    const path = pathOfFileKey(key ?? "");
    return path === null ? key : this.wordOf(path);
  }

  private putOutside(path: string, text: string): void {
    this.fs.put(path, text);
    for (const word of wordsIn(text)) this.words.add(word);
  }

  // The model

  private learnText(noteId: string, text: string): void {
    this.texts.set(noteId, wordsIn(text));
    this.learnLinks(noteId, text);
  }

  private learnLinks(source: string, text: string): void {
    if (this.returned.has(source)) return;
    const known = new Map(this.links.get(source)?.map(({ alias, targetId }) => [alias, targetId]));
    const links = linksIn(text).flatMap(({ alias, ...link }) => {
      // An alias that is already known keeps its target, even if the link leads elsewhere by now:
      // that is the mistake `checkLinks` looks for. Only a new alias is followed. Links that are
      // no longer in the text drop out of the model.
      const targetId = known.get(alias) ?? this.follow(this.keyOf(source), link);
      return targetId === null ? [] : [{ alias, targetId }];
    });
    this.links.set(source, links);
  }

  private keyOf(source: string): string {
    return this.bare.has(source) ? fileKeyOf(this.pathOf(source)!) : source;
  }

  private async learnNote(noteId: string): Promise<void> {
    const meta = this.vault.data.index.getNoteMeta(noteId);
    const text = meta && this.fs.texts()[notePath(meta)];
    if (text !== null && text !== undefined) this.learnText(noteId, text);
  }

  /** After a failure, what it concerned may or may not have happened. Links have no such excuse. */
  private async learn(): Promise<void> {
    this.returned.clear();
    const present = new Set(this.vault.data.listAllMeta().map(({ id }) => id));
    for (const id of [...this.texts.keys()]) if (!present.has(id)) this.forget(id);
    for (const id of present) await this.learnNote(id);
    // A file that has become a note goes by its id from here on. One that is gone is forgotten
    // only if it was to be deleted. Otherwise its word stays, and `check` reports it.
    for (const word of this.bare) {
      const path = this.pathOf(word);
      const note = path === null ? null : this.vault.data.index.getNoteMetaByPath(path);
      if (note) {
        this.adopted(word, note.id);
        await this.learnNote(note.id);
      } else if (path === null && this.leaving.has(word)) this.forgetBareFile(word);
    }
  }

  /** Of the links written before one, those that lead to another file than they did. */
  private forgetChangedLinks(before = Number.POSITIVE_INFINITY): void {
    // With `before` at 12, `L13_` is kept unseen, while `L9_` stays only if it still leads where
    // it did. Without a number, or with `undefined` from `removedAt`, the limit is infinite and
    // every link is put to that test.
    for (const [source, links] of this.links) {
      const written = new Map(linksIn(this.textOf(source)).map((link) => [link.alias, link]));
      const isSame = ({ alias, targetId }: Link) =>
        written.has(alias) && this.follow(this.keyOf(source), written.get(alias)!) === targetId;
      this.links.set(
        source,
        links.filter((link) => Number.parseInt(link.alias.slice(1), 10) > before || isSame(link)),
      );
    }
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
    // All files count, also those in hidden folders, so replaced or deleted text may live on
    // elsewhere. It must only not vanish altogether.
    for (const word of this.words) if (!everything.includes(word)) this.fail(`The word ${word} is lost.`);

    const paths = new Set<string>();
    for (const meta of data.listAllMeta()) {
      const path = notePath(meta);
      const key = this.folds ? path.toLowerCase() : path;
      if (paths.has(key)) this.fail(`Two notes share the file ${path}.`);
      paths.add(key);
      const text = files[path];
      if (text === undefined) this.fail(`The file of ${at(meta)} is missing.`);
      const { frontmatter } = parseNoteFile(encode(text!));
      if (frontmatter["id"] !== meta.id) this.fail(`Another note is in the file of ${at(meta)}.`);
      const words = this.texts.get(meta.id) ?? [];
      // Order and number count as well as presence: a line written twice or in another place is a
      // failure.
      if (wordsIn(text!).join() !== words.join()) this.fail(`${at(meta)} should hold ${words}, but it says ${text}`);
      this.checkLinks(meta.id, meta.id, path, text!);
    }
    for (const word of this.bare) {
      const path = this.pathOf(word);
      if (path === null) this.fail(`The file with ${word} is gone.`);
      this.checkLinks(word, fileKeyOf(path!), path!, files[path!]!);
    }
    for (const [word, text] of this.copies) {
      // Once its note is gone, it is the note, and may be deleted in its turn.
      const isNote = data.listAllMeta().some((meta) => files[notePath(meta)]?.includes(word));
      const { id } = parseNoteFile(encode(text)).frontmatter;
      if (isNote || !data.index.getNoteMeta(String(id))) this.copies.delete(word);
      else if (!Object.entries(files).some(([path, other]) => !path.startsWith(".") && other === text)) {
        this.fail(`The copy with ${word} was changed.`);
      }
    }
    // The loop above sees only notes that the vault lists. This one finds those that the model has
    // and the index has lost.
    for (const id of this.texts.keys()) if (!data.index.getNoteMeta(id)) this.fail(`The note ${id} is gone.`);
  }

  private checkLinks(source: string, key: string, path: string, text: string): void {
    const { data } = this.vault;
    const links = new Map(linksIn(text).map((link) => [link.alias, link]));
    for (const { alias, targetId } of this.links.get(source) ?? []) {
      const link = links.get(alias);
      if (!link) this.fail(`The link ${alias} is gone from ${path}.`);
      const found = this.follow(key, link!);
      if (found === targetId) continue;
      const target = data.index.getNoteMeta(targetId);
      this.fail(
        `The link ${link!.text} in ${path} should lead to ${target ? at(target) : this.pathOf(targetId)}, not ${found}.`,
      );
    }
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
    // Changes by other programs may not have been taken in yet. Without this the old index could
    // differ from the fresh one for no fault of its own.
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
    // The underscore ends the number, so that a search for `w1_` doesn't find `w12_`.
    return `${kind}${this.count}_`;
  }

  private below(limit: number): number {
    return Math.floor(this.random() * limit);
  }

  /**
   * The list must not be empty, or the result is `undefined` in spite of its type. Callers whose
   * list may be empty look at its length first.
   */
  private pick<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!;
  }
}

/**
 * Just one of `wiki` and `path` is set, depending on the form in which the link was written.
 */
interface WrittenLink {
  readonly text: string;
  readonly alias: string;
  readonly wiki?: string | undefined;
  readonly path?: string | undefined;
}

function linksIn(text: string): WrittenLink[] {
  // Only links whose name is one of the model's aliases are found. `[[Plan|L4_]]` gives `wiki` as
  // `Plan`. In the other form the address may hold parentheses, so its end is a closing one
  // followed by white space or the end of the text. Of a picture, the leading `!` is not part of
  // the match.
  const found = text.matchAll(/\[\[([^[|\]]+)\|(L\d+_)\]\]|\[(L\d+_)\]\((\S+)\)(?=\s|$)/g);
  return [...found].map(([whole, wiki, wikiAlias, alias, path]) => ({
    text: whole,
    alias: (wikiAlias ?? alias)!,
    wiki,
    path,
  }));
}

function requireMeta(data: TestVault["data"], noteId: string): NoteMeta {
  const meta = data.index.getNoteMeta(noteId);
  if (!meta) throw new Error("Note not found");
  return meta;
}

function resolve(data: TestVault["data"], source: string, { wiki, path }: Omit<WrittenLink, "alias">) {
  if (path !== undefined) {
    // Undoes what `linkTo` did: `/Work/A%20b.md` becomes `Work/A b.md`. The address is looked up
    // as an exact path, first among the notes and files, then among the pictures, while a wikilink
    // is left to the vault's own rules.
    const file = decodeURIComponent(path).replace(/^\//, "");
    return data.index.getFileKey(file) ?? (data.index.getAssetMeta(file) && fileKeyOf(file));
  }
  return data._resolveLinkedFile(source, parseWikilinkTarget(wiki!));
}

/** Also what a write that was cut short has left beside its file. */
function isHidden(path: string): boolean {
  return /(^|\/)\./.test(path);
}

function wordsIn(text: string): string[] {
  // The `\b` asks for a sign before the `w` that can't be part of a word, and an underscore can.
  // Two words written without a gap would count as one, so each addition goes on a line of its
  // own. Aliases and document entries begin with other letters and are not found.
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
    // `>>> 0` makes the result an unsigned 32-bit number, and the divisor is 2 to the power of 32.
    // The result may be 0 but stays below 1, so `below(limit)` can't reach `limit`.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
