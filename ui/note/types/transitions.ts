/*
 * Judges an ordinary change of type from the two names and the known custom types, and answers
 * with a frozen verdict instead of throwing. The checks run in order and the first that applies
 * decides.
 */
import { BUILTIN_TYPE_DECLARATIONS } from "./builtins";
import type { NoteTypeTransition } from "./note-type";

/** Whether a note may go from one type to another by the ordinary type change, and why not. */
export function checkNoteTypeTransition(
  from: unknown,
  to: unknown,
  options: { readonly customTypes?: Iterable<string> } = {},
): NoteTypeTransition {
  if (typeof from !== "string" || from === "" || typeof to !== "string" || to === "") {
    return refuse("forbidden", "invalid-type", "A source and destination note type are required.");
  }
  // Comes before the lookups, so even a specialized or unknown type may stay what it is.
  if (from === to) return allow("unchanged");
  const customTypes = new Set(options.customTypes);
  // An unknown source isn't refused: a note whose type is gone can still move to a generic one.
  if (transitionModeOf(from, customTypes) === "specialized") {
    const message = `The type “${from}” can't be changed this way.`;
    return refuse("specialized", "specialized-source", message);
  }
  const destination = transitionModeOf(to, customTypes);
  if (destination === "specialized") {
    const message = `Notes can't become “${to}” this way.`;
    return refuse("specialized", "specialized-destination", message);
  }
  if (destination !== "generic") {
    return refuse("forbidden", "unknown-destination", `There is no type “${to}”.`);
  }
  return allow("generic");
}

function transitionModeOf(type: string, customTypes: ReadonlySet<string>): "generic" | "specialized" | null {
  // The built-in mode wins over a custom type of the same name; null means that neither knows it.
  return BUILTIN_TYPE_DECLARATIONS[type]?.transitionMode ?? (customTypes.has(type) ? "generic" : null);
}

function allow(mode: "unchanged" | "generic"): NoteTypeTransition {
  return Object.freeze({ allowed: true, mode, reason: null, message: null });
}

function refuse(
  mode: "specialized" | "forbidden",
  reason: NonNullable<NoteTypeTransition["reason"]>,
  message: string,
): NoteTypeTransition {
  return Object.freeze({ allowed: false, mode, reason, message });
}
