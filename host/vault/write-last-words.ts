import { createHash } from "node:crypto";
import { isFileChangedError } from "../../shared/fs/errors";
import { type LastWords, withLastWords } from "../../shared/fs/last-words";

const MAX_TRIES = 5;

interface Files {
  read(path: unknown): Promise<Uint8Array>;
  write(path: unknown, bytes: Uint8Array, replaced: { size: number; sha256: string }): Promise<unknown>;
}

/** Brings into a note what was typed last, unless it has that, or somebody else has written there. */
export async function writeLastWords(files: Files, path: unknown, words: LastWords): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    const file = Buffer.from(await files.read(path));
    const text = file.toString();
    const next = withLastWords(text, words);
    // What is no Unicode would not survive.
    if (next === null || !Buffer.from(text).equals(file)) return;
    try {
      await files.write(path, Buffer.from(next), {
        size: file.length,
        sha256: createHash("sha256").update(file).digest("hex"),
      });
      return;
    } catch (error) {
      // A save of the window itself may still have been on its way.
      if (!isFileChangedError(error) || tries === MAX_TRIES) throw error;
    }
  }
}
