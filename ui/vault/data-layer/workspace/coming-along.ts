import { countOf } from "../../../../shared/count-of";
import { messageOf } from "../../../../shared/error-message";
import { isDiskFullError } from "../../../../shared/fs/errors";
import { fileNameOf, folderOf, isInFolder, joinPath } from "../../../../shared/fs/paths";
import { asPlainObject, type PlainObject } from "../../../../shared/json/values";
import { LINK_MAINTENANCE_ORIGIN } from "../../../note/links/source-rewrites";
import { recordFrom } from "../../../note/properties/plain-data";
import { changedBy } from "../../index/changed-by";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { fileChangesOf } from "../../index/file-changes";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { ReferenceSourceFormat } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import { ATTACHMENTS_FOLDER } from "../operations/assets";
import type { FileFollower, FileOperation } from "../operations/file-operations";
import type { AudienceChange, LeftFile, MissingFiles, NoteText, ShownFiles, WrittenHow } from "../operations/sharing";
import { REFERENCE_REPAIR_ORIGIN } from "../references/reference-rewrites";
import { referencePathOf } from "../references/reference-sources";
import { STATE_FOLDER } from "../vault-files";
import { DiskRetry } from "../writing/disk-retry";
import { readDocument, readOrNull, updateDocument } from "../writing/vault-documents";
import { BareFileMoves } from "./bare-file-moves";
import { type BroughtFile, bringShownFiles, takeBackFiles } from "./bring-files";
import { isAddedElsewhere } from "./link-authors";
import { filesNamedIn, type NamedByOthers } from "./named-by-others";
import { filesOutside, findShownFiles, nameKeyOf, pathsNamedBy } from "./shown-files";
import { activeFolders, refusalOfChange } from "./workspace-policies";

/** An import makes thousands of notes, one after the other. */
const TOGETHER_MS = 200;
/** Half of a name that somebody is typing may be that of another file. */
const TYPING_MS = 4000;
const STATE_PATH = `${STATE_FOLDER}/coming-along.json`;

/** A note that others saw in a shared folder, and don't any more. */
interface LeftNote {
  readonly note: FileKey;
  readonly folder: string;
}

/** What came along with notes. */
interface Batch {
  readonly notes: ReadonlySet<FileKey>;
  readonly folder: string;
  readonly files: readonly BroughtFile[];
}

/** A note that the owner has written in, or a file beside it. */
interface OwnText {
  readonly note: FileKey;
  readonly format: ReferenceSourceFormat;
  /** What it said until then. */
  readonly before: string;
  readonly isTyping: boolean;
}

/** Which files of a note are to come along: all that it shows, or those that its owner has named in it. */
type Coming = ReadonlySet<string> | "all";

/**
 * Whoever lets others see a note means its pictures, too: they come along as it moves into a shared folder, or is private no
 * longer, and when its owner names them there. What others write brings nothing along.
 */
export class ComingAlong {
  private readonly nextTry = new DiskRetry(() => this.run(() => this.bring()));
  private tail: Promise<void> = Promise.resolve();
  private isActive = false;
  private told = "";
  /** What the owner has written a moment ago. */
  private readonly written = new Map<string, OwnText>();
  private typing: ReturnType<typeof setTimeout> | undefined;
  /** The shared folders of notes whose audience has changed: one move may be told of twice. */
  private readonly known = new Map<FileKey, string | null>();
  private readonly bareMoves = new BareFileMoves();
  /** Since the start, and not yet taken back. */
  private batches: readonly Batch[] = [];
  /** Whether a canvas that stays for now shows files that are to come along once it may leave. */
  private isWaiting = false;
  /** What came along with these goes back before anything comes along anew: it would be copied from where it lies now. */
  private gone: readonly LeftNote[] = [];

  constructor(
    private readonly data: DataLayerInternals,
    private readonly theirs: NamedByOthers,
  ) {
    data.workspace.onReset(() => {
      this.batches = [];
      this.gone = [];
      for (const notes of [this.known, this.written, this.bareMoves]) notes.clear();
    });
    data.index.onVaultIndexChange((event) => this.follow(event));
    data.phases.onChange((phase) => {
      this.isActive = phase === "active";
      if (!this.isActive) {
        clearTimeout(this.typing);
        return this.nextTry.stop();
      }
      void (data.deps.whenShown?.() ?? Promise.resolve()).then(() => this.takeUp()).catch(warnOfFiles);
    });
  }

