import { pathToFileURL } from "node:url";
import type { FileReading, VaultBytes } from "../types";
import { ThreadPool } from "./thread-pool";

/** As many reads as Node itself has under way at once, which is what a slow disk needs. */
const MAX_THREADS = 4;

interface Job {
  /** Where the files lie on the disk. */
  readonly places: readonly string[];
  readonly maxBytes: number;
  readonly summaries?: { readonly module: string; readonly paths: readonly string[]; readonly before: number };
}

/** What the module for summaries has to offer. */
interface Summarizer {
  summarizeNote(
    path: string,
    bytes: Uint8Array,
    file: { readonly size: number; readonly modifiedAt: number; readonly hash: string },
  ): unknown;
}

interface Answer {
  /** The contents, or the JSON texts of the summaries, one after the other. */
  readonly bytes: VaultBytes;
  readonly files: readonly ({ readonly size: number; readonly sha256?: string } | null)[];
}

const threads = new ThreadPool<Job, Answer>(`(${serveReads})(require, (url) => import(url))`, MAX_THREADS);

/**
 * Reads and hashes many small files beside the host's own thread. There the calls may block, which takes a fifth of the
 * time. Only a plain file whose real path is just the given one is read. For all else the answer is `null`, and
 * the ordinary way tells what is the matter with it.
 */
export async function readInThread(places: readonly string[], maxBytes: number): Promise<(FileReading | null)[]> {
  try {
    return partsOf(await threads.ask({ places, maxBytes }));
  } catch {
    return places.map(() => null);
  }
}

/**
 * Reads the same files, but answers with the JSON text of what a module makes of each: for a whole vault that is far
 * less to pass on than its texts. The module is named by its place; `paths` are the names that it gets. Files that have
 * changed since `before` are left out.
 */
export async function summarizeInThread(
  {
    places,
    paths,
    module,
    before,
  }: { places: readonly string[]; paths: readonly string[]; module: string; before: number },
  maxBytes: number,
): Promise<(VaultBytes | null)[] | null> {
  const summaries = { module: pathToFileURL(module).href, paths, before };
  const answer = await threads.ask({ places, maxBytes, summaries }).catch(() => null);
  return answer && answer.files.length > 0 ? partsOf(answer).map((part) => part?.bytes ?? null) : null;
}

function partsOf({ bytes, files }: Answer): (FileReading | null)[] {
  let end = 0;
  return files.map((file) => {
    if (!file) return null;
    end += file.size;
    return { bytes: bytes.subarray(end - file.size, end), ...(file.sha256 && { sha256: file.sha256 }) };
  });
}

/** The program of a thread. It can use nothing that stands outside of it. */
function serveReads(load: (module: string) => unknown, loadModule: (url: string) => Promise<unknown>): void {
  const fs = load("node:fs") as typeof import("node:fs");
  const { createHash } = load("node:crypto") as typeof import("node:crypto");
  const { parentPort } = load("node:worker_threads") as typeof import("node:worker_threads");
  const flags = fs.constants.O_RDONLY | (fs.constants.O_NOFOLLOW ?? 0) | (fs.constants.O_NONBLOCK ?? 0);
  const knowsHandles = process.platform === "linux" && fs.existsSync("/proc/self/fd");
  let buffer = Buffer.alloc(0);
  let end = 0;

  const read = (place: string, maxBytes: number) => {
    const handle = fs.openSync(place, flags);
    try {
      const real = knowsHandles ? fs.readlinkSync(`/proc/self/fd/${handle}`) : fs.realpathSync.native(place);
      if (real !== place) return null;
      const stats = fs.fstatSync(handle);
      const { size } = stats;
      if (!stats.isFile() || size > maxBytes) return null;
      if (end + size > buffer.length) buffer = Buffer.concat([buffer], 2 * (end + size));
      if (fs.readSync(handle, buffer, end, size, 0) !== size) return null;
      const content = buffer.subarray(end, end + size);
      end += size;
      const hash = createHash("sha256").update(content).digest("hex");
      return { content, size, modifiedAt: stats.mtimeMs, hash };
    } finally {
      fs.closeSync(handle);
    }
  };

  const unlessFailed = <Result>(work: () => Result): Result | null => {
    try {
      return work();
    } catch {
      return null;
    }
  };

  const serve = async ({ places, maxBytes, summaries }: Job): Promise<Answer> => {
    end = 0;
    if (!summaries) {
      const files = places.map((place) => {
        const file = unlessFailed(() => read(place, maxBytes));
        return file && { size: file.size, sha256: file.hash };
      });
      return { bytes: new Uint8Array(buffer.subarray(0, end)), files };
    }
    const summarizer = (await loadModule(summaries.module).catch(() => null)) as Summarizer | null;
    if (!summarizer) return { bytes: new Uint8Array(), files: [] };
    const texts = places.map((place, at) =>
      unlessFailed(() => {
        end = 0;
        const file = read(place, maxBytes);
        if (!file || file.modifiedAt >= summaries.before) return null;
        return Buffer.from(JSON.stringify(summarizer.summarizeNote(summaries.paths[at]!, file.content, file)));
      }),
    );
    const bytes = new Uint8Array(Buffer.concat(texts.filter((text) => text !== null)));
    return { bytes, files: texts.map((text) => text && { size: text.length }) };
  };

  // They are answered in the order in which they came.
  let last = Promise.resolve();
  parentPort?.on("message", (job: Job) => {
    last = last.then(async () => {
      const answer = await serve(job);
      parentPort.postMessage(answer, [answer.bytes.buffer]);
    });
  });
}
