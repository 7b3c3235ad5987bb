/*
 * Carries out the file operations for models with Node's promise-based file functions. Looking at
 * or reading a file gives null on failure, while writing, renaming and hashing let their errors
 * through. Hashing works with two buffers in turn, so that large files needn't be held in memory.
 */
import { createHash } from "node:crypto";
import { type FileHandle, mkdir, open, readFile, rename, rm, stat, statfs } from "node:fs/promises";
import path from "node:path";
import type { ModelFs } from "./local-model-fs-types";

const HASH_BLOCK_BYTES = 1024 * 1024;

export function createHostModelFs(): ModelFs {
  return {
    mkdirp: async (folder) => void (await mkdir(folder, { recursive: true })),
    async stat(file) {
      const stats = await stat(file).catch(() => null);
      return stats?.isFile() ? { size: stats.size, mtimeMs: stats.mtimeMs } : null;
    },
    async openAppend(file, { truncate }) {
      const handle = await open(file, truncate ? "w" : "a", 0o600);
      return {
        write: (chunk) => handle.writeFile(chunk),
        async close() {
          // The handle is closed even if the sync fails, and the caller still gets that error.
          await handle.sync().finally(() => handle.close());
        },
      };
    },
    rename: (from, to) => rename(from, to),
    remove: (file) => rm(file, { force: true }),
    hashFile,
    readText: (file) => readFile(file, "utf8").catch(() => null),
    async writeTextAtomic(file, text) {
      await mkdir(path.dirname(file), { recursive: true });
      // Lies in the same folder as the target, so the rename stays within one file system.
      const temporary = `${file}.tmp`;
      const handle = await open(temporary, "w", 0o600);
      await handle
        .writeFile(text)
        .then(() => handle.sync())
        .finally(() => handle.close());
      // Comes after the sync, so the name never points to a half-written text.
      await rename(temporary, file);
    },
    async freeBytes(place) {
      const { bavail, bsize } = await statfs(place);
      return bavail * bsize;
    },
  };
}

async function hashFile(file: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash("sha256");
  const handle = await open(file, "r");
  // While one block is hashed, the disk fills the other.
  const blocks = [Buffer.allocUnsafe(HASH_BLOCK_BYTES), Buffer.allocUnsafe(HASH_BLOCK_BYTES)] as const;
  let reading = readBlock(handle, blocks[0]);
  try {
    // The first read fills block 0, so the next goes into block 1 and they alternate. The block
    // being hashed is never the one being filled.
    for (let turn = 1; ; turn = 1 - turn) {
      const block = await reading;
      signal?.throwIfAborted();
      if (block.length === 0) return hash.digest("hex");
      reading = readBlock(handle, blocks[turn as 0 | 1]);
      hash.update(block);
    }
  } finally {
    // A read may still be under way after an abort, and it must end before its handle is closed.
    await reading.catch(() => {});
    await handle.close();
  }
}

async function readBlock(handle: FileHandle, buffer: Buffer): Promise<Buffer> {
  // With null as position each read goes on where the last one ended. At the end of the file it
  // gives an empty block, which ends the loop above.
  const { bytesRead } = await handle.read(buffer, 0, buffer.length, null);
  return buffer.subarray(0, bytesRead);
}
