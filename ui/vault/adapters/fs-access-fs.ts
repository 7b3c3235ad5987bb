/*
 * Keeps a vault in a folder that the browser hands out as handles. Paths are walked name by name
 * from the root in composed Unicode form, though the storage may hold a name in another form or
 * letter case. Writes normally fill a temporary file and move it into place under a lock shared by
 * the tabs. When an entry is missing from the root or a listing fails, the storage itself is
 * asked, so that a lost drive shows as an error and not as deleted files. Work that the browser
 * refuses is repeated once if the person agrees.
 */
import { atomicWrite } from "../../../shared/fs/atomic-write";
import {
  alreadyExistsError,
  fileNotFoundError,
  isErrorNamed,
  PathIdentityError,
  type PathIdentityOperation,
  vaultFolderGoneError,
} from "../../../shared/fs/errors";
import { isPortableVaultPath, joinPath, normalizeVaultFilename } from "../../../shared/fs/paths";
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
import { StorageHealth } from "../fs/storage-health";
import { checkNotCancelled, checkReadRequest, checkReadSize, checkReplaced } from "./checks";

type Folder = FileSystemDirectoryHandle;
type Entry = FileSystemHandle;

/** What some browsers offer beyond the standard. */
interface MovableHandle extends Entry {
  /**
   * Optional: files are copied and deleted where it is missing, while folders can't be renamed
   * there.
   */
  move?(folder: Folder, name: string): Promise<void>;
}

/**
 * One frozen object serves for all folders, whose size and time the browser doesn't tell.
 */
const FOLDER: VaultFsStat = Object.freeze({ kind: "dir", size: 0, modifiedAt: 0 });
/** To learn a file's size the browser has to open it. Not one after the other, and not a whole folder at once. */
const FILES_AT_ONCE = 32;
/** The browser copies what it reads and is given to write, and the window waits for that. */
const PART_BYTES = 4 * 1024 * 1024;

/** A vault in a folder to which the browser gives access. */
export class FsAccessFs implements IVaultFs {
  /**
   * Orders the writes of this object only; other tabs are held off by `exclusively`.
   */
  private readonly writeQueues = new WriteQueues();
  /** Under each listed folder, what its last listing left out because no path of ours may name it. */
  private readonly skippedByDir = new Map<string, readonly string[]>();
  private readonly health = new StorageHealth(() => this.askStorage());
  /** The vault has had our own records, so that it can't be empty. */
  private hasHadRecords = false;

  constructor(
    private readonly root: Folder,
    /** Hears of what is left out of a listing. */
    private readonly onUnreachable: (paths: readonly string[]) => void = () => {},
    /** Whether the person lets the application use the folder. May ask them once more. */
    private readonly isAllowed: () => Promise<boolean> = async () => true,
  ) {}

  /**
   * Folders still to be listed wait on a stack, so a recursive listing goes down the folder found
   * last first. A folder is yielded before what it holds. As a generator it fails for a missing
   * folder only when the first entry is asked for.
   */
  async *list(folder: string, { recursive = false }: VaultListOptions = {}): AsyncGenerator<VaultFsEntry> {
    const start = segmentsOf(folder);
    const pending = [{ handle: await this.resolveDir(folder), path: start.join("/") }];
    for (let next = pending.pop(); next; next = pending.pop()) {
      for await (const { entry, handle } of this.entriesOf(next.handle, next.path)) {
        yield entry;
        if (recursive && entry.kind === "dir") pending.push({ handle: handle as Folder, path: entry.path });
      }
    }
  }

