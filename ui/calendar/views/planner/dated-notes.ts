import { asPlainObject } from "../../../../shared/json/values";
import type { NoteMeta } from "../../../vault/index/records";
import { type CalendarRow, type ResolveCalendarColor, toCalendarEventRow, toCalendarItemRow } from "../calendar-rows";

/**
 * Whether a calendar shows the note by its date. Tasks have a day on which they are due; journal entries, meals,
 * habits and mails have pages of their own, and would bury everything else.
 */
export function isDatedNote({ type, start, date }: NoteMeta): boolean {
  return type === "event" || (type === "note" && (start !== undefined || date !== undefined));
}

/** The fields in which a record has its dates, as they are. */
export function datesOf(record: Readonly<Record<string, unknown>>): { readonly start: unknown; readonly end: unknown } {
  const { start = record["date"], end } = record;
  return { start, end };
}

/** The row of an event that was imported, or of a note that somebody gave a date. */
export function toPlannerRow(
  record: unknown,
  timeZone: string,
  resolveCalendarColor: ResolveCalendarColor,
): CalendarRow | null {
  const { start, allDay } = asPlainObject(record);
  return (
    toCalendarEventRow(record, resolveCalendarColor) ??
    toCalendarItemRow(record, {
      startField: start === undefined ? "date" : "start",
      endField: "end",
      // The field of a start asks for a time, also of who wants the whole day.
      ...(allDay === true && { allDayField: "allDay" }),
      resolveCalendarColor,
      timeZone,
    })
  );
}
