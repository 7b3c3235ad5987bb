/*
 * Checks which days written dates stand for, and how moments, numbers and events compare with
 * them. Texts pass through the parser into either intervals on the device's clock or day ranges in
 * a named time zone. The moments are fixed, so the expected days don't change with the day of the
 * run. Installing a week start changes state that the module shares, so that test takes its source
 * back before it ends.
 */
import { expect, it } from "vitest";
import { getSearchDateContext, installWeekStartSource, normalizeSearchDateContext } from "./context";
import { matchesDateOperand, matchesNumberOperand, matchesSearchDateOverlap } from "./match";
import { formatDateOperand, parseDateOperand, validateDateOperand } from "./parse-operand";
import {
  resolveDateInterval,
  resolveOccursRange,
  resolveSearchDateOverlapRange,
  resolveSearchDateRange,
} from "./resolve";

/**
 * Months count from zero, so this is noon on 10 May 2024. Built from local parts, it is that day
 * in whatever zone the tests run.
 */
const friday = normalizeSearchDateContext({ now: new Date(2024, 4, 10, 12), weekStart: "sunday" });
const localDay = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, "0")).join("-");
const daysOf = (text: string, context = friday) => {
  const interval = resolveDateInterval(text, context);
  return interval && `${localDay(interval.start)} ${localDay(interval.end)}`;
};

// last7d goes back seven days and includes today. A moved month stays whole, while the single day
// 31 May is cut to 30 June. A year moved by months runs on from its new first day, so 2024+3m ends
// on 31 March 2025.
it.each([
  ["last7d", "2024-05-03 2024-05-10"],
  ["thisweek", "2024-05-05 2024-05-11"],
  ["thisweek+1w", "2024-05-12 2024-05-18"],
  ["thismonth+1m", "2024-06-01 2024-06-30"],
  ["2024+1y", "2025-01-01 2025-12-31"],
  ["2024+3m", "2024-04-01 2025-03-31"],
  ["2024-05+1m", "2024-06-01 2024-06-30"],
  ["2024-05-31+1m", "2024-06-30 2024-06-30"],
  ["2024-02-29-1Y", "2023-02-28 2023-02-28"],
  ["today+99999999999d", null],
  ["2024-13", null],
  ["2024-02-30", null],
  ["today + 1d", null],
  ["today+1w+1d", null],
  ["today+1x", null],
])("resolves %s", (text, days) => {
  expect(daysOf(text)).toBe(days);
});

it("begins weeks where the person's settings say", () => {
  // 12 May 2024 is a Sunday, the last day of a week that began on Monday the 6th.
  const sunday = { now: new Date(2024, 4, 12, 9), weekStart: "monday" };
  expect(daysOf("thisweek", normalizeSearchDateContext(sunday))).toBe("2024-05-06 2024-05-12");
  const remove = installWeekStartSource({ getWeekStart: () => "monday", onWeekStartChange: () => () => {} });
  expect(getSearchDateContext().weekStart).toBe("monday");
  remove();
  expect(getSearchDateContext().weekStart).toBe("sunday");
});

it("counts days where the time zone is", () => {
  // 23:30 in UTC is 08:30 of the next day in Tokyo.
  const context = { now: "2024-05-10T23:30:00Z", timeZone: "Asia/Tokyo" };
  expect(resolveSearchDateRange("today", context)?.startDate).toBe("2024-05-11");
  // In a time zone the moved year is the calendar year of its new first day, 1 April 2024, unlike
  // the interval in the table above.
  expect(resolveSearchDateRange("2024+3m", context)).toMatchObject({
    startDate: "2024-01-01",
    endDateInclusive: "2024-12-31",
  });
  expect(resolveSearchDateOverlapRange("2024-06", "2024-05", context)).toBeNull();
  expect(resolveSearchDateOverlapRange("2024-05", "2024-06", context)?.endDateInclusive).toBe("2024-06-30");
});

it.each([
  ["=", "2024-05-05 2024-05-11"],
  [">", "2024-05-12 9999-12-30"],
  ["<=", "0000-01-01 2024-05-11"],
])("finds the days of events that occur %s thisweek", (op, days) => {
  const range = resolveOccursRange({ op, dateOperand: parseDateOperand("thisweek")! }, friday);
  expect(`${range?.startDate} ${range?.endDateInclusive}`).toBe(days);
});

it("writes a date back in one form, and says what is wrong with another", () => {
  expect(formatDateOperand(parseDateOperand("Today+1W"))).toBe("today+1w");
  expect(validateDateOperand("soon").error).toMatch(/^There is no date "soon"\. Write one like 2026/);
});

// The value is checked before the operator, so text that is no date fails even "!=".
it.each([
  ["later today is not after today", new Date(2024, 4, 10, 10), ">", "today", false],
  ["later today is up to today", new Date(2024, 4, 10, 10), "<=", "today", true],
  ["a month lasts until its last moment", "2024-05-31T23:59:00", "<=", "2024-05", true],
  ["a day is its midnight", "2024-05-10", "=", "today", true],
  ["words are no date", "soon 5", "!=", "today", false],
])("compares dates: %s", (_, value, op, operand, matches) => {
  expect(matchesDateOperand(value, { op, value: operand }, friday)).toBe(matches);
});

it.each([
  [12, true],
  ["10", true],
  [12.5, false],
  ["", false],
  [true, false],
])("finds %j between 10 and 12: %s", (value, matches) => {
  expect(matchesNumberOperand(value, { op: "..", operand: 10, operand2: 12 })).toBe(matches);
});

// A written all-day end is the last day and gets one day added; with calendarManaged it stays as
// it is, so that trip is over when the 10th begins.
it.each([
  ["a day", { start: "2024-05-10" }, true],
  ["a trip until that day", { start: "2024-05-08", end: "2024-05-10" }, true],
  [
    "the same of an outside calendar",
    { start: "2024-05-08", end: "2024-05-10", custom: { calendarManaged: true } },
    false,
  ],
  ["whole days that have hours", { start: "2024-05-09T09:00", end: "2024-05-10T17:00", allDay: true }, true],
  ["a party until midnight", { start: "2024-05-09T20:00", end: "2024-05-10T00:00" }, false],
  ["a party until one", { start: "2024-05-09T20:00", end: "2024-05-10T01:00" }, true],
  ["a call from elsewhere", { start: "2024-05-09T23:30:00Z" }, true],
  ["no event", {}, false],
])("knows whether an event touches a day: %s", (_, row, matches) => {
  // Zurich is two hours ahead of UTC in May, so the call at 23:30Z on the 9th falls at 01:30 on
  // the 10th.
  const day = { startDate: "2024-05-10", endDateInclusive: "2024-05-10", timeZone: "Europe/Zurich" };
  expect(matchesSearchDateOverlap(row, day)).toBe(matches);
});
