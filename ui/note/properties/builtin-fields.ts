import {
  BUILTIN_PROPERTY_FIELDS,
  BUILTIN_TYPE_DECLARATIONS,
  CREATABLE_NOTE_TYPES,
  HABIT_DIALOG_KEYS,
  HABIT_STATUS_FIELD,
} from "../types/builtins";
import type { PropertyFieldSpec } from "./field-spec";
import { ownValue, recordFrom } from "./plain-data";
import { getMealSlots } from "./services";

type Frontmatter = Readonly<Record<string, unknown>>;

/** Built-in properties that any note may hold beside those of its type. Its times of change are no properties of it. */
const EXTRA_KEYS = Object.values(BUILTIN_PROPERTY_FIELDS)
  .filter((field) => !field.hidden && !["title", "type", "created", "updated"].includes(field.key))
  .map((field) => field.key);

/** The built-in rows that belong to a note of the type: its identity, and of its type's own what it holds. */
export function builtinFieldSpecs(type: string, frontmatter: Frontmatter): PropertyFieldSpec[] {
  const declaration = BUILTIN_TYPE_DECLARATIONS[type] ?? BUILTIN_TYPE_DECLARATIONS["note"]!;
  const isPlainNote = type === "note" && !Object.hasOwn(frontmatter, "type");
  const keys = new Set([
    ...(isPlainNote ? ["title"] : declaration.identity),
    ...[...declaration.materialisable, ...declaration.protected].filter((key) => Object.hasOwn(frontmatter, key)),
  ]);
  return fieldsFor([...keys], type, frontmatter).map((field) =>
    field.key === "tags" || field.key === "private" ? { ...field, removable: true, editable: false } : field,
  );
}

/** The other built-in properties that the note holds. */
export function extraBuiltinFieldSpecs(type: string, frontmatter: Frontmatter): PropertyFieldSpec[] {
  const shown = new Set(builtinFieldSpecs(type, frontmatter).map((field) => field.key));
  const keys = EXTRA_KEYS.filter(
    (key) => Object.hasOwn(frontmatter, key) && !shown.has(key) && !(type === "habit" && HABIT_DIALOG_KEYS.has(key)),
  );
  return fieldsFor(keys, type, frontmatter).map((field) => ({ ...field, removable: true, editable: false }));
}

/** The row of one built-in property, whether the note holds it or not. */
export function builtinFieldFor(type: string, frontmatter: Frontmatter, key: string): PropertyFieldSpec | null {
  const value = ownValue(frontmatter, key);
  const given = { ...frontmatter, [key]: value ?? (key === "type" ? type : "") };
  const field =
    builtinFieldSpecs(type, given).find((candidate) => candidate.key === key) ??
    extraBuiltinFieldSpecs(type, given).find((candidate) => candidate.key === key) ??
    ownValue(BUILTIN_PROPERTY_FIELDS, key);
  return field ? { ...field } : null;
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

function fieldsFor(keys: readonly string[], type: string, frontmatter: Frontmatter): PropertyFieldSpec[] {
  return keys.flatMap((key) => {
    const field = BUILTIN_PROPERTY_FIELDS[key];
    if (!field) return [];
    if (key === "status" && type === "habit") return [HABIT_STATUS_FIELD];
    if (key === "slot") return [mealSlotFieldSpec(frontmatter)];
    if (key === "type" && type === "event") return [{ ...field, options: ["event", ...CREATABLE_NOTE_TYPES] }];
    // An event of whole days has no times to choose.
    if ((key === "start" || key === "end") && ownValue(frontmatter, "allDay") === true) {
      return [{ ...field, type: "date" as const }];
    }
    return [field];
  });
}
