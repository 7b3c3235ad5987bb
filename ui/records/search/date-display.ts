import { calendarDayNumber, dateOfDayKey, dayKeyOfValue, isInstantText } from "../../../shared/day-keys";

export const DATE_FORMATS = ["relative", "short", "long", "iso", "custom"] as const;
export type DateFormat = (typeof DATE_FORMATS)[number];

/** How a person wants dates shown. */
export interface DateDisplaySettings {
  readonly dateFormat: string;
  /** The pattern of the format "custom". */
  readonly dateCustomFormat: string;
}

export const DEFAULT_DATE_PATTERN = "DD MMM YYYY";
const SHORT_PATTERN = "D MMM YYYY";
export const DATE_PATTERNS: Readonly<Record<string, string>> = {
  short: SHORT_PATTERN,
  long: "dddd, D MMMM YYYY",
  iso: "YYYY-MM-DD",
};

export const MONTH_NAMES = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
] as const;
export const WEEKDAY_NAMES = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"] as const;

/** At each place the longest token that fits. */
const TOKENS = /YYYY|YY|MMMM|MMM|MM|M|DD|D|dddd|ddd|dd/g;

/** Writes the local day of a date into a pattern. What is no token stays as it is. */
export function formatDatePattern(date: Date, pattern: string): string {
  const year = String(date.getFullYear()).padStart(4, "0");
  const month = date.getMonth();
  const day = String(date.getDate());
  const monthName = MONTH_NAMES[month] ?? "";
  const weekday = WEEKDAY_NAMES[date.getDay()] ?? "";
  const texts: Readonly<Record<string, string>> = {
    YYYY: year,
    YY: year.slice(-2),
    MMMM: monthName,
    MMM: monthName.slice(0, 3),
    MM: String(month + 1).padStart(2, "0"),
    M: String(month + 1),
    DD: day.padStart(2, "0"),
    D: day,
    dddd: weekday,
    ddd: weekday.slice(0, 3),
    dd: weekday.slice(0, 2),
  };
  return pattern.replace(TOKENS, (token) => texts[token]!);
}

/** What a field for a local date and time holds: "2026-05-01T14:05". */
export function localDateTimeText(date: Date): string {
  const two = (part: number) => String(part).padStart(2, "0");
  return `${formatDatePattern(date, "YYYY-MM-DD")}T${two(date.getHours())}:${two(date.getMinutes())}`;
}

/** A stored date on the clock of this device, in which the order of texts is that of dates. What has no zone stays as it is. */
export function onThisClock(date: string): string {
  return isInstantText(date) ? localDateTimeText(new Date(date)) : date;
}

/** A day as seen from today, up to a week away; beyond that the day itself. */
export function formatRelativeDay(date: Date, now: Date = new Date()): string {
  const daysAgo = calendarDayNumber(now) - calendarDayNumber(date);
  if (daysAgo === 0) return "Today";
  if (daysAgo === 1) return "Yesterday";
  if (daysAgo === -1) return "Tomorrow";
  if (daysAgo > 0 && daysAgo <= 7) return `${daysAgo} days ago`;
  if (daysAgo < 0 && daysAgo >= -7) return `in ${-daysAgo} days`;
  return formatDatePattern(date, SHORT_PATTERN);
}

/**
 * A stored date as people read it: in the format of its property, else in that of the settings. The day is the one on which
 * it falls here; a value that is no date shows as it is.
 */
export function formatViewDate(
  value: unknown,
  settings: DateDisplaySettings,
  format: string = settings.dateFormat,
  customPattern: string = settings.dateCustomFormat,
  now: Date = new Date(),
): string {
  if (value === null || value === undefined || value === "") return "";
  const date = dateOfDayKey(dayKeyOfValue(value instanceof Date ? value : String(value)) ?? "");
  if (!date) return String(value);
  const pattern = format === "custom" ? customPattern || DEFAULT_DATE_PATTERN : DATE_PATTERNS[format];
  return pattern ? formatDatePattern(date, pattern) : formatRelativeDay(date, now);
}

/** A date in the format of the settings, but never as "Today": for places that stay on screen or on paper. */
export function formatSettingsDate(date: Date | null | undefined, settings: DateDisplaySettings): string {
  if (!date || Number.isNaN(date.getTime())) return "";
  const pattern =
    settings.dateFormat === "custom"
      ? settings.dateCustomFormat || DEFAULT_DATE_PATTERN
      : (DATE_PATTERNS[settings.dateFormat] ?? SHORT_PATTERN);
  return formatDatePattern(date, pattern);
}
