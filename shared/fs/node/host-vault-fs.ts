import fs from "node:fs";
import { join, sep } from "node:path";
import { promisify } from "node:util";
import { WriteQueues } from "../../write-queues";
import { atomicWrite } from "../atomic-write";
import {
  alreadyExistsError,
  fileChangedError,
  fileNotFoundError,
  readCancelledError,
  readOnlyFileError,
} from "../errors";
import { folderOf, isPortableVaultPath, joinPath, splitPath } from "../paths";
import { tempName } from "../temp-names";
import type {
  FileReading,
  IVaultFs,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
  VaultNewFileOptions,
  VaultWriteOptions,
  VaultWriterGrant,
} from "../types";
import { MAX_READ_MANY_FILE_BYTES, MAX_SUMMARIZED_FILE_BYTES } from "../types";
import { onceLetGo } from "./held-files";
import { HeldFolder, missingError } from "./held-folder";
import { codeOf, type EntryStats, isMissing } from "./lstat-many";
import { readInThread, summarizeInThread } from "./read-threads";
import { contentOf, mayHoldReplaced, ReplacedFile } from "./replaced-file";
import { isRefusal, statEntries, VaultPathIdentityError, VaultTree } from "./vault-tree";
import { type WriteJob, writeInThread } from "./write-threads";
import { acquireSqliteWriterGrant } from "./writer-grant";

const fsync = promisify(fs.fsync);
const lstat = promisify(fs.lstat);
const open = promisify(fs.open);
const readdir = promisify(fs.readdir);
const rename = promisify(fs.rename);
const rmdir = promisify(fs.rmdir);
const unlink = promisify(fs.unlink);
const readInto = promisify(fs.read);
const writeFrom = promisify(fs.write);

/** The most that the system reads in one call. */
const MAX_READ_BYTES = 2 ** 30;
/** How many folders of a tree are read at once. */
const FOLDERS_AT_ONCE = 8;
/** From so many writes at once on, threads help. */
const MANY_WRITES = 4;
/** Larger files keep the disk busy by themselves, and would have to be copied for a thread. */
const MAX_THREAD_BYTES = 256 * 1024;
/** What file systems without hard links answer to a new one. */
const NO_HARD_LINKS: ReadonlySet<unknown> = new Set(["EPERM", "ENOTSUP", "EOPNOTSUPP", "ENOSYS", "EISDIR"]);

/**
 * The host's way to the files of an open vault. A path that leads through a link, or to a name stored in another
 * letter case, fails with `VaultPathIdentityError`; one that leads out of the vault with a `TypeError`.
 */
export class HostVaultFs implements IVaultFs {
  private readonly tree: VaultTree;
  /** Each change of a file compares with what the one before has left, whichever thread makes it. */
  private readonly changes = new WriteQueues();
  private writes = 0;

  /** `root` is a real path. `noteSummaries` is the module with the function for `summarizeMany`. */
  constructor(
    readonly root: string,
    private readonly noteSummaries?: string,
  ) {
    this.tree = new VaultTree(root);
  }

  get rootInode(): number {
    return this.tree.rootInode;
  }

  list(folder: string, options: VaultListOptions = {}): AsyncGenerator<VaultFsEntry> {
    return this.entries(folder, options.recursive === true, options.includeSymbolicLinks === true);
  }

  walk(root = ""): AsyncGenerator<VaultFsEntry> {
    return this.entries(root, true, false);
  }

