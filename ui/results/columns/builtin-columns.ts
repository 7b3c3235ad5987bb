import { countOf } from "../../../shared/count-of";
import { datedValue, dayNumberOf } from "../../../shared/day-keys";
import { joinPath } from "../../../shared/fs/paths";
import { summarizeRepeatRule } from "../../editor/properties/repeat-rule";
import type { PropertyFieldType } from "../../note/properties/field-spec";
import { valueNamed } from "../../note/properties/plain-data";
import { isNested } from "../../note/properties/value-text";
import { BUILTIN_PROPERTY_FIELDS, PRIORITIES, TASK_STATUSES } from "../../note/types/builtins";
import { itemTypePresentation } from "../../note/types/presentation";
import { declaredTypeOfMeta } from "../../note/types/type-names";
import { localDateKey } from "../../records/routines/completion-inputs";
import { readStoredMap } from "../../records/routines/read-values";
import { momentOf } from "../../search/dates/match";
import { FILE_FIELDS } from "../../search/filters/rows";
import { isEmptyValue } from "../../search/formulas/values";
import type { ViewRow } from "../contract/columns";

/** A field that every row has. Labels and formats of the vault's own settings go before these. */
export interface BuiltinColumn {
  readonly key: string;
  readonly label: string;
  readonly readOnly?: true;
  readonly editorType?: PropertyFieldType;
  readonly options?: readonly string[];
  /** The row's own field of this name holds a date. */
  readonly isDate?: true;
  readonly get: (row: ViewRow) => string;
}

const text = (value: unknown): string => (value === null || value === undefined ? "" : String(value));
const field =
  (key: "title" | "filename" | "status" | "priority" | "habitQuantity" | "habitUnit" | "habitMode") => (row: ViewRow) =>
    text(row[key]);
const date = (key: "due" | "start" | "end" | "date" | "created" | "updated", label: string) =>
  ({ key, label, isDate: true, get: (row: ViewRow) => text(row[key]) }) as const;

/** In the order in which menus list them. */
export const BUILTIN_COLUMNS: readonly BuiltinColumn[] = [
  { key: "icon", label: "Icon", readOnly: true, get: (row) => itemTypePresentation(row).iconType },
  { key: "title", label: "Title", get: field("title") },
  { key: "type", label: "Type", get: declaredTypeOfMeta },
  { key: "folder", label: "Folder", readOnly: true, get: (row) => row.folder || row.subdir },
  { key: "path", label: "Path", readOnly: true, get: (row) => row.path || joinPath(row.folder, row.filename) },
  { key: "filename", label: "Filename", readOnly: true, get: field("filename") },
  { key: "fileModified", label: "File modified", readOnly: true, isDate: true, get: fileDay },
  { key: "tags", label: "Tags", editorType: "tags", get: ({ tags }) => tags.join(", ") },
  { key: "status", label: "Status", editorType: "select", options: ["", ...TASK_STATUSES], get: field("status") },
  { key: "priority", label: "Priority", editorType: "select", options: ["", ...PRIORITIES], get: field("priority") },
  { ...date("due", "Due"), editorType: "formatted-date" },
  date("start", "Start"),
  date("end", "End"),
  { key: "duration", label: "Duration", editorType: "text", get: durationText },
  { key: "repeat", label: "Repeat", editorType: "repeat", get: formatRepeatColumn },
  { key: "habitQuantity", label: "Target", editorType: "number", get: field("habitQuantity") },
  { key: "habitUnit", label: "Unit", editorType: "text", get: field("habitUnit") },
  {
    key: "habitMode",
    label: "Mode",
    editorType: "select",
    options: ["", ...(BUILTIN_PROPERTY_FIELDS["habitMode"]?.options ?? [])],
    get: field("habitMode"),
  },
  { ...date("date", "Date"), readOnly: true },
  date("created", "Created"),
  date("updated", "Updated"),
];

const BY_KEY: ReadonlyMap<string, BuiltinColumn> = new Map(BUILTIN_COLUMNS.map((column) => [column.key, column]));

