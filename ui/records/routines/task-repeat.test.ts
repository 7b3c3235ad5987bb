/*
 * Feeds small stored rules, mostly as tables of cases, through the reader, the validator, the date
 * planner and the check for repeating tasks. Each case starts from a minimal rule and overrides
 * the fields it is about, so the expected result depends on those fields and the reader's
 * defaults. Dates are fixed texts and no clock is read, so the table cases give the same answer on
 * any day. One property test adds random dates and intervals.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { completeTaskOccurrencePlan, nextTaskDue } from "./task-occurrence-plan";
import {
  completesRepeatingTask,
  normalizeTaskRepeatRule,
  taskRepeatState,
  validateTaskRepeatRule,
} from "./task-repeat";
import type { TaskRepeatRule } from "./types";

/**
 * The start is a Thursday, which matters to weekly cases that name no weekdays of their own.
 */
const daily = { enabled: true, frequency: "daily", start: "2026-01-01" };
const weekly = { ...daily, frequency: "weekly" };
const monthly = { ...daily, frequency: "monthly" };

/**
 * Goes through the reader, so left-out fields get its defaults: interval 1, scheduled from the due
 * date, no end, count 0. The fields must make a sound rule, as the assertion hides a null.
 */
function ruleOf(fields: object): TaskRepeatRule {
  return normalizeTaskRepeatRule({ ...daily, ...fields })!;
}

describe("reading a rule", () => {
  it("writes the canonical form that notes keep", () => {
    // Mixed case, a repeated day, the wrong order and an unknown member all have to disappear:
    // "fr", "MO", "mo" become MO, FR.
    const stored = { ...weekly, weekdays: ["fr", "MO", "mo"], interval: 2, other: 1 };
    const text =
      '{"version":1,"enabled":true,"frequency":"weekly","interval":2,"scheduleFrom":"due","start":"2026-01-01",' +
      '"end":{"type":"never"},"count":0,"completedUntil":null,"weekdays":["MO","FR"]}';
    // Comparing text instead of objects also pins the order of the members.
    expect(JSON.stringify(normalizeTaskRepeatRule(stored))).toBe(text);
    // The canonical text, even with white space around it, must read back to itself, or notes
    // would change each time they are rewritten.
    expect(JSON.stringify(normalizeTaskRepeatRule(` ${text}\n`))).toBe(text);
    expect(normalizeTaskRepeatRule({ ...monthly, start: "2026-01-31" })).toMatchObject({ monthDay: 31 });
  });

  // A damaged value must make the whole rule null instead of falling back to a default. 2025-02-29
  // fails because 2025 is no leap year, and the 50,000 unclosed brackets must end in null, not in
  // an exception.
  it.each([
    ["switched off", { ...daily, enabled: false }],
    ["switched on by a text", { ...daily, enabled: "true" }],
    ["no day", { ...daily, start: "2025-02-29" }],
    ["no interval", { ...daily, interval: 0 }],
    ["no weekdays", { ...weekly, weekdays: [] }],
    ["unknown weekday", { ...weekly, weekdays: ["MO", "XX"] }],
    ["weekdays of a daily rule", { ...daily, weekdays: ["MO"] }],
    ["two days of the month", { ...monthly, monthDay: 1, ordinalWeekday: { ordinal: 1, weekday: "MO" } }],
    ["no such ordinal", { ...monthly, ordinalWeekday: { ordinal: 0, weekday: "MO" } }],
    ["unknown end", { ...daily, end: { type: "sometime" } }],
    ["end before start", { ...daily, end: { type: "date", date: "2025-12-31" } }],
    ["damaged completion", { ...daily, completedUntil: "yesterday" }],
    ["text that is no JSON", "{enabled: true}"],
    ["endless nesting", `{"enabled":${"[".repeat(50_000)}}`],
    ["list", [daily]],
    ["nothing", null],
  ])("finds no rule in %s", (_, stored) => {
    expect(normalizeTaskRepeatRule(stored)).toBeNull();
  });

  it("names everything that is wrong", () => {
    // Spread over a sound rule and handed straight to the validator, since the reader would answer
    // null without giving reasons.
    const rule = {
      ...ruleOf({}),
      interval: 0,
      weekdays: ["MO", "MO", "XX"],
      end: { type: "date", date: "2025-01-01" },
    };
    // The order of the messages counts here. The three weekdays hold two distinct values, so they
    // are not unique, and the daily frequency they are combined with is an error of its own.
    expect(validateTaskRepeatRule(rule as unknown as TaskRepeatRule).errors).toEqual([
      "interval must be a positive integer",
      "weekdays require weekly frequency",
      "weekdays must be unique",
      "invalid weekday: XX",
      "end date cannot be earlier than start",
    ]);
  });
});

