import type { MindmapCommandMapping } from "../contracts/commands";
import type { MindmapCommandResult, MindmapCommandStatus } from "../contracts/controller";
import type { MindmapCapture, MindmapControllerInternals } from "../contracts/internals";

type Details = Omit<MindmapCommandResult, "status" | "ok">;

/** What an operation answers. */
export function commandResult(status: MindmapCommandStatus, details: Details = {}): MindmapCommandResult {
  return Object.freeze({ ...details, status, ok: status === "applied" || status === "committed" });
}

/** The code of an error, by which people's messages are chosen. */
export function reasonOf(error: unknown, fallback: string): string {
  const code = (error as { readonly code?: unknown } | null | undefined)?.code;
  return typeof code === "string" && code ? code : fallback;
}

export type Begun =
  { readonly capture: MindmapCapture; readonly refusal?: undefined } | { readonly refusal: MindmapCommandResult };

/** What stands before each command that rewrites the note. */
export function beginCommand(map: MindmapControllerInternals): Begun {
  if (map.state.pending) return { refusal: commandResult("ignored", { reason: "pending" }) };
  const unclosed = endSession(map);
  if (unclosed) return { refusal: unclosed };
  const capture = map.capture();
  if (!capture) return { refusal: commandResult("failed", { reason: "stale-revision" }) };
  if (!capture.writable) return { refusal: commandResult("failed", { reason: "read-only" }) };
  return { capture };
}

/** Ends what is being typed. The refusal, when its step of undo can't be closed. */
export function endSession(map: MindmapControllerInternals): MindmapCommandResult | null {
  try {
    if (map.endOpenSession()) map.publish();
    return null;
  } catch (error) {
    return commandResult("failed", { reason: "history-group-failed", error });
  }
}

export type WrittenStep =
  | {
      /** Still open: the caller closes it, or goes on writing in it. */
      readonly groupId: string;
      /** The text was written, though something that follows the note failed afterwards. */
      readonly committedAfterObserverFailure: boolean;
      readonly refusal?: undefined;
    }
  | { readonly refusal: MindmapCommandResult };

/** Opens a step of undo and writes the note's new text in it. */
export function writeStep(
  map: MindmapControllerInternals,
  label: string,
  capture: Pick<MindmapCapture, "revision">,
  content: string,
  mapping?: MindmapCommandMapping,
): WrittenStep {
  const groupId = map.openGroup(label);
  if (groupId === null) return { refusal: commandResult("failed", { reason: "history-group-failed" }) };
  try {
    if (map.write(content, capture.revision, mapping)) return { groupId, committedAfterObserverFailure: false };
    map.abandonGroup(groupId);
    return { refusal: commandResult("noop", { reason: "no-change" }) };
  } catch (error) {
    if (wasCommitted(error)) return { groupId, committedAfterObserverFailure: true };
    map.abandonGroup(groupId);
    return { refusal: writeFailure(error) };
  }
}

export function writeFailure(error: unknown): MindmapCommandResult {
  return commandResult("failed", { reason: reasonOf(error, "commit-failed"), error });
}

/** The text is in the note, though something that follows the note failed afterwards. Never write it again. */
export function wasCommitted(error: unknown): boolean {
  if ((error as { readonly committed?: unknown } | null | undefined)?.committed === true) return true;
  return ["note-projection.mutation-committed", "note-session.mutation-committed"].includes(reasonOf(error, ""));
}
