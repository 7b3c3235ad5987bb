/*
 * Settles which fields place a result in the calendar, and turns results into entries. A stored
 * start field is taken as it is; without one, the rows are counted to suggest a field. The settled
 * options then go to the row maker, which looks up time zone, columns and labels once and returns
 * a function to call for each row.
 */
import { colorOfPriority } from "../../../calendar/views/calendar-entries";
import { type CalendarRow, toCalendarEventRow, toCalendarItemRow } from "../../../calendar/views/calendar-rows";
import { valueTypeOf } from "../../../note/properties/kinds";
import { valueNamed } from "../../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../../note/properties/services";
import type { SearchViewDefinition } from "../../../records/search/search-config";
import { type CalendarOptions, normalizeCalendarOptions } from "../../../records/search/view-options";
import type { ViewRow } from "../../contract/columns";
import type { SearchView } from "../../contract/view";

const DATE_FIELDS = ["due", "start", "date"] as const;

/** How a view's calendar is set up. Until somebody says which, the field counts that most results have. */
export function calendarOptionsOf(
  { options = {} }: SearchViewDefinition,
  rows: readonly ViewRow[],
): CalendarOptions & { readonly startField: string } {
  const stored = normalizeCalendarOptions(options["calendar"], options["calendarMode"]);
  if (stored.startField) return { ...stored, startField: stored.startField };
  const startField = suggestedStartField(rows);
  // Of the suggested fields, "start" alone brings an end with it, "end" unless another is stored.
  return { ...stored, startField, ...(startField === "start" && { endField: stored.endField ?? "end" }) };
}

/** Makes the calendar's entry of a result, or null when it has no date. */
export function calendarRowMaker(
  view: SearchView,
  options: ReturnType<typeof calendarOptionsOf>,
): (row: unknown) => CalendarRow | null {
  const { startField, endField, titleField, descriptionFields, allDayField, legacyManagedDescription } = options;
  const { timeZone } = view.dateContext;
  const { columns } = view.parts;
  const labels = (descriptionFields ?? []).map((key) => [key, columns.resolve(key).label]);
  const fields = {
    startField,
    endField,
    titleField,
    descriptionFields,
    allDayField,
    timeZone,
    fieldLabels: Object.fromEntries(labels) as Record<string, string>,
    readField: (item: object, field: string) => columns.rawValue(item as ViewRow, field),
  };
  return (row) => {
    // With legacyManagedDescription a row is first tried as an event; if that gives nothing, it is
    // read by the chosen fields.
    const entry = (legacyManagedDescription && toCalendarEventRow(row)) || toCalendarItemRow(row, fields);
    const { type, priority } = row as ViewRow;
    return entry && type === "task" ? { ...entry, calendarColor: colorOfPriority(priority) } : entry;
  };
}

/** The field that says best when things are: the one that most results have. */
function suggestedStartField(rows: readonly ViewRow[]): string {
  // The order of insertion settles ties, as the sort is stable: due, start, date, then custom
  // fields. With due on 2 rows, and start and a custom date on 5 each, start wins.
  const counts = new Map<string, number>(DATE_FIELDS.map((key) => [key, 0]));
  const definitions = currentPropertyDefinitions();
  const custom = Object.keys(definitions).filter((name) => valueTypeOf(definitions[name]) === "date");
  for (const name of custom) counts.set(`custom:${name}`, 0);
  for (const row of rows) {
    for (const key of DATE_FIELDS) if (row[key]) counts.set(key, counts.get(key)! + 1);
    for (const name of custom)
      if (valueNamed(row.custom, name)) counts.set(`custom:${name}`, counts.get(`custom:${name}`)! + 1);
  }
  const [best = ["date", 0]] = [...counts].sort(([, a], [, b]) => b - a);
  // When no row has a date in any of these fields, a single task among the results is enough to
  // choose "due".
  return best[1] > 0 ? best[0] : rows.some(({ type }) => type === "task") ? "due" : "date";
}
