import { datedValue } from "../../../shared/day-keys";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { asDefined } from "../../note/properties/kinds";
import { listedDefinition } from "../../note/properties/listed-properties";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { changedAt } from "../../vault/index/changed-at";
import type { CustomProperties } from "../../vault/index/records";
import { isEmptyValue } from "../formulas/values";
import { noteFieldValue } from "../matching/fields";
import { type DerivedAccess, derivedColumnId } from "../relations/columns";

import { valueKindOf } from "../value-kinds";
import type { FilterForm } from "./operators";

/** What filters, sorts and groups read of a row. Its other fields are found by name. */
export interface FilterRow {
  readonly id: string;
  readonly updated?: string | undefined;
  readonly lastModified?: number | null | undefined;
  readonly custom?: CustomProperties | null;
}

export type RowDerivedAccess = DerivedAccess<{ readonly id: string }>;

/** What filters need to know of the columns: the properties of the vault, and the values worked out for this search. */
export interface RowFields {
  readonly defs: PropertyDefinitions;
  readonly derived: RowDerivedAccess | null;
}

const CUSTOM = "custom:";

export function customKey(property: string): string | null {
  return property.startsWith(CUSTOM) ? property.slice(CUSTOM.length) : null;
}

/** Fields that tell of the file alone. A property of such a name is a field of its own: "custom:folder". */
export const FILE_FIELDS: ReadonlySet<string> = new Set(["folder", "path", "filename", "fileModified"]);

/** The value of a row under a field key. */
export function rowValue(row: FilterRow, property: string, { defs, derived }: RowFields): unknown {
  const columnId = derivedColumnId(property);
  if (columnId !== null) return derived?.value(row, columnId) ?? null;
  const key = customKey(property);
  if (key !== null) {
    const definition = ownValue(defs, key);
    const value = asDefined(definition, noteFieldValue(row, key)) ?? null;
    const { parts } = valueKindOf(definition);
    return parts ? parts(value, row.id).map(({ label }) => label) : value;
  }
  const own = ownField(row, property);
  // A type of the vault's own stands among the properties.
  if (property === "type") return valueNamed(row.custom, "type") ?? own;
  if (property === "folder") return own ?? ownField(row, "subdir");
  if (property === "fileModified") return own ?? ownField(row, "lastModified");
  if (FILE_FIELDS.has(property)) return own;
  // Filters work on the index's records, too.
  if (property === "updated") return changedAt(row) || own;
  // A film's duration, or the year in which a book came out, is among its properties.
  return isEmptyValue(own) ? (valueNamed(row.custom, property) ?? own) : datedValue(property, own, row);
}

function ownField(row: FilterRow, name: string): unknown {
  return Object.hasOwn(row, name) ? ((row as unknown as Readonly<Record<string, unknown>>)[name] ?? null) : null;
}

/** The definition of a property or of a derived column; undefined for built-in fields. */
export function fieldDefinition(property: string, { defs, derived }: RowFields): PropertyDefinition | undefined {
  const columnId = derivedColumnId(property);
  if (columnId !== null) return derived?.def(columnId) ?? undefined;
  const key = customKey(property);
  return key === null ? undefined : listedDefinition(defs, key);
}

const DATE_FIELDS: ReadonlySet<string> = new Set(["due", "start", "end", "date", "created", "updated", "fileModified"]);

export type FieldKind = "occurs" | "date" | "number" | null;

/** How a field is compared; null for those that compare as lists or texts. */
export function fieldKind(property: string, fields: RowFields): FieldKind {
  if (property === "occurs") return "occurs";
  if (DATE_FIELDS.has(property)) return "date";
  const form = fieldForm(property, fields);
  return form === "date" || form === "number" ? form : null;
}

/** How a menu asks for the values of a property or of a derived column. */
export function fieldForm(property: string, fields: RowFields): FilterForm["type"] {
  return valueKindOf(fieldDefinition(property, fields)).filter.type;
}