  private async *entriesOf(folder: Folder, path: string) {
    // All names are gathered before the first entry is yielded, so a folder whose listing breaks
    // off halfway yields nothing instead of a part that looks complete.
    const handles: { readonly path: string; readonly handle: Entry }[] = [];
    const skipped: string[] = [];
    try {
      for await (const handle of folder.values()) {
        const child = joinPath(path, normalizeVaultFilename(handle.name));
        if (isPortableVaultPath(child)) handles.push({ path: child, handle });
        else skipped.push(child);
      }
    } catch (error) {
      // If the root is gone or refused, that error takes the place of this one.
      await this.requireRoot();
      throw error;
    }
    // Replaces what the last listing of this folder noted; where nothing is left out now, the old
    // note goes.
    if (skipped.length > 0) this.skippedByDir.set(path, skipped);
    else this.skippedByDir.delete(path);
    if (skipped.length > 0) this.onUnreachable(skipped);
    for (let start = 0; start < handles.length; start += FILES_AT_ONCE) {
      const some = handles.slice(start, start + FILES_AT_ONCE);
      // Seventy entries are opened in groups of 32, 32 and 6. One that disappears after it was
      // named gives null and is left out.
      const stats = await Promise.all(some.map(({ handle }) => statOf(handle).catch(nullIfMissing)));
      for (const [index, { path: child, handle }] of some.entries()) {
        const stat = stats[index];
        if (stat) yield { entry: { path: child, ...stat }, handle };
      }
    }
  }

  walk(root = ""): AsyncGenerator<VaultFsEntry> {
    return this.list(root, { recursive: true });
  }

  /** Every path that the latest listings left out. */
  unrepresentableEntries(): string[] {
    return [...this.skippedByDir.values()].flat().sort();
  }

