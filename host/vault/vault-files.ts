import { open } from "node:fs/promises";
import { PROGRAM_START_BYTES, startsLikeProgram } from "../../shared/asset-viewer-registry/open-elsewhere";
import { PathIdentityError } from "../../shared/fs/errors";
import type { LastWords } from "../../shared/fs/last-words";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { VaultPathIdentityError } from "../../shared/fs/node/vault-tree";
import { isInFolder, joinPath } from "../../shared/fs/paths";
import type {
  FileReading,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
  VaultWatchEvent,
  VaultWriterGrant,
} from "../../shared/fs/types";
import { MAX_READ_MANY_FILE_BYTES, MAX_READ_MANY_PATHS } from "../../shared/fs/types";
import { writeAndLook, writeNewAndLook } from "../../shared/fs/write-and-look";
import { writeLastWords } from "../../shared/fs/write-last-words";
import { NotesAhead } from "./notes-ahead";
import { RecursiveWatcher } from "./recursive-watcher";
import { Turns } from "./turns";
import { normalizeVaultPath } from "./vault-path";

const MAX_STAT_PATHS = 100_000;
/** Fewer files are read sooner than a thread starts. */
const MIN_PATHS_FOR_THREAD = 16;
/** How many files of all batches are read at once; each takes up to three of the open files that the system grants. */
const BATCHED_READS_AT_ONCE = 128;

/** Where the window keeps its index. */
const INDEX_FILE = ".quimbel/index.json";
/** A folder of old texts for each note. Only the application writes there, and nobody waits to hear of it. */
const HISTORY_FOLDER = ".quimbel/versions";

/** Watches one folder tree for one subscriber. */
export interface TreeWatcher {
  subscribe(root: string, listener: (event: VaultWatchEvent) => void): Promise<() => void>;
}

export interface VaultFilesPorts {
  readonly watcherFactory?: () => TreeWatcher;
  /** Whether a file may be handed to another application. Without an answer, none may. */
  readonly isExternallyOpenable?: (path: string) => { readonly eligible: boolean };
  /** The module that makes of notes what the interface's index keeps of them. Without it, the interface reads them. */
  readonly noteSummaries?: string;
}

/** What the host asks of an open vault's files, whichever process serves them. */
export type ServedFiles = Omit<{ [Key in keyof VaultFiles]: VaultFiles[Key] }, "fs">;

/**
 * The files of one open vault, for callers that aren't trusted: every argument is checked, and a name that meets an
 * existing entry only in another letter case or through a link never reaches it.
 */
export class VaultFiles {
  readonly fs: HostVaultFs;
  /** Whether the folder has stopped to answer, so that calls fail at once. */
  readonly isSilent: boolean = false;
  private readonly watchers = new Set<() => void>();
  private readonly written = new Set<string>();
  private readonly batchedReads = new Turns(BATCHED_READS_AT_ONCE);
  private ahead: NotesAhead | null = null;
  private closed = false;

  /** `root` is a real path. */
  constructor(
    readonly root: string,
    private readonly ports: VaultFilesPorts = {},
  ) {
    this.fs = new HostVaultFs(root, ports.noteSummaries);
  }

  /** The system's number for the folder, which the place of a disk that is gone doesn't have. */
  get inode(): number {
    return this.fs.rootInode;
  }

  list(folder: unknown, options: VaultListOptions = {}): Promise<VaultFsEntry[]> {
    const path = normalizeVaultPath(folder, true);
    return reading(path, () => collect(this.fs.list(path, options)));
  }

  walk(root: unknown): Promise<VaultFsEntry[]> {
    const path = normalizeVaultPath(root, true);
    return reading(path, () => collect(this.fs.walk(path)));
  }

  read(file: unknown): Promise<VaultBytes> {
    const path = normalizeVaultPath(file);
    return reading(path, () => this.fs.read(path));
  }

  readBounded(file: unknown, maxBytes: unknown): Promise<VaultBytes> {
    const path = normalizeVaultPath(file);
    if (!Number.isSafeInteger(maxBytes) || (maxBytes as number) < 0) {
      throw new TypeError("maxBytes must be a non-negative safe integer.");
    }
    return reading(path, () => this.fs.readBounded(path, maxBytes as number));
  }

  /** The content of each file, why it can't be read, or `null` for one that is too large to be read with others. */
  async readMany(given: unknown): Promise<(FileReading | Error | null)[]> {
    const files = batchOf(given);
    const readAlone = async (file: unknown) => {
      try {
        return { bytes: await this.batchedReads.run(() => this.readBounded(file, MAX_READ_MANY_FILE_BYTES)) };
      } catch (error) {
        return error instanceof RangeError ? null : (error as Error);
      }
    };
    const readings = files.length < MIN_PATHS_FOR_THREAD ? [] : await this.fs.readMany(files.map(pathOrRoot));
    return Promise.all(files.map((file, index) => readings[index] ?? readAlone(file)));
  }

