import { countOf } from "../../../../shared/count-of";
import { messageOf } from "../../../../shared/error-message";
import { isDiskFullError } from "../../../../shared/fs/errors";
import { fileNameOf, folderOf, isInFolder } from "../../../../shared/fs/paths";
import { asPlainObject, type PlainObject } from "../../../../shared/json/values";
import { ownValue, recordFrom } from "../../../note/properties/plain-data";
import { changedBy } from "../../index/changed-by";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { fileChangesOf } from "../../index/file-changes";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileOperation } from "../operations/file-operations";
import type { AudienceChange } from "../operations/sharing";
import { STATE_FOLDER } from "../vault-files";
import { DiskRetry } from "../writing/disk-retry";
import { readDocument, updateDocument } from "../writing/vault-documents";
import { type BroughtFile, bringShownFiles, type LeftFile, takeBackFiles } from "./bring-files";
import { filesShownFromOutside, type ShownNotes } from "./shown-files";
import { refusalOfChange } from "./workspace-policies";

const STATE_PATH = `${STATE_FOLDER}/coming-along.json`;

/** What came along with notes. */
interface Batch {
  readonly notes: ReadonlyMap<FileKey, unknown>;
  readonly folder: string;
  readonly files: readonly BroughtFile[];
}

/**
 * Whoever lets others see a note means its pictures, too: they come along as it moves into a shared folder, or is private no
 * longer. What others write there brings nothing along.
 */
export class ComingAlong {
  private readonly nextTry = new DiskRetry(() => this.run(() => this.bring()));
  private tail: Promise<void> = Promise.resolve();
  private isActive = false;
  /** The shared folders of notes whose audience has changed: one move may be told of twice. */
  private readonly known = new Map<FileKey, string | null>();
  /** Since the start, and not yet taken back. */
  private batches: readonly Batch[] = [];

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => {
      this.batches = [];
      this.known.clear();
    });
    data.index.onVaultIndexChange((event) => this.follow(event));
    data.phases.onChange((phase) => {
      this.isActive = phase === "active";
      if (!this.isActive) return this.nextTry.stop();
      // The application may have ended in the middle of it.
      const begin = () => this.run(() => this.bring());
      void (data.deps.whenShown?.() ?? Promise.resolve()).then(begin);
    });
  }

  /** Before a folder is shared: what all of its notes show. */
  async share(folder: string): Promise<void> {
    const { left } = await bringShownFiles(this.data, folder);
    const full = left.find(({ error }) => isDiskFullError(error));
    if (full) throw full.error;
    this.tell(left);
  }

  /** Others see notes that they didn't, or no longer. What has to come along is noted on the disk when this resolves. */
  async take(changes: readonly AudienceChange[]): Promise<void> {
    const { data } = this;
    const folders = await listSharedFolders(data);
    const sharedFolderOf = (path: string) => folders.find((folder) => isInFolder(path, folder)) ?? null;
    const come: FileKey[] = [];
    const gone: { readonly note: FileKey; readonly folder: string }[] = [];
    for (const { note, from, isElsewhere } of changes) {
      const file = data.getFile(note);
      const now = file && !isWithheld(file) ? sharedFolderOf(notePath(file)) : null;
      const before = from === null ? null : sharedFolderOf(from);
      if (now === before || this.known.get(note) === now) continue;
      this.known.set(note, now);
      if (before !== null) gone.push({ note, folder: before });
      if (now !== null && !isElsewhere) come.push(note);
    }
    if (come.length + gone.length === 0) return;
    const early = await this.update(({ coming }) => {
      const those = gone.filter(({ note }) => coming[note]);
      for (const { note } of those) delete coming[note];
      for (const note of come) coming[note] = true;
      return new Set(those.map(({ note }) => note));
    });
    if (gone.length > 0) this.run(() => this.takeBack(gone, early));
    if (come.length > 0) this.run(() => this.bring());
  }

  private follow(event: VaultIndexChangeEvent): void {
    let folders: ReadonlySet<string> | null = null;
    const found = fileChangesOf(event).flatMap((change): AudienceChange[] => {
      const { kind, id: note, meta, origin, oldPath, wasWithheld } = change;
      if (kind !== "updated" || !meta) return [];
      // One that stays private is nobody else's, wherever it goes.
      if (wasWithheld === undefined && (oldPath === undefined || isWithheld(meta))) return [];
      // With the folder that it was in, a note may have moved as one of a shared folder.
      folders ??= new Set(["", ...this.data.index.listFolders()]);
      if (oldPath !== undefined && !folders.has(folderOf(oldPath))) return [];
      const from = wasWithheld ? null : (oldPath ?? notePath(meta));
      return [{ note, from, isElsewhere: changedBy(origin).kind === "device" }];
    });
    if (found.length > 0) void this.take(found).catch(warn);
  }

  /** One after the other. Who moves files mustn't wait for it. */
  private run(work: () => Promise<void>): void {
    this.tail = this.tail.then(() => (this.isActive ? work() : undefined)).catch(warn);
  }

  private async bring(): Promise<void> {
    const { data } = this;
    const state = stateIn(await readDocument(data, STATE_PATH));
    const waiting = Object.keys(state.coming);
    if (waiting.length === 0) return;
    const left: LeftFile[] = [];
    const unfinished = new Set<FileKey>();
    for (const folder of await listSharedFolders(data)) {
      const there = waiting.filter((note) => {
        const file = data.getFile(note);
        return file && !isWithheld(file) && isInFolder(notePath(file), folder);
      });
      // Another window has the vault to itself, and does it.
      if (there.length === 0 || refusalOfChange(data.workspace.policy, folder, "create") !== null) continue;
      const notes: ShownNotes = new Map(
        there.map((note) => [data.index.currentKeyOf(note), filesNamedBy(state, note)]),
      );
      const brought = await bringShownFiles(data, folder, notes);
      if (brought.files.length > 0) this.batches = [...this.batches, { notes, folder, files: brought.files }];
      left.push(...brought.left);
      if (brought.left.length > 0) for (const note of there) unfinished.add(note);
    }
    await this.update(({ coming }) => {
      for (const note of waiting) if (!unfinished.has(note)) delete coming[note];
    });
    if (left.length === 0) return;
    this.tell(left);
    this.nextTry.wait();
  }

  /**
   * What came along goes back with the notes, as after an undo. What they show from elsewhere by then, others may have named:
   * it never comes along. `early` had left before anything came.
   */
  private async takeBack(
    gone: readonly { readonly note: FileKey; readonly folder: string }[],
    early: ReadonlySet<FileKey>,
  ): Promise<void> {
    const { data } = this;
    const named = new Map<FileKey, readonly string[]>();
    for (const { note, folder } of gone) {
      if (!early.has(note)) named.set(note, await filesShownFromOutside(data, folder, note));
    }
    await this.update(({ theirs }) => {
      for (const [note, files] of named) {
        if (files.length > 0) theirs[note] = files;
        else delete theirs[note];
      }
    });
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
    this.data.deps.onFilesLeftBehind?.(`“${fileNameOf(first.path)}”${others}: ${messageOf(first.error)}`);
  }

  private update<T>(change: (state: State) => T): Promise<T> {
    return updateDocument(this.data, STATE_PATH, (document) => {
      const state = stateIn(document);
      const value = change(state);
      Object.assign(document, { version: 1, ...state });
      return { changed: true, value };
    });
  }
}

