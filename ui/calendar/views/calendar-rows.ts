import {
  CALENDAR_MAX_ATTENDEE_EMAIL_CHARS,
  CALENDAR_MAX_ATTENDEE_NAME_CHARS,
  CALENDAR_MAX_ATTENDEES,
  CALENDAR_MAX_COLOR_CHARS,
  CALENDAR_MAX_LABEL_CHARS,
  CALENDAR_MAX_LOCATION_CHARS,
  CALENDAR_MAX_TITLE_CHARS,
} from "../../../shared/calendar/constants";
import { firstChars, normalizeCalendarUrl } from "../../../shared/calendar/text";
import { datedValue, isBareDay, isDayKey } from "../../../shared/day-keys";
import { asPlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import {
  addCalendarDays,
  type CalendarEventInterval,
  calendarDateInZone,
  calendarEventInterval,
} from "../../records/calendar/dates";
import { daysBetween } from "../../records/routines/date-keys";
import { instantOfStored, shiftStored } from "./zone-times";

export interface CalendarDisplayField {
  readonly key: string;
  readonly label: string;
  readonly value: string;
}

/** What a calendar shows of a note: an event of an outside calendar, or anything else that has a date. */
export interface CalendarRow {
  readonly noteId: string;
  /** Tells rows apart. */
  readonly stableKey: string;
  /** "event", or the type of the note. */
  readonly itemType: string;
  readonly title: string;
  /** There for all but events of outside calendars. */
  readonly displayFields?: readonly CalendarDisplayField[];
  readonly calendarLabel: string;
  readonly location: string;
  readonly attendees: readonly string[];
  readonly calendarColor: string | null;
  readonly statusLabel: string;
  readonly allDay: boolean;
  /** As the note has them. An absent end is an empty text. */
  readonly start: string;
  readonly end: string;
  readonly joinUrl: string | null;
  readonly providerUrl: string | null;
  readonly interval: CalendarEventInterval;
}

export type ResolveCalendarColor = (provider: string, calendarId: string) => unknown;

const CANCELLED = "Cancelled";
const STATUS_LABELS: Readonly<Record<string, string>> = { tentative: "Tentative", cancelled: CANCELLED };

function statusLabelOf(custom: (name: string) => unknown): string {
  return STATUS_LABELS[textOf(custom("calendarStatus"))] ?? "";
}

/** Whether the event won't take place. Its note is kept for what a person wrote there. */
export function isCancelled({ statusLabel }: Pick<CalendarRow, "statusLabel">): boolean {
  return statusLabel === CANCELLED;
}

/** The row of an event note, or null for a note that is none or has no time. */
export function toCalendarEventRow(record: unknown, resolveCalendarColor?: ResolveCalendarColor): CalendarRow | null {
  const note = asPlainObject(record);
  const { id, type } = note;
  if (type !== "event" || typeof id !== "string" || id === "") return null;
  const custom = customOf(note);
  const allDay = note["allDay"] === true;
  const interval = calendarEventInterval({ ...note, end: allDay ? endOfDays(note["end"], custom) : note["end"] });
  if (!interval) return null;
  return {
    noteId: id,
    stableKey: id,
    itemType: type,
    title: clip(note["title"], CALENDAR_MAX_TITLE_CHARS) || "Untitled event",
    calendarLabel: clip(custom("calendarLabel"), CALENDAR_MAX_LABEL_CHARS),
    location: clip(custom("location"), CALENDAR_MAX_LOCATION_CHARS),
    attendees: attendeesOf(note),
    calendarColor: colorOf(custom, resolveCalendarColor),
    statusLabel: statusLabelOf(custom),
    allDay: interval.kind === "all-day",
    start: textOf(note["start"]),
    end: textOf(note["end"]),
    joinUrl: linkOf(custom("meetingJoinUrl")),
    providerUrl: linkOf(custom("providerEventUrl")),
    interval,
  };
}

const MAX_ATTENDEE_CHARS = CALENDAR_MAX_ATTENDEE_NAME_CHARS + CALENDAR_MAX_ATTENDEE_EMAIL_CHARS + 96;

export interface CalendarFieldOptions {
  readonly startField: string;
  readonly endField?: string | undefined;
  readonly titleField?: string | undefined;
  readonly descriptionFields?: readonly string[] | undefined;
  readonly allDayField?: string | undefined;
  readonly fieldLabels?: Readonly<Record<string, string>> | undefined;
  readonly readField?: ((item: Readonly<Record<string, unknown>>, field: string) => unknown) | undefined;
  readonly resolveCalendarColor?: ResolveCalendarColor | undefined;
  /** For times that name no zone. */
  readonly timeZone: string;
}

/** The row of anything that has a date in one of its fields, or null when it has none. */
export function toCalendarItemRow(record: unknown, options: CalendarFieldOptions): CalendarRow | null {
  const item = asPlainObject(record);
  const { id, type } = item;
  const { startField, endField, allDayField, titleField = "title", timeZone, readField = readItemField } = options;
  if (typeof id !== "string" || id === "" || startField === "") return null;
  const read = (field: string | undefined) => (field ? textOf(readField(item, field)) : "");
  const start = read(startField);
  const end = read(endField);
  if (start === "") return null;
  // "2027-01-05 at noon" is that day, as in tables.
  const isDay =
    instantOfStored(start, timeZone) === null || (isBareDay(start) && datedValue(startField, start) === start);
  const allDay = allDayField ? read(allDayField) === "true" : isDay;
  // A day that is said to have a time has none, and a time that is said to take all day has a day.
  const day = (value: string) => (isDayKey(value.slice(0, 10)) ? value.slice(0, 10) : value);
  const timeOf = (value: string) => (allDay ? day(value) : (instantOfStored(value, timeZone) ?? value));
  const until = allDay ? endOfDays(timeOf(end), customOf(item)) : timeOf(end);
  const interval = calendarEventInterval({ start: timeOf(start), end: until, allDay });
  if (!interval) return null;
  const title = clip(read(titleField) || textOf(item["title"]), CALENDAR_MAX_TITLE_CHARS);
  const fields = (options.descriptionFields ?? []).map((field) => field.trim());
  // Events that people write down themselves have their times as the clock shows them.
  const isEvent = type === "event";
  return {
    noteId: id,
    stableKey: id,
    itemType: textOf(type) || "note",
    title: title || "Untitled item",
    displayFields: fields.flatMap((key) => {
      const value = key === "" || key === titleField ? "" : clip(read(key), CALENDAR_MAX_LABEL_CHARS);
      return value === "" ? [] : [{ key, label: options.fieldLabels?.[key] ?? key, value }];
    }),
    calendarLabel: "",
    location: isEvent ? clip(customOf(item)("location"), CALENDAR_MAX_LOCATION_CHARS) : "",
    attendees: isEvent ? attendeesOf(item) : [],
    calendarColor: colorOf(customOf(item), options.resolveCalendarColor),
    statusLabel: isEvent ? statusLabelOf(customOf(item)) : "",
    allDay: interval.kind === "all-day",
    start,
    end,
    joinUrl: null,
    providerUrl: null,
    interval,
  };
}

/** A field of a note's record: one of its own, or a property by its name with or without "custom:" before it. */
export function readItemField(item: Readonly<Record<string, unknown>>, field: string): unknown {
  if (!field.startsWith("custom:") && Object.hasOwn(item, field)) return item[field];
  return customOf(item)(field.replace(/^custom:/, ""));
}

export interface MoveCalendarRowOptions {
  readonly timeZone: string;
  /** The day that the row was taken from; the day on which it starts by default. */
  readonly sourceDate?: string | undefined;
}

/** What the fields of a row hold once it has been moved to another day, or null when that is no day for it. */
export function moveCalendarRowToDate(
  { interval, start, end }: Pick<CalendarRow, "interval" | "start" | "end">,
  targetDate: string,
  { timeZone, sourceDate }: MoveCalendarRowOptions,
): { readonly start: string; readonly end: string } | null {
  const origin = sourceDate ?? startDateOf(interval, timeZone);
  if (origin === null || !isDayKey(origin) || !isDayKey(targetDate)) return null;
  const days = daysBetween(origin, targetDate);
  const nextStart = shiftStored(start, days, timeZone);
  // An end that takes no part in the row, such as one before the start, moves with it all the same.
  const nextEnd = end === "" ? "" : shiftStored(end, days, timeZone);
  return nextStart === null || nextEnd === null ? null : { start: nextStart, end: nextEnd };
}

/** The day on which a row begins in a time zone. */
export function startDateOf(interval: CalendarEventInterval, timeZone: string): string | null {
  return interval.kind === "all-day" ? interval.startDate : calendarDateInZone(interval.startMs, timeZone);
}

/** Who writes down the end of some days means the last of them. Outside calendars give the day after it. */
function endOfDays(end: unknown, custom: (name: string) => unknown): unknown {
  const isLastDay = isDayKey(end) && custom("calendarManaged") !== true;
  return isLastDay ? (addCalendarDays(end, 1) ?? end) : end;
}

function customOf(item: Readonly<Record<string, unknown>>): (name: string) => unknown {
  const holder = asPlainObject(item["customProperties"] ?? item["custom"]);
  return (name) => ownValue(holder, name);
}

function attendeesOf({ attendees }: Readonly<Record<string, unknown>>): readonly string[] {
  const listed = Array.isArray(attendees) ? attendees.slice(0, CALENDAR_MAX_ATTENDEES) : [];
  return listed.map((attendee) => clip(attendee, MAX_ATTENDEE_CHARS)).filter((text) => text !== "");
}

function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).filter(Boolean).join(", ");
  return value === null || value === undefined || typeof value === "object" ? "" : String(value).trim();
}

function clip(value: unknown, most: number): string {
  return firstChars(textOf(value).replace(/\s+/g, " "), most);
}

function linkOf(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? normalizeCalendarUrl(value) : null;
}

function colorOf(custom: (name: string) => unknown, resolve: ResolveCalendarColor | undefined): string | null {
  try {
    return normalizeCalendarColor(resolve?.(textOf(custom("calendarProvider")), textOf(custom("calendarId"))));
  } catch {
    return null;
  }
}

/** A colour that may stand in a style: "#1a73e8", or a name. */
export function normalizeCalendarColor(value: unknown): string | null {
  const text = typeof value === "string" && value.length <= CALENDAR_MAX_COLOR_CHARS ? value.trim() : "";
  return /^(?:#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})|[a-z]+)$/i.test(text) ? text.toLowerCase() : null;
}