export function builtinColumn(key: string): BuiltinColumn | undefined {
  return BY_KEY.get(key);
}

/**
 * The property that a built-in column shows of a row for which it has nothing itself, such as a film's duration. Undefined
 * where it has something, or tells of the file alone.
 */
export function propertyInPlace(row: ViewRow, key: string): unknown {
  if (FILE_FIELDS.has(key) || builtinColumn(key)?.get(row) !== "") return undefined;
  const value = valueNamed(row.custom, key);
  return isEmptyValue(value) || isNested(value) ? undefined : value;
}

/** Whether a property of this name can say something else than the built-in column, which isn't read from the header. */
export function isBesideColumn(name: string): boolean {
  return FILE_FIELDS.has(name) || name === "duration";
}

/** Whether a property needs a column of its own: the built-in one of its name tells of the file, or has a value, too. */
export function hasOwnColumn(name: string, rows: readonly ViewRow[]): boolean {
  if (!BY_KEY.has(name) || FILE_FIELDS.has(name)) return true;
  if (!isBesideColumn(name)) return false;
  return rows.some((row) => durationText(row) !== "" && !isEmptyValue(valueNamed(row.custom, name)));
}

function fileDay({ fileModified }: ViewRow): string {
  const isTime = typeof fileModified === "number" && Number.isFinite(fileModified) && fileModified > 0;
  return isTime ? localDateKey(fileModified) : "";
}

const MINUTE_MS = 60_000;

/** How long an event takes, in days, hours and minutes. */
export function durationText(row: ViewRow): string {
  const [start, end] = [momentOf(datedValue("start", row.start)), momentOf(datedValue("end", row.end))];
  if (row.type !== "event" || start === null || end === null || end < start) return "";
  if (row.allDay || (row.start.length <= 10 && row.end.length <= 10)) {
    const days = dayNumberOf(row.end.slice(0, 10))! - dayNumberOf(row.start.slice(0, 10))!;
    // Outside calendars give the day after the last one; people write the last one.
    return countOf(row.custom["calendarManaged"] === true ? Math.max(1, days) : days + 1, "day");
  }
  const minutes = Math.round((end - start) / MINUTE_MS);
  const parts = [
    [Math.floor(minutes / 1440), "d"],
    [Math.floor((minutes % 1440) / 60), "h"],
    [minutes % 60, "min"],
  ] as const;
  return (
    parts
      .filter(([count]) => count > 0)
      .map(([count, unit]) => `${count} ${unit}`)
      .join(" ") || "0 min"
  );
}

const NO_REPEAT = "No repeat";
const FREQUENCY_LABELS: ReadonlyMap<string, string> = new Map([
  ["daily", "Daily"],
  ["weekly", "Weekly"],
  ["monthly", "Monthly"],
  ["yearly", "Yearly"],
]);

/** How a task repeats, in a word where one will do. */
export function formatRepeatColumn(row: ViewRow): string {
  if (row.type !== "task") return "";
  const rule = readStoredMap(row.custom["repeat"]);
  if (rule?.["enabled"] !== true && row.isRecurring !== true) return NO_REPEAT;
  const frequency = repeatFrequencyOf(row);
  const summary = rule ? summarizeRepeatRule(rule) : "";
  if (summary === "Weekdays") return summary;
  const label = FREQUENCY_LABELS.get(frequency);
  // "Every 2 weeks" says more than "Weekly".
  if (label && !(Number(rule?.["interval"] ?? 1) > 1)) return label;
  return summary === "" || summary === "Does not repeat" ? NO_REPEAT : summary;
}

function repeatFrequencyOf({ repeatFrequency, custom }: ViewRow): string {
  return repeatFrequency ?? text(readStoredMap(custom["repeat"])?.["frequency"]);
}

/** Changes whenever the repeat cell of a row looks different. */
export function repeatSignature(row: ViewRow): string {
  const isRepeating = readStoredMap(row.custom["repeat"])?.["enabled"] === true || row.isRecurring === true;
  return `${formatRepeatColumn(row)}|${isRepeating ? 1 : 0}|${repeatFrequencyOf(row)}`;
}
