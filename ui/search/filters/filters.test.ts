import { describe, expect, it } from "vitest";
import type { PropertyDefinitions } from "../../note/properties/definition";
import type { FieldComparison } from "../../records/search/search-config";
import { normalizeSearchDateContext } from "../dates/context";
import { applyFilters } from "./apply";
import { buildCustomFilterFields, filterFieldFor } from "./fields";
import { buildUpcomingBuckets, groupRows, groupRowsByValue } from "./groups";
import { newRowDefaults } from "./new-row";
import { createRowSorting, type SortRule } from "./sort";
import { validateFilterRule } from "./validate";

const defs: PropertyDefinitions = {
  Size: { type: "list", options: ["S", "M", "L"], label: "Shirt" },
  Done: { type: "checkbox" },
  Estimate: { type: "number" },
  Deadline: { type: "date" },
  Sum: { type: "calculated" },
};
const context = normalizeSearchDateContext({ now: new Date(2024, 4, 10, 12), weekStart: "sunday" });
const rule = (property: string, operator: string, value?: unknown, value2?: unknown): FieldComparison => ({
  property,
  operator,
  value,
  value2,
});

const rows = [
  {
    id: "a",
    title: "Alpha",
    status: "done",
    priority: "low",
    tags: ["work", "home"],
    due: "2024-05-09",
    custom: { Size: "M", Done: "no" },
  },
  {
    id: "b",
    title: "beta",
    priority: "critical",
    due: "2024-05-11",
    custom: { Size: "XL", Estimate: 5, Done: true, rating: "5", pages: 90 },
  },
  {
    id: "c",
    title: "Gamma",
    start: "2024-05-10",
    custom: { Size: "S", Estimate: "3", Deadline: "2024-05-20", rating: 10, pages: "412", read: "2024-05-01" },
  },
];
const ids = (found: readonly { readonly id: string }[]) => found.map(({ id }) => id).join("");

it.each([
  [rule("status", "is not", ["done"]), "bc"],
  [rule("priority", "is", ["medium"]), "c"],
  [rule("tags", "contains all", ["#work", "home"]), "a"],
  [rule("tags", "contains any", []), "abc"],
  [rule("tags", "is empty"), "bc"],
  [rule("title", "contains", "A"), "abc"],
  [rule("title", "does not contain", ""), "abc"],
  [rule("due", "between", "today", "thisweek"), "b"],
  [rule("due", "is empty"), "c"],
  [rule("custom:Estimate", "at least", "3"), "bc"],
  [rule("custom:Estimate", "at least", "abc"), "abc"],
  [rule("custom:Size", "is", ["S", "M"]), "ac"],
  [rule("custom:Done", "is", ["true"]), "b"],
  [rule("custom:Done", "is", ["false"]), "a"],
  [rule("custom:Deadline", "after", "today"), "c"],
  // Properties that nobody has defined, one of them known from recipes.
  [rule("custom:rating", "at least", "6"), "c"],
  [rule("custom:pages", "at most", "100"), "b"],
  [rule("custom:pages", "contains", "41"), "c"],
  // Rules of properties that have lost their definition since, or have another type.
  [rule("custom:pages", "is", ["90"]), "b"],
  [rule("custom:read", "before", "today"), "c"],
  [rule("custom:Deadline", "contains", "05-2"), "c"],
  [rule("custom:Estimate", "is not", ["5"]), "ac"],
  [rule("occurs", "this week"), "c"],
  [rule("derived:x", "contains", "1"), ""],
])("applies %j", (comparison, found) => {
  expect(ids(applyFilters(rows, [comparison], context, defs))).toBe(found);
});

it.each([
  [rule("custom:Estimate", "between", 5, 3), "End number must be greater than or equal to the start number."],
  [rule("custom:Estimate", "at least", "abc"), "Enter a finite number."],
  [rule("custom:Estimate", "at least", 0), ""],
  [rule("custom:Deadline", "is overdue"), "Choose a valid date operator."],
  [rule("custom:Deadline", "between", "2024-06", "2024-05"), "End date must be on or after the start date."],
])("checks %j", (comparison, error) => {
  const name = comparison.property.slice("custom:".length);
  const field = filterFieldFor(comparison.property, name, defs[name]);
  expect(validateFilterRule(comparison, field, context)).toEqual({ valid: error === "", error });
});

it("checks periods of events", () => {
  const check = (...args: Parameters<typeof rule>) =>
    validateFilterRule(rule(...args), { type: "occurs" }, context).error;
  expect(check("occurs", "custom range", "2024-06", "2024-05")).toBe("End date must be on or after the start date.");
  expect(check("occurs", "sometimes")).toBe("Choose a valid occurrence period.");
});

function sorted<Row extends { readonly id: string }>(rows: readonly Row[], rule: SortRule): readonly Row[] {
  const { keyed, compare } = createRowSorting([rule], null, defs);
  return rows
    .map((row) => keyed(row))
    .sort(compare)
    .map(({ row }) => row);
}

