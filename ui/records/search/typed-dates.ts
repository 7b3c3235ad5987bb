import { dateOfDayKey, isBareDay } from "../../../shared/day-keys";
import { withPlainDigits } from "../../note/properties/number-text";
import {
  DATE_PATTERNS,
  type DateDisplaySettings,
  DEFAULT_DATE_PATTERN,
  formatDatePattern,
  formatRelativeDay,
  localDateTimeText,
  MONTH_NAMES,
  WEEKDAY_NAMES,
} from "./date-display";

/** What somebody meant by a typed date, or why nobody can tell. */
export type TypedDate =
  | {
      /** "2027-03-06" */
      readonly day: string;
      /** "17:30", or "" where none was typed. */
      readonly time: string;
    }
  | { readonly problem: string };

/** Nobody writes a date this long. To look for one in a page that was pasted, or in what a folder calls a format, takes long. */
const MAX_LENGTH = 100;

/** Days that tell whether a pattern can be read: by their digits, the parts of the first could be each other's. */
const SAMPLES = ["2027-02-01", "2012-10-11"];

/**
 * The form in which a field shows a date that can be typed over: that of its display, with the whole year and without the
 * weekday. Where this names no day, as in "March 2027", it is "6 Mar 2027".
 */
export function typedDatePattern(
  settings: DateDisplaySettings,
  format: string = settings.dateFormat,
  customPattern: string = settings.dateCustomFormat,
  language: string = windowLanguage(),
): string {
  const shown = format === "custom" ? customPattern || DEFAULT_DATE_PATTERN : (DATE_PATTERNS[format] ?? "");
  if (shown.length > MAX_LENGTH) return DATE_PATTERNS["short"]!;
  const pattern = shown
    .replace(/[\s,(（]*d{2,4}[\s.,)）]*/g, " ")
    .replace(/YYYY|YY/g, "YYYY")
    .trim();
  const isReadable = SAMPLES.every((day) => {
    const read = readTypedDate(formatDatePattern(dateOfDayKey(day)!, pattern), pattern, language);
    return "day" in read && read.day === day;
  });
  return isReadable ? pattern : DATE_PATTERNS["short"]!;
}

/**
 * Reads a date as a field shows it, by its `pattern`, then in words or digits as the window's language has them, or as ISO.
 * Years have four digits: "27" may be any century's.
 */
export function readTypedDate(
  text: string,
  pattern: string,
  language: string = windowLanguage(),
  now: Date = new Date(),
): TypedDate {
  if (text.length > MAX_LENGTH) return unreadable(pattern, language);
  const written = withPlainDigits(text).trim();
  if (ISO_INSTANT.test(written)) return readInstant(written) ?? unreadable(pattern, language);
  const typed = foldWords(written)
    .replace(/^(\d{4}-\d{2}-\d{2})t(?=\d)/, "$1 ")
    // "1er mai", "6th March".
    .replace(/(?<=\d)(?:er|st|nd|rd|th)(?![a-z])/g, "");
  const clock = takeTime(typed, language);
  const near = daysFromNow(now).find((date) => foldWords(formatRelativeDay(date, now)) === clock?.rest.trim());
  if (clock && near) return { day: formatDatePattern(near, "YYYY-MM-DD"), time: clockTime(clock, undefined) ?? "" };
  const parts = clock && (partsOf(clock.rest, pattern, null) ?? partsOf(clock.rest, pattern, language));
  const named = parts && dayOf(parts, pattern, language);
  const day = named && inOurCalendar(named, parts.month !== undefined, language, now);
  const time = clock && parts && clockTime(clock, parts.half);
  if (!day || time === null) return unreadable(pattern, language);
  const date = dateOfDayKey(day);
  const [year = "", month, number] = day.split("-");
  const name = `${Number(number)} ${MONTH_NAMES[Number(month) - 1]} ${year}`;
  if (!date) return { problem: `There is no ${name}.` };
  // Whoever wrote both was wrong about one.
  if (parts.weekday !== undefined && parts.weekday !== date.getDay()) {
    return { problem: `${name} is a ${WEEKDAY_NAMES[date.getDay()]}.` };
  }
  return { day, time: time ?? "" };
}

function unreadable(pattern: string, language: string): TypedDate {
  // Its digits can't be taken for each other.
  const date = new Date(new Date().getFullYear(), 11, 31);
  const forms = new Set([formatDatePattern(date, pattern), digitsOf(language).format(date)]);
  return { problem: `Write a date as ${[...forms].join(" or ")}.` };
}

/** What other programs copy. Between two hours of one day stands a line, too. */
const ISO_INSTANT = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}[\d:.]* ?(?:Z|[+-](?:0\d|1[0-4]):?\d{2})$/i;