  /** The application may have ended in the middle of it. */
  private async takeUp(): Promise<void> {
    if (!this.data.deps.listSharedFolders) return;
    // Nothing else is worth the scan for which this has to wait.
    if ((await this.read()).size > 0) this.run(() => this.bring());
  }

  /** What comes along once a folder is shared. */
  async preview(folder: string): Promise<ShownFiles> {
    return findShownFiles(this.data, [folder], { theirs: await this.theirs.read() });
  }

  /** What comes along if these files and folders move into a shared folder. */
  async previewMove(paths: readonly string[], folder: string): Promise<readonly string[]> {
    if (!this.data.workspace.isPersonal) return [];
    const theirs = await this.theirs.read();
    const isMoving = (path: string) => paths.some((moved) => isInFolder(path, moved));
    const moving = this.data.listFiles().filter((file) => isMoving(notePath(file)));
    const notes = new Map(moving.map(({ id }) => [id, "all"] as const));
    const { files } = await findShownFiles(this.data, [folder, ...paths], { theirs, notes });
    return files.map(({ path }) => path);
  }

  /**
   * What should have come along with a folder that was shared before anything did. Who wrote in its notes since then, only
   * their History tells.
   */
  async findMissing(folder: string): Promise<MissingFiles> {
    const shown = await this.preview(folder);
    const files: string[] = [];
    for (const { path, sources } of shown.files) {
      for (const source of sources) {
        if (await isAddedElsewhere(this.data, source, path)) continue;
        files.push(path);
        break;
      }
    }
    return { files, mayBeMore: files.length < shown.files.length };
  }

  /** What all notes of a folder show, or some of it. */
  async share(folder: string, files?: ReadonlySet<string>): Promise<void> {
    const theirs = await this.theirs.read();
    const { left, waiting } = await bringShownFiles(this.data, folder, { theirs, ...(files && { files }) });
    if (waiting.size > 0) {
      this.isWaiting = true;
      await this.update((coming) => {
        for (const note of waiting) coming[note] ??= files ? [...files] : true;
      });
    }
    const full = left.find(({ error }) => isDiskFullError(error));
    if (full) throw full.error;
    this.tell(left);
  }

  /** Others see notes that they didn't, or no longer. What has to come along is noted on the disk when this resolves. */
  async take(changes: readonly AudienceChange[]): Promise<void> {
    const { data } = this;
    const folders = await listSharedFolders(data);
    const come: FileKey[] = [];
    const gone: LeftNote[] = [];
    for (const { note, from, isElsewhere } of changes) {
      const now = whereSeen(data, note, folders);
      const before = from === null ? null : innermost(folders, from);
      if (now === before || this.known.get(note) === now) continue;
      this.known.set(note, now);
      if (before !== null) gone.push({ note, folder: before });
      if (now !== null && !isElsewhere) come.push(note);
    }
    await this.settle(come, gone);
  }

  /** Others are about to see a note. Until they do, the next start finds nothing to bring. */
  async foresee(note: FileKey): Promise<void> {
    const file = this.data.getFile(note);
    const folders = file ? await listSharedFolders(this.data) : [];
    if (!folders.some((folder) => isInFolder(notePath(file!), folder))) return;
    await this.update((coming) => {
      coming[note] = true;
    });
  }

  /**
   * The owner has written in a note, or in a file beside it. What that names since then comes along, unless others have named
   * it first: their words may have been copied.
   */
  wrote(note: FileKey, format: ReferenceSourceFormat, before: string, { by, isTyping = false }: WrittenHow): void {
    if (!this.data.deps.listSharedFolders || (by !== undefined && !isOwnText(by))) return;
    if (isTyping && this.typing !== undefined) this.bringAfterTyping();
    if (this.written.size === 0) setTimeout(() => void this.takeWritten().catch(warnOfFiles), TOGETHER_MS);
    const key = `${format}:${note}`;
    if (!this.written.has(key)) this.written.set(key, { note, format, before, isTyping });
  }

