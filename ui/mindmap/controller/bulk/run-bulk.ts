import type { MindmapArrangement, MindmapCommandMapping } from "../../contracts/commands";
import type { MindmapCommandResult } from "../../contracts/controller";
import type { MindmapControllerInternals } from "../../contracts/internals";
import { commandResult, reasonOf, wasCommitted } from "../commands";

export interface BulkSteps {
  /** Writes one change of the note. `count` says how many nodes it is about. */
  write(content: string, revision: number, mapping?: MindmapCommandMapping | MindmapArrangement, count?: number): void;
  /** Passes over a node that can't take part, or over several. */
  skip(reason: string, count?: number): void;
}

class GroupNotOpened extends Error {
  readonly code = "history-group-failed";
}

/** Runs a command on many nodes as one step of undo. The label may depend on how many nodes the first write is about. */
export function runBulk(
  map: MindmapControllerInternals,
  label: string | ((count: number) => string),
  work: (steps: BulkSteps) => void,
): MindmapCommandResult {
  if (map.state.pending) return commandResult("ignored", { reason: "pending" });
  const tally: { applied: number; skipped: number; reason?: string } = { applied: 0, skipped: 0 };
  let groupId: string | null = null;
  let failure: { readonly error: unknown } | null = null;
  map.keepSelection(() => {
    try {
      map.endOpenSession();
      work({
        write(content, revision, mapping, count = 1) {
          groupId ??= map.openGroup(typeof label === "string" ? label : label(count));
          if (groupId === null) throw new GroupNotOpened("The step of undo could not be opened.");
          try {
            map.write(content, revision, mapping);
          } catch (error) {
            if (!wasCommitted(error)) throw error;
          }
          tally.applied += count;
        },
        skip(reason, count = 1) {
          tally.skipped += count;
          if (count > 0 && reason !== "no-op" && reason !== "no-change") tally.reason ??= reason;
        },
      });
    } catch (error) {
      failure = { error };
    }
  });
  const { error } = (failure as { readonly error: unknown } | null) ?? {};
  if (error !== undefined) map.setState({ selectionIds: [], error });
  // What was written up to a failure stays, and can be undone.
  if (groupId !== null) closeQuietly(map, groupId);
  map.publish();
  const details = { ...tally, ...(groupId !== null && { commandId: groupId }) };
  if (error === undefined) return commandResult(tally.applied > 0 ? "committed" : "noop", details);
  const reason = reasonOf(error, "commit-failed");
  return commandResult(tally.applied > 0 ? "committed" : "failed", { ...details, reason, error });
}

function closeQuietly(map: MindmapControllerInternals, groupId: string): void {
  try {
    map.closeGroup(groupId);
  } catch (error) {
    console.error("A step of undo could not be closed:", error);
  }
}