  read(path: string): Promise<VaultBytes> {
    return this.readBounded(path, Number.MAX_SAFE_INTEGER);
  }

  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    if (!Number.isSafeInteger(maxBytes) || maxBytes < 0) {
      throw new TypeError("maxBytes must be a non-negative safe integer");
    }
    const checkSignal = () => {
      if (signal?.aborted) throw readCancelledError();
    };
    checkSignal();
    const handle = await this.tree.openFile(path).catch((error) => {
      throw isMissing(error) ? fileNotFoundError(path) : error;
    });
    try {
      const stats = fs.fstatSync(handle);
      if (!stats.isFile()) throw fileNotFoundError(path);
      if (stats.size > maxBytes) throw new RangeError(`File exceeds the ${maxBytes}-byte read limit`);
      const bytes = new Uint8Array(stats.size);
      for (let at = 0; at < bytes.length; ) {
        checkSignal();
        const { bytesRead } = await readInto(handle, bytes, at, Math.min(bytes.length - at, MAX_READ_BYTES), at);
        if (bytesRead === 0) throw new DOMException(`File changed while reading: ${path}`, "NotFoundError");
        at += bytesRead;
      }
      return bytes;
    } finally {
      fs.closeSync(handle);
    }
  }

  async readMany(paths: readonly string[]): Promise<(FileReading | null)[]> {
    return readInThread(await this.placesOf(paths), MAX_READ_MANY_FILE_BYTES);
  }

  async summarizeMany(paths: readonly string[]): Promise<readonly unknown[] | null> {
    const summaries = await this.summarizeManyAsJson(paths);
    return summaries?.map((text) => text && (JSON.parse(new TextDecoder().decode(text)) as unknown)) ?? null;
  }

  /** The same for whoever passes it on. `before` leaves out files that have changed since. */
  async summarizeManyAsJson(paths: readonly string[], before = Infinity): Promise<(VaultBytes | null)[] | null> {
    if (this.noteSummaries === undefined) return null;
    const places = await this.placesOf(paths);
    return summarizeInThread({ places, paths, module: this.noteSummaries, before }, MAX_SUMMARIZED_FILE_BYTES);
  }

  /** Where files lie that a thread reads: of all else it says nothing. */
  private async placesOf(paths: readonly string[]): Promise<string[]> {
    // The path of a whole disk ends in one already.
    const folder = this.root.endsWith(sep) ? this.root : this.root + sep;
    // A thread takes a name for right that is stored in another letter case.
    const found = (await this.tree.ignoresCase()) ? await this.statMany(paths) : null;
    // Not joined: ".." must stay in a path, so that it is never the real one.
    return paths.map((path) => folder + (found?.has(path) === false ? "" : path.replaceAll("/", sep)));
  }

  async writeNew(path: string, bytes: Uint8Array, { onWritten }: VaultNewFileOptions = {}): Promise<void> {
    await this.checkNewName(path);
    const stat = await this.writeInTurn(path, bytes, { isNew: true }, () =>
      this.tree.at(path, { createParents: true }, async ({ folder, name, at, stats }) => {
        if (stats) throw alreadyExistsError();
        const temp = folder.entry(tempName(name, bytes.byteLength));
        try {
          await createFlushed(temp, bytes);
          // Unlike a rename, a link never replaces what somebody else has put there meanwhile.
          await fs.promises.link(temp, at).catch((error) => {
            if (!NO_HARD_LINKS.has(codeOf(error))) throw error;
            // Then only a crash right now can leave the file unfinished.
            return createFlushed(at, bytes);
          });
        } catch (error) {
          throw codeOf(error) === "EEXIST" ? alreadyExistsError() : error;
        } finally {
          await unlink(temp).catch(() => {});
        }
        await folder.flush();
        return onWritten ? describe(await lstat(at).catch(() => null)) : null;
      }),
    );
    if (stat) onWritten?.(stat);
  }

  async write(path: string, bytes: Uint8Array, { replaces, onWritten }: VaultWriteOptions = {}): Promise<void> {
    await this.checkNewName(path);
    const stat = await this.writeInTurn(path, bytes, { isNew: false, ...(replaces && { replaces }) }, () =>
      this.replace(path, bytes, replaces),
    );
    if (stat) onWritten?.(stat);
  }

  async allowWriting(path: string): Promise<void> {
    await this.tree.checkSpelling(path);
    await this.tree.at(path, {}, async ({ at, stats }) => {
      if (stats && isReadOnly(stats)) await fs.promises.chmod(at, (stats.mode & 0o777) | 0o200);
    });
  }

  async delete(path: string, { replaces }: VaultCondition = {}): Promise<void> {
    await this.tree.checkSpelling(path);
    const remove = () =>
      this.tree.at(path, {}, ({ at, stats }) =>
        onceLetGo(() => {
          if (!replaces || !stats) return unlink(at);
          ReplacedFile.open(at, replaces).close();
          fs.unlinkSync(at);
        }),
      );
    await ignoreMissing(this.changes.run(path, remove));
  }

  async mkdir(path: string): Promise<void> {
    await this.checkNewName(path);
    await this.tree.createFolder(path);
  }

  async deleteDir(path: string, options: VaultDeleteDirOptions = {}): Promise<void> {
    if (path === "") throw new Error("Cannot delete vault root");
    await this.tree.checkSpelling(path);
    await ignoreMissing(
      this.tree.at(path, {}, ({ at }) => (options.recursive === true ? removeTree(at) : removeEmpty(at))),
    );
  }

  async rename(from: string, to: string, { isNew = false }: VaultMoveOptions = {}): Promise<void> {
    const caseOnly = from !== to && from.toLowerCase() === to.toLowerCase();
    // Where letter case doesn't count, the entry itself is found under its new name.
    const findsItself = caseOnly && (await this.tree.ignoresCase());
    await this.tree.checkSpelling(from);
    await this.checkNewName(to, caseOnly ? folderOf(to) : to);
    const move = () =>
      this.tree.at(from, {}, (source) =>
        this.tree.at(to, { createParents: true, anyCase: caseOnly }, async ({ folder, name, at }) => {
          await onceLetGo(() => {
            if (!isNew) return rename(source.at, at);
            // Nobody can come in between.
            if (!findsItself && fs.lstatSync(at, { throwIfNoEntry: false })) throw alreadyExistsError();
            fs.renameSync(source.at, at);
          });
          if (findsItself && !(await readdir(folder.entry())).includes(name)) {
            // Some systems take such a rename for done. The name on the way tells a later start where the file belongs.
            const between = folder.entry(tempName(name));
            await rename(source.at, between);
            await rename(between, at).catch(async (error) => {
              await rename(between, source.at).catch(() => {});
              throw error;
            });
          }
          await folder.flush();
        }),
      );
    // Always in the same order, so that two never wait for each other.
    const [first, second] = from < to ? [from, to] : [to, from];
    await this.changes.run(first, () => (first === second ? move() : this.changes.run(second, move)));
  }

  renameDir(from: string, to: string): Promise<void> {
    return this.rename(from, to);
  }

  async stat(path: string): Promise<VaultFsStat | null> {
    try {
      return await this.tree.at(path, {}, async ({ stats }) => describeWhole(stats));
    } catch (error) {
      if (isMissing(error)) return null;
      throw error;
    }
  }

  /** Leaves out every path that doesn't name its entry exactly. */
  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const folders = new Map<string, string[]>();
    for (const path of paths) {
      const { subdir: folder, filename: name } = splitPath(path);
      const names = folders.get(folder);
      if (names) names.push(name);
      else folders.set(folder, [name]);
    }
    const found = new Map<string, VaultFsStat>();
    await inTurns([...folders], FOLDERS_AT_ONCE, async ([folder, names]) => {
      const all = await this.tree.atMany(folder, names).catch((error) => {
        if (isMissing(error) || isRefusal(error)) return [];
        throw error;
      });
      all.forEach((stats, index) => {
        const stat = describeWhole(stats);
        if (stat) found.set(joinPath(folder, names[index] as string), stat);
      });
    });
    // In the order asked for, whichever folder answered first.
    const inOrder = new Map<string, VaultFsStat>();
    for (const path of paths) {
      const stat = found.get(path);
      if (stat) inOrder.set(path, stat);
    }
    return inOrder;
  }

  /** Where an existing entry lies, for those outside the port who must reach it. */
  realPath(vaultPath: string): Promise<string> {
    return this.tree.at(vaultPath, {}, async ({ folder, name, stats }) => {
      if (!stats) throw missingError(vaultPath);
      return join(await folder.realPath(), name);
    });
  }

  supportsNativeDirectoryMove(): boolean {
    return true;
  }

  canRepresentPath(path: string): boolean {
    return process.platform !== "win32" || isPortableVaultPath(path);
  }

  acquireWriterGrant(): Promise<VaultWriterGrant | null> {
    return acquireSqliteWriterGrant(this.root);
  }

  /**
   * Writes a file once nothing else of ours changes it: in a thread where many are written at once, else by `write`.
   * Gives what the file is now, if that is known.
   */
  private async writeInTurn(
    path: string,
    bytes: Uint8Array,
    how: Pick<WriteJob, "isNew" | "replaces">,
    write: () => Promise<VaultFsStat | null>,
  ): Promise<VaultFsStat | null> {
    this.writes += 1;
    try {
      return await this.changes.run(path, async () => {
        const isOneOfMany = this.writes >= MANY_WRITES && bytes.length <= MAX_THREAD_BYTES;
        // Only the ordinary way looks for names in other letter case.
        if (!isOneOfMany || (await this.tree.ignoresCase())) return write();
        this.tree.requireRoot();
        const { subdir, filename: name } = splitPath(path);
        const folder = subdir === "" ? this.root : `${this.root}/${subdir}`;
        const job = { root: this.root, folder, name, tempName: tempName(name, bytes.byteLength), bytes, ...how };
        const answer = await writeInThread(job);
        if (answer?.replaced !== undefined && how.replaces) {
          const replaced = new ReplacedFile(answer.replaced, how.replaces);
          await this.bringBackIfChanged(path, replaced, bytes).finally(() => replaced.close());
        }
        if (answer?.hasMoved) throw new VaultPathIdentityError(subdir);
        return answer ? answer.stat : write();
      });
    } finally {
      this.writes -= 1;
    }
  }

  /** The ordinary way to write a file. */
  private async replace(
    path: string,
    bytes: Uint8Array,
    replaces: VaultCondition["replaces"],
  ): Promise<VaultFsStat | null> {
    // Its folder may be gone too, and is not to come back. The first look is quick, the second knows Unicode forms.
    if (replaces && !fs.existsSync(join(this.root, path)) && !(await this.stat(path))) throw fileChangedError();
    const held: { file?: ReplacedFile } = {};
    try {
      const stat = await this.tree.at(path, { createParents: true }, async ({ folder, name, stats }) => {
        // The system would let it go, since another file takes its place.
        if (stats && isReadOnly(stats)) throw readOnlyFileError();
        const mayHold = replaces !== undefined && mayHoldReplaced(folder.entry());
        const inFolder = {
          rename: (from: string, to: string) =>
            onceLetGo(() => {
              if (!replaces) return rename(folder.entry(from), folder.entry(to));
              const there = ReplacedFile.open(folder.entry(to), replaces);
              if (mayHold) held.file = there;
              else there.close();
              fs.renameSync(folder.entry(from), folder.entry(to));
            }),
          delete: (temp: string) => unlink(folder.entry(temp)),
        };
        await atomicWrite(inFolder, (temp, data) => createFlushed(folder.entry(temp), data, stats?.mode), name, bytes);
        await folder.flush();
        return describe(await lstat(folder.entry(name)).catch(() => null));
      });
      if (held.file) await this.bringBackIfChanged(path, held.file, bytes);
      return stat;
    } finally {
      held.file?.close();
    }
  }

  /**
   * Another program that had the replaced file open may have written into it in the last moment. Then that file is
   * put back, and the caller, who still has its own bytes, hears of it.
   */
  private async bringBackIfChanged(path: string, replaced: ReplacedFile, written: Uint8Array): Promise<void> {
    if (!replaced.hasChanged()) return;
    for (let there = written; replaced.hasChanged(); ) {
      const back = replaced.read();
      await this.replace(path, back, contentOf(there));
      there = back;
    }
    throw fileChangedError();
  }

  /**
   * Windows takes some names for other things than files: what is written to "a:b" goes where no listing shows it, and
   * to "nul" nowhere.
   */
  private async checkNewName(path: string, spelling = path): Promise<void> {
    if (!this.canRepresentPath(path)) throw new Error("Windows can't store a file or folder of this name.");
    await this.tree.checkSpelling(spelling);
  }

  /** Folders come before their contents; the one found last is read next. */
  private async *entries(root: string, recursive: boolean, links: boolean): AsyncGenerator<VaultFsEntry> {
    const waiting: { readonly path: string; entries?: Promise<readonly VaultFsEntry[]> }[] = [{ path: root }];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const entries = await (next.entries ?? this.readFolder(next.path, next.path === root, links));
      if (recursive) {
        for (const entry of entries) if (entry.kind === "dir") waiting.push({ path: entry.path });
        for (const ahead of waiting.slice(-FOLDERS_AT_ONCE)) {
          ahead.entries ??= this.readFolder(ahead.path, false, links);
          // Whoever comes to it hears of its failure; a caller that stopped before doesn't care.
          ahead.entries.catch(() => {});
        }
      }
      yield* entries;
    }
  }

  private async readFolder(path: string, mustExist: boolean, links: boolean): Promise<readonly VaultFsEntry[]> {
    try {
      return await this.tree.inFolder(path, { isListed: !mustExist }, async (folder) => {
        const { all, doubles } = withoutDoubles(await readdir(folder.entry(), { withFileTypes: true }));
        const files = all.filter(
          (entry) => entry.isFile() || (links && entry.isSymbolicLink()) || mayBeUnreachable(entry),
        );
        const stats = new Map<string, EntryStats | null>();
        for (const file of await statEntries(
          folder,
          files.map((entry) => entry.name),
        ))
          stats.set(file.name, file.stats);

        const entries = doubles.map(({ name }) => unreachableEntry(joinPath(path, name)));
        for (const entry of all) {
          const entryPath = joinPath(path, entry.name.normalize("NFC"));
          if (mayBeUnreachable(entry) && !stats.get(entry.name)) {
            entries.push(unreachableEntry(entryPath));
            continue;
          }
          const stat = entry.isDirectory() ? FOLDER : describe(stats.get(entry.name));
          if (stat) entries.push({ path: entryPath, ...stat });
        }
        return entries;
      });
    } catch (error) {
      // Gone since its own folder was read, or closed to this user, like the folder that repaired files go to at the
      // top of a disk. The rest of the vault is there all the same.
      const closed = codeOf(error) === "EACCES" || codeOf(error) === "EPERM";
      if (!mustExist && (closed || isMissing(error) || isRefusal(error))) return [];
      throw isMissing(error) ? fileNotFoundError(path) : error;
    }
  }
}