  private async takeWritten(): Promise<void> {
    const written = [...this.written.values()];
    this.written.clear();
    const folders = this.isActive ? await listSharedFolders(this.data) : [];
    const shared = written.filter(({ note }) => whereSeen(this.data, note, folders) !== null);
    if (shared.length === 0) return;
    // Also what was typed a moment ago.
    await this.data.getFileReferences([], { limit: 0 });
    const showing = shared.filter((text) => this.showsFilesBeside(text, folders));
    // Somebody may still be typing the sentence around a link.
    if (showing.length > 0) setTimeout(() => void this.tellOfKept(showing, folders).catch(warnOfFiles), TYPING_MS);
    const named: (readonly [FileKey, readonly string[]])[] = [];
    for (const text of shared) {
      const own: string[] = [];
      const copied: string[] = [];
      const files = await this.findNamedSince(text, folders, (paths, folder) =>
        filesOutside(this.data, [folder], paths),
      );
      const written = files.length > 0 ? await this.textNow(text) : undefined;
      for (const file of files) ((await this.theirs.has(file, written)) ? copied : own).push(file);
      await this.theirs.add(text.note, copied);
      if (own.length > 0) named.push([text.note, own]);
    }
    // The card that kept a canvas here may be gone from it.
    const mayLeave = this.isWaiting && shared.some(({ format }) => format === "canvas");
    if (named.length === 0 && !mayLeave) return;
    if (named.length > 0) {
      await this.update((coming) => {
        for (const [note, files] of named) {
          const known = comingOf(coming[note]);
          if (known !== "all") coming[note] = [...new Set([...known, ...files])];
        }
      });
    }
    if (shared.some(({ isTyping }) => isTyping)) this.bringAfterTyping();
    else this.run(() => this.bring());
  }

  /** Private files stay here that notes show in words of others, which somebody has copied. They look as if others saw them. */
  private async tellOfKept(texts: readonly OwnText[], folders: readonly string[]): Promise<void> {
    const { data, theirs } = this;
    const names = new Set([...(await theirs.read()).values()].flatMap((each) => [...each]));
    if (names.size === 0 || !this.isActive) return;
    const kept: LeftFile[] = [];
    for (const text of texts) {
      const isWished = (path: string) => names.has(nameKeyOf(path)) && data.index.getAssetMeta(path) !== null;
      const files = await this.findNamedSince(text, folders, (paths, folder) =>
        paths.filter((path) => isInFolder(path, folder) && isWished(path)),
      );
      for (const path of files) {
        const isKept = (await theirs.has(path, await this.textNow(text))) && (await data.isSecretFile(path));
        if (isKept) kept.push({ path, error: new Error("private until you share it in Settings → Sync.") });
      }
    }
    this.tell(kept);
  }

  /** The files that a note, or a file beside it, names now, and didn't with its text before: those of them that `pick` gives. */
  private async findNamedSince(
    text: OwnText,
    folders: readonly string[],
    pick: (paths: readonly string[], folder: string) => Iterable<string>,
  ): Promise<readonly string[]> {
    const { record, folder } = this.seenText(text, folders);
    if (!record || folder === null) return [];
    const files = [...pick(pathsNamedBy(record.references), folder)];
    if (files.length === 0) return [];
    const known = await filesNamedIn(this.data, record.source, text.before);
    return files.filter((each) => !known.has(each));
  }

  /** Whether a text names any file of the shared folder in which others see it: only such a one may be private there. */
  private showsFilesBeside(text: OwnText, folders: readonly string[]): boolean {
    const { record, folder } = this.seenText(text, folders);
    const isBeside = (path: string) => isInFolder(path, folder!) && this.data.index.getAssetMeta(path) !== null;
    return folder !== null && pathsNamedBy(record?.references ?? []).some(isBeside);
  }

  /** What a text names now, and the shared folder in which others see it. */
  private seenText({ note, format }: OwnText, folders: readonly string[]) {
    const { data } = this;
    const file = data.getFile(note);
    const path = file && referencePathOf(data, file, format);
    const record = path === null ? undefined : data._referenceSources().index.get(path);
    return { record, folder: whereSeen(data, note, folders) };
  }

  private async textNow({ note, format }: OwnText): Promise<NoteText | undefined> {
    const { data } = this;
    const file = data.getFile(note);
    const path = file && referencePathOf(data, file, format);
    const bytes = path === null ? null : await readOrNull(data.fs, path);
    return bytes ? { path: path!, bytes } : undefined;
  }

  private bringAfterTyping(): void {
    clearTimeout(this.typing);
    this.typing = setTimeout(() => {
      this.typing = undefined;
      this.run(() => this.bring());
    }, TYPING_MS);
  }

  private async settle(come: readonly FileKey[], gone: readonly LeftNote[]): Promise<void> {
    if (come.length + gone.length === 0) return;
    this.gone = [...this.gone, ...gone];
    await this.update((coming) => {
      for (const { note } of gone) delete coming[note];
      for (const note of come) coming[note] = true;
    });
    this.run(() => this.bring());
  }