  async read(path: string): Promise<VaultBytes> {
    return bytesOf(await this.openFile(path));
  }

  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    checkReadRequest(maxBytes, signal);
    const file = await this.openFile(path);
    // Comes before the content is read, so a file that is too large costs no memory. One of
    // exactly `maxBytes` passes.
    checkReadSize(file.size, maxBytes);
    const bytes = await bytesOf(file);
    // The reading itself can't be interrupted, so a signal given meanwhile is noticed here and the
    // bytes are dropped.
    checkNotCancelled(signal);
    return bytes;
  }

  private async openFile(path: string): Promise<File> {
    try {
      const handle = await this.findEntry(path);
      if (handle?.kind === "file") return await (handle as FileSystemFileHandle).getFile();
    } catch (error) {
      // Called for what it throws: a missing entry goes on to the error below, any other failure
      // leaves here.
      nullIfMissing(error);
    }
    throw fileNotFoundError(path);
  }

  writeNew(path: string, bytes: Uint8Array): Promise<void> {
    return this.enqueueWrite(path, async () => {
      // Spares writing the bytes in vain. It doesn't decide, since another tab may still create
      // the file; `isNew` has that looked at again under the lock.
      if (await this.stat(path)) throw alreadyExistsError();
      await this.writeWhole(path, bytes, { isNew: true });
    });
  }

  write(path: string, bytes: Uint8Array, condition?: VaultCondition): Promise<void> {
    return this.enqueueWrite(path, () => this.writeWhole(path, bytes, condition));
  }

  /** The browser writes beside the file and replaces it when all is there. */
  writeAtomicDirect(path: string, bytes: Uint8Array): Promise<void> {
    return this.enqueueWrite(path, () => this.exclusively([path], () => this.rawWrite(path, bytes)));
  }

  private async writeWhole(path: string, bytes: Uint8Array, options?: VaultCondition & VaultMoveOptions) {
    // A clash of letter case fails here, before a temporary file is written.
    await this.checkTarget(path, "write");
    const steps = {
      // The lock covers the last checks and the replacement, not the slow writing of the temporary
      // file.
      rename: (from: string, to: string) => this.exclusively([to], () => this.moveFile(from, to, "write", options)),
      delete: (temp: string) => this.removeFile(temp),
    };
    await atomicWrite(steps, (temp, data) => this.rawWrite(temp, data), path, bytes);
  }

  async rawWrite(path: string, bytes: Uint8Array): Promise<void> {
    const { folder, name } = await this.createParent(path, "write");
    // What is there already decides two things: under which stored name the file is opened, and
    // whether a failure may remove it.
    const present = await this.openChild(folder, name);
    if (present) this.assertExactHandleName(present, name, path, "write");
    // With the stored name, a file whose accents are kept as separate characters is opened again
    // and doesn't get a twin.
    const file = await this.use(() => folder.getFileHandle(present?.name ?? name, { create: true }));
    this.assertExactHandleName(file, name, path, "write");
    try {
      const stream = await this.use(() => file.createWritable());
      try {
        // Ten MiB go in parts of 4, 4 and 2 MiB. Without any bytes the loop does nothing, and
        // closing leaves an empty file.
        for (let at = 0; at < bytes.length; at += PART_BYTES) {
          await stream.write(bytes.subarray(at, at + PART_BYTES) as Uint8Array<ArrayBuffer>);
        }
        // The new content takes the place of the old only with the close; until then the file on
        // disk stays as it was.
        await stream.close();
      } catch (error) {
        // A failing abort must not hide why the write failed.
        await stream.abort().catch(() => {});
        throw error;
      }
    } catch (error) {
      // An empty file would look like one that somebody emptied.
      if (!present) await folder.removeEntry(name).catch(() => {});
      throw error;
    }
  }

  delete(path: string, condition?: VaultCondition): Promise<void> {
    return this.exclusively([path], () => this.removeFile(path, condition));
  }

  /**
   * Takes no lock itself. `moveFile` calls this while it holds one, and a second request for the
   * same name would wait for the first without end.
   */
  private async removeFile(path: string, condition?: VaultCondition): Promise<void> {
    const found = await this.findWithParent(path);
    // Nothing to delete counts as success, with or without a condition.
    if (!found) return;
    await checkReplaced(() => this.read(path), condition);
    await this.use(() => found.folder.removeEntry(found.handle.name)).catch(nullIfMissing);
  }

  async mkdir(path: string): Promise<void> {
    await this.createFolder(segmentsOf(path), path, "write");
  }

  async deleteDir(path: string, { recursive = false }: VaultDeleteDirOptions = {}): Promise<void> {
    // The root has no parent handle from which it could be removed.
    if (segmentsOf(path).length === 0) throw new Error("Cannot delete vault root");
    const found = await this.findWithParent(path);
    if (!found) return;
    const { folder, handle } = found;
    if (handle.kind !== "directory") throw new Error(`Not a folder: ${path}`);
    // Asks the folder itself and not `list`, so names that listings leave out also keep it from
    // being deleted.
    if (!recursive && !(await isEmpty(handle as Folder))) throw new Error("Folder is not empty");
    await this.use(() => folder.removeEntry(handle.name, { recursive })).catch(nullIfMissing);
  }

  rename(from: string, to: string, options?: VaultMoveOptions): Promise<void> {
    return this.exclusively([from, to], () => this.moveFile(from, to, "rename", options));
  }

  /**
   * Expects the caller to hold the lock on the target, because the checks and the move have to go
   * together.
   */
  private async moveFile(
    from: string,
    to: string,
    operation: PathIdentityOperation,
    { isNew, ...condition }: VaultCondition & VaultMoveOptions = {},
  ): Promise<void> {
    const source = (await this.findEntry(from)) as MovableHandle | null;
    if (source?.kind !== "file") throw fileNotFoundError(from);
    // A copy onto itself would end with deleting the file.
    if (segmentsOf(from).join("/") === segmentsOf(to).join("/")) return;
    // Passing the source along allows a change of letter case alone, where the target found is the
    // file being moved.
    await this.checkTarget(to, operation, source);
    if (isNew && (await this.stat(to))) throw alreadyExistsError();
    // The last look before the replacement: whoever has changed the target since the caller read
    // it is not overwritten.
    await checkReplaced(() => this.read(to), condition);
    const { folder, name } = await this.createParent(to, operation);
    const present = await this.openChild(folder, name);
    // Another file at the target is replaced under its stored name. If the storage finds the
    // source itself, as for `a.md` to `A.md` where case is ignored, the new name has to be used,
    // or nothing would change.
    const isReplaced = present !== null && !(await present.isSameEntry(source));
    try {
      if (source.move) return await source.move(folder, isReplaced ? present.name : name);
    } catch (error) {
      // If something is missing, a copy can't help. After other failures of the move the file is
      // copied instead.
      if (isErrorNamed(error, "NotFoundError")) throw error;
    }
    // Copied first and deleted after, so a failure in between leaves two files and not none.
    await this.rawWrite(to, await this.read(from));
    await this.removeFile(from);
  }

  async renameDir(from: string, to: string): Promise<void> {
    const source = (await this.findEntry(from, "rename-dir")) as MovableHandle | null;
    if (source?.kind !== "directory") throw fileNotFoundError(from);
    // There is no way by copying here, so callers can ask `supportsNativeDirectoryMove`
    // beforehand.
    if (!source.move) throw new Error("Directory rename is not supported by this browser filesystem");
    const { folder, name } = await this.createParent(to, "rename-dir");
    await source.move(folder, name);
  }

  supportsNativeDirectoryMove(): boolean {
    return typeof (this.root as MovableHandle).move === "function";
  }

  canRepresentPath(path: string): boolean {
    return isPortableVaultPath(path);
  }

  async stat(path: string): Promise<VaultFsStat | null> {
    // The root is answered for without asking the storage, so this says nothing about whether it
    // can be reached.
    if (segmentsOf(path).length === 0) return FOLDER;
    const handle = await this.findEntry(path);
    // The file may disappear between being found and being opened; that is null as well.
    return handle && statOf(handle).catch(nullIfMissing);
  }

  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const stats = new Map<string, VaultFsStat>();
    for (let start = 0; start < paths.length; start += FILES_AT_ONCE) {
      const some = paths.slice(start, start + FILES_AT_ONCE);
      const found = await Promise.all(some.map((path) => this.stat(path)));
      // Stored under the path as the caller wrote it. Paths with nothing there are left out of the
      // map.
      for (const [index, stat] of found.entries()) if (stat) stats.set(some[index]!, stat);
    }
    return stats;
  }

  /**
   * A storage that finds entries in any letter case hands back another file than was asked for. Whoever would write
   * there fails; for everybody else nothing is there.
   */
  assertExactHandleName(handle: Entry, name: string, path: string, operation?: PathIdentityOperation): void {
    // Both names are brought to one form first, so another way of storing accents doesn't count as
    // another name. If `A.md` is asked for and `a.md` found, a write fails with the identity
    // error, while `stat` gives null.
    const actualName = normalizeVaultFilename(handle.name);
    if (actualName === normalizeVaultFilename(name)) return;
    if (operation) throw new PathIdentityError({ operation, requestedPath: path, requestedName: name, actualName });
    throw new DOMException(`Exact vault path not found: ${path}`, "NotFoundError");
  }

  /** The folder of an entry that must be there. */
  async resolveParent(path: string): Promise<{ readonly folder: Folder; readonly name: string }> {
    const segments = segmentsOf(path);
    const name = segments.pop();
    if (name === undefined) throw new Error("Empty path");
    return { folder: await this.openFolder(segments, path), name };
  }

  resolveDir(path: string): Promise<Folder> {
    return this.openFolder(segmentsOf(path), path);
  }

  /** Writes of one file go one after the other. */
  async enqueueWrite<T>(path: string, operation: () => Promise<T>): Promise<T> {
    // The key is the normalized path, so both Unicode forms of a name share one queue.
    return this.writeQueues.run(segmentsOf(path).join("/"), operation);
  }

  /**
   * Changes files in one tab of this browser at a time: on a slow drive another one would write between the last look at a
   * file and its replacement.
   */
  private async exclusively<T>(paths: readonly string[], work: () => Promise<T>): Promise<T> {
    const locks = globalThis.navigator?.locks;
    // Without the browser's locks the work runs at once, and other tabs are not held off.
    if (!locks) return work();
    // A set, because moving a file onto itself would otherwise ask for one lock twice and wait for
    // itself. Two vaults whose folders have the same name share their locks, which costs no more
    // than some waiting.
    const names = new Set(paths.map((path) => `quimbel:create:${this.root.name}:${segmentsOf(path).join("/")}`));
    // In one order, so that two tabs never wait for each other.
    const run = [...names]
      .sort()
      .reduceRight<() => Promise<T>>((inner, name) => async () => locks.request(name, inner), work);
    // For `b.md` and `a.md` the lock on `a.md` is taken first, the one on `b.md` inside it, and
    // the work runs innermost.
    return run();
  }

  storageAvailability(): StorageAvailability {
    return this.health.current;
  }

  probeStorageAvailability(): Promise<StorageAvailability> {
    return this.health.probe();
  }

  onStorageAvailabilityChange(listener: (availability: StorageAvailability) => void): () => void {
    return this.health.onChange(listener);
  }

  private async askStorage(): Promise<StorageAvailability> {
    const since = Date.now();
    try {
      // Some drives leave an empty folder behind where they were connected.
      const isLeftBehind = (await isEmpty(this.root)) && this.hasHadRecords;
      // An empty root is fine for a vault that never showed our records, such as a new one.
      return isLeftBehind ? { kind: "temporarily-unavailable", since } : { kind: "available" };
    } catch (error) {
      // Any failure other than a missing folder is taken for lost permission.
      const isGone = isErrorNamed(error, "NotFoundError");
      return { kind: isGone ? "temporarily-unavailable" : "permission-lost", since };
    }
  }

  /** Where the whole folder is gone or refused, that is the failure: nobody may take its files for deleted. */
  private async requireRoot(): Promise<void> {
    // If the storage is available this returns, and the caller goes on with its own finding or
    // error.
    const { kind } = await this.health.probe();
    if (kind === "temporarily-unavailable") throw vaultFolderGoneError();
    if (kind !== "available") throw this.refusal();
  }

  private refusal(): Error {
    const message = `The browser no longer lets Quimbel use the folder “${this.root.name}”.`;
    // Carries the name of the browser's own refusal, so that it can be recognized in the same way.
    return Object.assign(new Error(message), { name: "NotAllowedError" });
  }

  /** Does something with a handle, also where the person has to allow that once more. */
  private async use<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (error) {
      if (!isErrorNamed(error, "NotAllowedError")) throw error;
      if (!(await this.isAllowed())) {
        this.health.set({ kind: "permission-lost", since: Date.now() });
        throw this.refusal();
      }
      this.health.set({ kind: "available" });
      // Repeated once only; a second refusal goes to the caller. The work therefore has to be
      // something that can be started again from the beginning.
      return work();
    }
  }

  private async openChild(folder: Folder, name: string, probably?: Entry["kind"]): Promise<Entry | null> {
    const entry = await this.use(() => openChild(folder, name, probably));
    // Deeper folders need no check of their own, since every path starts with an entry of the
    // root. Only there is something missing a reason to doubt the storage.
    if (folder !== this.root) return entry;
    if (!entry) await this.requireRoot();
    else if (name === ".quimbel") this.hasHadRecords = true;
    return entry;
  }

  private async openFolder(segments: readonly string[], path: string): Promise<Folder> {
    let folder = this.root;
    for (const name of segments) {
      const next = await this.openChild(folder, name, "directory");
      // A file where a folder is expected counts as not found, too.
      if (next?.kind !== "directory") throw fileNotFoundError(path);
      this.assertExactHandleName(next, name, path);
      folder = next as Folder;
    }
    return folder;
  }

  private async createFolder(segments: readonly string[], path: string, operation: PathIdentityOperation) {
    let folder = this.root;
    for (const name of segments) {
      const present = await this.openChild(folder, name, "directory");
      const parent = folder;
      // Opens a folder that exists under its stored name and makes one that doesn't. A file of
      // that name makes this fail.
      const next = await this.use(() => parent.getDirectoryHandle(present?.name ?? name, { create: true }));
      // Checked at each level, so nothing is created below a folder that differs in letter case.
      this.assertExactHandleName(next, name, path, operation);
      folder = next;
    }
    return folder;
  }

  private async createParent(path: string, operation: PathIdentityOperation) {
    const segments = segmentsOf(path);
    const name = segments.pop();
    if (name === undefined) throw new Error("Empty path");
    return { folder: await this.createFolder(segments, path, operation), name };
  }

  private async findWithParent(path: string, operation?: PathIdentityOperation) {
    try {
      const { folder, name } = await this.resolveParent(path);
      const handle = await this.openChild(folder, name);
      if (handle) this.assertExactHandleName(handle, name, path, operation);
      return handle && { folder, handle };
    } catch (error) {
      // A missing parent means the same as a missing entry. A lost or refused root still fails.
      return nullIfMissing(error);
    }
  }

  private async findEntry(path: string, operation?: PathIdentityOperation): Promise<Entry | null> {
    return (await this.findWithParent(path, operation))?.handle ?? null;
  }

  /** Fails where what stands under a path has its name in another letter case, unless that is what moves. */
  private async checkTarget(path: string, operation: PathIdentityOperation, moving?: Entry): Promise<void> {
    const segments = segmentsOf(path);
    let folder = this.root;
    for (const [index, name] of segments.entries()) {
      const next = await this.openChild(folder, name);
      // From here on nothing exists yet, so no name can clash.
      if (!next) return;
      // Only the last name can be the moving file; the folders above it have to match exactly.
      const isMoving = index === segments.length - 1 && moving && (await next.isSameEntry(moving));
      if (!isMoving) this.assertExactHandleName(next, name, path, operation);
      if (next.kind !== "directory") return;
      folder = next as Folder;
    }
  }
}