const FOLDER: VaultFsStat = { kind: "dir", size: 0, modifiedAt: 0 };

/** Node reads what isn't UTF-8 as this character, and no longer finds the entry by the name that it gives. */
function mayBeUnreachable({ name }: fs.Dirent): boolean {
  return name.includes("\uFFFD");
}

/** `null` for what is neither file, folder nor link. */
function describe(stats: EntryStats | null | undefined): VaultFsStat | null {
  if (stats?.isDirectory()) return FOLDER;
  if (!stats?.isFile() && !stats?.isSymbolicLink()) return null;
  const { size, mtimeMs: modifiedAt, ctimeMs: changedAt, ino: inode } = stats;
  const file = { kind: "file", size, modifiedAt, changedAt, inode } as const;
  return stats.isFile() ? file : { ...file, symbolicLink: true };
}

/** With what lists leave out. */
function describeWhole(stats: EntryStats | null | undefined): VaultFsStat | null {
  const stat = describe(stats);
  return stat && stats?.birthtimeMs ? { ...stat, createdAt: stats.birthtimeMs } : stat;
}

function unreachableEntry(path: string): VaultFsEntry {
  return { path, kind: "file", size: 0, modifiedAt: 0, unreachable: true };
}

/** Of two names that differ only in Unicode form, a path reaches one. The others are the doubles. */
function withoutDoubles(entries: fs.Dirent[]): { readonly all: fs.Dirent[]; readonly doubles: fs.Dirent[] } {
  const isComposed = (name: string) => name === name.normalize("NFC");
  if (entries.every((entry) => isComposed(entry.name))) return { all: entries, doubles: [] };
  const names = new Set(entries.map((entry) => entry.name));
  const isDouble = ({ name }: fs.Dirent) => !isComposed(name) && names.has(name.normalize("NFC"));
  return { all: entries.filter((entry) => !isDouble(entry)), doubles: entries.filter(isDouble) };
}

