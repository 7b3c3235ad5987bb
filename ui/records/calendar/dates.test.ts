/*
 * Checks how event times are read and how calendar days map to moments. Raw start, end and all-day
 * values go through calendarEventInterval, whose result hasCalendarEventEnded holds against a
 * given moment. Days go through calendarDayStartMs, which calendarDayRange uses for both of its
 * ends. Several cases rest on real clock changes, so they need a runtime that has the time zone
 * data.
 */
import { expect, it } from "vitest";
import {
  addCalendarDays,
  calendarDayRange,
  calendarDayStartMs,
  calendarEventInterval,
  hasCalendarEventEnded,
} from "./dates";

it("counts days over months and years, and no further than years go", () => {
  expect(addCalendarDays("2024-12-31", 1)).toBe("2025-01-01");
  expect(addCalendarDays("0000-01-01", -1)).toBeNull();
  expect(addCalendarDays("9999-12-31", 1)).toBeNull();
  expect(addCalendarDays("2024-01-01", 1.5)).toBeNull();
});

const day = { kind: "all-day", startDate: "2024-05-01", endDateExclusive: "2024-05-01", point: true };
// An end that doesn't lie after the start is dropped, not refused: the event becomes a point at
// its start. All-day has to be a real boolean, so the text "true" gives null.
it.each([
  ["2024-05-01", "2024-05-02", true, { ...day, endDateExclusive: "2024-05-02", point: false }],
  ["2024-05-01", "2024-04-30", true, day],
  ["2024-05-01", undefined, true, day],
  ["1970-01-01T00:00:01Z", "1970-01-01T00:00:02Z", false, { kind: "timed", startMs: 1000, endMs: 2000, point: false }],
  ["1970-01-01T00:00:01Z", "1970-01-01T00:00:00Z", false, { kind: "timed", startMs: 1000, endMs: 1000, point: true }],
  ["2024-05-01", "2024-05-02", "true", null],
  ["2024-05-01", null, false, null],
])("sees an event from %s to %s, all day %s", (start, end, allDay, expected) => {
  expect(calendarEventInterval({ start, end, allDay })).toEqual(expected);
});

// Berlin is an hour ahead of UTC here: 23:00Z on the 3rd is midnight on the 4th, the exclusive
// end. A day without an end is over as soon as it begins.
it.each([
  ["2026-03-02", undefined, true, "2026-03-02T00:00:00Z", true],
  ["2026-03-02", "2026-03-04", true, "2026-03-03T22:59:59Z", false],
  ["2026-03-02", "2026-03-04", true, "2026-03-03T23:00:00Z", true],
  ["2026-03-02T09:00:00Z", "2026-03-02T10:00:00Z", false, "2026-03-02T09:59:59Z", false],
  ["2026-03-02T09:00:00Z", "2026-03-02T10:00:00Z", false, "2026-03-02T10:00:00Z", true],
  ["2026-03-02", "2026-03-04", undefined, "2027-01-01T00:00:00Z", false],
])("says whether an event from %s to %s (all day: %s) is over at %s", (start, end, allDay, now, expected) => {
  expect(hasCalendarEventEnded(start, end, allDay, "Europe/Berlin", Date.parse(now))).toBe(expected);
});

it("finds where days begin, whatever the clocks do", () => {
  const start = (date: string, zone: string) => {
    const time = calendarDayStartMs(date, zone);
    return time === null ? null : new Date(time).toISOString();
  };
  expect(start("2024-01-02", "Pacific/Auckland")).toBe("2024-01-01T11:00:00.000Z");
  // The clocks went from midnight to one, and from one day past the next.
  expect(start("2018-11-04", "America/Sao_Paulo")).toBe("2018-11-04T03:00:00.000Z");
  // No moment in Apia has this date. The search lands on the start of the 31st, and only its last
  // comparison turns that into null.
  expect(start("2011-12-30", "Pacific/Apia")).toBeNull();
  expect(start("2024-01-02", "Nowhere/Land")).toBeNull();
  const hours = (date: string) => {
    const { startMs, endMs } = calendarDayRange(date, date, "Europe/Berlin")!;
    return (endMs - startMs) / 3_600_000;
  };
  expect([hours("2024-03-31"), hours("2024-10-27"), hours("2024-05-01")]).toEqual([23, 25, 24]);
});
