import { readJsonText } from "../../../shared/json/bounds";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { STORED_RULE_BOUNDS } from "./constants";
import { WEEKDAY_TOKENS, type WeekdayToken } from "./date-keys";

// How values are read that people, other programs and earlier versions may have written a little differently.

/** The map that a header holds, be it as a map or as its JSON on one line. */
export function readStoredMap(value: unknown): Readonly<PlainObject> | null {
  if (isPlainObject(value)) return withDays(value);
  if (typeof value !== "string") return null;
  const text = value.trim();
  if (!text.startsWith("{") || !text.endsWith("}")) return null;
  const json = readJsonText(text, STORED_RULE_BOUNDS);
  return json.ok && isPlainObject(json.value) ? json.value : null;
}

/** Some programs make a time of each day that stands without quotes. */
function withDays(map: Readonly<PlainObject>): Readonly<PlainObject> {
  const isTime = (value: unknown) => typeof value === "string" && /^\d{4}-\d\d-\d\dT00:00:00(?:\.0+)?Z$/.test(value);
  const entries = Object.entries(map).map(([key, value]): [string, unknown] => {
    if (isPlainObject(value)) return [key, withDays(value)];
    return [key, isTime(value) ? (value as string).slice(0, 10) : value];
  });
  return entries.some(([key, value]) => value !== map[key]) ? Object.fromEntries(entries) : map;
}

/** A finite number, also when it was written as text. */
export function readFiniteNumber(value: unknown): number | null {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : null;
}

export function readWholeNumber(value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): number | null {
  const number = readFiniteNumber(value);
  return number !== null && Number.isInteger(number) && number >= min && number <= max ? number : null;
}

/** One of some words, in any letter case. */
export function readWord<Word extends string>(value: unknown, words: readonly Word[]): Word | null {
  return typeof value === "string" ? (words.find((word) => word === value.trim().toLowerCase()) ?? null) : null;
}

export function readWeekday(value: unknown): WeekdayToken | null {
  const token = typeof value === "string" ? value.trim().toUpperCase() : null;
  return WEEKDAY_TOKENS.find((weekday) => weekday === token) ?? null;
}

/** The weekdays of a list, each once and Monday first, or null when it holds anything else or nothing. */
export function readWeekdays(value: unknown): WeekdayToken[] | null {
  if (!Array.isArray(value) || value.length === 0) return null;
  const found = new Set(value.map(readWeekday));
  return found.has(null) ? null : WEEKDAY_TOKENS.filter((weekday) => found.has(weekday));
}

/** A time in milliseconds: a date, a number, or an ISO text. A text that only names a day is no time. */
export function readTime(value: unknown): number | null {
  const isWritten = typeof value === "string" && /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/.test(value.trim());
  if (!isWritten && typeof value !== "number" && !(value instanceof Date)) return null;
  const time = new Date(value).getTime();
  // Only times of these years are written as an ordinary ISO text.
  return time >= FIRST_TIME && time < LAST_TIME ? time : null;
}

const FIRST_TIME = Date.parse("0001-01-01T00:00:00Z");
const LAST_TIME = Date.parse("9999-12-31T00:00:00Z");

export function isoTime(time: number): string {
  return new Date(time).toISOString();
}
