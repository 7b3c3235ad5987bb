/*
 * Runs a batch of three conflicts through a fake resolver and checks the order of calls, the
 * single retry and the summary text.
 */
import { expect, it } from "vitest";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import { resolveAllConflicts, summarizeConflictResolutions } from "./resolve-all";

it("ends many conflicts, tries once more what may work then, and says what became of them", async () => {
  const asked: string[] = [];
  const resolveConflict = async (request: ConflictResolutionRequest): Promise<ConflictResolutionResult> => {
    asked.push(request.path);
    // The path is already in `asked` here, so the first call for "b" counts 1 and fails, and the
    // second counts 2 and succeeds.
    const isBusy = request.path === "b" && asked.filter((path) => path === "b").length === 1;
    if (isBusy)
      return { ...request, kind: "retryable-failure", stage: "source-read", retryable: true, resolutionApplied: false };
    if (request.path === "c") return { ...request, kind: "stale-generation", activeConflictId: "2" };
    return { ...request, kind: "resolved", report: "archived" };
  };
  // Given in reverse, so that `asked` shows the sorting by path. "c" is asked once, because a
  // stale generation isn't retried.
  const requests = ["c", "b", "a"].map((path) => ({ path, conflictId: "1", resolution: "keep-incoming" }) as const);
  const results = await resolveAllConflicts({ resolveConflict }, requests);
  expect(asked).toEqual(["a", "b", "b", "c"]);
  expect(summarizeConflictResolutions(results)).toBe("2 decided. 1 changed meanwhile: look at it again.");
});
