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
    "Type names must start with a lower-case letter and contain only lower-case letters, digits, and hyphens.",
  );
  const taken = Object.keys(builtinDeclarations).some((builtin) => comparisonForm(builtin) === comparisonForm(name));
  check(!taken, `“${name}” is reserved by a built-in type.`);
  check(Boolean(draft.label?.trim()), "A display name is required.");
  check(parent !== name, "A type cannot extend itself.");
  if (parent !== "note") {
    if (isBuiltinNoteType(parent)) problems.push(`Built-in type “${parent}” cannot be extended yet.`);
    else check(Object.hasOwn(definitions, parent), `The parent type “${parent}” does not exist.`);
  }
  check(parent === name || !hasCycle(name, parent, definitions), "The inheritance chain contains a cycle.");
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
      problems.push(`Identity property “${key}” cannot be added to a type. It is already present.`);
    }
    if (!field && !Object.hasOwn(definitions, key)) {
      problems.push(`Property “${key}” is not defined in the property catalogue.`);
    } else if (field?.readOnly || field?.hidden) {
      problems.push(`Property “${key}” is not eligible for type materialisation.`);
    }
    if (create !== undefined && typeof create !== "boolean") {
      problems.push(`The creation setting for “${key}” is invalid.`);
    }
    return problems;
  });
}

/** The draft itself may not be among the definitions yet, and still close a ring with them. */
function hasCycle(name: string, parent: string, definitions: NoteTypeDefinitions): boolean {
  const seen = new Set([name]);
  for (let type = parent; type !== "note"; type = definitions[type]?.extends || "note") {
    if (seen.has(type)) return true;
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