function readInstant(text: string): TypedDate | null {
  if (isBareDay(text)) return { day: text.slice(0, 10), time: "" };
  const date = new Date(text);
  if (Number.isNaN(date.getTime())) return null;
  const [day = "", time = ""] = localDateTimeText(date).split("T");
  return { day, time };
}

function daysFromNow(now: Date): readonly Date[] {
  return Array.from({ length: 15 }, (_, index) => {
    return new Date(now.getFullYear(), now.getMonth(), now.getDate() + index - 7);
  });
}

interface Clock {
  readonly rest: string;
  readonly hour?: number;
  readonly minute?: string;
}

/** "17h30", "17:30 Uhr" and "17時30分", as people write what a language's own form has only signs for. */
const NAMED_HOUR = /(?<![\d.:])(\d{1,2})(?:[.:](\d{2}))?\s*(?:h|uhr|時|时|点|點)(?:\s*(\d{2})(?!\d)\s*分?)?(?![a-z])/u;

/** Takes the time out of a text. Null for one that no clock shows. */
function takeTime(text: string, language: string): Clock | null {
  const hourAlone = /(?<![\d:.])(\d{1,2})(?=\s*[ap]m(?!\p{L}))/u;
  const patterns = [NAMED_HOUR, clockPattern(":"), clockPattern(timeSignOf(language)), hourAlone];
  const pattern = patterns.find((each) => each.test(text));
  const found = pattern?.exec(text);
  if (!found) return { rest: text };
  const [all, hour = "", minute, later] = found;
  const rest = `${text.slice(0, found.index)} ${text.slice(found.index + all.length)}`;
  const clock = { rest, hour: Number(hour), minute: minute ?? later ?? "00" };
  return clock.hour < 24 && Number(clock.minute) < 60 ? clock : null;
}

/** The parts of a date that ends in the year may look like a time with a point. */
function clockPattern(sign: string): RegExp {
  const between = sign.replace(".", "\\.").replace(/\s+/g, "\\s*");
  return new RegExp(`(?<![\\d.:])(\\d{1,2})${between}(\\d{2})(?::\\d{2}(?:\\.\\d+)?)?(?![\\d.:])`, "u");
}

/** Null for a time that doesn't fit its half of the day, undefined for none. */
function clockTime({ hour, minute }: Clock, half: number | undefined): string | null | undefined {
  if (hour === undefined) return half === undefined ? undefined : null;
  if (half === 0 && hour > 12) return null;
  const whole = half === undefined || hour > 12 ? hour : (hour % 12) + half;
  return `${String(whole).padStart(2, "0")}:${minute}`;
}

interface DateParts {
  readonly numbers: readonly string[];
  /** What stands between them, as in "6.3.2027". */
  readonly sign: string | undefined;
  readonly month?: number;
  readonly weekday?: number;
  /** The hours before the half of the day that was named. */
  readonly half?: number;
}

/** What a word in a date says. Words such as "at" say nothing. */
type Word = Pick<DateParts, "month" | "weekday" | "half">;

/** Takes a text apart. Null if it holds anything else than a date. */
function partsOf(text: string, pattern: string, language: string | null): DateParts | null {
  const own = foldWords(pattern.replace(/YYYY|M+|D+/g, " "));
  const fillers = new Set(own.match(WORDS));
  const words = language === null ? ENGLISH : wordsOf(language);
  const signs = text.replace(/[\d\p{L}\p{M}]/gu, "");
  // "6 Mar 2027?" leaves something open.
  if ([...signs].some((sign) => /[^\s\p{P}]|[?!…]/u.test(sign) && !own.includes(sign))) return null;
  const said: Word[] = [];
  for (let rest of phrasesIn(text)) {
    while (rest !== "") {
      const word = longestWord(rest, words, fillers);
      if (word === "") return null;
      said.push(words.get(word) ?? {});
      rest = rest.slice(word.length).trimStart();
    }
  }
  const isOnce = (part: keyof Word) => new Set(said.flatMap((word) => word[part] ?? [])).size < 2;
  if (!isOnce("month") || !isOnce("weekday") || !isOnce("half")) return null;
  return Object.assign({ numbers: text.match(/\d+/g) ?? [], sign: signBetween(text) }, ...said);
}

const WORDS = /[\p{L}\p{M}]+/gu;

/** What stands between the digits. In some languages a month has several words. */
function phrasesIn(text: string): readonly string[] {
  const phrases = text.split(/\d+/).map((phrase) => phrase.replace(/[^\p{L}\p{M}]+/gu, " ").trim());
  return phrases.filter((phrase) => phrase !== "");
}

