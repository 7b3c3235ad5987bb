/*
 * Runs each family of conditions against values that must and must not hold, on a fixed day, and
 * checks how stored rules are cleaned and how the first match wins. The last test covers the
 * colours of list choices, which come from listOptionStyleMaps and not from rules.
 */
import { expect, it, vi } from "vitest";
import { conditionalStyleFor, evaluateConditionRule, normalizeConditionalRules } from "./conditional-formatting";
import type { ConditionalType } from "./definition";
import { listOptionStyleMaps } from "./list-options";

const TODAY = "2024-03-01";

// The columns are family, operator, value, second value, shown values that hold and shown values
// that don't.
it.each<[ConditionalType, string, string, string, unknown[], unknown[]]>([
  ["text", "is", "done", "", [" Done "], ["undone", null]],
  ["text", "contains", "", "", ["x", ""], []],
  ["text", "gt", "1", "", [], ["2"]],
  ["text", "is-empty", "", "", ["", " ", null, []], [0, false, "x"]],
  ["number", "gte", "3", "", [3, "4"], [2, "three", "", null]],
  ["number", "between", "1", "5", [1, 5], [0, 6]],
  ["number", "between", "10", "5", [], [7]],
  ["number", "between", "1", "", [], [1]],
  ["date", "date-past-days", "7", "", ["2024-02-23", "2024-03-01T09:00"], ["2024-02-22", "2024-03-02"]],
  ["date", "date-next-days", "0", "", [TODAY], ["2024-03-02"]],
  ["date", "date-past-days", "-1", "", [], [TODAY]],
  ["date", "date-past-days", "1e9", "", ["2000-01-01"], ["2024-03-02"]],
  ["date", "date-between", "2024-01-01", "2024-01-31", ["2024-01-01", "2024-01-31"], ["2024-02-01", "soon"]],
  ["checkbox", "checked", "", "", [true, "true", 1, "Yes"], ["no", "maybe", false]],
  ["checkbox", "unchecked", "", "", [false, "false", "", null], [true]],
])("%s %s %s %s", (family, operator, value, value2, holds, fails) => {
  const rule = { operator, value, value2, style: {} };
  const test = (shown: unknown) => evaluateConditionRule(shown, rule, family, TODAY);
  expect([holds.map(test), fails.map(test)]).toEqual([holds.map(() => true), fails.map(() => false)]);
});

// In New York 02:00 UTC on 2 March is still 21:00 on 1 March, while 03:00 UTC on 1 March is 22:00
// on 29 February. A time without a zone, like 23:00 in the Tokyo row, keeps its written day.
it.each([
  ["America/New_York", ["2024-03-02T02:00:00.000Z", "2024-03-02T09:00:00+09:00"], "2024-03-01T03:00:00Z"],
  ["Asia/Tokyo", ["2024-02-29T16:00Z", "2024-03-01T23:00"], "2024-03-01T16:00Z"],
])("dates moments by the day that they have in %s", (zone, today, other) => {
  // The zone is put back before the assertion, so a failing case can't pass it on to later tests.
  vi.stubEnv("TZ", zone);
  const rule = { operator: "date-today", value: "", value2: "", style: {} };
  const holds = [...today, other].map((value) => evaluateConditionRule(value, rule, "date", TODAY));
  vi.unstubAllEnvs();
  expect(holds).toEqual([true, true, false]);
});

it("styles by the first rule that holds", () => {
  const rules = normalizeConditionalRules([
    null,
    { operator: "" },
    { operator: "is-not-empty", style: { color: "red", bold: "yes" } },
    { operator: "contains", value: "urgent", style: { bold: true } },
  ]);
  // Both remaining rules hold, but styles aren't merged, so the second one's bold is missing. The
  // first one's "yes" was dropped because only true counts.
  expect(conditionalStyleFor("Urgent call", { type: "text" }, rules)).toEqual({ color: "red" });
  expect(conditionalStyleFor("", { type: "text" }, rules)).toBeUndefined();
});

it("takes a choice's colours from the theme first, where the themes differ", () => {
  const option = { value: "a", color: "#111111", bg: "#222222", colors: { light: { bg: "#eeeeee" } } };
  const colors = (optionColorMode: string, theme: string) =>
    listOptionStyleMaps({ type: "list", options: [option, "b", ""], optionColorMode }, theme).optionColors;
  // The light theme sets just a background, so the text colour falls back to the option's own.
  expect(colors("separate", "light")).toEqual({ a: { color: "#111111", bg: "#eeeeee" } });
  expect(colors("separate", "dark")).toEqual({ a: { color: "#111111", bg: "#222222" } });
  expect(colors("same", "light")).toEqual({ a: { color: "#111111", bg: "#222222" } });
});
