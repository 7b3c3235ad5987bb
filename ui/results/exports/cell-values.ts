import { localDayOf } from "../../editor/properties/date-times";
import type { TabularCell, TabularListOption, TabularValueType } from "../../import/tabular-export";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { hasSeparateColors, resolveOptionColors } from "../../note/properties/list-option";
import { listOptionsOf } from "../../note/properties/list-options";
import { ownValue } from "../../note/properties/plain-data";
import { displayText } from "../../search/formulas/values";
import { computeCalculatedValue } from "../columns/calculated";
import { CELL_KINDS, dayText, numberCell } from "../columns/cell-kinds";
import { columnValueType } from "../columns/presentation";
import { plainText } from "../columns/value-text";
import { readRowValue } from "../columns/values";
import type { SearchColumnDef, ViewRow } from "../contract/columns";

export function exportValueType(column: SearchColumnDef): TabularValueType {
  // Lookups and rollups are written as people read them.
  if (column.source === "derived") return "text";
  return column.key === "fileModified" ? "number" : CELL_KINDS[columnValueType(column)].exportType;
}

/** The choices of a list with their colours on white. */
export function exportListOptions(definition: PropertyDefinition | undefined): TabularListOption[] {
  return listOptionsOf(definition).map((option) => ({
    value: option.value,
    ...resolveOptionColors(option, "light", hasSeparateColors(definition)),
  }));
}

/** A value as a spreadsheet can count with it. */
export function exportCellValue(row: ViewRow, column: SearchColumnDef, defs: PropertyDefinitions): TabularCell {
  const { key, source, dataKey, get } = column;
  if (source === "derived") return get(row);
  if (source === "calculated" && dataKey !== undefined) {
    const { ok, value, error } = computeCalculatedValue(row, ownValue(defs, dataKey) ?? {}, dataKey, defs);
    return ok ? scalar(value) : `#ERR:${error ?? ""}`;
  }
  const value = readRowValue(row, key);
  if (source === "builtin") {
    if (["due", "date"].includes(key)) return dayText(displayText(value));
    if (["start", "end", "created", "updated"].includes(key)) return dayText(localDayOf(value));
    if (key === "habitQuantity") return numberCell(value);
    if (key === "fileModified") return typeof value === "number" ? value : null;
    if (key === "icon") return row.type;
    return get(row);
  }
  return CELL_KINDS[columnValueType(column)].exported(value, () => get(row));
}

function scalar(value: unknown): TabularCell {
  if (value === null || value === undefined) return "";
  return typeof value === "number" || typeof value === "boolean" ? value : plainText(value);
}
