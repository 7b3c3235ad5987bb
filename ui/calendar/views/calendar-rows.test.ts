/*
 * Checks the way from a stored record to what a calendar shows: records become rows, the index
 * finds the rows of a day, and labels and sums are made from them. Most cases give times in UTC or
 * without a zone and expect them as Berlin has them, so offsets and changes of clocks are part of
 * what is tested. Moving a row to another date is checked on the text that would be written back.
 * One case counts the steps of the index instead of measuring time.
 */
import { describe, expect, it } from "vitest";
import { createCalendarEventIndex } from "./calendar-event-index";
import { moveCalendarRowToDate, toCalendarEventRow, toCalendarItemRow } from "./calendar-rows";
import { formatCalendarDuration, summarizeCalendarDayDuration } from "./day-rows";
import { addMonths, formatCalendarDayLabels, formatCalendarRangeLabel, monthGridDays } from "./labels";

/**
 * One hour ahead of UTC in winter and two in summer; the clocks change on 29 March 2026 and 28
 * March 2027.
 */
const timeZone = "Europe/Berlin";
/**
 * A start that is only a date makes the event all-day. What `more` holds comes last and wins.
 */
const event = (id: string, start: string, end = "", more: object = {}) => ({
  id,
  type: "event",
  title: id,
  start,
  end,
  allDay: /^\d{4}-\d{2}-\d{2}$/.test(start),
  ...more,
});
/**
 * The `!` is for the types alone: a start that can't be read still gives null, which one test
 * below expects.
 */
const item = (start: string, end = "") =>
  toCalendarItemRow({ id: "a", title: "A", start, end }, { startField: "start", endField: "end", timeZone })!;

describe("what a day shows", () => {
  // Shared by the tests of this group, which only read it. The two records that make no row must
  // not keep the others from being indexed.
  const index = createCalendarEventIndex({ timeZone });
  index.rebuild([
    event("night", "2026-05-04T21:00:00Z", "2026-05-04T23:00:00Z"),
    event("point", "2026-05-04T07:30:00Z"),
    event("to midnight", "2026-05-04T20:00:00Z", "2026-05-04T22:00:00Z"),
    event("trip", "2026-05-03", "2026-05-05"),
    event("from outside", "2026-04-20", "2026-04-21", { custom: { calendarManaged: true } }),
    event("nonsense", "soon"),
    null,
  ]);
  // The night event runs from 23:00 to 01:00 in Berlin and so falls on two days, while the one
  // that ends at midnight sharp stays off the next. The trip's end date still counts as a day of
  // it; for the event with `calendarManaged`, the end is the first day after. "never" is no date
  // and gives an empty day.
  it.each([
    ["2026-05-03", ["trip: All day, Continues tomorrow"]],
    [
      "2026-05-04",
      ["trip: All day, Continues", "point: 09:30, ", "to midnight: 22:00–00:00, ", "night: 23:00, Continues tomorrow"],
    ],
    ["2026-05-05", ["night: Until 01:00, Ends today", "trip: All day, Ends today"]],
    ["2026-05-06", []],
    ["2026-04-20", ["from outside: All day, "]],
    ["2026-04-21", []],
    ["never", []],
  ])("%s", (date, expected) => {
    // A label that ends in a comma and a space belongs to a row without a continuation. The order
    // of the rows is compared too.
    const shown = index.rowsForDay(date).map((row) => `${row.title}: ${row.timeLabel}, ${row.continuationLabel}`);
    expect(shown).toEqual(expected);
  });

  it("sums up and lists", () => {
    // Only the hours within the day count: two up to midnight, one of the night event's two, and
    // none for the point.
    expect(summarizeCalendarDayDuration(index.rowsForDay("2026-05-04"))).toBe("All day + 3 hours");
    // Twenty seconds are rounded up to a minute, a negative length gives no text, and 93,600,000
    // ms are 26 hours.
    expect([0, -1, 20_000, 93_600_000].map((ms) => formatCalendarDuration(ms))).toEqual([
      "Instant",
      "",
      "1 minute",
      "1 day 2 hours",
    ]);
    const listed = index.rowsForList("2026-05-04").map((row) => row.title);
    expect(listed).toEqual(["trip", "point", "to midnight", "night"]);
    expect(index.rowsForList().length).toBeGreaterThanOrEqual(listed.length);
    // Seen from 27 April, the trip starts in six days and the others in seven; all belong to the
    // second of three groups. The event of 20 April is over and in none.
    const groups = index.groupsForUpcoming(Date.parse("2026-04-27T10:00:00Z"));
    expect(groups.map(({ rows }) => rows.map(({ title }) => title))).toEqual([
      [],
      ["trip", "point", "to midnight", "night"],
      [],
    ]);
  });
});

