import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";

/** Another program may move many files, one after the other. */
const TOGETHER_MS = 1000;

interface KeptLinks {
  readonly notes: Set<FileKey>;
  readonly updates: (() => Promise<unknown>)[];
}

const waiting = new WeakMap<DataLayerInternals, KeptLinks>();

/**
 * Tells the owner that links stayed as they were in these notes, since others see them, and would read names of what they
 * don't have. Nobody has asked the owner, who can have them updated all the same.
 */
export function tellOfKeptLinks(
  data: DataLayerInternals,
  notes: Iterable<FileKey>,
  update: () => Promise<unknown>,
): void {
  const kept = waiting.get(data) ?? { notes: new Set(), updates: [] };
  const isFirst = kept.notes.size === 0;
  for (const note of notes) kept.notes.add(note);
  if (kept.notes.size === 0) return;
  kept.updates.push(update);
  waiting.set(data, kept);
  if (!isFirst) return;
  const isStillOpen = data.workspace.guard();
  setTimeout(() => {
    waiting.delete(data);
    const paths = [...kept.notes].flatMap((key) => {
      const file = data.index.getFile(data.index.currentKeyOf(key));
      return file ? notePath(file) : [];
    });
    data.deps.onLinksKept?.(paths, async () => {
      isStillOpen();
      for (const each of kept.updates) await each();
    });
  }, TOGETHER_MS);
}
