/*
 * Works out which properties can be edited for a whole selection, and describes each with its
 * field, its section and a way to read its value. Candidates come from the built-in keys, the
 * displayed columns, the definitions and the rows themselves, and are reduced to one key for each
 * name. A candidate is kept only if one row of each different kind lets it be edited. An empty
 * selection, or a view without editing, gives an empty list.
 */
import type { BulkPropertyDescriptor } from "../../editor/pane/bulk-property-row";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { valueNamed } from "../../note/properties/plain-data";
import { notePropertyField } from "../../note/properties/schema";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { FILE_FIELDS } from "../../search/filters/rows";
import { isEmptyValue } from "../../search/formulas/values";
import { compareInLocale } from "../../search/relations/columns";
import { builtinColumn, hasOwnColumn } from "../columns/builtin-columns";
import { propertyNamesOf } from "../columns/values";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { byColumnNames } from "../fields/column-names";
import { propertyNameOf } from "../group-values";

/**
 * These keep their bare key in the result; other properties get the prefix `custom:`.
 */
const BUILTIN_KEYS: readonly string[] = ["tags", "status", "priority", "due", "start", "end"];

/** The properties that all of some rows can get together, by label. */
export function bulkEditableFields(view: SearchView, rows: readonly ViewRow[]): BulkPropertyDescriptor[] {
  const { columns, editing } = view.parts;
  if (rows.length === 0 || !view.can.editValues || !editing) return [];
  const found = propertyNamesOf(rows);
  // The columns of the file are no properties.
  const displayed = displayedKeys(view).filter((key) => !FILE_FIELDS.has(key));
  const keys = new Map<string, string>();
  // The first key found for a name wins, so the order of these sources matters: built-in keys come
  // before displayed ones, then defined ones, then those found on the rows.
  for (const known of [...BUILTIN_KEYS, ...displayed, ...Object.keys(currentPropertyDefinitions()), ...found]) {
    // Where the rows have a property of their own under the name of a built-in column, the prefix
    // makes sure that theirs is meant.
    const key = builtinColumn(known) && hasOwnColumn(known, rows) ? `custom:${known}` : known;
    if (key !== "title" && !keys.has(propertyNameOf(key))) keys.set(propertyNameOf(key), key);
  }
  const samples = differentRows(view, rows);
  const fields = [...keys.values()].flatMap((key): BulkPropertyDescriptor[] => {
    const column = columns.resolve(key);
    const name = propertyNameOf(key);
    // One kind of row that can't take the property is enough to leave it out. Status needs tasks
    // throughout, so a single note of another type in the selection removes it.
    const isOffered =
      name !== "repeat" &&
      (name !== "status" || samples.every(({ type }) => type === "task")) &&
      samples.every((row) => editing.isCellEditable(row, column));
    // There is at least one sample, as an empty selection has returned above.
    const field = isOffered ? fieldOf(samples[0]!, name, column) : null;
    if (!field) return [];
    const getValue = (row: object) => columns.rawValue(row as ViewRow, key);
    // Names found on the rows settle this at once; the rows are only searched for a value when the
    // name isn't among them.
    const isOnFiles = found.has(name) || rows.some((row) => !isEmptyValue(columns.rawValue(row, key)));
    const isDisplayed = displayed.some((other) => propertyNameOf(other) === name);
    // The first match counts: a property that is both displayed and on the files is listed as
    // displayed.
    const section = isDisplayed ? "displayed" : isOnFiles ? "on-files" : "defined";
    return [
      { key: BUILTIN_KEYS.includes(key) ? key : `custom:${name}`, label: column.label, field, section, getValue },
    ];
  });
  // Sorting by key first makes the order handed on independent of the source in which a property
  // was found.
  return byColumnNames(
    view,
    fields.sort((a, b) => compareInLocale(a.key, b.key)),
  );
}

/**
 * A table shows its columns, and other views the properties of their cards. The options may hold
 * anything, so what is no list or no string is dropped. A column counts as visible unless it says
 * false.
 */
function displayedKeys({ active }: SearchView): string[] {
  const { cardProperties, expandedCardProperties } = active.options ?? {};
  const listed = [cardProperties, expandedCardProperties].flatMap((keys) => (Array.isArray(keys) ? keys : []));
  const columns = active.columns.filter(({ visible }) => visible !== false).map(({ key }) => key);
  return (active.type === "table" ? columns : listed).filter((key) => typeof key === "string");
}

/** Whether a value can be changed depends on these alone, and thousands of rows may be selected. */
function differentRows(view: SearchView, rows: readonly ViewRow[]): ViewRow[] {
  const different = new Map<string, ViewRow>();
  for (const row of rows) {
    // The five answers together form the key, so 3,000 tasks that agree in them leave one sample.
    // A new condition for editing has to join this list, or rows that differ in it would share a
    // sample.
    const kind = JSON.stringify([
      row.type,
      row._asset,
      row._bare,
      view.isRowReadOnly(row),
      view.isCalendarManagedField(row, "start"),
    ]);
    if (!different.has(kind)) different.set(kind, row);
  }
  return [...different.values()];
}

function fieldOf(row: ViewRow, name: string, { label }: SearchColumnDef): PropertyFieldSpec | null {
  // The name is always among the custom values, if need be as an empty string, so a property that
  // this row lacks can still get a field.
  const field = notePropertyField(name, {
    noteType: row.type,
    frontmatter: { id: row.id },
    customValues: { ...row.custom, [name]: valueNamed(row.custom, name) ?? "" },
  });
  // The label of the column replaces that of the field, so the dialog and the view use the same
  // name.
  return field && { ...field, label };
}
