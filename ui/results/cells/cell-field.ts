import { PropertyFieldClass } from "../../note/properties/field-class";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { valueNamed } from "../../note/properties/plain-data";
import { notePropertyField } from "../../note/properties/schema";
import { isNested } from "../../note/properties/value-text";
import { BUILTIN_PROPERTY_FIELDS } from "../../note/types/builtins";
import { getSettings } from "../../vault/settings/settings";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";

/** The name under which a note holds what a column shows. */
export function cellPropertyName({ dataKey, key }: Pick<SearchColumnDef, "dataKey" | "key">): string {
  return dataKey ?? propertyNameOf(key);
}

/** The field that edits a column's value in one row, as the note's own panel has it. Null where nobody may edit it. */
export function cellFieldOf(view: SearchView, row: ViewRow, column: SearchColumnDef): PropertyFieldSpec | null {
  const { source, readOnly, key } = column;
  const name = cellPropertyName(column);
  if (readOnly || source === "derived" || source === "calculated" || row._asset || view.isRowReadOnly(row)) return null;
  // A new type changes more than a value, and has a way of its own.
  if (name === "type" || !mayEdit(view, row, name)) return null;
  if (key === "repeat" && row.type !== "task") return null;
  // How long an event takes tell its start and end.
  if (key === "duration" && row.type === "event") return null;
  if (name === "title") return BUILTIN_PROPERTY_FIELDS["title"] ?? null;
  const { id, type: noteType, custom: customValues } = row;
  // A cell is there for a value that the note doesn't have yet, too.
  const field = notePropertyField(name, { noteType, frontmatter: { id, [name]: "" }, customValues });
  if (!field || isOnlyRead(row, name, field)) return null;
  const { classification } = field;
  return classification === PropertyFieldClass.ADDRESSABLE || classification === PropertyFieldClass.TITLE
    ? asShown(field, row)
    : null;
}

/** Dates are typed as the cell shows them: tasks have a format of their own in the settings. */
function asShown(field: PropertyFieldSpec, { type }: ViewRow): PropertyFieldSpec {
  if (fieldKindOf(field).values !== "date") return field;
  const { taskDateFormat, taskDateCustomFormat, ...settings } = getSettings().general;
  const isDayOfTask = field.key === "due" && type === "task" && !field.dateFormat;
  const pattern = isDayOfTask ? taskDateCustomFormat : field.dateCustomFormat;
  return {
    ...field,
    dateFormat: isDayOfTask ? taskDateFormat : field.dateFormat || settings.dateFormat,
    dateCustomFormat: pattern || settings.dateCustomFormat,
  };
}

/** What stands within another property belongs to that, and records that other programs wrote fit into no field. */
function isOnlyRead({ custom, innerKeys = [] }: ViewRow, name: string, field: PropertyFieldSpec): boolean {
  return innerKeys.includes(name) || (isNested(valueNamed(custom, name)) && fieldKindOf(field).values !== null);
}

/** What the host allows, and the calendar leaves to people. */
export function mayEdit(view: SearchView, row: ViewRow, name: string): boolean {
  return (name === "title" ? view.can.rename : view.can.editValues) && !view.isCalendarManagedField(row, name);
}
