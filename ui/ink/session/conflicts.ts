import type { InkSheet } from "../../records/ink/types";
import type { InkSessionConflict } from "../contracts/session";
import type { InkMergeResult, InkSessionEngine } from "./engine";

export const PENDING_REVIEW: InkSessionConflict = {
  status: "conflict",
  source: "recovery",
  reasons: [{ code: "pending-review" }],
};

/** As a three-way merge, but without work where only one side has changed anything. */
export function joinSheets(
  engine: Pick<InkSessionEngine, "merge">,
  base: InkSheet,
  ours: InkSheet,
  theirs: InkSheet,
): InkMergeResult {
  if (theirs === base || theirs === ours) return { status: "merged", sheet: ours };
  if (ours === base) return { status: "merged", sheet: theirs };
  return engine.merge(base, ours, theirs);
}
