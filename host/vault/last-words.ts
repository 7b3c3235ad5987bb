import { createHash } from "node:crypto";
import { isFileChangedError } from "../../shared/fs/errors";
import { type LastWords, withLastWords } from "../../shared/fs/last-words";
import type { VaultFiles } from "./vault-files";

const MAX_TRIES = 5;

/** What was typed last into notes, for a window that ends before it has saved them. */
export class LastWordsKeeper {
  private readonly notes = new Map<unknown, { readonly identity: unknown; readonly words: LastWords }>();

  constructor(
    private readonly withFiles: <T>(identity: unknown, work: (files: VaultFiles) => Promise<T>) => Promise<T>,
  ) {}

  async keep(identity: unknown, path: unknown, given: unknown): Promise<void> {
    if (!given) {
      this.notes.delete(path);
      return;
    }
    if (!Array.isArray(given)) throw new TypeError("Invalid last words.");
    this.notes.set(path, { identity, words: given });
  }

  /** To be called once the window can't save them any more. */
  async write(): Promise<void> {
    const notes = [...this.notes];
    this.notes.clear();
    await Promise.all(
      notes.map(([path, { identity, words }]) => this.withFiles(identity, (files) => writeInto(files, path, words))),
    );
  }
}

async function writeInto(files: VaultFiles, path: unknown, words: LastWords): Promise<void> {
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