  /** Somebody else has written this in a note of a shared folder: what it names from elsewhere for the first time stays there. */
  async heed(path: string, bytes: Uint8Array): Promise<void> {
    const { isPersonal, policy } = this.data.workspace;
    // Members have private files in such a folder, too.
    const folders = isPersonal ? await listSharedFolders(this.data) : activeFolders(policy);
    const folder = folders.find((shared) => isInFolder(path, shared));
    if (folder !== undefined) await this.theirs.heed(folder, path, bytes);
  }

  private follow(event: VaultIndexChangeEvent): void {
    let folders: ReadonlySet<string> | null = null;
    const changes = fileChangesOf(event);
    // A card of a note that is gone keeps no canvas here.
    if (this.isWaiting && changes.some(({ kind }) => kind === "deleted")) this.run(() => this.bring());
    const found = changes.flatMap((change): AudienceChange[] => {
      const { kind, id: note, meta, origin, oldPath, wasWithheld } = this.bareMoves.joined(change);
      if (kind !== "updated" || !meta) return [];
      // One that stays private is nobody else's, wherever it goes.
      if (wasWithheld === undefined && (oldPath === undefined || isWithheld(meta))) return [];
      // With the folder that it was in, a note may have moved as one of a shared folder.
      folders ??= new Set(["", ...this.data.index.listFolders()]);
      if (oldPath !== undefined && !folders.has(folderOf(oldPath))) return [];
      const from = wasWithheld ? null : (oldPath ?? notePath(meta));
      return [{ note, from, isElsewhere: changedBy(origin).kind === "device" }];
    });
    if (found.length > 0) void this.take(found).catch(warnOfFiles);
  }

  /** One after the other, once the files that move now have moved. Who moves them mustn't wait for it. */
  private run(work: () => Promise<void>): void {
    const runLater = async () => {
      await inLinkTurn(this.data, async () => {});
      if (this.isActive) await work();
    };
    this.tail = this.tail.then(runLater).catch((error) => {
      warnOfFiles(error);
      if (this.isActive) this.nextTry.wait();
    });
  }

  private async bring(): Promise<void> {
    const { data } = this;
    await this.takeBack();
    const [waiting, folders] = [await this.read(), await listSharedFolders(data)];
    const hasLeft = (note: FileKey) => this.gone.some((left) => left.note === note);
    if (waiting.size === 0 || folders.length === 0) return;
    const left: LeftFile[] = [];
    const unfinished = new Set<FileKey>();
    this.isWaiting = false;
    // What came along before a start, or on another device, goes on with its note.
    const attachments = folders.map((folder) => joinPath(folder, ATTACHMENTS_FOLDER));
    for (const folder of folders) {
      const there = [...waiting].filter(([note]) => !hasLeft(note) && whereSeen(data, note, folders) === folder);
      if (there.length === 0) continue;
      const notes = new Map(there.map(([note, files]) => [data.index.currentKeyOf(note), files]));
      const choice = { theirs: await this.theirs.read(), notes, attachments };
      const brought = await bringShownFiles(data, folder, choice);
      // Nothing goes back to people who no longer have its note.
      const isFromOthers = ({ from, isCopy }: BroughtFile) =>
        !isCopy && attachments.some((place) => isInFolder(from, place));
      const files = brought.files.filter((file) => !isFromOthers(file));
      if (files.length > 0) this.batches = [...this.batches, { notes: new Set(notes.keys()), folder, files }];
      left.push(...brought.left);
      for (const [note] of there) {
        if (brought.left.length > 0 || brought.waiting.has(data.index.currentKeyOf(note))) unfinished.add(note);
      }
      this.isWaiting ||= brought.waiting.size > 0;
    }
    await this.update((coming) => {
      for (const [note, files] of waiting) {
        if (unfinished.has(note) || hasLeft(note)) continue;
        const added = files === "all" ? [] : [...comingOf(coming[note])].filter((file) => !files.has(file));
        if (added.length > 0) coming[note] = added;
        else delete coming[note];
      }
    });
    if (left.length === 0) return;
    this.tell(left);
    this.nextTry.wait();
  }

