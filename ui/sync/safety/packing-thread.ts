import { TaskWorker } from "../../import/worker-task";
import { gzipBytes } from "./gzip";

/** So many in a row are a whole vault on its way. For fewer, a thread would take longer to start than to help. */
const MANY = 50;
const REST_MS = 5000;

/**
 * Packs the contents of files, those of a whole vault beside the window's thread: the stream that each of them takes
 * costs as much of its time as everything else that is done with a note, and leaves its memory full of small objects.
 */
export class PackingThread {
  private inARow = 0;
  private waiting = 0;
  private worker: TaskWorker<Uint8Array> | null = null;
  private rest: ReturnType<typeof setTimeout> | undefined;

  /** `start` is null where there are no threads. */
  constructor(private start: (() => Worker) | null) {}

  readonly gzip = async (bytes: Uint8Array): Promise<Uint8Array> => {
    clearTimeout(this.rest);
    this.waiting += 1;
    this.inARow += 1;
    try {
      return await (this.start && this.inARow > MANY ? this.packBeside(bytes, this.start) : gzipBytes(bytes));
    } finally {
      this.waiting -= 1;
      if (this.waiting === 0) this.rest = setTimeout(() => this.end(), REST_MS);
    }
  };

  private async packBeside(bytes: Uint8Array, start: () => Worker): Promise<Uint8Array> {
    try {
      this.worker ??= new TaskWorker(start);
      // The caller still needs the bytes, which may lie in the memory of a longer answer.
      const copy = bytes.slice();
      return await this.worker.run(copy, { transfer: [copy.buffer] });
    } catch {
      // A thread that can't be had is no reason to keep a note from the server.
      this.start = null;
      return gzipBytes(bytes);
    }
  }

  private end(): void {
    this.inARow = 0;
    this.worker?.end();
    this.worker = null;
  }
}

export function startPackingWorker(): Worker {
  return new Worker(new URL("./packing-worker.ts", import.meta.url), { type: "module" });
}
