/*
 * Serves a vault's files through Android document calls, with paths on the outside and document
 * addresses within. Single reads, stats, whole writes and deletes take turns by path, and the
 * helpers that work inside a turn take none themselves. A write puts the whole content beside the
 * target, copies it over the target, reads that back and then removes the one beside it; a failed
 * copy is undone with what was read before. A scope is the same storage at another priority and
 * shares the turns, addresses and permits.
 */
import { toBase64 } from "../../../shared/base64";
import { atomicWrite } from "../../../shared/fs/atomic-write";
import { alreadyExistsError, fileChangedError, fileNotFoundError, PathIdentityError } from "../../../shared/fs/errors";
import { fileNameOf, folderOf, joinPath, splitPath } from "../../../shared/fs/paths";
import type {
  IVaultFs,
  StorageAvailability,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
} from "../../../shared/fs/types";
import { WriteQueues } from "../../../shared/write-queues";
import { checkNotCancelled, checkReadRequest, checkReadSize, checkReplaced } from "../adapters/checks";
import { fromFileText } from "../adapters/file-text";
import { sameBytes } from "../data-layer/writing/file-comparison";
import { metrics } from "../fs/metrics";
import { IO_PRIORITY_BACKGROUND, IO_PRIORITY_DEFAULT, IO_PRIORITY_FOREGROUND } from "./io-priority";
import { assertCanonicalPath, isAndroidPath, isCanonicalPath } from "./path-checks";
import { SafCalls } from "./saf-calls";
import { nullIfNotFound, SafDocuments } from "./saf-documents";
import { hasCode, nullIfUnimplemented, type SafDocument, type SafPlace, type SafPlugin } from "./saf-plugin";
import { classifySafStatPath } from "./saf-stat-classes";

/**
 * Frozen because this one object is handed out as the stat of whatever folder is asked about.
 */
const FOLDER: VaultFsStat = Object.freeze({ kind: "dir", size: 0, modifiedAt: 0 });
/** As many as may run at once. */
const LISTINGS_AT_ONCE = 2;

interface WriteOptions extends VaultCondition, VaultMoveOptions {
  /** Reads the file beside the target once more before it replaces that. */
  readonly isVerified?: boolean;
}

export interface SafFilesOptions {
  /** Hears which entries are left out because no path leads to them. */
  readonly onUnreachable?: (paths: readonly string[]) => void;
}

/**
 * The files of a folder that the person granted on Android. Its documents can't replace one another: a file is replaced
 * by a copy in place, while a whole one lies beside it.
 */
export class SafFiles implements IVaultFs {
  protected readonly calls: SafCalls;
  protected readonly documents: SafDocuments;
  /** A reader must not come upon a copy that is being written. */
  protected readonly turns = new WriteQueues();
  /** Set in a scope, whose calls all have one priority. */
  private readonly fixedPriority: number | null = null;

  constructor(
    plugin: SafPlugin,
    treeUri: string,
    private readonly options: SafFilesOptions = {},
  ) {
    this.calls = new SafCalls(plugin, treeUri);
    this.documents = new SafDocuments(this.calls);
  }