function longestWord(text: string, words: ReadonlyMap<string, Word>, fillers: ReadonlySet<string>): string {
  let longest = "";
  for (const word of [...words.keys(), ...fillers]) {
    if (word.length <= longest.length || !text.startsWith(word)) continue;
    // Others than these write their words without blanks between them, or join small ones.
    if (!/^[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}]{2}/u.test(text.slice(word.length - 1))) longest = word;
  }
  return longest;
}

/** The day that the numbers name, which need not exist; null if they name none. */
function dayOf({ numbers, sign, month }: DateParts, pattern: string, language: string): string | null {
  const own = orderIn(pattern);
  if (month !== undefined) {
    const [day, year] = numbers[0]?.length === 4 ? [numbers[1], numbers[0]] : numbers;
    return numbers.length === 2 ? dayKey(year, String(month + 1), day) : null;
  }
  const usual = orderOf(language);
  if (numbers.length === 1 && numbers[0]!.length === 8) {
    // Typed without a sign between them.
    const days = [own, usual, "YMD"].map((order) => order && dayInOrder(splitDigits(numbers[0]!, order), order));
    return days.find((day) => day && !day.startsWith("0") && dateOfDayKey(day)) || null;
  }
  const yearAt = numbers.findIndex(({ length }) => length === 4);
  const forms = [
    { order: own, sign: signBetween(pattern) },
    { order: usual, sign: signBetween(withPlainDigits(digitsOf(language).format(0))) },
    { order: "YMD", sign: "-" },
  ].filter(({ order }) => order !== "" && order.indexOf("Y") === yearAt);
  // In a field that shows 03/06/2027, "6.3.2027" is still what it is everywhere else in the window.
  const form = forms.find((each) => each.sign === sign) ?? forms[0];
  // Where the month comes first, nobody writes points, and elsewhere "6.3." is in March.
  const isForeign = sign === "." && form?.order === "MDY" && form.sign !== sign;
  return form && numbers.length === 3 && !isForeign ? dayInOrder(numbers, form.order) : null;
}

/** How far from today a year may be that somebody writes. */
const NEAR_YEARS = 150;

/**
 * In some countries another calendar counts the years: in Thailand 2027 is 2570, and in Iran 1405 until March. Null for a day
 * that their calendar doesn't have. A month that has its name is one of ours.
 */
function inOurCalendar(day: string, hasMonthName: boolean, language: string, now: Date): string | null {
  const format = ownCalendarOf(language);
  const isNear = (year: string) => Math.abs(Number(year) - now.getFullYear()) < NEAR_YEARS;
  if (!format || isNear(day.slice(0, 4))) return day;
  const partsAt = (time: number) => {
    const numbers = new Map(format.formatToParts(time).map(({ type, value }) => [type, Number(value)]));
    return (["year", "month", "day"] as const).map((type) => numbers.get(type) ?? Number.NaN);
  };
  const [year = 0, month = 0, date = 0] = day.split("-").map(Number);
  let time = Date.UTC(now.getFullYear(), now.getMonth(), now.getDate());
  if (hasMonthName && partsAt(time)[1] !== now.getMonth() + 1) return day;
  // Each step ends much nearer to the day, for all months have about as many days.
  for (let step = 0; step < 20; step += 1) {
    const [ownYear = 0, ownMonth = 0, ownDate = 0] = partsAt(time);
    const days = Math.round(((year - ownYear) * 12 + month - ownMonth) * 30.4) + date - ownDate;
    if (!Number.isFinite(days) || Math.abs(days) > 366 * NEAR_YEARS) return day;
    if (days === 0) return new Date(time).toISOString().slice(0, 10);
    time += days * 86_400_000;
  }
  return null;
}

function signBetween(date: string): string | undefined {
  return /(?<=[\p{Nd}DMY]\s*)[./-](?=\s*[\p{Nd}DMY])/u.exec(date)?.[0];
}

function splitDigits(digits: string, order: string): readonly string[] {
  let at = 0;
  return [...order].map((part) => {
    const from = at;
    at += part === "Y" ? 4 : 2;
    return digits.slice(from, at);
  });
}

function dayInOrder(numbers: readonly string[], order: string): string | null {
  const [year, month, day] = [..."YMD"].map((part) => numbers[order.indexOf(part)]);
  return dayKey(year, month, day);
}

function dayKey(year = "", month = "", day = ""): string | null {
  const isDate = year.length === 4 && month.length <= 2 && day.length <= 2 && Number(month) >= 1 && Number(month) <= 12;
  return isDate && Number(day) >= 1 ? `${year}-${month.padStart(2, "0")}-${day.padStart(2, "0")}` : null;
}

