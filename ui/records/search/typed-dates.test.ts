/*
 * Checks that typed dates are read back as the day they stand for. The first test formats known
 * days, by the patterns of a field and by the language's own formatter, and expects the reader to
 * return the same day and time. The second holds fixed inputs with their expected reading, among
 * them other calendars, ambiguous orders and texts that must be refused.
 */
import { expect, it } from "vitest";
import { dateOfDayKey } from "../../../shared/day-keys";
import { formatDatePattern } from "./date-display";
import { readTypedDate, typedDatePattern } from "./typed-dates";

/**
 * Its month is a word, so it gives no order for digits: with this pattern "3/6/2027" is read in
 * the order of the language.
 */
const SHORT = "D MMM YYYY";
/**
 * The 6th and the 28th of each month, in 2027 and 2028 by turns. A 6 could also be a month, so
 * swapped parts show up, while 28 could not.
 */
const DAYS = Array.from({ length: 12 }, (_, month) => {
  const [year, inYear] = [2027 + (month % 2), String(month + 1).padStart(2, "0")];
  return [`${year}-${inYear}-06`, `${year}-${inYear}-28`];
}).flat();

/**
 * Each goes through `typedDatePattern` first: "MM/DD/YY" gets a whole year, weekdays are dropped,
 * and "MMMM YYYY", which names no day, gives way to the short form.
 */
const PATTERNS = [
  "DD MMM YYYY",
  "MM/DD/YY",
  "D.M.YYYY",
  "YYYY/DD/MM",
  "DDMMYYYY",
  "dddd, D. MMMM YYYY",
  "YYYY年M月D日(ddd)",
  "M | D | YYYY",
  "MMMM YYYY",
];

it.each("en-US en-GB de fr fr-CA ja ar ar-EG sv fi pl ru hi th vi ko he pt-BR".split(" "))(
  "understands each date that a field shows, or that the window's language writes: %s",
  (language) => {
    const settings = { dateFormat: "relative", dateCustomFormat: "" };
    const shown = [
      ...["relative", "short", "long", "iso"].map((format) => typedDatePattern(settings, format, "", language)),
      ...PATTERNS.map((pattern) => typedDatePattern(settings, "custom", pattern, language)),
    ];
    // The full style writes the weekday too, so a weekday word that is mapped to the wrong day
    // fails as a contradiction.
    const styles = [
      { dateStyle: "medium" },
      { dateStyle: "full" },
      { year: "numeric", month: "numeric", day: "numeric" },
      { year: "numeric", month: "short", day: "numeric" },
    ] as const;
    for (const day of DAYS) {
      const date = dateOfDayKey(day)!;
      for (const pattern of shown) {
        const text = formatDatePattern(date, pattern);
        // The text stands on both sides so that a failure shows which one was misread.
        expect([text, readTypedDate(text, pattern, language)]).toEqual([text, { day, time: "" }]);
      }
      // An afternoon hour, so that a 12-hour clock is read correctly only with its half of the
      // day: 5:30 PM is 5 + 12 = 17.
      date.setHours(17, 30);
      for (const style of styles) {
        // The calendar is fixed because Thai would otherwise write 2570 for 2027; the table below
        // covers such years.
        const written = new Intl.DateTimeFormat(language, { calendar: "gregory", ...style }).format(date);
        const clock = new Intl.DateTimeFormat(language, { hour: "numeric", minute: "2-digit" }).format(date);
        const text = `${written} ${clock}`;
        expect([text, readTypedDate(text, SHORT, language)]).toEqual([text, { day, time: "17:30" }]);
      }
    }
  },
);

// Each row has the language, the typed text, the expected reading and, where it matters, the
// field's pattern instead of `SHORT`. Null means that only the general hint comes back. Thai
// "6/3/2570" is 543 years from now, too far for our calendar, so it is converted to 2027.
it.each([
  ["en-US", "3/6/2027", "2027-03-06"],
  ["en-GB", "6.3.2027", "2027-03-06"],
  ["en-US", "03062027", "2027-03-06"],
  ["en-US", "2027-03-06T09:00", "2027-03-06 09:00"],
  ["en-US", "12:05 am 6 Mar 2027", "2027-03-06 00:05"],
  ["en-US", "tomorrow", "2027-01-04"],
  ["en-US", "In 2 days 17:30", "2027-01-05 17:30"],
  ["ja", "２０２７／３／６", "2027-03-06"],
  ["fr", "6 fevrier 2027", "2027-02-06"],
  ["fr", "1er mai 2027", "2027-05-01"],
  ["en-US", "March 6th, 2027", "2027-03-06"],
  ["fr", "6/3/2027 à 17h30", "2027-03-06 17:30"],
  ["fr", "6 mars 2027 9 h", "2027-03-06 09:00"],
  ["de", "Sa., 6.3.2027, 17.30 Uhr", "2027-03-06 17:30"],
  ["de", "6. März 2027 um 9 Uhr", "2027-03-06 09:00"],
  ["ja", "2027年3月6日 17時30分", "2027-03-06 17:30"],
  ["ja", "2027年3月6日午後5時", "2027-03-06 17:00"],
  ["fr", "6/3/2027 25h", null],
  // Years of other calendars.
  ["th", "6/3/2570", "2027-03-06"],
  ["th", "29 กุมภาพันธ์ 2571 09:00", "2028-02-29 09:00"],
  ["fa", "۱۴۰۵/۱۲/۱۵", "2027-03-06"],
  ["fa", "1403/12/30", "2025-03-20"],
  ["fa", "1405/12/30", null],
  ["fa", "2027/3/6", "2027-03-06"],
  ["fa", "6 Mar 1405", "1405-03-06"],
  ["en-US", "3/6/1405", "1405-03-06"],
  // The field shows its days before its months.
  ["en-US", "03/06/2027", "2027-06-03", "DD/MM/YYYY"],
  ["de", "6.3.2027", "2027-03-06", "MM/DD/YYYY"],
  ["en-US", "3/6/2027", "2027-03-06", "DD.MM.YYYY"],
  ["en-US", "2027-03-06", "2027-03-06", "YYYY/DD/MM"],
  ["ar-EG", "٦/٣/٢٠٢٧", "2027-03-06", "MM-DD-YYYY"],
  ["de", "3/6/2027", "2027-06-03"],
  ["en-US", "6.3.2027", null, "MM/DD/YYYY"],
  // Somewhere else each of these is another day.
  ["en-US", "6.3.2027", null],
  ["ja", "06/03/2027", null],
  ["de", "6.3.27", null],
  ["en-US", "6 Mar 2027?", null],
  ["en-US", "2027-03-06 - 2027-03-08", null],
  ["en-US", "6 Mar 2027 17:30-18:00", null],
  ["en-US", "6 Mar 2027 25:00", null],
  ["de", "31.4.2027", "There is no 31 April 2027."],
  ["en-US", "Friday, 6 March 2027", "6 March 2027 is a Saturday."],
])("reads what is typed in %s: %s", (language, text, expected, pattern = SHORT) => {
  // Today is fixed at 3 January 2027 (months count from 0), which makes "tomorrow" the 4th.
  const read = readTypedDate(text, pattern, language, new Date(2027, 0, 3));
  // The general hint contains the current year, so it is reduced to null. Other problems are
  // compared word for word.
  const told = "problem" in read ? read.problem.replace(/^Write .*/, "") || null : `${read.day} ${read.time}`.trim();
  expect(told).toBe(expected);
});
