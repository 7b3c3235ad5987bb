import type { IndexChangeBatch } from "../../index/changes";

/** The old texts that one change replaces, which may be those of hundreds of files. */
export interface ReplacedTexts {
  /** When the first of them was kept: by one time, the trash shows them as one. */
  readonly keptAt: number;
  /** SHA-256 of what the change has written, by path. It may come back to a file, and then has nothing more to keep. */
  readonly written: Map<string, string>;
}

const changes = new WeakMap<IndexChangeBatch, ReplacedTexts>();

export function replacedIn(batch: IndexChangeBatch, now: number): ReplacedTexts {
  const known = changes.get(batch);
  if (known) return known;
  const replaced = { keptAt: now, written: new Map() };
  changes.set(batch, replaced);
  return replaced;
}

/** For what belongs to a change whose batch is committed already. */
export function continueChange(earlier: IndexChangeBatch, batch: IndexChangeBatch, now: number): void {
  changes.set(batch, replacedIn(earlier, now));
}