  /**
   * Lists a folder when the caller has taken the entries before it. The pending folders are a
   * stack: where a folder holds b and then c, c is listed before b. A folder that vanishes before
   * its turn ends the listing with an error.
   */
  async *list(folder: string, { recursive = false }: VaultListOptions = {}): AsyncGenerator<VaultFsEntry> {
    const pending = [folder];
    for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
      for (const entry of await this.entriesOf(next)) {
        yield entry;
        if (recursive && entry.kind === "dir") pending.push(entry.path);
      }
    }
  }

  async *walk(root = ""): AsyncGenerator<VaultFsEntry> {
    const pending = [root];
    // The array grows while it is gone through, and the loop reaches what was added. Folders are
    // therefore visited level by level, unlike in list().
    for (const folder of pending) {
      for (const entry of await this.entriesOf(folder)) {
        yield entry;
        if (entry.kind === "dir") pending.push(entry.path);
      }
    }
  }

  private async entriesOf(folder: string): Promise<VaultFsEntry[]> {
    const children = await this.documents.children(folder, this.priority());
    if (!children) throw new DOMException(`Directory not found: ${folder}`, "NotFoundError");
    const entries = children.map((child) => ({ path: joinPath(folder, child.name), ...statOf(child) }));
    // Entries whose path isn't canonical, such as a name with a backslash, couldn't be written or
    // renamed to by that path later. They are reported and left out, and the rest of the folder is
    // still listed.
    const unreachable = entries.filter(({ path }) => !isCanonicalPath(path));
    if (unreachable.length === 0) return entries;
    this.options.onUnreachable?.(unreachable.map(({ path }) => path));
    return entries.filter(({ path }) => isCanonicalPath(path));
  }

  async read(path: string): Promise<VaultBytes> {
    const bytes = await this.turns.run(path, () => this.readStored(path));
    if (!bytes) throw fileNotFoundError(path);
    return bytes;
  }

  /**
   * Takes no turn, as its callers already hold the one for the path.
   */
  protected async readStored(path: string): Promise<VaultBytes | null> {
    const text = await this.readText(path);
    return text === null ? null : fromFileText(text);
  }

  /**
   * Gives the base64 text as it was read. Writing compares and puts back contents in this form
   * without decoding them.
   */
  private readText(path: string): Promise<string | null> {
    return this.documents.at(path, (place) => this.readTextAt(place), this.priority());
  }

  private async readTextAt({ uri }: SafPlace): Promise<string> {
    const read = () => this.calls.plugin.readFile({ uri });
    return (await this.calls.run(read, { metric: "read_file", priority: this.priority() })).data;
  }

  /**
   * The size is checked three times: as the storage states it, before anything is read; by the
   * length of the text, before it is decoded; and by the decoded bytes.
   */
  readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    return this.turns.run(path, async () => {
      checkReadRequest(maxBytes, signal);
      const stat = await this.statStored(path);
      if (stat?.kind !== "file") throw fileNotFoundError(path);
      checkReadSize(stat.size, maxBytes);
      const text = await this.documents.at(path, (place) => this.readBoundedAt(place, maxBytes));
      checkNotCancelled(signal);
      // The file was there for the stat, but has gone before the read.
      if (text === null) throw fileNotFoundError(path);
      // The file may have grown since.
      if (text.length > Math.ceil(maxBytes / 3) * 4 + 4) checkReadSize(Number.POSITIVE_INFINITY, maxBytes);
      const bytes = fromFileText(text);
      // The check of the text is a rough one. With maxBytes at 10 it lets ceil(10 / 3) * 4 + 4 =
      // 20 characters through, which can hold 15 bytes, so the exact count decides here.
      checkReadSize(bytes.length, maxBytes);
      return bytes;
    });
  }

  /**
   * Falls back to reading the whole file where the native side can't read with a limit. Both tries
   * share one permit. Somebody is taken to be waiting, unless a scope has set another priority.
   */
  private async readBoundedAt(place: SafPlace, maxBytes: number): Promise<string> {
    const { plugin } = this.calls;
    const read = async () =>
      (await nullIfUnimplemented(plugin.readFileBounded?.({ ...place, maxBytes }))) ??
      plugin.readFile({ uri: place.uri });
    const priority = this.priority(IO_PRIORITY_FOREGROUND);
    return (await this.calls.run(read, { metric: "read_file", priority })).data;
  }

  writeNew(path: string, bytes: Uint8Array): Promise<void> {
    return this.turns.run(path, async () => {
      // Spares the copy beside the target when the name is plainly taken. A file that turns up
      // after this look is still refused, since writeWhole then creates the target without
      // overwriting.
      if (await this.statStored(path)) throw alreadyExistsError();
      await this.writeWhole(path, bytes, { isNew: true });
    });
  }

  write(path: string, bytes: Uint8Array, condition?: VaultCondition): Promise<void> {
    return this.turns.run(path, () => this.writeWhole(path, bytes, condition));
  }

  /** At every moment, the file or the one beside it is whole. */
  protected async writeWhole(path: string, bytes: Uint8Array, options: WriteOptions = {}) {
    assertCanonicalPath("write", path, "Vault write");
    const text = toBase64(bytes);
    // Shared by the two steps below. While it is false, the target may hold half a copy, and the
    // file beside it must not be deleted.
    const target = { isWhole: true };
    const steps = {
      // Called `rename` for atomicWrite, but it copies: the text goes to the target, and then the
      // temporary file is removed.
      rename: async (temp: string, to: string) => {
        if (options.isVerified && (await this.readText(temp)) !== text) {
          throw new Error(`SAF verified write hash mismatch for ${path}`);
        }
        await this.replace(to, text, options, target);
        // The file is written; what is left beside it goes another time.
        await this.remove(temp).catch(() => {});
      },
      delete: (temp: string) => this.removeTemp(temp, target),
    };
    // The temporary file is made with `createOnly`, so a file that already has its name isn't
    // overwritten.
    await atomicWrite(steps, (temp) => this.writeAt(temp, text, true), path, bytes);
  }

  /** Unless it alone holds the whole content. */
  protected async removeTemp(temp: string, target: { readonly isWhole: boolean }): Promise<void> {
    // Thrown instead of deleting, so the one whole copy outlives a write that couldn't be undone.
    if (!target.isWhole) throw new Error(`Nothing else holds what is in ${temp}`);
    await this.remove(temp);
  }

  /** Copies content to its place. Where that fails, what was there before is put back. */
  private async replace(
    path: string,
    text: string,
    options: VaultCondition & VaultMoveOptions,
    target: { isWhole: boolean },
  ): Promise<void> {
    // Held in memory as the way back. Null means that there is nothing to put back, and that the
    // target has to be created.
    const before = options.isNew ? null : await this.readText(path);
    await checkReplaced(async () => (before === null ? missing(path) : fromFileText(before)), options);
    // From here until the text has been read back, or the old content restored, the target can't
    // be relied on.
    target.isWhole = false;
    try {
      // Else a file of nearly the same name could be taken for this one.
      await this.writeAt(path, text, before === null);
      // Looks the path up anew instead of using the address just remembered, which shows that the
      // path itself leads to the new content.
      if ((await this.readExactPath(path)) !== text) throw notVisible(path);
      target.isWhole = true;
    } catch (error) {
      // In this case the storage refused to create the file, so nothing was written and there is
      // nothing to undo.
      const isTaken = hasCode(error, "already-exists");
      // If this throws, `isWhole` stays false, and the file beside the target is kept as the only
      // whole copy.
      if (!isTaken) await this.putBack(path, before, text);
      target.isWhole = true;
      if (!isTaken) throw error;
      if (options.isNew) throw alreadyExistsError();
      // The name was free when `before` was read. A file found now was made in the meantime. If
      // none is found, something else takes up the name, such as a file that differs in letter
      // case.
      throw (await this.statStored(path)) ? fileChangedError() : notVisible(path);
    }
  }

  /**
   * Undoes a failed copy, but only where the stored content is what this write can have left. Of
   * 300 bytes, a copy that stopped after 120 holds the first 120, so the old content returns, or
   * the file is removed if there was none. An empty file counts as such a beginning.
   */
  private async putBack(path: string, before: string | null, written: string): Promise<void> {
    const stored = await this.readExactPath(path);
    // Also covers a file that wasn't there before and isn't there now.
    if (stored === before) return;
    if (stored !== null && !isBeginning(stored, written)) return; // Somebody else's by now.
    // Where the file has vanished altogether, it is created anew, and one that somebody makes at
    // that moment isn't overwritten.
    if (before !== null) await this.writeAt(path, before, stored === null);
    else await this.remove(path);
  }

  /**
   * Asks the storage for the address even when one is known, since that may lead to a document
   * which no longer has this path.
   */
  protected async readExactPath(path: string): Promise<string | null> {
    const place = await this.documents.resolve(path, this.priority());
    return place && nullIfNotFound(this.readTextAt(place));
  }

  /**
   * Goes straight to the path, without a turn, a copy beside it or a comparison afterwards. An
   * existing file is overwritten.
   */
  async rawWrite(path: string, bytes: Uint8Array): Promise<void> {
    await this.writeAt(path, toBase64(bytes), false);
  }

  protected async writeAt(path: string, data: string, createOnly: boolean): Promise<void> {
    assertCanonicalPath("write", path, "Vault write");
    const { subdir, filename } = splitPath(path);
    const { treeUri, plugin } = this.calls;
    const content = { name: filename, data, mimeType: "application/octet-stream" };
    // The folder is looked up inside this function, so a second run finds or creates it anew.
    const write = async () => {
      const { uri: parentUri } = await this.ensureFolder(subdir);
      const request = { parentUri, treeUri, parentPath: subdir, ...content, ...(createOnly && { createOnly }) };
      return this.calls.run(() => plugin.writeFile(request), { metric: "write_file", priority: this.priority() });
    };
    // Null means that a document was missing, most likely the folder, whose address may have been
    // known from earlier. There is one more try; if that fails as well, the caller gets the error.
    let stored = await nullIfNotFound(write());
    if (!stored) {
      // The folder that was known is gone.
      this.documents.forgetFolder(subdir);
      stored = await write();
    }
    const place = { uri: stored.uri, treeUri, path };
    if (stored.name !== filename) {
      // A file that was there before stays, whatever its name.
      if (createOnly) await this.deleteAt(place).catch(() => {});
      throw otherName("write", path, stored.name);
    }
    this.documents.remember(path, stored.uri);
  }

  /**
   * With a condition, the content is read and compared in the same turn as the delete, so no write
   * that takes turns comes between. A file that is already gone is no error.
   */
  delete(path: string, condition?: VaultCondition): Promise<void> {
    return this.turns.run(path, async () => {
      if (condition?.replaces) {
        const stored = await this.readStored(path);
        if (!stored) return;
        await checkReplaced(async () => stored, condition);
      }
      await this.remove(path);
    });
  }

  private async remove(path: string): Promise<void> {
    // The `true` tells a delete that was done from a path with nothing there, for which the answer
    // is null. In the latter case the lookup has already forgotten the address.
    const deleted = await this.documents.at(path, (place) => this.deleteAt(place).then(() => true), this.priority());
    if (deleted) this.documents.forget(path);
  }

  private async deleteAt(place: SafPlace): Promise<void> {
    const remove = () => this.calls.plugin.deleteFile(place);
    await this.calls.run(remove, { metric: "delete_file", priority: this.priority() });
  }

  async mkdir(path: string): Promise<void> {
    if (path !== "") await this.ensureFolder(path);
  }

  /**
   * A known address is used without asking whether the folder still exists; writeAt recovers if it
   * doesn't. The root can be looked up, but not created.
   */
  private async ensureFolder(path: string): Promise<SafPlace> {
    const known = this.documents.known(path);
    if (known) return known;
    const { treeUri, plugin } = this.calls;
    if (path === "") {
      const root = await this.documents.resolve("", this.priority());
      if (!root) throw new DOMException("Directory not found: ", "NotFoundError");
      return root;
    }
    assertCanonicalPath("write", path, "Vault write");
    const ensure = () => plugin.ensureDirs({ treeUri, path });
    const folder = await this.calls.run(ensure, { metric: "ensure_dirs", priority: this.priority() });
    // Asked for Notes where there is already a folder notes, a storage that ignores letter case
    // may answer with the latter. Files would then lie under another path than the one asked for.
    if (folder.path !== path) {
      throw new PathIdentityError({ operation: "write", requestedPath: path, actualPath: folder.path });
    }
    return this.documents.remember(path, folder.uri);
  }

  async deleteDir(path: string, { recursive }: VaultDeleteDirOptions = {}): Promise<void> {
    if (path === "") throw new Error("Cannot delete vault root");
    // A folder that isn't there passes like an empty one, and the removal below then does nothing.
    if (!recursive && (await this.documents.children(path, this.priority()))?.length) {
      throw new Error("Folder is not empty");
    }
    await this.remove(path);
    // remove() forgets the folder's own address; those of what was in it would otherwise stay
    // behind.
    this.documents.forgetFolder(path);
  }

  async rename(from: string, to: string, options: VaultCondition & VaultMoveOptions = {}): Promise<void> {
    // Also keeps the two turns below from being for the same path, where the inner one would wait
    // for the outer.
    if (from === to) return;
    assertCanonicalPath("rename", to, "Vault rename");
    // Always in the same order, so that two moves never wait for each other.
    const [first, second] = from < to ? [from, to] : [to, from];
    await this.turns.run(first, () => this.turns.run(second, () => this.move(from, to, options)));
  }

  /**
   * Moves by copying and then deleting, so a failure on the way leaves the source in place. A
   * change of letter case alone can't go this way where case doesn't count, as the copy would land
   * on its own source.
   */
  private async move(from: string, to: string, options: VaultCondition & VaultMoveOptions): Promise<void> {
    if (differsInCase(from, to)) {
      // A listing gives the names as they are stored, whereas a lookup of either spelling could
      // find the same file.
      const there = await this.statMany([from, to]);
      // Where both are there, letter case counts.
      if (there.has(from) && !there.has(to)) return this.changeCase(from, to);
    }
    const bytes = await this.readStored(from);
    if (!bytes) throw fileNotFoundError(from);
    if (options.isNew && (await this.statStored(to))) throw alreadyExistsError();
    await this.writeWhole(to, bytes, options);
    await this.remove(from);
  }

  async renameDir(from: string, to: string): Promise<void> {
    if (from === to) return;
    assertCanonicalPath("rename-dir", to, "Vault rename-dir");
    // The native rename takes a new name and no new parent.
    if (folderOf(from) !== folderOf(to)) throw new Error("SAF directory rename cannot move across folders");
    await (differsInCase(from, to) ? this.changeCase(from, to) : this.renameInPlace(from, to));
  }

  /**
   * Where letter case doesn't count, a document's own name is taken for it, so it gets there by way of another. That one
   * can be seen, should the application end on the way.
   */
  private async changeCase(from: string, to: string): Promise<void> {
    // For note.md to Note.md, this is the time in base 36, a hyphen and Note.md, in the same
    // folder.
    const between = joinPath(folderOf(to), `${Date.now().toString(36)}-${fileNameOf(to)}`);
    await this.renameInPlace(from, between);
    // When the second step fails, the old name is tried once more. Whether or not that works, the
    // caller gets the error of the second step.
    await this.renameInPlace(between, to).catch(async (error: unknown) => {
      await this.renameInPlace(between, from).catch(() => {});
      throw error;
    });
  }

  /**
   * Serves files as well as folders. A rename can change the addresses of a folder and all below
   * it, so those under both paths are forgotten before the new one is remembered.
   */
  private async renameInPlace(from: string, to: string): Promise<void> {
    const newName = fileNameOf(to);
    const stored = await this.documents.at(from, (place) => this.renameAt(place, newName), this.priority());
    if (!stored) throw new DOMException(`Directory not found: ${from}`, "NotFoundError");
    this.documents.forgetFolder(from);
    this.documents.forgetFolder(to);
    if (stored.name !== newName) {
      // Goes by the address from the answer, since the one from before the rename may lead nowhere
      // now.
      const place = { uri: stored.uri, treeUri: this.calls.treeUri, path: joinPath(folderOf(to), stored.name) };
      await this.renameAt(place, fileNameOf(from)).catch(() => {});
      throw otherName("rename-dir", to, stored.name);
    }
    this.documents.remember(to, stored.uri);
  }

  private renameAt(place: SafPlace, newName: string) {
    const rename = () => this.calls.plugin.rename({ ...place, newName });
    return this.calls.run(rename, { metric: "rename", priority: this.priority() });
  }

  stat(path: string): Promise<VaultFsStat | null> {
    return this.turns.run(path, () => this.statStored(path));
  }

  /**
   * Runs as urgent work unless a scope says otherwise. An answer without an entry becomes null,
   * which makes documents.at() look the path up afresh if the address was a known one.
   */
  protected async statStored(path: string): Promise<VaultFsStat | null> {
    metrics.counter(`fs.saf_stat_path_${classifySafStatPath(path)}`).inc();
    const priority = this.priority(IO_PRIORITY_FOREGROUND);
    const look = async (place: SafPlace) =>
      (await this.calls.run(() => this.calls.plugin.stat(place), { metric: "stat", priority })).entry ?? null;
    const document = await this.documents.at(path, look, priority);
    return document && statOf(document);
  }

  /** Lists each folder once, which takes less time than a look at each file. */
  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    // For 300 paths in 3 folders this makes 3 listings.
    const folders = [...new Set(paths.map(folderOf))];
    const found = new Map<string, VaultFsStat>();
    const listNext = async () => {
      // Two of these loops run side by side and take from the same array. No wait lies between the
      // test and the shift, so no folder is listed twice.
      for (let folder = folders.shift(); folder !== undefined; folder = folders.shift()) {
        // A folder that is missing counts as empty, so its paths are simply absent from the
        // result.
        const children = (await this.documents.children(folder, this.priority())) ?? [];
        for (const child of children) found.set(joinPath(folder, child.name), statOf(child));
      }
    };
    await Promise.all(Array.from({ length: LISTINGS_AT_ONCE }, listNext));
    // Keeps the order of the paths asked for and drops the other children. Names have to match
    // exactly, letter case included, which move() relies on.
    return new Map(
      paths.flatMap((path) => {
        const stat = found.get(path);
        return stat ? [[path, stat]] : [];
      }),
    );
  }

  /** Folders get another name, but no other place. */
  supportsNativeDirectoryMove(from?: string, to?: string): boolean {
    return from !== undefined && to !== undefined && folderOf(from) === folderOf(to);
  }

  canRepresentPath(path: string): boolean {
    return isAndroidPath(path);
  }

  initializeStorageHealth(): Promise<StorageAvailability> {
    return this.calls.initializeHealth();
  }

  probeStorageAvailability(): Promise<StorageAvailability> {
    return this.calls.health.probe();
  }

  storageAvailability(): StorageAvailability {
    return this.calls.health.current;
  }

  onStorageAvailabilityChange(listener: (availability: StorageAvailability) => void): () => void {
    return this.calls.health.onChange(listener);
  }

  /** The same storage, with all of its calls at one priority. */
  createIoPriorityScope(priority: number): this {
    // The new object inherits calls, documents and turns from this one, so a scope still waits its
    // turn behind writes made outside it. Its own `fixedPriority` hides the null of the original,
    // which stays as it is.
    return Object.create(this, { fixedPriority: { value: priority } });
  }

  createBackgroundIoScope(): this {
    return this.createIoPriorityScope(IO_PRIORITY_BACKGROUND);
  }

  /** Whether a change somewhere in the vault may well be the application's own. */
  isRecentAppSafActivityForRootMarker(): boolean {
    return this.calls.isRecentlyActive();
  }

  protected priority(usual = IO_PRIORITY_DEFAULT): number {
    // A scope's priority wins over the usual one of a method, be it higher or lower. A scope at 0
    // counts as set, too.
    return this.fixedPriority ?? usual;
  }
}

