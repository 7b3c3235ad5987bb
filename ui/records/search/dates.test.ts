/*
 * Checks day keys, date texts and date groups against fixed clocks. Display tests pass a "now" in
 * the machine's own time, while the grouping tests take today and the zone from a context set to
 * UTC. The first suite checks day keys against the platform's own calendar, since both the
 * formatting and the grouping build on them.
 */
import { describe, expect, it } from "vitest";
import { dayKeyInZone } from "../../../shared/day-keys";
import { formatDatePattern, formatSettingsDate, formatViewDate } from "./date-display";
import { dateGroupOf, groupRowsByDate, type SearchDateContext } from "./date-groups";

const settings = { dateFormat: "short", dateCustomFormat: "" };
/**
 * Months count from 0, so this is 31 March, half an hour past midnight. Yesterday is under an hour
 * away, so only a count of calendar days gives the expected texts.
 */
const now = new Date(2025, 2, 31, 0, 30);
const context: SearchDateContext = { now: new Date("2025-03-05T12:00:00Z"), weekStart: "monday", timeZone: "UTC" };

describe("the day of an instant", () => {
  // Summer time, a day that never was, quarters of an hour, and clocks that change at midnight.
  it.each(["America/New_York", "Pacific/Apia", "Asia/Kathmandu", "Africa/Cairo", "Australia/Lord_Howe", "UTC"])(
    "is that of the calendar in %s",
    (timeZone) => {
      const calendar = new Intl.DateTimeFormat("en-CA", { timeZone });
      const wrong: string[] = [];
      // The step is one second short of half an hour, so the instants drift through the seconds
      // around each change of day. The range takes in 30 December 2011, which Samoa skipped.
      for (let time = Date.UTC(2011, 11, 1); time < Date.UTC(2013, 0, 1); time += 1_799_000) {
        const instant = new Date(time);
        if (dayKeyInZone(instant, timeZone) !== calendar.format(instant)) wrong.push(instant.toISOString());
      }
      expect(wrong).toEqual([]);
      expect(dayKeyInZone(new Date("1931-07-02T12:00:00Z"), timeZone)).toBe(
        calendar.format(new Date("1931-07-02T12:00:00Z")),
      );
    },
  );
});

describe("date display", () => {
  it.each([
    ["2025-03-31", "relative", "Today"],
    ["2025-03-30", "relative", "Yesterday"],
    ["2025-03-24", "relative", "7 days ago"],
    ["2025-03-23", "relative", "23 Mar 2025"],
    ["2025-04-02", "relative", "in 2 days"],
    ["2025-03-04T00:00:00.000Z", "iso", "2025-03-04"],
    ["2025-03-04", "long", "Tuesday, 4 March 2025"],
    ["2025-03-04", "custom", "04 Mar 2025"],
    ["2025-03-31", "other", "Today"],
    ["2025-02-30", "short", "2025-02-30"],
    ["soon", "short", "soon"],
    ["", "short", ""],
  ])("shows %s as %s", (value, format, expected) => {
    // The undefined pattern falls back to the empty one of the settings, and that to "DD MMM
    // YYYY". "other" has no pattern and so reads as relative.
    expect(formatViewDate(value, settings, format, undefined, now)).toBe(expected);
  });

  it("takes the longest token at each place", () => {
    expect(formatDatePattern(new Date(2025, 2, 4), "dddd ddd dd D.M.YY [MMMM]")).toBe("Tuesday Tue Tu 4.3.25 [March]");
    expect(formatSettingsDate(now, { ...settings, dateFormat: "relative" })).toBe("31 Mar 2025");
  });
});

describe("date groups", () => {
  // 2 March 2025 is a Sunday, six days after its Monday, 24 February. 20 January lies 44 days
  // back, past the 30 of the buckets, so its month names it.
  it.each([
    ["2025-03-02", "week", "week:2025-02-24", "Week of 24 Feb 2025"],
    ["1969-12-31", "week", "week:1969-12-29", "Week of 29 Dec 1969"],
    ["2025-03-02", "month", "month:2025-03", "March 2025"],
    ["2025-03-04", "relative", "relative:yesterday", "Yesterday"],
    ["2025-01-20", "relative", "month:2025-01", "January"],
    ["2024-12-31", "relative", "year:2024", "2024"],
  ])("puts %s by %s", (day, mode, key, label) => {
    expect(dateGroupOf(day, mode, context)).toMatchObject({ key, label });
  });

  it("sorts groups by time, keeps rows in order and puts rows without a date last", () => {
    // 23:00 at -05:00 is 04:00 on 6 March in UTC, hence "Tomorrow".
    const rows = [
      "2026-01-01",
      "x",
      "2025-03-05",
      "2024-05-01",
      "2025-12-24",
      "2025-03-05T23:00:00-05:00",
      "2025-01-02",
      "",
    ];
    const labels = (newestFirst: boolean) =>
      groupRowsByDate(rows, (row) => row, "relative", context, { newestFirst }).map((group) => group.label);
    expect(labels(false)).toEqual(["2024", "January", "Today", "Tomorrow", "December", "2026", "No date"]);
    // Only dated groups turn round; "No date" is appended after the sort.
    expect(labels(true)).toEqual(["2026", "December", "Tomorrow", "Today", "January", "2024", "No date"]);
  });
});
