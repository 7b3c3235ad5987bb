/*
 * Turns the columns and rows of a search view into typed cells, so that a spreadsheet can
 * calculate with them. A column's type and its cells are worked out separately but lean on the
 * same table of cell kinds and the same test for derived columns, so a change to one usually needs
 * the other. Where a value has no countable form, the text that the view shows takes its place.
 */
import { datedValue } from "../../../shared/day-keys";
import type { TabularCell, TabularListOption, TabularValueType } from "../../import/tabular-export";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { propertyValueColors } from "../../note/properties/field-specs";
import { hasSeparateColors, resolveOptionColors } from "../../note/properties/list-option";
import { listOptionsOf } from "../../note/properties/list-options";
import { ownValue } from "../../note/properties/plain-data";
import { propertyFieldContext } from "../../note/properties/services";
import { BUILTIN_PROPERTY_FIELDS } from "../../note/types/builtins";
import { terminalValueType } from "../../search/relations/columns";
import type { ResolvedSpec } from "../../search/relations/spec";
import { propertyInPlace } from "../columns/builtin-columns";
import { computeCalculatedValue } from "../columns/calculated";
import { CELL_KINDS, dayText, numberCell } from "../columns/cell-kinds";
import { columnValueType } from "../columns/presentation";
import { plainText } from "../columns/value-text";
import { readRowValue } from "../columns/values";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchViewData } from "../contract/options";
import { printedColor } from "./printed-color";

export function exportValueType(column: SearchColumnDef): TabularValueType {
  const { source, derivedSpec } = column;
  if (source === "derived" && !(derivedSpec && isCountable(derivedSpec))) return "text";
  // The modification time is exported as the raw number from the row, so its type is fixed here
  // instead of following the column's kind.
  return column.key === "fileModified" ? "number" : CELL_KINDS[columnValueType(column)].exportType;
}

/** Whether a spreadsheet can count with what a lookup or rollup gives. Names and shares are written as people read them. */
function isCountable(spec: ResolvedSpec): boolean {
  // These are ruled out before the type is looked at: a list of numbers would otherwise pass as a
  // number, though its cell holds joined text.
  if (spec.kind === "rollup" && ["list", "uniqueList", "percentChecked"].includes(spec.calc)) return false;
  return ["number", "date"].includes(CELL_KINDS[terminalValueType(spec)].exportType);
}

/** The choices of a column with their colours on white. */
export function exportListOptions({ key, source, definition }: SearchColumnDef): TabularListOption[] {
  const fields = propertyFieldContext();
  const own = definition as PropertyDefinition | undefined;
  const options =
    source === "builtin"
      ? (BUILTIN_PROPERTY_FIELDS[key]?.options ?? []).map((value) => ({
          value,
          ...propertyValueColors(key, value, fields, "light"),
        }))
      : listOptionsOf(own).map((option) => ({
          value: option.value,
          ...resolveOptionColors(option, "light", hasSeparateColors(own)),
        }));
  // An empty choice is dropped, and a colour that has no printable form leaves its key out
  // altogether instead of setting it to undefined.
  return options.flatMap(({ value, ...colors }) => {
    const [color, bg] = [printedColor(colors.color), printedColor(colors.bg)];
    return value === "" ? [] : [{ value, ...(color && { color }), ...(bg && { bg }) }];
  });
}

/** A value as a spreadsheet can count with it. */
export function exportCellValue(
  data: SearchViewData,
  row: ViewRow,
  column: SearchColumnDef,
  defs: PropertyDefinitions,
): TabularCell {
  const { key, source, dataKey, get } = column;
  if (source === "derived") return derivedCell(data, row, column);
  if (source === "calculated" && dataKey !== undefined) {
    // A failed calculation is written into its own cell, as "#ERR:" and the error, so the rest of
    // the export goes on.
    const { ok, value, error } = computeCalculatedValue(row, ownValue(defs, dataKey) ?? {}, dataKey, defs);
    return ok ? scalar(value) : `#ERR:${error ?? ""}`;
  }
  const value = readRowValue(row, key);
  if (source === "builtin") {
    // This goes before the rules for single keys, so a value found here wins over them. Only
    // undefined means that there is none; null ends here as an empty cell.
    const inPlace = propertyInPlace(row, key);
    if (inPlace !== undefined) return scalar(inPlace);
    if (["due", "date", "start", "end", "created", "updated"].includes(key))
      return dayText(datedValue(key, value, row));
    if (key === "habitQuantity") return numberCell(value);
    // Null stands for a missing time, since text would not fit the number type of this column.
    if (key === "fileModified") return typeof value === "number" ? value : null;
    if (key === "icon") return row.type;
    return get(row);
  }
  // The displayed text is passed as a function, so it is worked out only if the kind asks for it.
  return CELL_KINDS[columnValueType(column)].exported(value, () => get(row), data);
}

/** A value that isn't whole, or is several, says so in words. */
function derivedCell(
  data: SearchViewData,
  row: ViewRow,
  { get, derivedId = "", derivedSpec }: SearchColumnDef,
): TabularCell {
  const { status, value, completeness } = ownValue(row.derived, derivedId) ?? {};
  // A result marked "partial" fails here even with status "ok": a sum of 5 shown as "5 (partial)"
  // is exported as that text, not as a plain 5.
  const isWhole = status === "ok" && !completeness && !Array.isArray(value);
  if (!derivedSpec || !isWhole || !isCountable(derivedSpec)) return get(row);
  return CELL_KINDS[terminalValueType(derivedSpec)].exported(value, () => get(row), data);
}

function scalar(value: unknown): TabularCell {
  // Only null and undefined become empty, so 0 and false keep their value and their type.
  if (value === null || value === undefined) return "";
  return typeof value === "number" || typeof value === "boolean" ? value : plainText(value);
}