export function statOf({ isDirectory, size, lastModified }: SafDocument): VaultFsStat {
  return isDirectory ? FOLDER : { kind: "file", size, modifiedAt: lastModified };
}

function differsInCase(from: string, to: string): boolean {
  // Also true for two equal paths, which rename() and renameDir() have sorted out before.
  return folderOf(from) === folderOf(to) && from.toLowerCase() === to.toLowerCase();
}

/** Whether a file holds the beginning of a content, or all of it. */
export function isBeginning(stored: string, whole: string): boolean {
  // Compares bytes, because base64 of a beginning need not be the beginning of the base64: "a"
  // gives YQ== and "ab" gives YWI=.
  const [part, bytes] = [fromFileText(stored), fromFileText(whole)];
  return sameBytes(part, bytes.subarray(0, part.length));
}

/**
 * The return type `never` lets this stand as one branch of an expression whose other branch gives
 * bytes.
 */
function missing(path: string): never {
  throw fileNotFoundError(path);
}

function notVisible(path: string): PathIdentityError {
  const message = `SAF rename did not make ${path} visible at the exact requested path`;
  return new PathIdentityError({ operation: "rename", requestedPath: path, message });
}

export function otherName(operation: "write" | "rename-dir", path: string, actualName: string): PathIdentityError {
  return new PathIdentityError({ operation, requestedPath: path, requestedName: fileNameOf(path), actualName });
}