/** Creates a file and has its bytes on stable storage before it returns. A file it can't finish is gone again. */
async function createFlushed(path: string, bytes: Uint8Array, mode?: number): Promise<void> {
  const handle = await open(path, "wx");
  try {
    if (mode !== undefined) keepMode(handle, mode);
    for (let at = 0; at < bytes.length; ) {
      at += (await writeFrom(handle, bytes, at, bytes.length - at)).bytesWritten;
    }
    await fsync(handle);
  } catch (error) {
    await unlink(path).catch(() => {});
    throw error;
  } finally {
    fs.closeSync(handle);
  }
}

/** A private file stays private when it is replaced. */
function keepMode(handle: number, mode: number): void {
  if (((fs.fstatSync(handle).mode ^ mode) & 0o777) === 0) return;
  try {
    fs.fchmodSync(handle, mode & 0o777);
  } catch {
    // Some file systems keep no modes.
  }
}

/** macOS puts it into every folder that it shows, and makes it anew. */
const FINDER_FILE = ".DS_Store";

/** Removes a folder that is empty to people, or it would stay in their tree for ever. */
async function removeEmpty(path: string): Promise<void> {
  try {
    return await rmdir(path);
  } catch (error) {
    const folder = await HeldFolder.open(path, { followLink: false });
    try {
      if (!holdsOnly(folder.entry(), FINDER_FILE)) throw error;
      await unlink(folder.entry(FINDER_FILE));
    } finally {
      folder.close();
    }
  }
  await rmdir(path);
}

