import { Worker } from "node:worker_threads";
import type { FileReading, VaultBytes } from "../types";

/** As many reads as Node itself has under way at once, which is what a slow disk needs. */
const MAX_THREADS = 4;
/** A thread holds some megabytes, and most of the day nobody reads many files. */
const IDLE_MS = 5_000;

interface Job {
  readonly paths: readonly string[];
  readonly maxBytes: number;
}

interface Answer {
  /** The contents, one after the other. */
  readonly bytes: VaultBytes;
  readonly files: readonly ({ readonly size: number; readonly sha256: string } | null)[];
}

const threads = new Set<ReadThread>();

/**
 * Reads and hashes many small files beside the host's own thread. There the calls may block, which takes a fifth of the
 * time. Only a plain file whose real path is just the given one is read. For all else the answer is `null`, and
 * the ordinary way tells what is the matter with it.
 */
export async function readInThread(paths: readonly string[], maxBytes: number): Promise<(FileReading | null)[]> {
  try {
    const { bytes, files } = await leastBusyThread().ask({ paths, maxBytes });
    let end = 0;
    return files.map((file) => {
      if (!file) return null;
      end += file.size;
      return { bytes: bytes.subarray(end - file.size, end), sha256: file.sha256 };
    });
  } catch {
    return paths.map(() => null);
  }
}

function leastBusyThread(): ReadThread {
  const [best] = [...threads].sort((a, b) => a.waiting.length - b.waiting.length);
  return best && (best.waiting.length === 0 || threads.size === MAX_THREADS) ? best : new ReadThread();
}

class ReadThread {
  /** In the order in which the thread answers. */
  readonly waiting: { resolve(answer: Answer): void; reject(error: Error): void }[] = [];
  // Started from its text, so that it needs no file of its own wherever this module is bundled.
  private readonly worker = new Worker(`(${serveReads})(require)`, { eval: true, execArgv: [] });
  private idle: NodeJS.Timeout | undefined;

  constructor() {
    threads.add(this);
    this.worker.on("message", (answer: Answer) => {
      this.waiting.shift()?.resolve(answer);
      if (this.waiting.length > 0) return;
      this.worker.unref();
      this.idle = setTimeout(() => this.end(), IDLE_MS).unref();
    });
    this.worker.on("error", () => this.end()).on("exit", () => this.end());
  }

  ask(job: Job): Promise<Answer> {
    clearTimeout(this.idle);
    this.worker.ref();
    return new Promise((resolve, reject) => {
      this.worker.postMessage(job);
      this.waiting.push({ resolve, reject });
    });
  }

  private end(): void {
    threads.delete(this);
    void this.worker.terminate();
    for (const { reject } of this.waiting.splice(0)) reject(new Error("The reading thread has ended."));
  }
}

/** The program of a thread. It can use nothing that stands outside of it. */
function serveReads(load: (module: string) => unknown): void {
  const fs = load("node:fs") as typeof import("node:fs");
  const { createHash } = load("node:crypto") as typeof import("node:crypto");
  const { parentPort } = load("node:worker_threads") as typeof import("node:worker_threads");
  const flags = fs.constants.O_RDONLY | (fs.constants.O_NOFOLLOW ?? 0) | (fs.constants.O_NONBLOCK ?? 0);
  const knowsHandles = process.platform === "linux" && fs.existsSync("/proc/self/fd");
  let buffer = Buffer.alloc(0);
  let end = 0;

  const read = (path: string, maxBytes: number): Answer["files"][number] => {
    const handle = fs.openSync(path, flags);
    try {
      const real = knowsHandles ? fs.readlinkSync(`/proc/self/fd/${handle}`) : fs.realpathSync.native(path);
      if (real !== path) return null;
      const stats = fs.fstatSync(handle);
      const { size } = stats;
      if (!stats.isFile() || size > maxBytes) return null;
      if (end + size > buffer.length) buffer = Buffer.concat([buffer], 2 * (end + size));
      if (fs.readSync(handle, buffer, end, size, 0) !== size) return null;
      const content = buffer.subarray(end, end + size);
      end += size;
      return { size, sha256: createHash("sha256").update(content).digest("hex") };
    } finally {
      fs.closeSync(handle);
    }
  };

  parentPort?.on("message", ({ paths, maxBytes }: Job) => {
    end = 0;
    const files = paths.map((path) => {
      try {
        return read(path, maxBytes);
      } catch {
        return null;
      }
    });
    const bytes = new Uint8Array(buffer.subarray(0, end));
    parentPort.postMessage({ bytes, files } satisfies Answer, [bytes.buffer]);
  });
}
