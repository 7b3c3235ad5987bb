import { MONTH_NAMES, WEEKDAY_NAMES } from "../../../records/search/date-display";

/** A date in words at the end of a text. */
export interface DatePhrase {
  readonly from: number;
  readonly to: number;
  readonly date: Date;
  /** As it was typed. */
  readonly matched: string;
}

const WEEKDAYS = WEEKDAY_NAMES.map((name) => name.toLowerCase());
const MONTHS = MONTH_NAMES.map((name) => name.toLowerCase());

const WEEKDAY = namesPattern(WEEKDAYS);
const MONTH = namesPattern(MONTHS);
const YEAR = "(?:,?\\s+(\\d{4}))?";

type Resolve = (today: Date, first: string, second: string, third: string | undefined) => Date | null;

/** What people write for a date. The first row that fits and gives a date counts. */
const DatePhraseTable: readonly (readonly [RegExp, Resolve])[] = [
  phrase("today", (today) => today),
  phrase("tomorrow", (today) => addDays(today, 1)),
  phrase("yesterday", (today) => addDays(today, -1)),
  phrase(`next\\s+${WEEKDAY}`, (today, day) => addDays(today, daysBetween(today.getDay(), indexOf(WEEKDAYS, day)))),
  phrase(`last\\s+${WEEKDAY}`, (today, day) => addDays(today, -daysBetween(indexOf(WEEKDAYS, day), today.getDay()))),
  phrase("next\\s+week", (today) => addDays(today, 7)),
  phrase("last\\s+week", (today) => addDays(today, -7)),
  phrase("in\\s+(\\d{1,3})\\s+days?", (today, count) => addDays(today, Number(count))),
  phrase("in\\s+(\\d{1,3})\\s+weeks?", (today, count) => addDays(today, 7 * Number(count))),
  phrase("in\\s+(\\d{1,3})\\s+months?", (today, count) => addMonths(today, Number(count))),
  phrase("(\\d{1,3})\\s+days?\\s+ago", (today, count) => addDays(today, -Number(count))),
  phrase("(\\d{1,3})\\s+weeks?\\s+ago", (today, count) => addDays(today, -7 * Number(count))),
  phrase("(\\d{1,3})\\s+months?\\s+ago", (today, count) => addMonths(today, -Number(count))),
  phrase(`${MONTH}\\s+(\\d{1,2})${YEAR}`, (today, month, day, year) => calendarDate(today, day, month, year)),
  phrase(`(\\d{1,2})\\s+${MONTH}${YEAR}`, (today, day, month, year) => calendarDate(today, day, month, year)),
];

/** The date that the end of a text says in words: "next friday", "in 3 weeks", "5 March". */
export function parseDatePhrase(text: string, now = new Date()): DatePhrase | null {
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  for (const [pattern, resolve] of DatePhraseTable) {
    const match = pattern.exec(text);
    const date = match && resolve(today, match[1] ?? "", match[2] ?? "", match[3]);
    if (date) return { from: match.index, to: text.length, date, matched: match[0] };
  }
  return null;
}

function phrase(source: string, resolve: Resolve): readonly [RegExp, Resolve] {
  return [new RegExp(`(?<![\\p{L}\\p{N}_])${source}$`, "iu"), resolve];
}

/** Full names and their first three letters. */
function namesPattern(names: readonly string[]): string {
  return `(${names.flatMap((name) => [name, name.slice(0, 3)]).join("|")})`;
}

function indexOf(names: readonly string[], name: string): number {
  return names.findIndex((full) => full.startsWith(name.toLowerCase()));
}

/** From one weekday to the next of another; a week when they are the same. */
function daysBetween(from: number, to: number): number {
  return (to - from + 7) % 7 || 7;
}

function addDays(date: Date, days: number): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);
}

function addMonths(date: Date, months: number): Date {
  return new Date(date.getFullYear(), date.getMonth() + months, date.getDate());
}

/** Null for a day that the month lacks. */
function calendarDate(today: Date, day: string, monthName: string, year: string | undefined): Date | null {
  const month = indexOf(MONTHS, monthName);
  const date = new Date(today.getFullYear(), month, Number(day));
  if (year !== undefined) date.setFullYear(Number(year), month, Number(day));
  return Number(day) >= 1 && date.getMonth() === month ? date : null;
}
