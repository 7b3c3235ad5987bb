// Calendar days as texts, "YYYY-MM-DD", and as numbers counted from 1 January 1970. Both know no hours, so no
// change of the clocks ever moves them.

const DAY_MS = 86_400_000;
const DAY_KEY = /^(\d{4})-(\d{2})-(\d{2})$/;

/** The number of a day, or null when the text names none. */
export function dayNumberOf(dayKey: string): number | null {
  const match = DAY_KEY.exec(dayKey);
  if (!match) return null;
  const [year, month, day] = [Number(match[1]), Number(match[2]), Number(match[3])];
  // The first century would be read as the last one, and 30 February as March. Leap years repeat after 400.
  const time = Date.UTC(year + 400, month - 1, day);
  const isReal = month >= 1 && month <= 12 && day >= 1 && new Date(time).getUTCDate() === day;
  return isReal ? time / DAY_MS - DAYS_IN_400_YEARS : null;
}
const DAYS_IN_400_YEARS = 146_097;

export function dayKeyOf(dayNumber: number): string {
  return new Date(dayNumber * DAY_MS).toISOString().slice(0, 10);
}

/** Local midnight of a day, or null when the text names none. */
export function dateOfDayKey(dayKey: string): Date | null {
  if (dayNumberOf(dayKey) === null) return null;
  const [year, month, day] = [Number(dayKey.slice(0, 4)), Number(dayKey.slice(5, 7)), Number(dayKey.slice(8))];
  const date = new Date(year, month - 1, day);
  // Years before 100 are read as those of the last century.
  if (year < 100) date.setFullYear(year, month - 1, day);
  return date;
}

/** The number of the local day of a date. */
export function calendarDayNumber(date: Date): number {
  return Math.round(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS);
}

// Making a formatter takes a hundred times as long as using it.
const formatters = new Map<string, Intl.DateTimeFormat>();

/** The day of an instant in a time zone. */
export function dayKeyInZone(instant: Date, timeZone: string): string {
  let formatter = formatters.get(timeZone);
  if (!formatter) {
    formatter = new Intl.DateTimeFormat("en-CA", { timeZone, year: "numeric", month: "2-digit", day: "2-digit" });
    formatters.set(timeZone, formatter);
  }
  const parts = new Map(formatter.formatToParts(instant).map((part) => [part.type, part.value]));
  return `${parts.get("year")?.padStart(4, "0")}-${parts.get("month")}-${parts.get("day")}`;
}

/** The day that a stored value falls on: the one it names, or that of its instant in the time zone. */
export function dayKeyOfValue(value: unknown, timeZone: string): string | null {
  if (typeof value === "string") {
    const written = value.trim();
    const day = written.slice(0, 10);
    // A time without a zone is the time on the clock, wherever one is.
    if (!/(?:Z|[+-]\d{2}:?\d{2})$/i.test(written.slice(10))) return dayNumberOf(day) === null ? null : day;
  } else if (typeof value !== "number" && !(value instanceof Date)) {
    return null;
  }
  const instant = new Date(value);
  return Number.isNaN(instant.getTime()) ? null : dayKeyInZone(instant, timeZone);
}