it.each([
  ["2027-01-05 16:16:01 -0600", "2027-01-05T22:16:01Z"],
  ["2027-01-05T09:00Z", "2027-01-05T09:00:00Z"],
  ["2027-01-05T09:00+01:00", "2027-01-05T08:00:00Z"],
  ["2027-01-05T00:00Z", "2027-01-05T00:00:00Z"],
  // In Egypt, clocks are turned on from midnight to one.
  ["2027-04-30T00:30", "2027-04-29T22:30:00Z", "Africa/Cairo"],
  ["2027-03-28T02:30", "2027-03-28T01:30:00Z"],
])("shows an event at its hour, in whatever form that was written: %s", (start, instant, zone = timeZone) => {
  // Rows of the table without a third value use Berlin. The hours that the clocks skip are read
  // with the offset from before the change: 02:30 on 28 March 2027 counts as UTC+1, which is 01:30
  // UTC.
  const row = toCalendarItemRow({ id: "a", title: "A", start }, { startField: "start", timeZone: zone });
  expect(row?.interval).toMatchObject({ kind: "timed", startMs: Date.parse(instant) });
});

it("shows what has a day and no time that can be read on that day, as tables do", () => {
  const row = item("2027-01-05 at noon");
  expect(row.interval).toMatchObject({ kind: "all-day", startDate: "2027-01-05" });
  // Only the date is replaced; the words after it, which nobody could read as a time, are kept.
  expect(moveCalendarRowToDate(row, "2027-01-06", { timeZone })?.start).toBe("2027-01-06 at noon");
});

it("reads what other programs wrote: times without a zone, and dates in any property", () => {
  expect(item("2026-05-04T09:00").interval).toMatchObject({ startMs: Date.parse("2026-05-04T07:00:00Z") });
  // There is no hour 25, so only the date counts.
  expect(item("2026-05-04 25:00").allDay).toBe(true);
  expect(item("someday")).toBeNull();
  const note = { id: "n", title: "", custom: { When: "2026-05-04", Where: ["Rome", "Paris"] } };
  const options = { startField: "custom:When", descriptionFields: ["Where", "title"], timeZone };
  expect(toCalendarItemRow(note, options)).toMatchObject({
    title: "Untitled item",
    itemType: "note",
    allDay: true,
    displayFields: [{ key: "Where", value: "Rome, Paris" }],
  });
  const custom = { location: "Rome", calendarStatus: "cancelled" };
  const own = { id: "e", type: "event", start: "2026-05-04T09:00", attendees: ["Bo"], custom };
  expect(toCalendarItemRow(own, { ...options, startField: "start" })).toMatchObject({
    attendees: ["Bo"],
    location: "Rome",
    statusLabel: "Cancelled",
  });
  // A join address that would run script, and a colour that carries a second CSS declaration, are
  // both dropped, while the row itself remains.
  const unsafe = event("e", "2026-05-04", "", { custom: { meetingJoinUrl: "javascript:alert(1)" } });
  const color = () => "red;background:url(x)";
  expect(toCalendarEventRow(unsafe, color)).toMatchObject({ joinUrl: null, calendarColor: null });
});

