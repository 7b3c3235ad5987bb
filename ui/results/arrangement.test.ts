// @vitest-environment happy-dom
import { describe, expect, it } from "vitest";
import { DEFAULT_CONFIG, type SearchViewDefinition } from "../records/search/search-config";
import { moveColumn } from "./columns/table-columns";
import type { ViewRow } from "./contract/columns";
import { groupSeedValues, groupValueOf, manualOrderKey } from "./group-values";
import { moved } from "./layout-contexts";
import { pageNumbers, tablePageState } from "./pagination";
import { withHidden } from "./selection/manual-order";
import { groupViewRows, orderRows } from "./view-groups";

/**
 * Starts from the first default view with its sort emptied, because a sort puts a manual order to
 * rest. A case that needs a sort passes one, and it wins since `changes` is spread last.
 */
const view = (changes: Partial<SearchViewDefinition>): SearchViewDefinition => ({
  ...DEFAULT_CONFIG.views[0]!,
  sort: [],
  ...changes,
});
/**
 * The id doubles as the title, so sorting by title gives the order of the ids. The cast lets a row
 * carry just the fields that these cases use.
 */
const row = (id: string, fields: object = {}) =>
  ({ id, title: id, type: "task", tags: [], custom: {}, status: "", due: "", ...fields }) as unknown as ViewRow;
/**
 * One-letter ids join to a short string, so an order reads as "cab".
 */
const ids = (rows: readonly ViewRow[]) => rows.map(({ id }) => id).join("");
/**
 * Months count from 0, so this is noon on Wednesday 6 May 2026, in the week that begins on Monday
 * 4 May. Noon is local time, which keeps the UTC date the same for offsets under twelve hours.
 */
const today = { now: new Date(2026, 4, 6, 12), weekStart: "monday", timeZone: "UTC" } as const;

describe("pages", () => {
  // Pages go in counted from 0 and are shown from 1. Page 5 of 12 is thus "6", with one neighbour
  // on either side and the first and last page at the ends.
  it.each([
    [0, 3, "1 2 3"],
    [5, 12, "1 … 5 6 7 … 12"],
    [1, 12, "1 2 3 … 12"],
    [11, 12, "1 … 11 12"],
  ])("from page %i of %i lead to %s", (page, count, shown) => {
    // A null in the list stands for a gap between page numbers.
    expect(
      pageNumbers(page, count)
        .map((number) => (number === null ? "…" : number + 1))
        .join(" "),
    ).toBe(shown);
  });

  // The size is 50 without one of its own, and 100,000 is cut to 500. Null means that the rows
  // aren't split into pages.
  it.each([
    ["a table", { pagination: { mode: "global" }, sort: DEFAULT_CONFIG.views[0]!.sort }, 50],
    ["one with a size of its own", { pagination: { mode: "custom", pageSize: 100_000 } }, 500],
    ["one that shows all", { pagination: { mode: "all" } }, null],
    // An order made by hand holds for all rows.
    ["one that people put in order", { manualOrder: { __all__: ["b"] } }, null],
    ["a board", { type: "board" }, null],
  ])("are as long as fits %s", (_, changes, size) => {
    // A view without pages may give no state at all, which `?? null` makes comparable with the
    // table above.
    expect(tablePageState(view(changes), 0)?.pageSize ?? null).toBe(size);
  });
});

describe("an order made by hand", () => {
  const rows = [row("a"), row("b"), row("c")];
  it.each([
    ["puts the listed first", { manualOrder: { __all__: ["c", "gone", "c"] } }, "cab"],
    [
      "rests while the view is sorted",
      { manualOrder: { __all__: ["c"] }, sort: [{ key: "title", dir: "asc" }] },
      "abc",
    ],
    ["holds for its own group alone", { manualOrder: { "status:todo": ["c"] } }, "abc"],
  ] as const)("%s", (_, changes, order) => {
    expect(ids(orderRows(view(changes as Partial<SearchViewDefinition>), rows, null))).toBe(order);
  });

  // The callback is true for b and d, so a and c are the hidden ones. In the first case a stays in
  // front and c stays right behind b, although d and b have changed places.
  it.each([
    ["db", "abcd", "adbc"],
    ["b", "abcd", "abc"],
    ["bd", "", "bd"],
  ])("keeps the places of rows that a search hides: %s of %s", (shown, before, order) => {
    // "d" went to another group in the second case.
    expect(withHidden([...shown], [...before], (id) => "bd".includes(id)).join("")).toBe(order);
  });

  it("moves rows together, to no place beyond the end", () => {
    // The moved rows keep the order they have in the list, not the one they were given in, so c
    // and a land as a, c. Index 9 is past the end and means the end.
    expect(moved(["c", "a"], ["a", "b", "c", "d"], 9)).toEqual(["b", "d", "a", "c"]);
    expect(moved(["d"], ["a", "b", "c", "d"], 1)).toEqual(["a", "d", "b", "c"]);
  });
});