  /** What the index makes of each file, as the JSON text of a list. `null` when they have to be read instead. */
  async summarizeMany(files: unknown): Promise<VaultBytes | null> {
    const paths = batchOf(files).map(pathOrRoot);
    if (paths.length < MIN_PATHS_FOR_THREAD && !(await this.isAnyLong(paths))) return null;
    const summaries = (await this.ahead?.take(paths)) ?? paths.map(() => null);
    const missing = paths.filter((_, at) => !summaries[at]);
    const others = missing.length > 0 ? await this.fs.summarizeManyAsJson(missing) : [];
    if (!others) return null;
    let next = 0;
    return listOf(summaries.map((text) => text ?? others[next++] ?? null));
  }

  private async isAnyLong(paths: readonly string[]): Promise<boolean> {
    const stats = await this.fs.statMany(paths.filter((path) => path !== ""));
    return [...stats.values()].some(({ size }) => size > MAX_READ_MANY_FILE_BYTES);
  }

  /** The window is about to ask for every note, unless the vault has an index. */
  async summarizeAhead(): Promise<void> {
    if (this.ports.noteSummaries === undefined || (await this.fs.stat(INDEX_FILE))) return;
    this.ahead = new NotesAhead(this.fs);
    await this.ahead.start();
  }

  async write(file: unknown, bytes: unknown, replaced?: unknown): Promise<VaultFsStat | null> {
    const path = normalizeVaultPath(file);
    const content = requireBytes(bytes);
    const stat = await changing("write", path, () => writeAndLook(this.fs, path, content, conditionOf(replaced)));
    this.noteWritten(path);
    return stat;
  }

  /** Gives what the file is now, if that is known. So does `write`. */
  async writeNew(file: unknown, bytes: unknown): Promise<VaultFsStat | null> {
    const path = normalizeVaultPath(file);
    const content = requireBytes(bytes);
    const stat = await changing("write", path, () => writeNewAndLook(this.fs, path, content));
    this.noteWritten(path);
    return stat;
  }

  private noteWritten(path: string): void {
    if (this.watchers.size > 0 && !isInFolder(path, HISTORY_FOLDER)) this.written.add(path);
  }

  mkdir(folder: unknown): Promise<void> {
    const path = normalizeVaultPath(folder, true);
    return changing("write", path, () => this.fs.mkdir(path));
  }

  async allowWriting(file: unknown): Promise<void> {
    const path = normalizeVaultPath(file);
    await unlessAbsent(() => this.fs.allowWriting(path));
  }

  /** Another entry that only looks like the path isn't this path, so nothing is deleted then. */
  async delete(file: unknown, replaced?: unknown): Promise<void> {
    const path = normalizeVaultPath(file);
    await unlessAbsent(() => this.fs.delete(path, conditionOf(replaced)));
  }

  async deleteDir(folder: unknown, options: VaultDeleteDirOptions = {}): Promise<void> {
    const path = normalizeVaultPath(folder, true);
    await unlessAbsent(() => this.fs.deleteDir(path, options));
  }

  rename(from: unknown, to: unknown, options?: VaultMoveOptions): Promise<void> {
    return this.move("rename", from, to, options);
  }

  renameDir(from: unknown, to: unknown): Promise<void> {
    return this.move("rename-dir", from, to);
  }

  stat(entry: unknown): Promise<VaultFsStat | null> {
    const path = normalizeVaultPath(entry, true);
    return unlessAbsent(() => this.fs.stat(path));
  }

  /** Pairs of the paths that exist, spelt as the caller has them. */
  async statMany(entries: unknown): Promise<[path: string, stat: VaultFsStat][]> {
    if (!Array.isArray(entries) || entries.length > MAX_STAT_PATHS) throw new TypeError("Invalid stat path batch.");
    const paths = entries.map((entry) => normalizeVaultPath(entry, true));
    const found = await this.fs.statMany(paths);
    return paths.flatMap((path, index) => {
      const stat = found.get(path);
      return stat ? [[entries[index] as string, stat] as [string, VaultFsStat]] : [];
    });
  }

  /** Reports what changes in the files below a folder; the answer ends that. */
  async subscribe(folder: unknown, listener: (event: VaultWatchEvent) => void): Promise<() => void> {
    const path = normalizeVaultPath(folder, true);
    const realPath = await this.fs.realPath(path);
    if ((await this.fs.stat(path))?.kind !== "dir") throw new TypeError("Watch root must be a directory.");
    const inVault = (file: string) => joinPath(path, file.normalize("NFC"));
    const leavesOut = (name: string) => isInFolder(inVault(name), HISTORY_FOLDER);
    // The paths of another watch begin at its own folder.
    const written = path === "" ? this.written : undefined;
    const watcher = this.ports.watcherFactory?.() ?? new RecursiveWatcher({ leavesOut, written });
    const stop = await watcher.subscribe(realPath, (event) =>
      listener(
        event.type === "renamed"
          ? { type: event.type, from: inVault(event.from), to: inVault(event.to) }
          : { type: event.type, path: inVault(event.path) },
      ),
    );
    const end = () => {
      if (this.watchers.delete(end)) stop();
    };
    this.watchers.add(end);
    if (this.closed) end();
    return end;
  }

