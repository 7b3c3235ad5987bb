import { PLANNING_KEYS } from "../../note/types/builtins";
import { readStoredMap } from "../../records/routines/read-values";
import type { SearchResultRow } from "../../search/result";
import type { ViewRow } from "../contract/columns";
import { propertyNameOf } from "../group-values";

/** What a row holds itself. Everything else is among its properties. */
const OWN_FIELDS: readonly string[] = ["title", "tags", ...PLANNING_KEYS];

type OpenRow = { -readonly [Key in keyof SearchResultRow]?: unknown } & { custom: ViewRow["custom"] };

/** Puts a value into a loaded row, so that it shows before the note has it. */
export function patchRowValue(row: ViewRow, key: string, value: unknown): void {
  const target = row as unknown as OpenRow;
  const name = propertyNameOf(key);
  if (name === "repeat") {
    patchRepeat(target, value);
    return;
  }
  if (name === "isRecurring" || name === "repeatFrequency") {
    if (value) target[name] = value;
    else delete target[name];
    return;
  }
  // A map of its own: the one it came with belongs to the index.
  const { [name]: _, ...others } = target.custom;
  if (OWN_FIELDS.includes(name)) {
    (target as Record<string, unknown>)[name] = value;
    // It may have held what fits into no field, such as the year of a book.
    if (Object.hasOwn(target.custom, name)) target.custom = others;
  } else target.custom = { ...others, [name]: value } as ViewRow["custom"];
}

/** A row that shows another value, while the loaded one stays as it is. */
export function withRowValue(row: ViewRow, key: string, value: unknown): ViewRow {
  const copy = { ...row };
  patchRowValue(copy, key, value);
  return copy;
}

function patchRepeat(row: OpenRow, value: unknown): void {
  const rule = readStoredMap(value);
  const { repeat: _, ...others } = row.custom;
  const isSet = value !== null && value !== undefined && value !== "";
  row.custom = (isSet ? { ...others, repeat: value } : others) as ViewRow["custom"];
  delete row.isRecurring;
  delete row.repeatFrequency;
  if (rule?.["enabled"] !== true) return;
  row.isRecurring = true;
  if (typeof rule["frequency"] === "string") row.repeatFrequency = rule["frequency"];
}
