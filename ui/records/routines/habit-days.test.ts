/*
 * Pins down the habit rules in the order data passes through them: a stored schedule is read into
 * one form, a check-in is measured against its target, and both together decide the status of a
 * day and the progress of its week. The last group covers habits that hold a repeat rule like a
 * task's, which is mapped to a schedule where one can express it. The cases share fixed days in
 * March 2026, and "today" is handed in, so no result depends on the clock.
 */
import { describe, expect, it } from "vitest";
import { habitDayStatus, habitPeriodProgress, isHabitDueOn } from "./habit-days";
import { normalizeHabitSchedule, parseHabitSchedule } from "./habit-schedule";
import { evaluateHabitOccurrence, normalizeHabitTarget } from "./habit-target";
import { mapLegacyHabitRepeat, resolveHabitSchedule } from "./legacy-habit";
import { dateInTimeZone } from "./time-zones";
import type { HabitOccurrence, HabitSchedule, HabitTarget } from "./types";

/**
 * Spread before a case's own fields, so that a case can replace either value, as the one with the
 * timezone " UTC " does.
 */
const head = { version: 1, timezone: "Europe/Berlin" };
/**
 * The start stands before the spread for the same reason. 1 March 2026 is a Sunday, which the
 * weekday cases below rely on.
 */
const scheduleOf = (fields: object) => parseHabitSchedule({ ...head, start: "2026-03-01", ...fields })!;
const daily = scheduleOf({ kind: "daily" });

const done: HabitTarget = { mode: "doneOnly", quantity: null, unit: "" };
const five: HabitTarget = { mode: "atLeast", quantity: 5, unit: "km" };

/** Check-ins by their days: "+" done, "-" partly, "s" skipped. */
function checkIns(days: Readonly<Record<string, "+" | "-" | "s">>): Map<string, HabitOccurrence> {
  const time = "2026-03-01T08:00:00.000Z";
  return new Map(
    Object.entries(days).map(([date, mark]) => {
      // A partly done day is stored as "completed" too. Whether it counts in full comes out only
      // when its value is held against its target.
      const status = mark === "s" ? "skipped" : "completed";
      // Each record has the value 1. That satisfies a target without a quantity but falls short of
      // 5 km, which is what makes "-" partial. A skipped day gets the 5 km as well, without
      // effect.
      const target = mark === "+" ? done : five;
      return [date, { id: `h:${date}`, date, status, createdAt: time, updatedAt: time, target, value: 1 }];
    }),
  );
}

describe("a schedule", () => {
  it("has one stored form, also when it was kept as text", () => {
    const stored = { start: "2026-03-01", kind: "weekdays", weekdays: ["FR", "MO", "FR"], ...head, timezone: " UTC " };
    // Compared as text, so the order of the keys counts too. The second FR is dropped, MO moves to
    // the front, the zone loses its spaces, and a pause that was not given is written as null.
    const text =
      '{"version":1,"kind":"weekdays","timezone":"UTC","start":"2026-03-01","weekdays":["MO","FR"],"pausedUntil":null}';
    expect(JSON.stringify(parseHabitSchedule(stored))).toBe(text);
    expect(JSON.stringify(parseHabitSchedule(text))).toBe(text);
  });

  // All problems of a schedule are listed together, in a fixed order. A missing start is none of
  // them, but 1812 is refused although it is a real day, as habit days begin in 1900. The 3661
  // days are one more than the longest interval.
  it.each([
    [null, ["schedule must be an object"]],
    [
      { kind: "daily", version: 2, timezone: "Mars/Base" },
      ["version must be 1", "timezone must be a valid IANA timezone"],
    ],
    [{ ...head, kind: "daily", start: "1812-01-01" }, ["start must be a date in the form YYYY-MM-DD"]],
    [{ ...daily, kind: "weekdays", weekdays: [] }, ["weekdays must be a non-empty array"]],
    [{ ...daily, kind: "weekdays", weekdays: [1] }, ["weekdays contains an invalid weekday"]],
    [
      { ...head, kind: "interval", anchorDate: "2026-03-01", everyDays: 3661 },
      ["everyDays must be an integer between 1 and 3660"],
    ],
    [
      { ...daily, kind: "timesPerWeek", count: 8 },
      ["count must be an integer between 1 and 7", "weekStart must be a weekday token"],
    ],
    [{ ...daily, kind: "monthDays", monthDays: [0] }, ["monthDays must contain integers between 1 and 31"]],
  ])("says what is wrong with %j", (stored, errors) => {
    expect(normalizeHabitSchedule(stored)).toEqual({ schedule: null, errors });
  });

  // From 1 March, every third day gives the 4th and the 7th; the 8th is seven days on, which
  // leaves a remainder of 1. 26 February lies exactly three days before the anchor, so the
  // remainder alone would let it through. Day 31 is not moved to the 30th in a shorter month.
  it.each<[string, HabitSchedule, string, boolean]>([
    ["interval", scheduleOf({ kind: "interval", anchorDate: "2026-03-01", everyDays: 3 }), "2026-03-07", true],
    [
      "interval off beat",
      scheduleOf({ kind: "interval", anchorDate: "2026-03-01", everyDays: 3 }),
      "2026-03-08",
      false,
    ],
    [
      "interval too early",
      scheduleOf({ kind: "interval", anchorDate: "2026-03-01", everyDays: 3 }),
      "2026-02-26",
      false,
    ],
    ["day 31", scheduleOf({ kind: "monthDays", monthDays: [31] }), "2026-05-31", true],
    ["day 31 in April", scheduleOf({ kind: "monthDays", monthDays: [31] }), "2026-04-30", false],
    ["weekday", scheduleOf({ kind: "weekdays", weekdays: ["SU"] }), "2026-03-08", true],
    ["before the start", daily, "2026-02-28", false],
  ])("is due: %s", (_, schedule, date, isDue) => {
    expect(isHabitDueOn(schedule, date)).toBe(isDue);
  });

  it("takes days from the calendar of its zone", () => {
    // Half past twelve in UTC is 02:30 on the next day in Kiritimati, 14 hours ahead, and 01:30 on
    // the same day in Niue, 11 hours behind. An unknown zone gives null instead of throwing.
    const instant = "2026-03-01T12:30:00Z";
    expect(["Pacific/Kiritimati", "Pacific/Niue", "Nowhere"].map((zone) => dateInTimeZone(instant, zone))).toEqual([
      ...["2026-03-02", "2026-03-01", null],
    ]);
  });
});