  acquireWriterGrant(): Promise<VaultWriterGrant | null> {
    return this.fs.acquireWriterGrant();
  }

  /** Whether the note has them now. */
  writeLastWords(file: string, words: LastWords): Promise<boolean> {
    return writeLastWords(this, file, words);
  }

  close(): void {
    this.closed = true;
    this.ahead?.end();
    for (const end of [...this.watchers]) end();
  }

  /** The absolute path of whatever the vault holds, to be shown in its folder. It must not reach the window. */
  async resolveShownItem(file: unknown): Promise<string> {
    return this.fs.realPath(normalizeVaultPath(file));
  }

  /** The absolute path of a file that the system may open. It must not reach the window. */
  async resolveExternallyOpenableFile(file: unknown): Promise<string> {
    const path = normalizeVaultPath(file);
    const realPath = await this.fs.realPath(path);
    if ((await this.fs.stat(path))?.kind !== "file") throw new TypeError("Only files can be opened in another app.");
    if (!this.ports.isExternallyOpenable?.(path).eligible) {
      throw new TypeError("This kind of file cannot be opened in another app.");
    }
    if (startsLikeProgram(await readStart(realPath, PROGRAM_START_BYTES))) {
      throw new TypeError("This file is a program, whatever its name says. Quimbel doesn't open programs.");
    }
    return realPath;
  }

  private async move(
    operation: "rename" | "rename-dir",
    source: unknown,
    target: unknown,
    options?: VaultMoveOptions,
  ): Promise<void> {
    const from = normalizeVaultPath(source);
    const to = normalizeVaultPath(target);
    try {
      await (operation === "rename" ? this.fs.rename(from, to, options) : this.fs.renameDir(from, to));
    } catch (error) {
      if (!(error instanceof VaultPathIdentityError)) throw error;
      throw lookalikeError(operation, `${from}/`.startsWith(`${error.vaultPath}/`) ? from : to, error);
    }
  }
}

async function readStart(realPath: string, length: number): Promise<Uint8Array> {
  const file = await open(realPath, "r");
  try {
    const { buffer, bytesRead } = await file.read(new Uint8Array(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

function batchOf(files: unknown): readonly unknown[] {
  if (!Array.isArray(files) || files.length > MAX_READ_MANY_PATHS) throw new TypeError("Invalid read path batch.");
  return files;
}

/** The JSON text of a list whose items are texts already. */
function listOf(items: readonly (Uint8Array | null)[]): VaultBytes {
  const [start, comma, end, nothing] = ["[", ",", "]", "null"].map((text) => Buffer.from(text)) as Buffer[];
  const parts = items.flatMap((item, at) => [at === 0 ? start! : comma!, item ?? nothing!]);
  return new Uint8Array(Buffer.concat([...parts, end!]));
}

/** The vault's folder, which is no file, stands in for what is no path. */
function pathOrRoot(file: unknown): string {
  try {
    return normalizeVaultPath(file);
  } catch {
    return "";
  }
}

async function reading<T>(path: string, read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (error) {
    if (!(error instanceof VaultPathIdentityError)) throw error;
    throw new DOMException(`Exact vault path not found: ${path}`, "NotFoundError");
  }
}

async function changing<T>(operation: string, path: string, change: () => Promise<T>): Promise<T> {
  try {
    return await change();
  } catch (error) {
    throw error instanceof VaultPathIdentityError ? lookalikeError(operation, path, error) : error;
  }
}

async function unlessAbsent<T>(work: () => Promise<T>): Promise<T | null> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof VaultPathIdentityError) return null;
    throw error;
  }
}

function lookalikeError(
  operation: string,
  requestedPath: string,
  { actualPath }: VaultPathIdentityError,
): PathIdentityError {
  return new PathIdentityError({
    operation,
    requestedPath,
    actualPath,
    message: `Vault ${operation} target differs in case or form from an existing entry: ${requestedPath}`,
  });
}

function conditionOf(replaced: unknown): VaultCondition {
  const { size, sha256 } = Object(replaced);
  return replaced ? { replaces: { size: Number(size), sha256: String(sha256) } } : {};
}

function requireBytes(value: unknown): Uint8Array {
  if (!(value instanceof Uint8Array)) throw new TypeError("Vault data must be a byte array.");
  return value;
}

async function collect(entries: AsyncIterable<VaultFsEntry>): Promise<VaultFsEntry[]> {
  const all: VaultFsEntry[] = [];
  for await (const entry of entries) all.push(entry);
  return all;
}