// The end moves by as many days as the start, even where it lies before it. With a source date,
// the shift is counted from that day: from 2 to 10 May is eight days, so a start on 1 May goes to
// the 9th. Over the change of clocks, 09:00 in Berlin stays 09:00, which turns 08:00 UTC into
// 07:00.
it.each([
  ["a span", item("2026-05-01", "2026-05-03"), "2026-05-10", undefined, "2026-05-10", "2026-05-12"],
  ["from its second day", item("2026-05-01", "2026-05-03"), "2026-05-10", "2026-05-02", "2026-05-09", "2026-05-11"],
  ["over a change of clocks", item("2026-03-28T08:00:00Z"), "2026-03-29", undefined, "2026-03-29T07:00:00.000Z", ""],
  ["a time as it was written", item("2026-05-04 09:00"), "2026-04-30", undefined, "2026-04-30 09:00", ""],
  ["an end that is none", item("2026-05-04", "2026-05-01"), "2026-05-05", undefined, "2026-05-05", "2026-05-02"],
])("moves %s", (_, row, target, sourceDate, start, end) => {
  expect(moveCalendarRowToDate(row, target, { timeZone, sourceDate })).toEqual({ start, end });
  expect(moveCalendarRowToDate(row, "someday", { timeZone })).toBeNull();
});

it("finds a day among ten thousand rows without looking at the others", () => {
  const index = createCalendarEventIndex({ timeZone });
  const start = Date.UTC(2020, 0, 1);
  const at = (hours: number) => new Date(start + hours * 3_600_000).toISOString();
  // An hour-long event every eight hours, over some nine years. As 7919 shares no factor with
  // 10,000, each id occurs once, in mixed order. The records go in reversed, so the index has to
  // sort them.
  const records = Array.from({ length: 10_000 }, (_, n) => event(`e${(n * 7919) % 10_000}`, at(n * 8), at(n * 8 + 1)));
  index.rebuild(records.reverse());
  expect(index.rowsForDay("2023-06-15").map(({ timeLabel }) => timeLabel)).toEqual([
    "02:00–03:00",
    "10:00–11:00",
    "18:00–19:00",
  ]);
  const { lastLookupNodesVisited, rebuildSortVisits, rebuildNodes } = index.getOperationCounters();
  expect(lastLookupNodesVisited).toBeLessThan(300);
  // Each sorting pass visits every row, so 50,000 visits are five passes over 10,000 rows. The
  // tree has one node for each row.
  expect([rebuildSortVisits, rebuildNodes]).toEqual([50_000, 10_000]);
});

it("names days, weeks and months", () => {
  expect(formatCalendarDayLabels("2025-01-06")).toEqual({
    short: "Mon 6 Jan",
    full: "Monday 6 January 2025",
    number: "6",
  });
  // A day that doesn't exist comes back as it was written.
  expect(formatCalendarDayLabels("2025-02-30").full).toBe("2025-02-30");
  expect(formatCalendarRangeLabel("2025-01-06", "2025-01-12")).toBe("6–12 Jan 2025");
  expect(formatCalendarRangeLabel("2025-12-30", "2026-01-05")).toBe("30 Dec–5 Jan 2026");
  // The 31st becomes the last day of a shorter month and doesn't run over into March.
  expect(addMonths("2026-01-31", 1)).toBe("2026-02-28");
  expect(addMonths("2026-01-01", -13)).toBe("2024-12-01");
  // 1 June 2026 is a Monday: a grid that starts on Mondays begins with it, one that starts on
  // Sundays a day earlier.
  expect([monthGridDays("2026-06-01", "monday")[0], monthGridDays("2026-06-01", "sunday")[0]]).toEqual([
    "2026-06-01",
    "2026-05-31",
  ]);
});
