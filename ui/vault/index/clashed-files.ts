import type { FileKey, NoteMeta } from "./records";

/** The files in which two versions stand until somebody chooses one. */
export class ClashedFiles {
  private readonly files = new Map<FileKey, NoteMeta>();
  private listed: readonly NoteMeta[] | null = null;

  /** Takes note of a record, or with null of its end. */
  update(key: FileKey, meta: NoteMeta | null): void {
    const file = meta?.clashLine === undefined ? null : meta;
    if (file) this.files.set(key, file);
    else if (!this.files.delete(key)) return;
    this.listed = null;
  }

  /** The same list until one of them changes. */
  list(): readonly NoteMeta[] {
    this.listed ??= [...this.files.values()];
    return this.listed;
  }

  clear(): void {
    this.files.clear();
    this.listed = null;
  }
}
