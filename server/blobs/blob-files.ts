/*
 * Keeps each blob under the root as `<stream>/<hash>`. A write goes to a randomly named file in
 * the same folder, which takes the blob's name once its size and hash have proved right and its
 * bytes are flushed. Sweeping goes by need and age, and shares one queue per path with that
 * renaming. Reads and lookups use no queue.
 */
import { createHash, randomUUID } from "node:crypto";
import { type FileHandle, mkdir, open, readdir, rename, rm, stat } from "node:fs/promises";
import path from "node:path";
import { WriteQueues } from "../../shared/write-queues";
import type { BlobStore } from "./blob-store";

/** Blobs as files: one folder for each stream, and in it one file for each blob. */
export class BlobFiles implements BlobStore {
  /** A file never goes while the same one comes anew. */
  private readonly queues = new WriteQueues();

  constructor(private readonly root: string) {}

  async write(
    stream: number,
    hash: string,
    size: number,
    source: AsyncIterable<Uint8Array>,
  ): Promise<"stored" | "wrong"> {
    const folder = path.join(this.root, String(stream));
    await mkdir(folder, { recursive: true });
    // The stream's folder may be new. If its name were lost in a power cut, the flushed blob in it
    // would be lost too.
    await flushFolder(this.root);
    const unfinished = path.join(folder, `.upload-${randomUUID()}`);
    const finished = path.join(folder, hash);
    try {
      const file = await open(unfinished, "wx", 0o600);
      try {
        if (!(await takeIn(file, source, size, hash))) return "wrong";
        await file.sync();
      } finally {
        await file.close();
      }
      await this.queues.run(finished, () => rename(unfinished, finished));
      await flushFolder(folder);
      return "stored";
    } finally {
      // This clears up after "wrong" and after errors. Once the rename is done there is nothing
      // under this name, which `force` lets pass.
      await rm(unfinished, { force: true });
    }
  }

  async read(stream: number, hash: string) {
    const file = await open(path.join(this.root, String(stream), hash)).catch(() => null);
    if (!file) return null;
    const { size } = await file.stat();
    // The stream closes the file when it ends or is destroyed, so whoever gets it has to do one or
    // the other.
    return { size, bytes: file.createReadStream() };
  }

  async has(stream: number, hash: string): Promise<boolean> {
    return (await stat(path.join(this.root, String(stream), hash)).catch(() => null)) !== null;
  }

  async sweep(before: number, isNeeded: (stream: number, hash: string) => boolean): Promise<void> {
    for (const stream of await namesIn(this.root)) {
      for (const name of await namesIn(path.join(this.root, stream))) {
        if (isNeeded(Number(stream), name)) continue;
        const file = path.join(this.root, stream, name);
        // The age is looked up inside the queue: a blob that was renamed into place during the
        // wait shows its new time and stays.
        await this.queues.run(file, async () => {
          const written = await stat(file).catch(() => null);
          if (written && written.mtimeMs < before) await rm(file, { force: true });
        });
      }
    }
  }
}

async function takeIn(
  file: FileHandle,
  source: AsyncIterable<Uint8Array>,
  size: number,
  hash: string,
): Promise<boolean> {
  const digest = createHash("sha256");
  let written = 0;
  for await (const part of source) {
    written += part.length;
    // With a size of 10 and parts of 6 and 6 bytes, the second part is refused before it is
    // written.
    if (written > size) return false;
    digest.update(part);
    await file.writeFile(part);
  }
  return written === size && digest.digest("hex") === hash;
}

function namesIn(folder: string): Promise<readonly string[]> {
  return readdir(folder).catch(() => []);
}

/** Makes sure that a new name in a folder outlives a power cut. Not every system lets folders be flushed. */
async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder).catch(() => null);
  if (!handle) return;
  await handle.sync().catch(() => {});
  await handle.close();
}
