import { newKeysOf } from "../../index/file-changes";
import type { VaultIndex } from "../../index/ports";
import type { FileKey } from "../../index/records";

/** What is open of Markdown files, by their present keys: one may get an id with what is typed in it. */
export class OpenFiles<T> {
  private readonly entries = new Map<FileKey, T>();

  constructor(index: Pick<VaultIndex, "onVaultIndexChange">) {
    index.onVaultIndexChange((event) => {
      for (const [from, id] of newKeysOf(event)) {
        const entry = this.entries.get(from);
        if (entry === undefined || this.entries.has(id)) continue;
        this.entries.delete(from);
        this.entries.set(id, entry);
      }
    });
  }

  get(key: FileKey): T | undefined {
    return this.entries.get(key);
  }

  keys(): readonly FileKey[] {
    return [...this.entries.keys()];
  }

  set(key: FileKey, entry: T): void {
    this.entries.set(key, entry);
  }

  /** False when another one took its place. */
  remove(entry: T): boolean {
    const key = this.keys().find((candidate) => this.entries.get(candidate) === entry);
    return key !== undefined && this.entries.delete(key);
  }

  clear(): void {
    this.entries.clear();
  }
}