it.each([
  ["priority", "asc", "bca"],
  ["due", "asc", "abc"],
  ["due", "desc", "cba"],
  ["title", "asc", "abc"],
  ["custom:Size", "asc", "cab"],
  ["custom:Estimate", "asc", "cba"],
  ["custom:Estimate", "desc", "abc"],
  ["start", "desc", "cab"],
])("sorts by %s, %s", (property, direction, order) => {
  expect(ids(sorted(rows, { property, direction }))).toBe(order);
});

it("sorts by the words of a list whose choices nobody has set up", () => {
  const books = ["poetry", "essay"].map((genre) => ({ id: genre, custom: { genre } }));
  const { keyed, compare } = createRowSorting([{ property: "custom:genre", direction: "asc" }], null, {
    genre: { type: "list" },
  });
  const found = books.map((row) => keyed(row)).sort(compare);
  expect(found.map(({ row }) => row.id)).toEqual(["essay", "poetry"]);
});

it("lists files that tie as people count", () => {
  const tied = [10, 9, 1].map((number) => ({ id: `bare:inbox/Note ${number}.md` }));
  expect(sorted(tied, { property: "created", direction: "desc" })).toEqual([tied[2], tied[1], tied[0]]);
});

it("gives a new row what the filters ask for", () => {
  const defaults = newRowDefaults(
    [
      rule("due", "after", "thisweek"),
      rule("status", "is not", ["todo"]),
      rule("tags", "contains any", ["#a", "b"]),
      rule("custom:Done", "is", ["false"]),
      rule("custom:Size", "is not", ["S"]),
      rule("custom:Deadline", "is overdue"),
      rule("custom:Estimate", "at most", "4"),
    ],
    context,
    defs,
  );
  expect({ ...defaults, custom: { ...defaults.custom } }).toEqual({
    due: "2024-05-12",
    status: "in-progress",
    tags: ["a"],
    custom: { Done: false, Size: "M", Deadline: "2024-05-09", Estimate: 4 },
  });
});

it("calls no task late that is done, or is due on no day", () => {
  const tasks = [
    { id: "a", due: "2024-05-09" },
    { id: "b", due: "2024-05-09", status: "Done" },
    { id: "c", due: "2024-05-09", status: "cancelled" },
    { id: "d", due: "" },
    { id: "e", due: "2024-05-10", status: "todo" },
  ];
  expect(ids(applyFilters(tasks, [rule("due", "is overdue")], context, defs))).toBe("a");
  const groups = groupRows(tasks, "due", context, { defs }).map(({ label, rows }) => [label, ids(rows)]);
  expect(Object.fromEntries(groups)).toMatchObject({ Overdue: "a", Today: "e", "No date": "d", Earlier: "bc" });
});

it("offers the stored properties in the menus", () => {
  const { filter, sort } = buildCustomFilterFields(defs);
  expect(sort.map(({ label }) => label)).toEqual(["Shirt", "Done", "Estimate", "Deadline"]);
  expect(filter[1]).toMatchObject({
    type: "multi-select",
    operators: ["is"],
    optionLabels: { true: "Yes", false: "No" },
  });
});

describe("groups", () => {
  const sketch = (groups: readonly { readonly label: string; readonly rows: readonly { readonly id: string }[] }[]) =>
    groups.flatMap(({ label, rows }) => (rows.length > 0 ? [`${label}: ${ids(rows)}`] : []));

  it("of due dates are the coming days", () => {
    expect(sketch(groupRows(rows, "due", context, { defs }))).toEqual(["Tomorrow: b", "No date: c", "Earlier: a"]);
    const { buckets, laterStartStr } = buildUpcomingBuckets(context);
    expect(buckets.slice(0, 4)).toEqual(["Overdue", "Today", "week:2024-05-11:Tomorrow", "next:2024-05-12:Sunday"]);
    expect(laterStartStr).toBe("2024-05-19");
    const monday = buildUpcomingBuckets({ ...context, weekStart: "monday" });
    expect(monday.buckets.slice(2, 5)).toEqual([
      "week:2024-05-11:Tomorrow",
      "week:2024-05-12:Sunday",
      "next:2024-05-13:Monday",
    ]);
  });

  it.each([
    ["status", ["Done: a", "No value: bc"]],
    ["tags", ["home: a", "work: a", "No value: bc"]],
    ["custom:Size", ["S: c", "M: a", "XL: b"]],
    ["start", ["10 May 2024: c", "No date: ab"]],
    ["custom:Done", ["No: a", "Yes: b", "No value: c"]],
  ])("of %s", (groupBy, groups) => {
    expect(sketch(groupRows(rows, groupBy, context, { defs }))).toEqual(groups);
  });

  it("of types are named as people know them, with the vault's own", () => {
    const typed = [
      { id: "a", type: "ingredient" },
      { id: "b", type: "note", custom: { type: "book" } },
      { id: "c", type: "note" },
    ];
    expect(sketch(groupRows(typed, "type", context, { defs }))).toEqual(["book: b", "Ingredient: a", "Note: c"]);
  });

  it("of a column that rows carry end with those without a value", () => {
    const carrying = [true, false].map((value, index) => ({
      id: String(index),
      derived: { x: { status: "ok", value, display: "" } },
    }));
    expect(groupRowsByValue(carrying, "x").map(({ key, label }) => [key, label])).toEqual([
      ["false", "No"],
      ["true", "Yes"],
      ["__empty__", "No value"],
    ]);
  });
});
