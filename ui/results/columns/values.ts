import type { PropertyDefinition } from "../../note/properties/definition";
import { isFormulaProperty } from "../../note/properties/derived";
import { propertyKindOf } from "../../note/properties/kinds";
import { propertiesIn } from "../../note/properties/listed-properties";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { displayText, isEmptyValue } from "../../search/formulas/values";
import { noteFieldValue } from "../../search/matching/fields";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import { propertyNameOf } from "../group-values";
import { builtinColumn, durationText, propertyInPlace, repeatSignature } from "./builtin-columns";
import { computeCalculatedValue } from "./calculated";

/** What a cell's editor starts from, and what changes are compared with. */
export function rawCellValue(row: ViewRow, key: string): unknown {
  const name = propertyNameOf(key);
  const definition = builtinColumn(key) ? undefined : valueNamed(currentPropertyDefinitions(), name);
  if (isFormulaProperty(definition)) {
    const { ok, display, error } = computeCalculatedValue(row, definition, name, currentPropertyDefinitions());
    return ok ? display : `#ERR:${error ?? ""}`;
  }
  switch (key) {
    case "tags":
      return row.tags;
    case "duration":
      return durationText(row) || (propertyInPlace(row, key) ?? "");
    case "repeat":
      return valueNamed(row.custom, "repeat");
    case "type":
      return valueNamed(row.custom, "type") ?? row.type;
    default:
      return readRowValue(row, key) ?? "";
  }
}

/** A row's value under the key of a built-in column or a property, as the row holds it. */
export function readRowValue(row: ViewRow, key: string): unknown {
  if (key.trim() === "") return null;
  // The search's own fields, such as its score, are no properties.
  if (!builtinColumn(key)) return noteFieldValue(row, propertyNameOf(key));
  return propertyInPlace(row, key) ?? row[key as keyof ViewRow];
}

export function hasRowValue(row: ViewRow, key: string): boolean {
  if (key === "icon") return true;
  if (key === "folder") return Boolean(row.folder || row.subdir);
  if (key === "duration") return rawCellValue(row, key) !== "";
  if (key === "repeat") return Boolean(row.isRecurring || row.repeatFrequency || valueNamed(row.custom, "repeat"));
  return !isEmptyValue(readRowValue(row, key));
}

/** Changes exactly when the cell has to be drawn again. */
export function cellSignature(row: ViewRow, column: SearchColumnDef): string {
  const { key, derivedId } = column;
  if (derivedId !== undefined) {
    const value = ownValue(row.derived, derivedId);
    return value ? [value.status, value.display, displayText(value.value), value.count ?? ""].join("\0") : "";
  }
  if (key === "repeat") return repeatSignature(row);
  if (key === "icon") return `${row.type}\0${displayText(row.custom["type"])}\0${displayText(row.custom["icon"])}`;
  const value = rawCellValue(row, key);
  const text = typeof value === "string" ? value : JSON.stringify(value ?? "");
  // Its title changes without it.
  return text !== "" && propertyKindOf(column.definition as PropertyDefinition | undefined).refersTo === "note"
    ? `${text}\0${column.get(row)}`
    : text;
}

/** The properties that some row names, with a value or without. */
export function propertyNamesOf(rows: readonly ViewRow[]): ReadonlySet<string> {
  const names = new Set<string>();
  let last: readonly string[] = [];
  for (const row of rows) {
    const keys = row.innerKeys ? propertiesIn(row).map(([key]) => key) : Object.keys(row.custom);
    // Notes of one kind mostly have the same header, and comparing is much faster than adding.
    if (keys.length === last.length && keys.every((key, at) => key === last[at])) continue;
    for (const key of keys) names.add(key);
    last = keys;
  }
  return names;
}