describe("a check-in", () => {
  // Without a mode, a quantity makes the target "atLeast" and its absence "doneOnly". "exact"
  // without a quantity yields no target at all, rather than a weaker one.
  it.each([
    [{}, { mode: "doneOnly", quantity: null, unit: "" }],
    [
      { quantity: "3", unit: " km " },
      { mode: "atLeast", quantity: 3, unit: "km" },
    ],
    [{ mode: "doneOnly", quantity: 3 }, done],
    [{ mode: "exact" }, null],
    [{ mode: "often", quantity: 1 }, null],
    [{ unit: "a\nb" }, null],
  ])("has the target %j", (stored, target) => {
    expect(normalizeHabitTarget(stored)).toMatchObject({ target });
  });

  // A missing value never meets a quantity, and a record without a target is only partial unless
  // it is marked as legacy. A skip stays a skip even where the target would be met.
  it.each([
    [{ target: five, value: 5 }, "completed"],
    [{ target: five, value: 4 }, "partial"],
    [{ target: five }, "partial"],
    [{ target: { ...five, mode: "atMost" }, value: 6 }, "partial"],
    [{ target: { ...five, mode: "exact" }, value: 5 }, "completed"],
    [{ target: done }, "completed"],
    [{}, "partial"],
    [{ legacyVersion: 1 }, "completed"],
    [{ status: "skipped", target: done }, "skipped"],
  ])("%j is %s", (record, state) => {
    expect(evaluateHabitOccurrence({ status: "completed", ...record } as HabitOccurrence).state).toBe(state);
  });
});

