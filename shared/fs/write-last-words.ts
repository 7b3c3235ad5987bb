import { sha256Hex } from "../json/digest";
import { isFileChangedError, isMissingEntryError } from "./errors";
import { type LastWords, withLastWords } from "./last-words";

const MAX_TRIES = 5;

interface Files {
  read(path: string): Promise<Uint8Array>;
  write(path: string, bytes: Uint8Array, replaced: { size: number; sha256: string }): Promise<unknown>;
}

/** Brings into a note what was typed last. False where somebody else has written, or nothing is. */
export async function writeLastWords(files: Files, path: string, words: LastWords): Promise<boolean> {
  for (let tries = 1; ; tries += 1) {
    try {
      const bytes = await files.read(path);
      // What is no Unicode would not survive.
      const file = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
      const next = withLastWords(file, words);
      if (next === null || next === file) return next !== null;
      await files.write(path, new TextEncoder().encode(next), { size: bytes.length, sha256: sha256Hex(bytes) });
      return true;
    } catch (error) {
      if (error instanceof TypeError || isMissingEntryError(error)) return false;
      // A save of the window itself may still have been on its way.
      if (!isFileChangedError(error) || tries === MAX_TRIES) throw error;
    }
  }
}
