import { showToast } from "../../kit/toast";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import type { TypingPlace } from "../../note-session/half-typed";

/**
 * Where a date or number waits that was typed for a property and that nobody can read. It is meant to replace the value
 * that the note has: once that is another one, somebody has settled it.
 */
export function unreadPlace(noteId: string, key: string, held: unknown): TypingPlace {
  return { at: JSON.stringify(["unread", key, String(held ?? "")]), noteId };
}

/** Says that a typed value isn't in its note, for a field that goes. */
export function tellUnsaved({ label, key }: PropertyFieldSpec, reason: string, text: string): void {
  showToast({
    message: `“${label || key}” was not saved. ${reason}`,
    detail: { label: "Show what was typed", text },
  });
}
