/*
 * Checks how day numbers become text and how number formats are told apart as dates, times, both
 * or neither.
 */
import { expect, it } from "vitest";
import { serialDateText } from "./cell-text";
import { builtInFormat, classifyFormat } from "./number-formats";

it.each<[number, boolean, string]>([
  [1, false, "1900-01-01"],
  [59, false, "1900-02-28"],
  [61, false, "1900-03-01"],
  [45292, false, "2024-01-01"],
  [45292.5, false, "2024-01-01T12:00"],
  [45292.70833333333, false, "2024-01-01T17:00"],
  [45292.99999, false, "2024-01-01T23:59:59"],
  [0, true, "1904-01-01"],
])("day %s of a workbook", (serial, date1904, text) => {
  expect(serialDateText(serial, false, date1904)).toBe(text);
});

// A negative number, the 29 February 1900 that never was, and a day beyond what `Date` can hold.
it.each([-1, 60, 1e12])("no day has the number %s", (serial) => {
  expect(() => serialDateText(serial, false, false)).toThrow(expect.objectContaining({ code: "invalid-date" }));
});

// A lone m means months, but minutes beside h or s; quoted text such as "days" doesn't count.
it.each([
  ["yyyy\\-mm\\-dd", "date"],
  ["[$-407]d. mmmm yyyy;@", "date"],
  ["mmm", "date"],
  ["dd/mm/yy hh:mm", "both"],
  ["h:mm AM/PM", "time"],
  ["[h]:mm", "neither"],
  ['#,##0.00 "days"', "neither"],
  ["[Red]0.00E+00", "neither"],
  ["General", "neither"],
])("%s shows %s", (code, shown) => {
  const { date, time } = classifyFormat(code);
  expect(date ? (time ? "both" : "date") : time ? "time" : "neither").toBe(shown);
});

it("knows the formats that no workbook declares", () => {
  expect([14, 20, 22, 46, 0].map(builtInFormat)).toEqual([
    { date: true, time: false },
    { date: false, time: true },
    { date: true, time: true },
    { date: false, time: false, span: true },
    { date: false, time: false },
  ]);
});
