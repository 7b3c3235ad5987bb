/*
 * Checks streak lengths and whether a habit is open today, on habits that go through the real
 * parsing and indexing. Each case builds a note with a schedule and a log of completed days, and
 * hands its metadata to HabitViewModel. Dates are counted back from the present UTC day, so the
 * expected numbers hold whenever the tests run.
 */
import { expect, it } from "vitest";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { addDaysToDateKey, type DateKey, dateKeysInRange, weekFrom } from "../../records/routines/date-keys";
import { dateInTimeZone } from "../../records/routines/time-zones";
import { buildNoteMeta } from "../../vault/index/build-records";
import { HabitViewModel, isHabitOpenToday } from "./view-model";

const today = dateInTimeZone(Date.now(), "UTC")!;

function habit(schedule: object, days: readonly DateKey[]): HabitViewModel {
  // The case's schedule is spread last, so it can override the defaults.
  const rule = JSON.stringify({ version: 1, timezone: "UTC", start: "2020-01-01", ...schedule });
  const { data } = parseFrontmatter(`---\nid: h\ntitle: Run\ntype: habit\nhabitSchedule: '${rule}'\n---\n`);
  const items = days.map((date) =>
    [
      `  - id: h:${date}\n    version: 2\n    date: ${date}\n    status: completed`,
      ...["createdAt", "updatedAt", "completedAt"].map((key) => `    ${key}: ${date}T08:00:00.000Z`),
      "    target:\n      mode: doneOnly\n",
    ].join("\n"),
  );
  const log = `\`\`\`quimbel-habit-completions\nitems:\n${items.join("")}\`\`\`\n`;
  return new HabitViewModel(buildNoteMeta(data, "Run.md", "", 5, log), { now: Date.now() });
}

/**
 * Both weekly cases stop the day before this Monday. The present week has no check-ins yet and
 * must not end the streak.
 */
const monday = weekFrom(today, "MO").from;
const before = (days: number) => addDaysToDateKey(today, -days);

// Ranges include both ends, so 499 days ago to today makes 500. In the second case day 300 is
// missing and today is still open, which leaves days 299 to 1. Every fifth day from 500 back to 0
// makes 101. In the last case the week 30 weeks back loses its first five days and keeps two,
// short of three, so the 29 weeks after it count.
it.each([
  ["goes on beyond the weeks that are shown", { kind: "daily" }, dateKeysInRange(before(499), today), 500],
  [
    "ends at the day that was missed long ago",
    { kind: "daily" },
    [...dateKeysInRange(before(499), before(301)), ...dateKeysInRange(before(299), before(1))],
    299,
  ],
  [
    "passes over the days on which nothing was due",
    { kind: "interval", everyDays: 5, anchorDate: before(500) },
    Array.from({ length: 101 }, (_, at) => before(at * 5)),
    101,
  ],
  [
    "is one of weeks, and goes on beyond those that are shown",
    { kind: "timesPerWeek", count: 3, weekStart: "MO" },
    dateKeysInRange(addDaysToDateKey(monday, -7 * 60), addDaysToDateKey(monday, -1)),
    60,
  ],
  [
    "ends at the week that fell short long ago",
    { kind: "timesPerWeek", count: 3, weekStart: "MO" },
    dateKeysInRange(addDaysToDateKey(monday, -7 * 60), addDaysToDateKey(monday, -1)).filter(
      (date) => date < addDaysToDateKey(monday, -7 * 30) || date > addDaysToDateKey(monday, -7 * 30 + 4),
    ),
    29,
  ],
])("counts a streak that %s", (_, schedule, days, current) => {
  expect(habit(schedule, days).streak.current).toBe(current);
});

it("asks nothing of a habit that is paused today", () => {
  const weekly = { kind: "timesPerWeek", count: 3, weekStart: "MO" };
  expect(isHabitOpenToday(habit(weekly, []))).toBe(true);
  // The day named by pausedUntil still belongs to the pause.
  expect(isHabitOpenToday(habit({ ...weekly, pausedUntil: today }, []))).toBe(false);
});
