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
  const isReal = month >= 1 && month <= 12 && day >= 1 && (day <= 28 || new Date(time).getUTCDate() === day);
  return isReal ? time / DAY_MS - DAYS_IN_400_YEARS : null;
}
const DAYS_IN_400_YEARS = 146_097;

export function isDayKey(value: unknown): value is string {
  return typeof value === "string" && dayNumberOf(value) !== null;
}

export function dayKeyOf(dayNumber: number): string {
  // Whoever judges all tasks asks for the same day each time.
  if (dayNumber !== lastNamed.dayNumber) {
    lastNamed = { dayNumber, dayKey: new Date(dayNumber * DAY_MS).toISOString().slice(0, 10) };
  }
  return lastNamed.dayKey;
}
let lastNamed = { dayNumber: 0, dayKey: "1970-01-01" };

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

/** The clock of a time zone. */
interface ZoneClock {
  readonly formatter: Intl.DateTimeFormat;
  /** By how much it is ahead of UTC when a day begins there, by the number of the day. */
  readonly offsets: Map<number, number>;
}

// Making a formatter takes a hundred times as long as using it.
const clocks = new Map<string, ZoneClock>();

function clockOf(timeZone: string): ZoneClock {
  let clock = clocks.get(timeZone);
  if (!clock) {
    const formatter = new Intl.DateTimeFormat("en-CA", {
      timeZone,
      hourCycle: "h23",
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      minute: "2-digit",
      second: "2-digit",
    });
    clock = { formatter, offsets: new Map() };
    clocks.set(timeZone, clock);
  }
  return clock;
}

function partsOf({ formatter }: ZoneClock, instant: Date): Record<string, string> {
  return Object.fromEntries(formatter.formatToParts(instant).map(({ type, value }) => [type, value]));
}

function offsetAt(clock: ZoneClock, day: number): number {
  let offset = clock.offsets.get(day);
  if (offset === undefined) {
    const midnight = day * DAY_MS;
    offset = wallTimeOf(clock, new Date(midnight)) - midnight;
    clock.offsets.set(day, offset);
  }
  return offset;
}

function wallTimeOf(clock: ZoneClock, instant: Date): number {
  const { year, month, day, hour, minute, second } = partsOf(clock, instant);
  return Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hour), Number(minute), Number(second));
}

/** What the clocks of a time zone show at an instant, as the time at which clocks show it in UTC. */
export function wallTimeInZone(instant: number, timeZone: string): number {
  const ofSecond = ((instant % 1000) + 1000) % 1000;
  return wallTimeOf(clockOf(timeZone), new Date(instant)) + ofSecond;
}

/** Up to here, dates have years of four digits in every time zone. */
const LAST_TIME = Date.UTC(9999, 11, 30);

/** The day of an instant in a time zone. */
export function dayKeyInZone(instant: Date, timeZone: string): string {
  const clock = clockOf(timeZone);
  const time = instant.getTime();
  if (time >= 0 && time < LAST_TIME) {
    // A search asks this of every note. Asking the formatter takes long, and only days on which clocks change need it.
    const day = Math.floor(time / DAY_MS);
    const offset = offsetAt(clock, day);
    if (offset === offsetAt(clock, day + 1)) return dayKeyOf(Math.floor((time + offset) / DAY_MS));
  }
  const { year, month, day } = partsOf(clock, instant);
  return `${year?.padStart(4, "0")}-${month}-${day}`;
}

/** The instant at which a day begins in a time zone, or null where clocks change around it and it has to be looked for. */
export function usualDayStart(dayNumber: number, timeZone: string): number | null {
  const start = dayNumber * DAY_MS;
  if (start <= 0 || start >= LAST_TIME) return null;
  const clock = clockOf(timeZone);
  const offset = offsetAt(clock, dayNumber);
  const isUsual = offset === offsetAt(clock, dayNumber - 1) && offset === offsetAt(clock, dayNumber + 1);
  return isUsual ? start - offset : null;
}

/**
 * The day that a stored date falls on: the one it names, or that of its instant in the time zone, which is that of this
 * device by default.
 */
export function dayKeyOfValue(value: unknown, timeZone?: string): string | null {
  if (typeof value === "string") {
    const written = value.trim();
    const day = written.slice(0, 10);
    // A time without a zone is the time on the clock, wherever one is.
    if (!isInstantText(written)) return dayNumberOf(day) === null ? null : day;
  } else if (typeof value !== "number" && !(value instanceof Date)) {
    return null;
  }
  const instant = new Date(value);
  if (Number.isNaN(instant.getTime())) return null;
  return timeZone === undefined ? dayKeyOf(calendarDayNumber(instant)) : dayKeyInZone(instant, timeZone);
}

/** Whether a stored date is an instant, which has another day elsewhere. */
export function isInstantText(text: string): boolean {
  return ZONED_TIME.test(text) && !UTC_MIDNIGHT.test(text);
}

/** Whether a stored date is a day without a time. Other programs write one as midnight in UTC. */
export function isBareDay(text: string): boolean {
  return isDayKey(text.slice(0, 10)) && (text.length === 10 || UTC_MIDNIGHT.test(text));
}

const ZONED_TIME = /^.{10}[T ]\d{2}:\d{2}.*(?:Z|[+-]\d{2}:?\d{2})$/i;
const UTC_MIDNIGHT = /^.{10}[T ]00:00(?::00(?:\.0+)?)?Z$/i;

/** An instant as notes hold it, which nobody takes for a bare day. */
export function instantText(time: number): string {
  return new Date(time).toISOString().replace(/(?<=T00:00:00\.000)Z$/, "+00:00");
}

/** The fields that calendars and mails write. There, midnight in UTC is a moment as any other. */
const MOMENTS = new Set(["start", "end", "emailDate"]);

/** What tells whose days an event has. */
export interface EventDays {
  readonly type?: unknown;
  readonly start?: unknown;
  readonly custom?: Readonly<Record<string, unknown>> | null | undefined;
}

/**
 * The value of a field, which may hold a date: moments that look like a bare day are given as a `Date`. People call the last
 * day of an event its end; outside calendars write the day after it.
 */
export function datedValue(field: string, value: unknown, event?: EventDays): unknown {
  if (!MOMENTS.has(field) || typeof value !== "string") return value;
  if (UTC_MIDNIGHT.test(value)) return new Date(value);
  const isOutside = event?.type === "event" && event.custom?.["calendarManaged"] === true;
  const day = field === "end" && isOutside && value !== event.start ? dayNumberOf(value) : null;
  return day === null ? value : dayKeyOf(day - 1);
}
