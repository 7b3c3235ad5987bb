import { jsonEqual } from "../../../shared/json/values";
import { TYPED_MEMBERS } from "../../../ui/note-session/canvas-words";
import type { CanvasProps } from "../../../ui/records/canvas/types";

/**
 * The typed text in which alone two versions of a node differ. What people type between two pauses is one step of undo;
 * everything else is a step each.
 */
export function typedMember(before: CanvasProps, after: CanvasProps): string | null {
  const [member, another] = TYPED_MEMBERS.filter((name) => before[name] !== after[name]);
  if (!member || another) return null;
  return jsonEqual({ ...before, [member]: null }, { ...after, [member]: null }) ? member : null;
}