/** Looks at two entries at most: whoever empties a folder of thousands of files asks after each. */
function holdsOnly(path: string, name: string): boolean {
  const entries = fs.opendirSync(path, { bufferSize: 2 });
  try {
    return entries.readSync()?.name === name && entries.readSync() === null;
  } finally {
    entries.closeSync();
  }
}

/** Removes a folder with all it holds, and never what a link in it leads to. */
async function removeTree(path: string): Promise<void> {
  const folder = await HeldFolder.open(path, { followLink: false });
  try {
    const entries = await readdir(folder.entry(), { withFileTypes: true });
    for (const entry of entries) {
      const at = folder.entry(entry.name);
      await ignoreMissing(entry.isDirectory() ? removeTree(at) : unlink(at));
    }
  } finally {
    folder.close();
  }
  await rmdir(path);
}

async function ignoreMissing(work: Promise<void>): Promise<void> {
  await work.catch((error) => {
    if (!isMissing(error)) throw error;
  });
}

/** Works on a few items at a time. */
async function inTurns<T>(items: readonly T[], atOnce: number, work: (item: T) => Promise<void>): Promise<void> {
  let next = 0;
  const lane = async () => {
    while (next < items.length) await work(items[next++] as T);
  };
  await Promise.all(Array.from({ length: atOnce }, lane));
}

function isReadOnly(stats: Pick<fs.Stats, "mode">): boolean {
  return (stats.mode & 0o222) === 0;
}
