import { runWithConcurrency } from "../../../../shared/run-with-concurrency";
import { setNoteTags, type TagChange, type TagData } from "../../../editor/pane/note-tags";

export type { TagChange };
export type BulkTagData = TagData;

/** What was really done, by the ids of the notes. A Markdown file without an id of its own goes by its `fileKeyOf`. */
export type BulkTagChange = ReadonlyMap<string, TagChange>;

export interface BulkTagResult {
  readonly changed: BulkTagChange;
  /** Notes that could not be written, in the order of the plan. */
  readonly failed: readonly string[];
  readonly error: unknown;
  /** How many notes were to change, and didn't as that was cancelled. */
  readonly untouched: number;
}

const WRITTEN_AT_ONCE = 6;
const SOURCE = "bulk-tags";

/** Changes the tags of many notes, and tells what came of it. Tags that a note has or lacks anyway don't count. */
export async function applyBulkTagChanges(
  current: ReadonlyMap<string, ReadonlySet<string>>,
  plan: ReadonlyMap<string, TagChange>,
  data: BulkTagData,
  signal?: AbortSignal,
): Promise<BulkTagResult> {
  const entries = [...plan].flatMap(([id, { added, removed }]) => {
    const tags = current.get(id);
    if (!tags) return [];
    const change = { added: added.filter((tag) => !tags.has(tag)), removed: removed.filter((tag) => tags.has(tag)) };
    return change.added.length + change.removed.length > 0 ? [{ id, change }] : [];
  });
  let begun = 0;
  const outcomes = await runWithConcurrency(entries, WRITTEN_AT_ONCE, async ({ id, change }) => {
    if (signal?.aborted) return;
    begun += 1;
    await setNoteTags(data, id, change, SOURCE);
  });
  const isDone = (index: number) => outcomes[index]?.status === "fulfilled";
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (failure) console.error("[bulk-tags] tag write failed:", failure.reason);
  const reached = entries.slice(0, begun);
  return {
    changed: new Map(reached.filter((_, index) => isDone(index)).map(({ id, change }) => [id, change])),
    failed: reached.filter((_, index) => !isDone(index)).map(({ id }) => id),
    error: failure?.reason ?? null,
    untouched: entries.length - begun,
  };
}

/** The tags of notes after a change. */
export function withChanges(
  current: ReadonlyMap<string, ReadonlySet<string>>,
  changed: BulkTagChange,
): ReadonlyMap<string, ReadonlySet<string>> {
  return new Map(
    [...current].map(([id, tags]) => {
      const { added = [], removed = [] } = changed.get(id) ?? {};
      return [id, new Set([...tags, ...added].filter((tag) => !removed.includes(tag)))];
    }),
  );
}

/** The change that takes another one back. */
export function reversed(changed: BulkTagChange): BulkTagChange {
  return new Map([...changed].map(([id, { added, removed }]) => [id, { added: removed, removed: added }]));
}
