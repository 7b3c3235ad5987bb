/*
 * Times how long merging three versions of a note keeps the window from answering, and fails
 * unless the merge comes out clean.
 */
import { mergeBeside } from "../../../ui/sync/merge/merge-beside";

/** Merges the versions as sync does, and tells the longest time for which the window didn't answer meanwhile. */
async function waitWhileMerging(versions: readonly [string, string, string]): Promise<number> {
  const [base, ours, theirs] = versions.map((text) => new TextEncoder().encode(text)) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ];
  let blocked = 0;
  let last = performance.now();
  // The gap between two calls is the measure, so even an idle window gives about 4 ms.
  const asking = setInterval(answered, 4);
  function answered(): void {
    const now = performance.now();
    blocked = Math.max(blocked, now - last);
    last = now;
  }
  const merged = await mergeBeside(
    { path: "a.md", base, ours, theirs },
    {
      check: () => null,
      merge: ({ theirs }) => ({ kind: "conflict", reason: "handwriting", conflictBytes: theirs }),
    },
  );
  // A block that lasts until the merge ends has had no later tick to record it.
  answered();
  clearInterval(asking);
  if (merged.kind !== "clean") throw new Error(merged.reason);
  return blocked;
}

Object.assign(globalThis, { waitWhileMerging });