/**
 * Gives the names of a path in composed form, and none for the root. Paths such as `a//b`, `/a` or
 * `../a` throw, so no walk leaves the vault.
 */
function segmentsOf(path: string): string[] {
  if (path === "") return [];
  const segments = path.normalize("NFC").split("/");
  if (segments.some((name) => name === "" || name === "." || name === "..")) {
    throw new TypeError("Vault path must be normalized and remain inside the vault.");
  }
  return segments;
}

/** An entry of a folder, in whichever Unicode form its name is stored. What it probably is gets asked for first. */
async function openChild(folder: Folder, name: string, probably: Entry["kind"] = "file"): Promise<Entry | null> {
  // The set drops the second form where both are alike: `a.md` is looked up once, a name with an
  // accent in both forms.
  for (const form of new Set([name, name.normalize("NFD")])) {
    // Asking for the wrong kind fails with a mismatch, which counts as missing and leads to the
    // other way. The likely kind goes first to save that call.
    const ways = [() => folder.getFileHandle(form), () => folder.getDirectoryHandle(form)];
    for (const open of probably === "file" ? ways : ways.reverse()) {
      const entry = await open().catch(nullIfMissing);
      if (entry) return entry;
    }
  }
  return null;
}

async function bytesOf(file: File): Promise<VaultBytes> {
  if (file.size <= PART_BYTES) return new Uint8Array(await file.arrayBuffer());
  const bytes = new Uint8Array(file.size);
  for (let at = 0; at < bytes.length; at += PART_BYTES) {
    // A slice ends at the end of the file, so the last part may be shorter: 10 MiB are read as 4,
    // 4 and 2.
    bytes.set(new Uint8Array(await file.slice(at, at + PART_BYTES).arrayBuffer()), at);
  }
  return bytes;
}

async function statOf(handle: Entry): Promise<VaultFsStat> {
  if (handle.kind === "directory") return FOLDER;
  const { size, lastModified } = await (handle as FileSystemFileHandle).getFile();
  return { kind: "file", size, modifiedAt: lastModified };
}

async function isEmpty(folder: Folder): Promise<boolean> {
  // One name is enough to know, so a large folder isn't read through.
  return (await folder.keys().next()).done === true;
}

/** For a caught error: nothing of that name, or a folder in place of a file, is no failure. */
function nullIfMissing(error: unknown): null {
  if (isErrorNamed(error, "NotFoundError") || isErrorNamed(error, "TypeMismatchError")) return null;
  throw error;
}
