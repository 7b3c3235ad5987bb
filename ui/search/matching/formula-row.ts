import type { FormulaRow } from "../formulas/formula";
import type { SearchRecord } from "../result";
import { customValue } from "./fields";

const OWN_FIELDS = [
  "id",
  "title",
  "type",
  "tags",
  "subdir",
  "filename",
  "status",
  "priority",
  "due",
  "date",
  "start",
  "end",
  "allDay",
  "attendees",
  "created",
  "updated",
  "isRecurring",
  "repeatFrequency",
  "habitQuantity",
  "habitUnit",
  "habitMode",
  "habitLifecycle",
  "habitTimezone",
  "habitPausedUntil",
] as const satisfies readonly (keyof SearchRecord)[];

/** The fields that formulas find by name, in any letter case. */
const FIELDS: ReadonlyMap<string, (row: SearchRecord) => unknown> = new Map([
  ...OWN_FIELDS.map((field) => [field.toLowerCase(), (row: SearchRecord) => row[field]] as const),
  ["tag", (row) => row.tags],
  ["folder", (row) => row.folder ?? row.subdir],
  ["path", pathOf],
  ["filename", (row) => row.filename ?? row.bareRef?.filename ?? row.assetRef?.filename],
  ["filemodified", (row) => row.lastModified],
  ["lastmodified", (row) => row.lastModified],
]);

/** What isn't a proper event time or flag stays among a note's properties. */
const ALSO_PROPERTIES: ReadonlySet<string> = new Set(["start", "end", "allday"]);

/** A row as formulas read it: its own fields first, then its properties. Nothing is copied. */
export function createFormulaRowView(row: SearchRecord): FormulaRow {
  return {
    getProp(name) {
      const key = name.toLowerCase();
      const field = FIELDS.get(key);
      if (field) {
        const value = field(row);
        if (value !== undefined && value !== null) return value;
        if (!ALSO_PROPERTIES.has(key)) return "";
      }
      return customValue(row.custom, name) ?? "";
    },
  };
}

function pathOf({ path, subdir, filename }: SearchRecord): string | undefined {
  return path ?? (subdir && filename ? `${subdir}/${filename}` : filename);
}