describe("the next due date", () => {
  // The columns are name, rule fields, current due day, day of completion and expected next day.
  // In "two weeks on", Wednesday 7 January is the last weekday of its week, so the rule skips a
  // week and lands on Monday 19 January. In "20 days late", the Mondays 12 and 19 January are
  // passed over, as the next day must lie after 25 January. With an end after three, a count of 1
  // leaves one more occurrence after this one, and a count of 2 leaves none.
  it.each([
    ["day 31 in a short month", { frequency: "monthly", monthDay: 31 }, "2026-01-31", "2026-01-31", "2026-02-28"],
    ["day 31 after a short month", { frequency: "monthly", monthDay: 31 }, "2026-02-28", "2026-02-28", "2026-03-31"],
    [
      "last Friday",
      { frequency: "monthly", ordinalWeekday: { ordinal: -1, weekday: "FR" } },
      "2026-01-30",
      "2026-01-30",
      "2026-02-27",
    ],
    [
      "same week",
      { frequency: "weekly", interval: 2, weekdays: ["MO", "WE"] },
      "2026-01-05",
      "2026-01-05",
      "2026-01-07",
    ],
    [
      "two weeks on",
      { frequency: "weekly", interval: 2, weekdays: ["MO", "WE"] },
      "2026-01-07",
      "2026-01-07",
      "2026-01-19",
    ],
    ["Sunday ends the week", { frequency: "weekly", weekdays: ["SU"] }, "2026-01-04", "2026-01-04", "2026-01-11"],
    ["20 days late", { frequency: "weekly" }, "2026-01-05", "2026-01-25", "2026-01-26"],
    ["done on a later due day", { frequency: "weekly" }, "2026-01-05", "2026-01-19", "2026-01-26"],
    ["done early", {}, "2026-01-05", "2026-01-01", "2026-01-06"],
    ["from completion", { interval: 3, scheduleFrom: "completion" }, "2026-01-01", "2026-03-10", "2026-03-13"],
    ["leap day", { frequency: "yearly", start: "2024-02-29" }, "2024-02-29", "2024-02-29", "2025-02-28"],
    ["leap day again", { frequency: "yearly", start: "2024-02-29" }, "2027-02-28", "2027-02-28", "2028-02-29"],
    ["before the start", { start: "2026-06-01" }, "2026-01-01", "2026-01-01", "2026-06-01"],
    ["a century late", {}, "1920-01-01", "2026-01-01", "2026-01-02"],
    ["on the last day", { end: { type: "date", date: "2026-01-06" } }, "2026-01-05", "2026-01-05", "2026-01-06"],
    ["after the last day", { end: { type: "date", date: "2026-01-06" } }, "2026-01-06", "2026-01-06", null],
    ["last but one of three", { end: { type: "count", count: 3 }, count: 1 }, "2026-01-05", "2026-01-05", "2026-01-06"],
    ["last of three", { end: { type: "count", count: 3 }, count: 2 }, "2026-01-05", "2026-01-05", null],
    ["beyond all calendars", { interval: Number.MAX_SAFE_INTEGER }, "2026-01-05", "2026-01-05", null],
  ])("%s", (_, fields, due, completed, next) => {
    expect(nextTaskDue(ruleOf(fields), due, completed)).toBe(next);
  });

  it("always lies after the day of completion", () => {
    // Days 0 to 20,000 after 1970-01-01, which reaches into 2024. The ISO text is in UTC, so the
    // machine's own time zone can't shift the day.
    const day = fc.integer({ min: 0, max: 20_000 }).map((n) => new Date(n * 86_400_000).toISOString().slice(0, 10));
    const frequency = fc.constantFrom("daily", "weekly", "monthly", "yearly");
    fc.assert(
      fc.property(
        frequency,
        fc.integer({ min: 1, max: 40 }),
        day,
        day,
        day,
        (often, interval, start, due, completed) => {
          const next = nextTaskDue(ruleOf({ frequency: often, interval, start }), due, completed)!;
          // Day keys compare as text because year, month and day stand in that order with fixed
          // widths. A null would fail the first comparison, so this also shows that a rule without
          // an end always finds a next day.
          expect(next > completed && next >= start).toBe(true);
        },
      ),
    );
  });

  it("is planned with a record that is the same at every try", () => {
    // "soon" is no day, so the rule's start stands in as the due date of the occurrence. Its id is
    // built from the task and that date, which is why a second try yields the same record. The
    // next day follows the completion on 3 January, while the completed-until value is the due
    // date, 1 January.
    const rule = ruleOf({ count: 4 });
    const plan = completeTaskOccurrencePlan({ taskId: "note-1", rule, currentDue: "soon" }, "2026-01-03");
    expect(plan).toEqual({
      occurrence: { occurrenceId: "note-1:2026-01-01", due: "2026-01-01", completedAtDate: "2026-01-03" },
      nextDue: "2026-01-04",
      seriesEnded: false,
      nextCount: 5,
      nextCompletedUntil: "2026-01-01",
    });
  });
});

// Covers the places a rule can stand in, and the difference between a rule that is off and one
// that is on but has an unknown frequency.
it.each<[string, object, string]>([
  [
    "a rule in the note",
    { type: "task", repeat: { enabled: true, frequency: "daily", start: "2026-01-01" } },
    "repeats",
  ],
  [
    "JSON text in an index record",
    { type: "task", custom: { repeat: '{"enabled":true,"frequency":"daily","start":"2026-01-01"}' } },
    "repeats",
  ],
  [
    "custom values of a note whose own rule is empty",
    { type: "task", repeat: null, customProperties: { repeat: { enabled: true, frequency: "fortnightly" } } },
    "unreadable",
  ],
  ["a rule that is off", { type: "task", repeat: { enabled: false } }, "none"],
  ["another type", { type: "habit", repeat: { enabled: true, frequency: "daily", start: "2026-01-01" } }, "none"],
])("tells whether a task repeats: %s", (_, task, expected) => {
  expect(taskRepeatState(task)).toBe(expected);
  // An unreadable rule must not count as a repeating one, or finishing the task would need a next
  // date that nobody can work out.
  expect(completesRepeatingTask(task, "done")).toBe(expected === "repeats");
});