/** Tells of notes that move into shared folders or out of them, also with a folder, and after a crash in the middle of it. */
export function audienceFollower(data: DataLayerInternals): FileFollower<{ readonly crossing: readonly string[] }> {
  const plan = async ({ moves }: FileOperation) => {
    const folders = await listSharedFolders(data);
    // A shared folder that moves stays what it is.
    const isShared = (path: string) => folders.some((folder) => path !== folder && isInFolder(path, folder));
    const crossing = moves.filter(({ from, to }) => isShared(from) || isShared(to)).map(({ from }) => from);
    return crossing.length > 0 ? { crossing } : null;
  };
  return {
    name: "audience",
    plan,
    planAfter: plan,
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

/** Both by the keys of notes. */
interface State {
  /** Notes whose files are still to come along. */
  readonly coming: PlainObject;
  /** Files from elsewhere that notes showed while others could write in them. */
  readonly theirs: PlainObject;
}

function stateIn({ coming, theirs }: PlainObject): State {
  const [open, named] = [coming, theirs].map((member) => recordFrom(Object.entries(asPlainObject(member))));
  return { coming: open!, theirs: named! };
}

function filesNamedBy({ theirs }: State, note: FileKey): ReadonlySet<string> {
  const files = ownValue(theirs, note);
  return new Set(Array.isArray(files) ? (files as string[]) : []);
}

/** Where nobody else sees anything of this vault, there are none. */
async function listSharedFolders(data: DataLayerInternals): Promise<readonly string[]> {
  return data.workspace.isPersonal ? ((await data.deps.listSharedFolders?.(data)) ?? []) : [];
}

function warn(error: unknown): void {
  console.warn("Files that notes show could not come along with them yet:", error);
}