/** The order of the digits in a pattern, or "" if it has the month as a word. */
function orderIn(pattern: string): string {
  const order = (pattern.match(/YYYY|M+|D+/g) ?? []).map(([part]) => part).join("");
  return /MMM/.test(pattern) || order.length !== 3 ? "" : order;
}

/** Without accents, capitals, and the points that shorten words. The vowels of Hindi and Thai tell January from June. */
function foldWords(text: string): string {
  return text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f\p{Cf}]/gu, "")
    .toLowerCase()
    .replace(/(?<=[\p{L}\p{M}])\./gu, "")
    .replace(/\s+/g, " ");
}

function windowLanguage(): string {
  return new Intl.DateTimeFormat().resolvedOptions().locale;
}

/** Remembers what was worked out for a language: each formatter takes long to make. */
function forLanguage<T>(make: (format: (options: Intl.DateTimeFormatOptions) => Intl.DateTimeFormat) => T) {
  const made = new Map<string, T>();
  return (language: string): T => {
    const known = made.get(language);
    if (known !== undefined) return known;
    const result = make((options) => new Intl.DateTimeFormat(language, { calendar: "gregory", ...options }));
    made.set(language, result);
    return result;
  };
}

const digitsOf = forLanguage((format) => format({ year: "numeric", month: "numeric", day: "numeric" }));

const orderOf = forLanguage((format) =>
  format({ year: "numeric", month: "numeric", day: "numeric" })
    .formatToParts()
    .map(({ type }) => ({ year: "Y", month: "M", day: "D" })[type as string] ?? "")
    .join(""),
);

/** How a language writes a date in digits, unless it does so by our calendar. */
const ownCalendarOf = forLanguage((format) => {
  const own = { calendar: undefined, numberingSystem: "latn", timeZone: "UTC" } as const;
  const digits = format({ ...own, year: "numeric", month: "numeric", day: "numeric" });
  return digits.resolvedOptions().calendar === "gregory" ? null : digits;
});

/** What stands between hours and minutes. */
const timeSignOf = forLanguage((format) => {
  const parts = format({ hour: "numeric", minute: "2-digit" }).formatToParts();
  return parts[parts.findIndex(({ type }) => type === "minute") - 1]?.value ?? ":";
});

/** The application writes its dates in English. */
const ENGLISH: ReadonlyMap<string, Word> = new Map<string, Word>([
  ["am", { half: 0 }],
  ["pm", { half: 12 }],
  ...MONTH_NAMES.flatMap((name, month) => shortened(name, [3]).map((word) => [word, { month }] as const)),
  ...WEEKDAY_NAMES.flatMap((name, weekday) => shortened(name, [2, 3]).map((word) => [word, { weekday }] as const)),
]);

function shortened(name: string, lengths: readonly number[]): readonly string[] {
  return [name, ...lengths.map((length) => name.slice(0, length))].map(foldWords);
}

/** The words in dates of a language, and those of the application. */
const wordsOf = forLanguage((format): ReadonlyMap<string, Word> => {
  const words = new Map<string, Word>();
  /** In Japanese, Sunday is short for what stands behind each day. */
  const fillers = new Set<string>();
  const styles = ["full", "long", "medium", "short"] as const;
  const formats = [
    ...styles.map((dateStyle) => format({ dateStyle, timeStyle: "short" })),
    ...(["long", "short"] as const).flatMap((month) => [
      format({ month }),
      format({ month, day: "numeric", year: "numeric" }),
      format({ weekday: month, hour: "numeric", hour12: true }),
    ]),
  ];
  // Each month and each weekday, before noon and after it.
  for (let step = 0; step < 12; step += 1) {
    const date = new Date(2027, step, 1, step % 2 === 0 ? 9 : 21);
    date.setDate(1 + ((14 + step - date.getDay()) % 7));
    const meanings: Readonly<Record<string, Word>> = {
      month: { month: step },
      weekday: { weekday: date.getDay() },
      dayPeriod: { half: step % 2 === 0 ? 0 : 12 },
    };
    for (const { type, value } of formats.flatMap((each) => each.formatToParts(date))) {
      const text = foldWords(withPlainDigits(value)).trim();
      // "tháng 3" has its month in the number.
      const meaning = /\d/.test(text) ? undefined : meanings[type];
      if (meaning) for (const phrase of phrasesIn(text)) words.set(phrase, meaning);
      else for (const word of text.match(WORDS) ?? []) fillers.add(word);
    }
  }
  const all = new Map([...words, ...ENGLISH]);
  for (const word of fillers) if (all.get(word)?.month === undefined) all.set(word, {});
  return all;
});
