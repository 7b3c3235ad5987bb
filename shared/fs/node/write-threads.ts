import fs from "node:fs";
// The clock that a test turns isn't that of the threads, which outlive it.
import { clearTimeout, setTimeout } from "node:timers";
import { Worker } from "node:worker_threads";
import type { VaultCondition, VaultFsStat } from "../types";
import { DISKS_THAT_REPLACE_OPEN_FILES } from "./replaced-file";

/** What it takes to keep a disk busy: each of them waits for the disk most of the time. */
const MAX_THREADS = 4;
/** So many files share one look at their folders, and one flush of them. */
const MAX_FILES_AT_ONCE = 16;
/** Fewer writes at once are over before a thread has started. */
const MIN_WRITES_FOR_THREAD = 32;
/** A thread holds some megabytes, and most of the day nobody writes many files. */
const IDLE_MS = 5_000;

export interface WriteJob extends VaultCondition {
  /** The vault's real path. */
  readonly root: string;
  /** The real path of the file's folder: the root, or a path below it. */
  readonly folder: string;
  readonly name: string;
  readonly tempName: string;
  readonly bytes: Uint8Array;
  /** Fails where a file is, in place of replacing it. */
  readonly isNew: boolean;
}

export interface WriteAnswer {
  /** `null` when another program has removed the file already. */
  readonly stat: VaultFsStat | null;
  /** The file is written, but its folder is somewhere else by now. */
  readonly hasMoved: boolean;
  /** The file that was replaced, still open, if another program has written into it since. */
  readonly replaced?: number;
}

/** `null`: nothing has happened. The ordinary way does it, or tells what stands against it. */
type Answer = WriteAnswer | null;

interface StagedFile {
  readonly job: WriteJob;
  readonly folder: number;
  readonly target: string;
  readonly temp: string;
  readonly handle: number;
}

interface Replaced {
  readonly handle: number;
  readonly content: NonNullable<WriteJob["replaces"]>;
  readonly mtimeMs: number;
}

interface Published {
  readonly replaced: Replaced | undefined;
}

interface Waiting {
  readonly job: WriteJob;
  resolve(answer: Answer): void;
  reject(error: Error): void;
}

const threads = new Set<WriteThread>();
const waiting: Waiting[] = [];
let turnedAway = 0;

/**
 * Writes a file as `HostVaultFs` does, beside the host's own thread. There the calls may block, so that many files take
 * a fraction of the time, and whatever else the host is asked for doesn't wait for them. Only plain files in folders
 * whose real path is just the given one are written, and only once so many came that a thread is worth it.
 */
export function writeInThread(job: WriteJob): Promise<Answer> {
  if (!KNOWS_HANDLES) return Promise.resolve(null);
  if (![...threads].some((thread) => thread.isReady)) {
    if (++turnedAway >= MIN_WRITES_FOR_THREAD && threads.size === 0) new WriteThread();
    return Promise.resolve(null);
  }
  return new Promise((resolve, reject) => {
    // A view would take all of the memory behind it along.
    const bytes = job.bytes.length === job.bytes.buffer.byteLength ? job.bytes : new Uint8Array(job.bytes);
    waiting.push({ job: { ...job, bytes }, resolve, reject });
    // With those that come in the same turn.
    if (waiting.length === 1) setImmediate(handOut);
  });
}

function handOut(): void {
  const free = [...threads].filter((thread) => thread.isFree);
  free.forEach((thread, index) => {
    const share = Math.ceil(waiting.length / (free.length - index));
    const jobs = waiting.splice(0, Math.min(share, MAX_FILES_AT_ONCE));
    if (jobs.length > 0) thread.write(jobs);
  });
  if (waiting.length > 0 && threads.size < MAX_THREADS) new WriteThread();
}

/** Linux leads from an open folder on to its entries, wherever it is by then. */
const KNOWS_HANDLES = process.platform === "linux" && fs.existsSync("/proc/self/fd");

class WriteThread {
  isReady = false;
  private jobs: readonly Waiting[] = [];
  // Started from its text, so that it needs no file of its own wherever this module is bundled.
  private readonly worker = new Worker(`(${serveWrites})(require)`, {
    eval: true,
    execArgv: [],
    workerData: DISKS_THAT_REPLACE_OPEN_FILES,
    // Files that it hands over would be closed at its end, whatever has their numbers by then.
    trackUnmanagedFds: false,
  });
  private idle: NodeJS.Timeout | undefined;

  constructor() {
    threads.add(this);
    this.worker.unref();
    this.worker.on("message", (answers: readonly Answer[]) => this.take(answers));
    this.worker.on("error", () => this.end()).on("exit", () => this.end());
  }