describe("groups", () => {
  // Against 6 May, a is due today, b on Friday and c on Saturday of the same week. Only a has a
  // status, so b and c share the group without a value.
  const rows = [
    row("a", { status: "todo", due: "2026-05-06" }),
    row("b", { due: "2026-05-08" }),
    row("c", { due: "2026-05-09" }),
  ];
  // Each group becomes its label and its ids, so an empty group shows as a label with nothing
  // after the colon.
  const shown = (changes: Partial<SearchViewDefinition>) =>
    groupViewRows(view(changes), rows, today).map(({ label, rows: own }) => `${label}:${ids(own)}`);

  it("leave out the empty ones, but a board has a column for each choice", () => {
    expect(shown({ group: { key: "status" } })).toEqual(["Todo:a", "No value:bc"]);
    expect(shown({ type: "board", group: { key: "status" } })).toEqual([
      "Todo:a",
      "In progress:",
      "Done:",
      "Cancelled:",
      "No value:bc",
    ]);
  });

  // Overdue, Today, Later and No date stay even when empty; the mode decides about the single
  // days. With "hideAll", b and c fall into This week, so Next 7 days stays empty.
  it("have each day of the week, those that hold something, or none", () => {
    const due = (dayGroupMode: string) => shown({ group: { key: "due", dayGroupMode } });
    expect(due("show")).toContain("Tomorrow:");
    expect(due("hideEmpty")).toEqual(["Overdue:", "Today:a", "Friday:b", "Saturday:c", "Later:", "No date:"]);
    expect(due("hideAll")).toEqual(["Overdue:", "Today:a", "This week:bc", "Next 7 days:", "Later:", "No date:"]);
  });

  // Turns the key of a group back into the value that puts a note there. An empty string clears
  // the property, while undefined says that the group stands for no single value, as with Overdue
  // or a whole month.
  it.each([
    ["status", "done", "done"],
    ["status", "__empty__", ""],
    ["due", "Today", "2026-05-06"],
    ["due", "week:2026-05-08:Friday", "2026-05-08"],
    ["due", "No date", ""],
    ["due", "Overdue", undefined],
    ["due", "this-week", undefined],
    ["custom:Seen", "true", true],
    ["custom:Seen", "false", false],
    ["custom:Size", "5", 5],
    ["custom:When", "month:2026-05", undefined],
    ["custom:Area", "month:x", "month:x"],
  ])("by %s give a note that comes to %s the value %j", (groupBy, key, value) => {
    // Area has no definition here, so "month:x" stays plain text, whereas When is a date and can't
    // take a month as its value.
    const defs = { Seen: { type: "checkbox" }, Size: { type: "number" }, When: { type: "date" } };
    expect(groupValueOf(groupBy, key, today, defs)).toBe(value);
  });

  // Null means that no note can be started in the group, and an empty object that one can, with
  // nothing filled in. Later gives 18 May, the first day after this week and the next, which ends
  // on 17 May. A custom property called "folder" keeps its prefix, so it isn't taken for the
  // folder of the file.
  it.each([
    ["custom:Stage", "Draft", { Stage: "Draft" }],
    ["custom:Seen", "false", { Seen: false }],
    ["folder", "Films", { folder: "Films" }],
    ["custom:folder", "Shelf", { "custom:folder": "Shelf" }],
    ["tags", "work", { tags: ["work"] }],
    ["status", "todo", { status: "todo" }],
    ["status", "", {}],
    ["due", "Overdue", null],
    ["due", "No date", {}],
    ["due", "Later", { due: "2026-05-18" }],
    ["updated", "2026-05-06", null],
    ["", "todo", {}],
  ])("by %s start a note that is made in %j with %j", (groupBy, key, values) => {
    expect(groupSeedValues(groupBy, key, today, { defs: { Seen: { type: "checkbox" } } })).toEqual(values);
  });

  // A week that holds today gives today. Other buckets give the day nearest to it: 1 June for the
  // month of June, 31 December for 2025. Under "relative", June keeps the day of the month instead
  // and gives 6 June.
  it.each([
    ["relative", "relative:today", "2026-05-06"],
    ["relative", "relative:previous-7-days", "2026-05-04"],
    ["relative", "month:2026-06", "2026-06-06"],
    ["month", "month:2026-06", "2026-06-01"],
    ["week", "week:2026-05-04", "2026-05-06"],
    ["year", "year:2025", "2025-12-31"],
  ])("of dates by %s start a note that is made in %s with %s", (dateBuckets, key, day) => {
    expect(groupSeedValues("due", key, today, { dateBuckets })).toEqual({ due: day });
  });

  it("keep their order under a key that begins with the grouping", () => {
    // The prefix keeps equal group keys of different groupings apart. Without a grouping the order
    // has the one key `__all__`.
    expect([manualOrderKey("status", "todo"), manualOrderKey(null, null)]).toEqual(["status:todo", "__all__"]);
  });
});

// Moving a behind b leaves h in front of b, and moving c to the front leaves h between a and b. A
// column dropped beside itself changes nothing.
it("moves a column beside another, and hidden ones keep their place", () => {
  const columns = [{ key: "a" }, { key: "h", visible: false }, { key: "b" }, { key: "c" }];
  const keys = (key: string, target: string, side: "before" | "after") =>
    moveColumn(columns, key, target, side)
      .map((column) => column.key)
      .join("");
  expect([keys("a", "b", "after"), keys("c", "a", "before"), keys("a", "a", "after")]).toEqual([
    "hbac",
    "cahb",
    "ahbc",
  ]);
});
