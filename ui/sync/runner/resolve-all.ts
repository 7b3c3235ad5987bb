/*
 * Works through a batch of conflict resolutions and turns their results into one line of text.
 * Requests run strictly one at a time, and the results come back in path order, not in the
 * caller's order. The summary needs only the kind of each result: it counts the kinds, and the
 * `SENTENCES` table decides both wording and order.
 */
import { compareText } from "../../../shared/json/values";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import type { SyncReview } from "./sync-runner";

/** Ends many conflicts, one after the other. What failed for a reason that may pass is tried once more. */
export async function resolveAllConflicts(
  review: Pick<SyncReview, "resolveConflict">,
  requests: readonly ConflictResolutionRequest[],
): Promise<readonly ConflictResolutionResult[]> {
  const results: ConflictResolutionResult[] = [];
  // `toSorted` copies, so the caller's array keeps its order.
  for (const request of requests.toSorted((a, b) => compareText(a.path, b.path))) {
    const result = await review.resolveConflict(request);
    // The second result stands, even if it is another retryable failure. If a call throws, the
    // batch ends there and the earlier results aren't returned.
    results.push(mayPass(result) ? await review.resolveConflict(request) : result);
  }
  return results;
}

/**
 * A failure whose resolution was already applied isn't repeated, even though its kind says
 * retryable.
 */
function mayPass(result: ConflictResolutionResult): boolean {
  if (result.kind === "preservation-failed") return result.retryable;
  return result.kind === "retryable-failure" && !result.resolutionApplied;
}

/** What became of many conflicts, in a sentence for each outcome. */
export function summarizeConflictResolutions(results: readonly Pick<ConflictResolutionResult, "kind">[]): string {
  if (results.length === 0) return "No conflicts were submitted for resolution.";
  const counts = new Map<keyof typeof SENTENCES, number>();
  for (const { kind } of results) {
    // Kinds without a sentence of their own are pooled under "other", so every result is counted.
    const known = Object.hasOwn(SENTENCES, kind) ? (kind as keyof typeof SENTENCES) : "other";
    counts.set(known, (counts.get(known) ?? 0) + 1);
  }
  return Object.entries(SENTENCES)
    .flatMap(([kind, sentence]) => {
      // A kind that didn't occur has no entry, and its empty array vanishes in `flatMap`. Two
      // resolved and one stale give two sentences.
      const count = counts.get(kind as keyof typeof SENTENCES);
      return count === undefined ? [] : [sentence(count, count === 1)];
    })
    .join(" ");
}

/** In the order in which they are told. */
const SENTENCES = {
  resolved: (count: number) => `${count} decided.`,
  "stale-generation": (count: number, isOne: boolean) =>
    `${count} changed meanwhile: look at ${isOne ? "it" : "them"} again.`,
  "no-longer-active": (count: number) => `${count} decided elsewhere.`,
  "preservation-failed": (count: number) =>
    `${count} left alone, because no copy of the other version could be kept. Try again.`,
  "retryable-failure": (count: number) => `${count} didn't work. Try again.`,
  "evidence-unavailable": (count: number, isOne: boolean) =>
    `${count} ${isOne ? "waits" : "wait"} until the other version can be fetched.`,
  other: (count: number) => `${count} to be decided one by one.`,
} as const;