  get isFree(): boolean {
    return this.isReady && this.jobs.length === 0;
  }

  write(jobs: readonly Waiting[]): void {
    clearTimeout(this.idle);
    this.jobs = jobs;
    this.worker.ref();
    this.worker.postMessage(jobs.map(({ job }) => job));
  }

  /** The first answer is none: the thread has started. */
  private take(answers: readonly Answer[]): void {
    this.isReady = true;
    const { jobs } = this;
    this.jobs = [];
    for (const [index, { resolve }] of jobs.entries()) resolve(answers[index] ?? null);
    handOut();
    if (this.jobs.length > 0) return;
    this.worker.unref();
    this.idle = setTimeout(() => this.end(), IDLE_MS).unref();
  }

  private end(): void {
    if (!threads.delete(this)) return;
    turnedAway = 0;
    clearTimeout(this.idle);
    void this.worker.terminate();
    // Nobody knows what has become of them, so that they must not be written once more.
    for (const { reject } of this.jobs) reject(new Error("The writing thread has ended."));
    if ([...threads].some((thread) => thread.isReady)) return;
    for (const { resolve } of waiting.splice(0)) resolve(null);
  }
}

/** The program of a thread. It can use nothing that stands outside of it. */
function serveWrites(load: (module: string) => unknown): void {
  const fs = load("node:fs") as typeof import("node:fs");
  const { createHash } = load("node:crypto") as typeof import("node:crypto");
  const { parentPort, workerData } = load("node:worker_threads") as typeof import("node:worker_threads");
  const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW } = fs.constants;
  const wayInto = (handle: number, name = "") => `/proc/self/fd/${handle}/${name}`;
  const isAt = (handle: number, path: string) => fs.readlinkSync(`/proc/self/fd/${handle}`) === path;
  const lookAt = (path: string) => fs.lstatSync(path, { throwIfNoEntry: false });
  /** Other Unicode forms of a name may be stored, and are left to the ordinary way. */
  const assertPlain = (name: string) => {
    if (name.normalize("NFD") !== name) throw new Error("The name has other forms.");
  };
  /** By path. */
  const folders = new Map<string, number>();
  /** In the order of their last changes. */
  const changed = new Set<number>();
  const noteChange = (folder: number) => {
    changed.delete(folder);
    changed.add(folder);
  };

  const openFolder = (path: string, root: string, mayCreate: boolean): number => {
    const known = folders.get(path);
    if (known !== undefined) return known;
    const open = (way: string) => fs.openSync(way, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    let handle: number;
    try {
      handle = open(path);
    } catch (error) {
      if (!mayCreate || path === root || (error as { code?: unknown }).code !== "ENOENT") throw error;
      const slash = path.lastIndexOf("/");
      const name = path.slice(slash + 1);
      assertPlain(name);
      const above = openFolder(path.slice(0, slash), root, true);
      try {
        fs.mkdirSync(wayInto(above, name));
      } catch (failure) {
        if ((failure as { code?: unknown }).code !== "EEXIST") throw failure;
      }
      noteChange(above);
      handle = open(wayInto(above, name));
    }
    if (!isAt(handle, path)) {
      fs.closeSync(handle);
      throw new Error("The folder is reached through a link.");
    }
    folders.set(path, handle);
    return handle;
  };

  const holds = (handle: number, { size, sha256 }: Replaced["content"]) => {
    const bytes = new Uint8Array(size + 1);
    const found = bytes.subarray(0, fs.readSync(handle, bytes, 0, bytes.length, 0));
    return found.length === size && createHash("sha256").update(found).digest("hex") === sha256;
  };

  const hasChanged = ({ handle, content, mtimeMs }: Replaced) => {
    try {
      const now = fs.fstatSync(handle);
      // Some disks tell another time at each look.
      return now.size !== content.size || (now.mtimeMs !== mtimeMs && !holds(handle, content));
    } catch {
      // Some disks of a network no longer know it by now.
      return false;
    }
  };

  /**
   * Waits for nothing between the last look and the change: in a pause, another program could write. The file stays
   * open where it may, since one that has it open already may still write into it.
   */
  const replaceUnchanged = (
    temp: string,
    path: string,
    content: Replaced["content"],
    mayHold: boolean,
  ): Replaced | undefined => {
    if (!lookAt(path)?.isFile()) throw new Error("Another program came first.");
    const handle = fs.openSync(path, O_RDONLY | O_NOFOLLOW);
    let isHeld = false;
    try {
      const replaced = { handle, content, mtimeMs: fs.fstatSync(handle).mtimeMs };
      if (!holds(handle, content)) throw new Error("Another program came first.");
      if (mayHold) {
        fs.renameSync(temp, path);
        isHeld = true;
        return replaced;
      }
    } finally {
      if (!isHeld) fs.closeSync(handle);
    }
    fs.renameSync(temp, path);
    return undefined;
  };

  const remove = (temp: string) => {
    try {
      fs.unlinkSync(temp);
    } catch {
      // It was never there, or a later start clears it away.
    }
  };

  const keepMode = (handle: number, mode: number) => {
    if (((fs.fstatSync(handle).mode ^ mode) & 0o777) === 0) return;
    try {
      fs.fchmodSync(handle, mode & 0o777);
    } catch {
      // Some file systems keep no modes.
    }
  };

  /** Writes the bytes beside the file. They aren't safe yet. */
  const stage = (job: WriteJob): StagedFile | null => {
    const { name, bytes, isNew, replaces } = job;
    const folder = openFolder(job.folder, job.root, !replaces);
    const target = wayInto(folder, name);
    const stats = lookAt(target);
    if (stats ? isNew || !stats.isFile() || (stats.mode & 0o222) === 0 : replaces) return null;
    if (!stats) assertPlain(name);
    const temp = wayInto(folder, job.tempName);
    const handle = fs.openSync(temp, "wx");
    try {
      if (stats) keepMode(handle, stats.mode);
      for (let at = 0; at < bytes.length; ) at += fs.writeSync(handle, bytes, at, bytes.length - at);
    } catch (error) {
      fs.closeSync(handle);
      remove(temp);
      throw error;
    }
    return { job, folder, target, temp, handle };
  };

  const flush = (file: StagedFile): StagedFile => {
    try {
      fs.fsyncSync(file.handle);
    } catch (error) {
      remove(file.temp);
      throw error;
    } finally {
      fs.closeSync(file.handle);
    }
    return file;
  };

  const publish = ({ job: { isNew, replaces }, folder, target, temp }: StagedFile): Published => {
    let replaced: Replaced | undefined;
    try {
      // Unlike a rename, a link never replaces what somebody else has put there meanwhile.
      if (isNew) fs.linkSync(temp, target);
      else if (replaces) {
        const mayHold = workerData.has(fs.statfsSync(wayInto(folder)).type);
        replaced = replaceUnchanged(temp, target, replaces, mayHold);
      } else fs.renameSync(temp, target);
    } catch (error) {
      remove(temp);
      throw error;
    }
    if (isNew) remove(temp);
    noteChange(folder);
    return { replaced };
  };

  /** The system's numbers for ext4 and XFS. Hardly anybody has turned the journal off. */
  const JOURNALS = new Set([0xef53, 0x58465342]);
  /**
   * A journal takes the changes of all folders to the disk in the order in which they were made: the flush of the last
   * one is that of all before it. Elsewhere each folder wants its own, which takes as long as that of a file.
   */
  const flushFolders = () => {
    /** The devices that have nothing left to flush. */
    const done = new Set<number>();
    for (const handle of [...changed].reverse()) {
      try {
        const { dev } = fs.fstatSync(handle);
        if (done.has(dev)) continue;
        fs.fsyncSync(handle);
        if (JOURNALS.has(fs.statfsSync(wayInto(handle)).type)) done.add(dev);
      } catch {
        // Not every file system can do that for folders.
      }
    }
    changed.clear();
  };

  const attempt = <T>(step: () => T): T | null => {
    try {
      return step();
    } catch {
      return null;
    }
  };

  parentPort?.on("message", (jobs: readonly WriteJob[]) => {
    // All are written before the first is flushed, so that the disk takes in many of them at once.
    const staged = jobs.map((job) => attempt(() => stage(job)));
    const flushed = staged.map((file) => file && attempt(() => flush(file)));
    const written = flushed.map((file) => file && attempt(() => publish(file)));
    flushFolders();
    const answers = jobs.map(({ folder, name }, index): Answer => {
      const published = written[index];
      if (!published) return null;
      const { replaced } = published;
      const isLeftBehind = replaced !== undefined && hasChanged(replaced);
      if (replaced && !isLeftBehind) fs.closeSync(replaced.handle);
      const handle = folders.get(folder) as number;
      const stats = lookAt(wayInto(handle, name));
      const stat = stats?.isFile()
        ? ({
            kind: "file",
            size: stats.size,
            modifiedAt: stats.mtimeMs,
            changedAt: stats.ctimeMs,
            inode: stats.ino,
          } as const)
        : null;
      return { stat, hasMoved: !isAt(handle, folder), ...(isLeftBehind && { replaced: replaced.handle }) };
    });
    for (const handle of folders.values()) fs.closeSync(handle);
    folders.clear();
    parentPort.postMessage(answers);
  });
  parentPort?.postMessage([]);
}
