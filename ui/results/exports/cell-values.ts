import { dateOfDayKey } from "../../../shared/day-keys";
import { localDayOf } from "../../editor/properties/date-times";
import { imageValuePath } from "../../editor/properties/reference-candidates";
import type { TabularCell, TabularListOption, TabularValueType } from "../../import/tabular-export";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { hasSeparateColors, resolveOptionColors } from "../../note/properties/list-option";
import { listOptionsOf } from "../../note/properties/list-options";
import { ownValue } from "../../note/properties/plain-data";
import { isChecked } from "../../note/yes-no";
import { displayText, isEmptyValue } from "../../search/formulas/values";
import { computeCalculatedValue } from "../columns/calculated";
import { columnValueType } from "../columns/presentation";
import { plainText } from "../columns/resolve-column";
import { readRowValue } from "../columns/values";
import type { SearchColumnDef, ViewRow } from "../contract/columns";

export function exportValueType(column: SearchColumnDef): TabularValueType {
  // Lookups and rollups are written as people read them.
  if (column.source === "derived") return "text";
  const type = columnValueType(column);
  if (column.key === "fileModified") return "number";
  if (type === "checkbox" || type === "boolean") return "boolean";
  return type === "number" || type === "date" ? type : "text";
}

/** The choices of a list with their colours on white. */
export function exportListOptions(definition: PropertyDefinition | undefined): TabularListOption[] {
  if (definition?.type !== "list") return [];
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
    if (["due", "date"].includes(key)) return dayText(value);
    if (["start", "end", "created", "updated"].includes(key)) return dayText(localDayOf(value));
    if (key === "habitQuantity") return numeric(value);
    if (key === "fileModified") return typeof value === "number" ? value : null;
    if (key === "icon") return row.type;
    return get(row);
  }
  switch ((column.definition as PropertyDefinition | undefined)?.type) {
    case "reference":
      return get(row);
    case "image":
      return isEmptyValue(value) ? "" : imageValuePath(displayText(value));
    case "checkbox":
      return isChecked(value);
    case "number":
      return numeric(value);
    case "date":
      return dayText(value);
    default:
      return plainText(value);
  }
}

/** The day of a date. People also write words there, which stay whole. */
function dayText(value: unknown): string {
  const text = displayText(value);
  const day = text.slice(0, 10);
  return dateOfDayKey(day) ? day : text;
}

function numeric(value: unknown): TabularCell {
  if (isEmptyValue(value)) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : plainText(value);
}

function scalar(value: unknown): TabularCell {
  if (value === null || value === undefined) return "";
  return typeof value === "number" || typeof value === "boolean" ? value : plainText(value);
}
