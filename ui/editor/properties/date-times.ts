import { dayKeyOfValue, instantText, isBareDay, isInstantText } from "../../../shared/day-keys";
import { type DateDisplaySettings, formatViewDate, localDateTimeText } from "../../records/search/date-display";

const WITH_ZONE = /(?:Z|[+-]\d{2}:?\d{2})$/i;

/** A stored time as a field for times takes it, on the clock of this device. A day has none; empty for anything else. */
export function toInputDateTime(value: unknown): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (isBareDay(text)) return text.slice(0, 10);
  const isLocal = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}/.test(text) && !isInstantText(text);
  if (isLocal) return text.slice(0, 16).replace(" ", "T");
  const date = value instanceof Date ? value : new Date(isInstantText(text) ? text : Number.NaN);
  return Number.isNaN(date.getTime()) ? "" : localDateTimeText(date);
}

/** The day of a stored date as a date input takes it; empty for what is no date. */
export function toInputDate(value: unknown): string {
  return dayKeyOfValue(String(value ?? "")) ?? "";
}

/** What an input gives, in the form of the value it replaces: an instant stays one, a local time stays local. */
export function toStoredDateTime(input: string, before: unknown): string {
  if (input === "") return "";
  const hadZone = typeof before === "string" && before.length > 10 && WITH_ZONE.test(before.trim());
  return hadZone ? instantText(Date.parse(input)) : input.slice(0, 16);
}

/** Another day for a stored date. A time that stands behind it stays; an instant goes to the day that it has on the clock here. */
export function toStoredDay(input: string, before: unknown): string {
  const text = String(before ?? "").trim();
  if (input === "") return "";
  if (isInstantText(text)) return toStoredDateTime(input + toInputDateTime(text).slice(10), text);
  const [, time = ""] = /^\d{4}-\d{2}-\d{2}([T ]\d.*)$/.exec(text) ?? [];
  return input + time;
}

/** A stored time as people read it; a day without a time has none. */
export function formatDateTime(value: unknown, settings: DateDisplaySettings): string {
  const input = toInputDateTime(value);
  if (input === "") return value ? String(value) : "";
  const day = formatViewDate(input.slice(0, 10), settings);
  return isBareDay(String(value).trim()) ? day : `${day} ${input.slice(11, 16)}`;
}
