/*
 * Maps each ink note to the sidecar path it names, and each such path back to its notes. Both
 * tables change together in update, which must hear of every new or ended record for them to
 * agree.
 */
import { IdBuckets } from "../../note/id-buckets";
import { inkSidecarPaths } from "../../records/ink/note-paths";
import type { NoteMeta } from "./records";

interface InkPair {
  readonly key: string;
  readonly sidecarPath: string;
  readonly token: object;
}

/** Which notes name which handwriting files. */
export class InkPairs {
  private readonly pairs = new Map<string, InkPair>();
  private readonly owners = new IdBuckets<string>();

  /** Takes note of a record, or with null of its end. */
  update(noteId: string, meta: NoteMeta | null): void {
    const before = this.pairs.get(noteId);
    const pair = meta?.type === "ink" ? inkSidecarPaths(meta) : null;
    const key = pair && JSON.stringify([pair.wrapperPath, pair.sidecarPath, meta?.private === true]);
    // Equal keys keep the old token; both are undefined for a note that wasn't and isn't ink.
    if (before?.key === (key ?? undefined)) return;
    if (before) this.owners.delete(before.sidecarPath, noteId);
    if (pair && key) {
      // A fresh object, so comparing tokens by identity reveals a change of paths or privacy.
      this.pairs.set(noteId, { key, sidecarPath: pair.sidecarPath, token: {} });
      this.owners.add(pair.sidecarPath, noteId);
    } else this.pairs.delete(noteId);
  }

  ownersOf(sidecarPath: string): string[] {
    return [...this.owners.ids(sidecarPath)];
  }

  tokenOf(noteId: string): object | null {
    return this.pairs.get(noteId)?.token ?? null;
  }

  clear(): void {
    this.pairs.clear();
    this.owners.clear();
  }
}
