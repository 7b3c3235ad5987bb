import fs from "node:fs";
import { ThreadPool } from "./thread-pool";

/** What is known of an entry itself, not of what a link leads to. */
export type EntryStats = Pick<
  fs.Stats,
  "dev" | "ino" | "mode" | "size" | "mtimeMs" | "ctimeMs" | "birthtimeMs" | "isFile" | "isDirectory" | "isSymbolicLink"
>;

type Look = EntryStats | null | NodeJS.ErrnoException;

/** As many as Node itself has under way at once, which is what a slow disk needs. */
const MAX_THREADS = 4;
/** Fewer entries are looked at before a thread has answered. */
const MIN_PATHS_FOR_THREAD = 64;
/** To start a thread takes as long as so many looks without one. */
const LOOKS_FOR_START = 1_000;

const threads = new ThreadPool<readonly string[], Float64Array>(`(${serveLooks})(require)`, MAX_THREADS);
let looksWithout = 0;

/** Gets a thread ready for whoever is about to look at a whole vault. */
export function prepareToLook(): void {
  threads.prepare();
}

/**
 * Examines many entries at once, without following links: `null` where nothing is, and the error where that can't be
 * told. A thread, whose calls may block, does it in a quarter of the time, and spares the host's own thread the work.
 */
export async function lstatMany(paths: readonly string[]): Promise<Look[]> {
  if (paths.length < MIN_PATHS_FOR_THREAD) return lookHere(paths);
  if (!threads.isReady) {
    looksWithout += paths.length;
    if (looksWithout >= LOOKS_FOR_START) {
      looksWithout = 0;
      threads.prepare();
    }
    return lookHere(paths);
  }
  const numbers = await threads.ask(paths).catch(() => null);
  if (!numbers) return lookHere(paths);
  const found = paths.map((_, index): Look => {
    const at = index * NUMBERS;
    return numbers[at] === 0 ? null : new SeenEntry(numbers, at);
  });
  // What stands against a look, the ordinary way tells.
  const failed = paths.flatMap((_, index) => (numbers[index * NUMBERS] === FAILED ? [index] : []));
  const again = failed.length > 0 ? await lookHere(failed.map((index) => paths[index]!)) : [];
  for (const [place, index] of failed.entries()) found[index] = again[place]!;
  return found;
}

/** One promise for all takes a third of the time of one for each. */
function lookHere(paths: readonly string[]): Promise<Look[]> {
  return new Promise((resolve) => {
    const found = new Array<Look>(paths.length);
    let left = paths.length;
    if (left === 0) resolve(found);
    paths.forEach((path, index) => {
      fs.lstat(path, (error, stats) => {
        found[index] = error ? (isMissing(error) ? null : error) : stats;
        if (--left === 0) resolve(found);
      });
    });
  });
}

/** So many tell of one entry. The first is its mode, which no entry has as 0. */
const NUMBERS = 7;
const FAILED = -1;

class SeenEntry implements EntryStats {
  readonly mode: number;
  readonly size: number;
  readonly mtimeMs: number;
  readonly ctimeMs: number;
  readonly ino: number;
  readonly dev: number;
  readonly birthtimeMs: number;

  constructor(numbers: Float64Array, at: number) {
    this.mode = numbers[at]!;
    this.size = numbers[at + 1]!;
    this.mtimeMs = numbers[at + 2]!;
    this.ctimeMs = numbers[at + 3]!;
    this.ino = numbers[at + 4]!;
    this.dev = numbers[at + 5]!;
    this.birthtimeMs = numbers[at + 6]!;
  }

  isFile(): boolean {
    return this.isOf(fs.constants.S_IFREG);
  }

  isDirectory(): boolean {
    return this.isOf(fs.constants.S_IFDIR);
  }

  isSymbolicLink(): boolean {
    return this.isOf(fs.constants.S_IFLNK);
  }

  private isOf(kind: number): boolean {
    return (this.mode & fs.constants.S_IFMT) === kind;
  }
}

/** The program of a thread. */
function serveLooks(load: (module: string) => unknown): void {
  const fs = load("node:fs") as typeof import("node:fs");
  const { parentPort } = load("node:worker_threads") as typeof import("node:worker_threads");
  const look = (path: string): readonly number[] => {
    try {
      const stats = fs.lstatSync(path, { throwIfNoEntry: false });
      if (!stats) return [0, 0, 0, 0, 0, 0, 0];
      return [stats.mode, stats.size, stats.mtimeMs, stats.ctimeMs, stats.ino, stats.dev, stats.birthtimeMs];
    } catch {
      return [-1, 0, 0, 0, 0, 0, 0];
    }
  };
  parentPort?.on("message", (paths: readonly string[]) => {
    const numbers = Float64Array.from(paths.flatMap(look));
    parentPort.postMessage(numbers, [numbers.buffer]);
  });
}

/** Whether an error says that nothing is there, as where the disk can hold no entry with so long a name. */
export function isMissing(error: unknown): boolean {
  const code = codeOf(error);
  return code === "ENOENT" || code === "ENOTDIR" || code === "ENAMETOOLONG";
}

export function codeOf(error: unknown): unknown {
  return (error as { code?: unknown } | null)?.code;
}