  /** What came along goes back with the notes, as after an undo. */
  private async takeBack(): Promise<void> {
    const { data, gone } = this;
    this.gone = [];
    const keys = gone.flatMap(({ note, folder }) => {
      const file = data.getFile(note);
      // One that became private still lies there, and others keep what they have of it.
      return file && !isInFolder(notePath(file), folder) ? [file.id] : [];
    });
    const concerned = this.batches.filter(({ notes }) => keys.some((key) => notes.has(key)));
    this.batches = this.batches.filter((batch) => !concerned.includes(batch));
    for (const { folder, files, notes } of concerned) {
      const rest = await takeBackFiles(data, folder, files);
      if (rest.length > 0) this.batches = [...this.batches, { folder, files: rest, notes }];
    }
  }

  private tell(left: readonly LeftFile[]): void {
    const [first] = left;
    if (!first) return;
    const others = left.length > 1 ? ` and ${countOf(left.length - 1, "other")}` : "";
    const reason = `“${fileNameOf(first.path)}”${others}: ${messageOf(first.error)}`;
    // The next try may fail in the same way.
    if (reason !== this.told) this.data.deps.onFilesLeftBehind?.(reason);
    this.told = reason;
  }

  private async read(): Promise<ReadonlyMap<FileKey, Coming>> {
    const notes = Object.entries(comingIn(await readDocument(this.data, STATE_PATH)));
    return new Map(notes.map(([note, files]) => [note, comingOf(files)]));
  }

  private update(change: (coming: PlainObject) => void): Promise<void> {
    return updateDocument(this.data, STATE_PATH, (document) => {
      const coming = comingIn(document);
      change(coming);
      Object.assign(document, { version: 1, coming });
      return { changed: true, value: undefined };
    });
  }
}

/** Whether the person has written something. Links that follow a file were there before. */
function isOwnText(by: string): boolean {
  return changedBy(by).kind === "person" && by !== REFERENCE_REPAIR_ORIGIN && by !== LINK_MAINTENANCE_ORIGIN;
}

/** The notes whose files are still to come along. */
function comingIn({ coming }: PlainObject): PlainObject {
  return recordFrom(Object.entries(asPlainObject(coming)));
}

function comingOf(stored: unknown): Coming {
  const files = Array.isArray(stored) ? stored : [];
  return stored === true ? "all" : new Set(files.filter((path) => typeof path === "string"));
}

/** Tells of notes that move into shared folders or out of them, also with a folder, and after a crash in the middle of it. */
export function audienceFollower(data: DataLayerInternals): FileFollower<{ readonly crossing: readonly string[] }> {
  const plan = async ({ moves }: FileOperation) => {
    const folders = await listSharedFolders(data);
    const isShared = (path: string) => innermost(folders, path) !== null;
    // A shared folder that moves stays what it is, also inside another one.
    const isShare = (path: string) => folders.some((folder) => isInFolder(folder, path));
    const crossing = moves.filter(({ from, to }) => !isShare(from) && (isShared(from) || isShared(to)));
    return crossing.length > 0 ? { crossing: crossing.map(({ from }) => from) } : null;
  };
  return {
    name: "audience",
    plan,
    planAfter: async (operation) => (operation.moves.some(({ isElsewhere }) => isElsewhere) ? null : plan(operation)),
    async apply({ moves }, { crossing }) {
      const made = moves.filter(({ from, to }) => from !== to && crossing.includes(from));
      const changes = data.listFiles().flatMap((file): AudienceChange[] => {
        const path = notePath(file);
        const move = isWithheld(file) ? undefined : made.find(({ to }) => isInFolder(path, to));
        return move ? [{ note: file.id, from: move.from + path.slice(move.to.length) }] : [];
      });
      await data._takeAudienceChanges(changes);
    },
  };
}

/** The shared folder in which others see a note. */
function whereSeen(data: DataLayerInternals, note: FileKey, folders: readonly string[]): string | null {
  const file = data.getFile(note);
  return file && !isWithheld(file) ? innermost(folders, notePath(file)) : null;
}

/** Other programs may have put one shared folder into another. Those who have the outer one don't get the inner one. */
function innermost(folders: readonly string[], path: string): string | null {
  const [folder = null] = folders.filter((each) => isInFolder(path, each)).sort((a, b) => b.length - a.length);
  return folder;
}

/** None where nobody else sees anything of this vault, or where another window has it to itself, and sees to all this. */
async function listSharedFolders(data: DataLayerInternals): Promise<readonly string[]> {
  const { isPersonal, policy } = data.workspace;
  if (!isPersonal || refusalOfChange(policy, STATE_PATH, "update") !== null) return [];
  return (await data.deps.listSharedFolders?.(data)) ?? [];
}

export function warnOfFiles(error: unknown): void {
  console.warn("Files that notes show could not come along with them yet:", error);
}
