import type { NotePart } from "../../kit/contracts/note-part";
import type { NoteProjection } from "./contracts";

/**
 * The note around an editor that writes into a projection with the given origin. Null for an editor of the whole note, and
 * without the note's shared text, as only the part is known then.
 */
export function notePartOf(
  projection: NoteProjection,
  { origin, isReadOnly }: { readonly origin: object; readonly isReadOnly: () => boolean },
): NotePart | null {
  const { ytext: text, descriptor } = projection;
  if (!text || descriptor.kind === "whole") return null;
  return {
    text: () => text.toString(),
    from: () => projection.getCurrent().range?.from ?? 0,
    undo: {
      text,
      origin,
      part: JSON.stringify(descriptor),
      mayWrite: () => !isReadOnly() && !projection.getCurrent().authority.readOnly,
    },
  };
}
