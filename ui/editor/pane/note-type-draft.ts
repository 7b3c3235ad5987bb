/*
 * Derives the id of a note type from its display name, and checks a draft of a type before it is
 * saved. The checks go through the name, the display name, the parent and then the property list,
 * and add their sentences to one array, so several problems can be shown at once. An empty array
 * means that nothing was found. Neither the draft nor the definitions are changed.
 */
import type { PropertyDefinitions } from "../../note/properties/definition";
import { ownValue } from "../../note/properties/plain-data";
import { BUILTIN_PROPERTY_FIELDS, BUILTIN_TYPE_DECLARATIONS, isBuiltinNoteType } from "../../note/types/builtins";
import type { NoteTypeDefinitions } from "../../note/types/note-type";
import { isTypeName } from "../../note/types/type-names";

/** A note type as somebody is making it. */
export interface NoteTypeDraft {
  readonly label?: string;
  /** The type that it extends; "note" when empty. */
  readonly parent?: string;
  readonly properties?: readonly { readonly key?: unknown; readonly create?: unknown }[];
}

/** The name under which notes would hold a type of this display name. Empty when no letter is left. */
export function noteTypeIdFromName(name: unknown): string {
  // Decomposing first splits “é” into “e” and a combining mark, so the mark can go and the letter
  // stays. The front is cut only after other characters have become hyphens: “3D Prints” gives
  // “3d-prints”, then “d-prints”.
  return String(name ?? "")
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^[^a-z]+/, "")
    .replace(/(?<!-)-+$/, "");
}

/** What keeps a draft from being saved, in sentences. */
export function validateNoteTypeDraft(
  givenName: unknown,
  draft: NoteTypeDraft,
  options: {
    readonly definitions?: NoteTypeDefinitions;
    readonly propertyDefinitions?: PropertyDefinitions;
    readonly builtinDeclarations?: Readonly<Record<string, unknown>>;
  } = {},
): string[] {
  const { definitions = {}, propertyDefinitions = {}, builtinDeclarations = BUILTIN_TYPE_DECLARATIONS } = options;
  const name = String(givenName ?? "").trim();
  const parent = draft.parent || "note";
  const problems: string[] = [];
  const check = (holds: boolean, problem: string) => {
    if (!holds) problems.push(problem);
  };
  check(
    isTypeName(name),
    "The name begins with a lower-case letter and holds only lower-case letters, digits and hyphens.",
  );
  // Compared without case or hyphens, so “ta-sk” collides with the built-in “task”.
  const taken = Object.keys(builtinDeclarations).some((builtin) => comparisonForm(builtin) === comparisonForm(name));
  check(!taken, `Quimbel has a type “${name}” already.`);
  check(Boolean(draft.label?.trim()), "A display name is required.");
  check(parent !== name, "A type cannot extend itself.");
  if (parent !== "note") {
    if (isBuiltinNoteType(parent)) problems.push(`Other types can't be based on “${parent}” yet.`);
    else check(Object.hasOwn(definitions, parent), `The type “${parent}”, on which this one is based, is gone.`);
  }
  // A type that names itself as its parent has its own message above. hasCycle would report it a
  // second time.
  check(parent === name || !hasCycle(name, parent, definitions), "The types are based on each other in a circle.");
  return [...problems, ...propertyProblems(draft.properties ?? [], propertyDefinitions)];
}

function propertyProblems(
  properties: NonNullable<NoteTypeDraft["properties"]>,
  definitions: PropertyDefinitions,
): string[] {
  const seen = new Set<string>();
  return properties.flatMap(({ key, create }) => {
    if (typeof key !== "string" || key.trim() === "") return ["Every type property must have a key."];
    const problems: string[] = [];
    if (seen.has(key)) problems.push(`Property “${key}” is listed more than once.`);
    seen.add(key);
    const field = ownValue(BUILTIN_PROPERTY_FIELDS, key);
    if (key === "title" || key === "type") {
      problems.push(`Every note has “${key}” already.`);
    }
    // Built-in fields count as known without a definition. A key gets at most one of these two
    // messages, since only a field that exists can be read-only or hidden.
    if (!field && !Object.hasOwn(definitions, key)) {
      problems.push(`There is no property “${key}” any more.`);
    } else if (field?.readOnly || field?.hidden) {
      problems.push(`Types can't have the property “${key}”: Quimbel fills it by itself.`);
    }
    if (create !== undefined && typeof create !== "boolean") {
      problems.push(`The creation setting for “${key}” is invalid.`);
    }
    return problems;
  });
}

/** The draft itself may not be among the definitions yet, and still close a ring with them. */
function hasCycle(name: string, parent: string, definitions: NoteTypeDefinitions): boolean {
  // The draft's own name counts as seen from the start. If “book” extends “novel” in the
  // definitions, a draft “novel” based on “book” walks from “book” to “novel” and meets itself.
  const seen = new Set([name]);
  for (let type = parent; type !== "note"; type = definitions[type]?.extends || "note") {
    if (seen.has(type)) return true;
    // An undefined type ends the chain, so it closes no ring.
    if (!Object.hasOwn(definitions, type)) return false;
    seen.add(type);
  }
  return false;
}

function comparisonForm(name: string): string {
  return name
    .trim()
    .toLocaleLowerCase()
    .replace(/[^a-z0-9]/g, "");
}