describe("a day", () => {
  // 5 March is a Thursday, so the habit begins in the middle of the week from 2 to 8 March.
  const three = scheduleOf({ kind: "timesPerWeek", start: "2026-03-05", count: 3, weekStart: "MO" });
  const records = checkIns({ "2026-03-05": "+", "2026-03-06": "+", "2026-03-07": "-", "2026-03-09": "s" });

  // An archived habit outranks its check-ins, while a check-in outranks a pause. The last day of a
  // pause still belongs to it. On 8 March the weekly habit has two of three: with that day still
  // running the third is possible, so it is "available"; seen from 10 March the week is lost.
  it.each<[string, HabitSchedule | null, string, object, string]>([
    ["done", daily, "2026-03-05", {}, "completed"],
    ["partly done", daily, "2026-03-07", {}, "partial"],
    ["skipped", daily, "2026-03-09", {}, "skipped"],
    ["missed", daily, "2026-03-08", {}, "missed"],
    ["today", daily, "2026-03-10", {}, "due"],
    ["tomorrow", daily, "2026-03-11", {}, "future"],
    ["not asked for", scheduleOf({ kind: "weekdays", weekdays: ["MO"] }), "2026-03-08", {}, "notDue"],
    ["no schedule", null, "2026-03-08", {}, "notDue"],
    ["no schedule, but done", null, "2026-03-05", {}, "completed"],
    ["archived", daily, "2026-03-05", { lifecycle: "archived" }, "archived"],
    ["paused", { ...daily, pausedUntil: "2026-03-10" }, "2026-03-10", {}, "paused"],
    ["after the pause", { ...daily, pausedUntil: "2026-03-09" }, "2026-03-10", {}, "due"],
    ["done before a pause that came later", { ...daily, pausedUntil: "2026-03-10" }, "2026-03-05", {}, "completed"],
    [
      "missed before the pause",
      { ...daily, pausedFrom: "2026-03-09", pausedUntil: "2026-03-10" },
      "2026-03-08",
      {},
      "missed",
    ],
    ["paused some time ago", { ...daily, earlierPauses: ["2026-03-07/2026-03-08"] }, "2026-03-08", {}, "paused"],
    ["missed after that", { ...daily, earlierPauses: ["2026-03-03/2026-03-04"] }, "2026-03-08", {}, "missed"],
    ["open in a missed week", three, "2026-03-08", {}, "missed"],
    ["open in this week", three, "2026-03-08", { today: "2026-03-08" }, "available"],
    ["before the first week", three, "2026-03-04", {}, "notDue"],
    ["nonsense", daily, "2026-02-30", {}, "notDue"],
  ])("%s", (_, schedule, date, options, status) => {
    expect(habitDayStatus(schedule, date, { today: "2026-03-10", occurrences: records, ...options })).toBe(status);
  });

  it("is judged with the others of its week", () => {
    // Days before the start are not active, yet the required count stays at 3 and is not reduced
    // for the short week. The partial day does not add to the two satisfied ones.
    expect(habitPeriodProgress(three, "2026-03-05", { occurrences: records, today: "2026-03-10" })).toMatchObject({
      period: { kind: "week", from: "2026-03-02", to: "2026-03-08", weekStart: "MO" },
      activeDates: ["2026-03-05", "2026-03-06", "2026-03-07", "2026-03-08"],
      ...{ required: 3, satisfied: 2, partial: 1, isComplete: false, isMissed: true },
    });
    // 10 March is a Tuesday, so Monday has passed and Wednesday is still to come. A skipped Monday
    // does not make the week missed, but a partial one does at once, since a fixed weekday can't
    // be made up later.
    const mondays = scheduleOf({ kind: "weekdays", weekdays: ["MO", "WE"] });
    const progressOf = (mark: "-" | "s") =>
      habitPeriodProgress(mondays, "2026-03-10", {
        occurrences: checkIns({ "2026-03-09": mark }),
        today: "2026-03-10",
      });
    expect(progressOf("s")).toMatchObject({ required: 2, skipped: 1, isMissed: false });
    expect(progressOf("-")).toMatchObject({ required: 2, partial: 1, isMissed: true });
  });
});

describe("a habit that repeats like a task", () => {
  const rule = { enabled: true, frequency: "weekly", start: "2026-03-02" };
  const map = (repeat: unknown, due?: string) => mapLegacyHabitRepeat(repeat, { timezone: "UTC", due });

  // The rule's own start, a Monday, wins over the due date; only without a start does the due
  // date, here a Wednesday, supply both start and weekday. Rules that repeat yearly or end after a
  // count stay "legacy" with a reason and are not turned into a schedule that would ask for other
  // days.
  it.each<[unknown, string | undefined, object]>([
    [undefined, undefined, { kind: "unscheduled", source: "missing" }],
    [{ ...rule, enabled: false }, undefined, { kind: "unscheduled", source: "disabled" }],
    ['{"enabled": false}', undefined, { kind: "unscheduled", source: "disabled" }],
    [{ enabled: true }, undefined, { kind: "invalid", reason: "invalid repeat rule" }],
    [
      { enabled: true, frequency: "Weekly" },
      "2026-03-04",
      { mapping: "weekdaysFromDue", schedule: { start: "2026-03-04", weekdays: ["WE"] } },
    ],
    [rule, "2026-03-04", { mapping: "weekdaysFromStart", schedule: { weekdays: ["MO"] } }],
    [{ ...rule, weekdays: ["SU", "TU"] }, undefined, { mapping: "weekdays", schedule: { weekdays: ["TU", "SU"] } }],
    [{ ...rule, frequency: "daily" }, undefined, { mapping: "daily", schedule: { kind: "daily" } }],
    [
      { ...rule, frequency: "daily", interval: 3 },
      undefined,
      { mapping: "interval", schedule: { anchorDate: "2026-03-02", everyDays: 3 } },
    ],
    [
      { ...rule, frequency: "monthly", monthDay: 31 },
      undefined,
      { mapping: "monthDays", schedule: { monthDays: [31] } },
    ],
    [{ ...rule, frequency: "yearly" }, undefined, { kind: "legacy", reason: "yearly" }],
    [{ ...rule, interval: 2, end: { type: "count", count: 3 } }, undefined, { kind: "legacy", reason: "endCount" }],
  ])("%j", (repeat, due, expected) => {
    expect(map(repeat, due)).toMatchObject(expected);
  });

  it("prefers its own schedule, even a damaged one", () => {
    expect(resolveHabitSchedule({ habitSchedule: daily, repeat: rule })).toEqual({
      source: "canonical",
      schedule: daily,
    });
    // The repeat rule here is valid, but it must not step in for the unreadable schedule: the
    // habit would quietly follow other days. The original value is handed back with the reason.
    expect(resolveHabitSchedule({ habitSchedule: "soon", repeat: rule, timezone: "UTC" })).toMatchObject({
      schedule: null,
      legacy: { kind: "invalid", reason: "invalid habitSchedule", original: "soon" },
    });
  });
});
