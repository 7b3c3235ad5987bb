import type { LastWords } from "../../shared/fs/last-words";
import type { ServedFiles } from "./vault-files";

/** What was typed last into notes, for a window that ends before it has saved them. */
export class LastWordsKeeper {
  private readonly notes = new Map<unknown, { readonly identity: unknown; readonly words: LastWords }>();

  constructor(
    private readonly withFiles: <T>(identity: unknown, work: (files: ServedFiles) => Promise<T>) => Promise<T>,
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
  async write(withFiles = this.withFiles): Promise<void> {
    const notes = [...this.notes];
    this.notes.clear();
    await Promise.all(
      notes.map(([path, { identity, words }]) => withFiles(identity, (files) => files.writeLastWords(path, words))),
    );
  }
}
