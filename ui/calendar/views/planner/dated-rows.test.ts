/*
 * These tests pin how dated rows fall on days when their dates come as an instant with an offset,
 * a padded date, a local time or plain nonsense. Both replace the records of one instance and then
 * ask it day by day, so cached answers have to give way whenever records or time zone change.
 */
import { expect, it } from "vitest";
import { DatedRows } from "./dated-rows";

it("finds what lies on a day, wherever its dates were written", () => {
  // Kiritimati is 14 hours ahead of UTC, so 23:30 on 29 April at -12:00 is 01:30 on 1 May there.
  const rows = new DatedRows("Pacific/Kiritimati", () => null);
  const note = (title: string, dates: object) => ({ id: title, type: "note", title, ...dates });
  rows.replace([
    note("far west", { start: "2026-04-29T23:30:00-12:00" }),
    note("long", { start: "2020-01-01", end: "2030-01-01" }),
    note("day", { date: " 2026-05-01" }),
    note("month's end", { start: "2026-05-31 23:59" }),
    note("no end", { date: "2026-05-31", end: "2026-05-01" }),
    note("nonsense", { date: "soon" }),
  ]);
  const titles = (date: string) => rows.onDay(date).map(({ title }) => title);
  expect(titles("2026-05-01")).toEqual(["day", "long", "far west"]);
  expect(titles("2026-05-31")).toEqual(["long", "no end", "month's end"]);
  expect(titles("2026-06-01")).toEqual(["long"]);
  expect(titles("2031-01-01")).toEqual([]);
  expect(rows.hasAny).toBe(true);
  // Only "long" reaches past that day, and the callback turns it down.
  expect(rows.someSince("2026-06-10", ({ title }) => title !== "long")).toBe(false);
  // In UTC the same instant is 11:30 on 30 April, one day earlier.
  rows.moveTo("UTC");
  expect([titles("2026-04-30"), titles("2026-05-01")]).toEqual([
    ["long", "far west"],
    ["day", "long"],
  ]);
  // "soon" sorts after any date as text, so only making its row shows that it has none.
  rows.replace([note("nonsense", { date: "soon" })]);
  expect([rows.hasAny, titles("2026-05-01")]).toEqual([false, []]);
});

it("shows an event for which somebody ticked the whole day without its hours", () => {
  const rows = new DatedRows("Europe/Berlin", () => null);
  const times = { start: "2026-05-01T09:00", end: "2026-05-02T17:00" };
  rows.replace([true, false].map((allDay) => ({ id: `${allDay}`, type: "event", title: "Fair", allDay, ...times })));
  const labels = (date: string) => rows.onDay(date).map(({ noteId, timeLabel }) => `${noteId}: ${timeLabel}`);
  expect(labels("2026-05-01")).toEqual(["true: All day", "false: 09:00"]);
  expect(labels("2026-05-02")).toEqual(["false: Until 17:00", "true: All day"]);
  expect(labels("2026-05-03")).toEqual([]);
});
