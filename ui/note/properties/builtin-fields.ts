import {
  BUILTIN_PROPERTY_FIELDS,
  BUILTIN_TYPE_DECLARATIONS,
  CREATABLE_NOTE_TYPES,
  HABIT_DIALOG_KEYS,
  HABIT_STATUS_FIELD,
  isFreeName,
} from "../types/builtins";
import type { BuiltinTypeDeclaration } from "../types/note-type";
import type { PropertyFieldSpec } from "./field-spec";
import { ownValue, recordFrom } from "./plain-data";
import { getMealSlots } from "./services";

type Frontmatter = Readonly<Record<string, unknown>>;

/** Built-in properties that any note may hold beside those of its type. Its times of change are no properties of it. */
const EXTRA_KEYS: readonly string[] = Object.values(BUILTIN_PROPERTY_FIELDS)
  .filter((field) => !field.hidden && !["title", "type", "created", "updated"].includes(field.key))
  .map((field) => field.key);

/** The built-in rows that belong to a note of the type: its identity, and of its type's own what it holds. */
export function builtinFieldSpecs(type: string, frontmatter: Frontmatter): PropertyFieldSpec[] {
  const { identity, materialisable, protected: rare } = declarationOf(type);
  const isPlainNote = type === "note" && !Object.hasOwn(frontmatter, "type");
  const keys = new Set([
    ...(isPlainNote ? ["title"] : identity),
    ...[...materialisable, ...rare].filter((key) => Object.hasOwn(frontmatter, key)),
  ]);
  return [...keys].flatMap((key) => ownFieldSpec(key, type, frontmatter) ?? []);
}

/** The other built-in properties that the note holds. */
export function extraBuiltinFieldSpecs(type: string, frontmatter: Frontmatter): PropertyFieldSpec[] {
  return EXTRA_KEYS.filter((key) => Object.hasOwn(frontmatter, key) && isExtraKey(key, type)).flatMap(
    (key) => extraFieldSpec(key, type, frontmatter) ?? [],
  );
}

/** The row of one built-in property, whether the note holds it or not. */
export function builtinFieldFor(type: string, frontmatter: Frontmatter, key: string): PropertyFieldSpec | null {
  return isExtraKey(key, type) ? extraFieldSpec(key, type, frontmatter) : ownFieldSpec(key, type, frontmatter);
}

function declarationOf(type: string): BuiltinTypeDeclaration {
  return BUILTIN_TYPE_DECLARATIONS[type] ?? BUILTIN_TYPE_DECLARATIONS["note"]!;
}

/** Whether a note of the type may hold the property beside its type's own. */
function isExtraKey(key: string, type: string): boolean {
  const { materialisable, protected: rare } = declarationOf(type);
  return (
    EXTRA_KEYS.includes(key) &&
    !materialisable.includes(key) &&
    !rare.includes(key) &&
    !(type === "habit" && HABIT_DIALOG_KEYS.has(key))
  );
}

function ownFieldSpec(key: string, type: string, frontmatter: Frontmatter): PropertyFieldSpec | null {
  const field = fieldSpec(key, type, frontmatter);
  return field && (key === "tags" || key === "private") ? { ...field, removable: true, editable: false } : field;
}

function extraFieldSpec(key: string, type: string, frontmatter: Frontmatter): PropertyFieldSpec | null {
  const field = fieldSpec(key, type, frontmatter);
  return field && { ...field, removable: true, editable: false };
}

/** The meal slots of the settings, and the note's own when it is none of them any more. */
export function mealSlotFieldSpec(frontmatter: Frontmatter): PropertyFieldSpec {
  const slots = getMealSlots().map(({ slot, label }) => [slot, label] as const);
  const current = ownValue(frontmatter, "slot");
  if (typeof current === "string" && current !== "" && !slots.some(([slot]) => slot === current)) {
    slots.push([current, current]);
  }
  return {
    ...BUILTIN_PROPERTY_FIELDS["slot"]!,
    options: slots.map(([slot]) => slot),
    optionLabels: recordFrom(slots),
  };
}

function fieldSpec(key: string, type: string, frontmatter: Frontmatter): PropertyFieldSpec | null {
  const field = BUILTIN_PROPERTY_FIELDS[key];
  if (!field || isFreeName(key, type)) return null;
  if (key === "status" && type === "habit") return HABIT_STATUS_FIELD;
  if (key === "slot") return mealSlotFieldSpec(frontmatter);
  if (key === "type" && type === "event") return { ...field, options: ["event", ...CREATABLE_NOTE_TYPES] };
  // An event of whole days has no times to choose.
  const isWholeDay = (key === "start" || key === "end") && ownValue(frontmatter, "allDay") === true;
  return isWholeDay ? { ...field, type: "date" } : field;
}
