/*
 * Checks the wording of stored rules, the days proposed from a due date, and the way from form to
 * rule and back. The cases share Friday 29 March 2024, which is also the last Friday of its month,
 * so one date exercises weekday, month day and ordinal.
 */
import { expect, it } from "vitest";
import { normalizeTaskRepeatRule } from "../../records/routines/task-repeat";
import { repeatFormFromRule, repeatRuleFromForm, summarizeRepeatRule } from "./repeat-rule";

/**
 * The given fields come last, so a case can override the defaults.
 */
const rule = (fields: object) => ({ enabled: true, start: "2024-03-29", ...fields });

it.each([
  [null, "Does not repeat"],
  ["daily", "Does not repeat"],
  ['{"enabled":true,"frequency":"daily"}', "Daily"],
  [{ frequency: "daily", enabled: "true" }, "Does not repeat"],
  [rule({ frequency: "daily", interval: 0 }), "Daily"],
  [rule({ frequency: "daily", interval: 1500 }), "Every 999 days"],
  [rule({ frequency: "weekly", weekdays: ["FR", "MO", "TU", "TH", "WE", "MO"] }), "Weekdays"],
  [rule({ frequency: "weekly", interval: 2, weekdays: ["WE", "MO"] }), "Every 2 weeks on Mon, Wed"],
  [rule({ frequency: "weekly" }), "Weekly"],
  [rule({ frequency: "monthly", monthDay: 31 }), "Monthly (day 31)"],
  [rule({ frequency: "monthly" }), "Monthly (day 29)"],
  [
    rule({ frequency: "monthly", interval: 3, ordinalWeekday: { ordinal: -1, weekday: "FR" } }),
    "Every 3 months (Last Fri)",
  ],
  [rule({ frequency: "monthly", ordinalWeekday: { ordinal: 9, weekday: "?" } }), "Monthly (First Mon)"],
  [rule({ frequency: "hourly" }), "Custom repeat"],
])("words a rule: %j", (value, text) => {
  // The cases include JSON text, intervals out of range, and weekdays that are unsorted or
  // repeated.
  expect(summarizeRepeatRule(value)).toBe(text);
});

it.each(["2024-03-29", "2024-03-29T17:00"])("proposes days that fit the due date: %s", (due) => {
  // The place is -1 because 29 + 7 exceeds the 31 days of March.
  expect(repeatFormFromRule(null, due, "2024-01-01")).toMatchObject({
    preset: "none",
    start: "2024-03-29",
    weekdays: ["FR"],
    monthDay: 29,
    ordinal: -1,
    ordinalWeekday: "FR",
  });
});

it.each([
  ["daily", {}],
  ["weekdays", { weekdays: ["MO", "TU", "WE", "TH", "FR"] }],
  ["weekly", { weekdays: ["FR"] }],
  ["monthly-day", { monthDay: 29 }],
  ["monthly-ordinal", { ordinalWeekday: { ordinal: -1, weekday: "FR" } }],
  ["yearly", {}],
] as const)("makes a rule that tasks can follow, and opens on it again: %s", (preset, days) => {
  const before = rule({ frequency: "daily", count: 7, completedUntil: "2024-03-28" });
  // No weekday is chosen, so the weekly preset must take Friday from the start. The old rule has
  // no end, hence a count of 1.
  const form = { ...repeatFormFromRule(before, null, "2024-01-01"), preset, endType: "count", weekdays: [] } as const;
  const made = repeatRuleFromForm(form, before, "2024-01-01");
  expect(made).toMatchObject({ ...days, count: 7, completedUntil: "2024-03-28", end: { type: "count", count: 1 } });
  expect(normalizeTaskRepeatRule(made)).toEqual(made);
  // The preset isn't stored in the rule; it has to be recognised from the other fields.
  expect(repeatFormFromRule(made, null, "2024-01-01").preset).toBe(preset);
});
