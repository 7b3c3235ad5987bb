import { jsonEqual } from "../../../shared/json/values";
import type { CanvasProps } from "../../../ui/records/canvas/types";

/** What people type into a node. What they do between two pauses is one step; everything else is a step each. */
export const TYPED_MEMBERS = ["text", "title", "label"] as const;

/** The typed text in which alone two versions of a node differ. */
export function typedMember(before: CanvasProps, after: CanvasProps): string | null {
  const [member, another] = TYPED_MEMBERS.filter((name) => before[name] !== after[name]);
  if (!member || another) return null;
  return jsonEqual({ ...before, [member]: null }, { ...after, [member]: null }) ? member : null;
}
