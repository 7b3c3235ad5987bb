/*
 * Checks how a Tasks page definition is validated, written to bytes and merged from two devices.
 * Small factories build definitions that are valid as they stand, and each test changes only the
 * members it is about. Most merge cases start from one common base with views "a" and "b", change
 * "a" on either side and look at which views remain. A property test then swaps the two sides, and
 * the last case checks the ordering step alone.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { mergeIdentityOrder } from "./identity-order";
import {
  parseTasksViewConfig,
  serializeTasksViewConfig,
  type TasksViewConfig,
  validateTasksViewConfig,
} from "./tasks-view";
import { mergeTasksViewConfig } from "./tasks-view-merge";

/**
 * `change` replaces whole members: a test that passes `columns` gets just those columns, without
 * "title" unless it lists it.
 */
const view = (id: string, change: object = {}) => ({
  id,
  name: id,
  type: "table",
  columns: [{ key: "title", visible: true }],
  sort: [{ key: "due", dir: "asc" }],
  criteria: { query: "", filters: [] },
  ...change,
});
const preset = (id: string, change: object = {}) => ({ id, name: id, query: "", filters: [], ...change });
/**
 * Valid without a change, so in the table of refused definitions the error can come only from what
 * the row replaces.
 */
const config = (change: object = {}): TasksViewConfig => ({
  version: 2,
  query: "type:task",
  views: [view("a"), view("b")],
  filterPresets: [],
  ...change,
});
const BASE = config();
const withA = (change: object) => config({ views: [view("a", change), view("b")] });
/**
 * Names rather than ids, since the id of an alternative ends in a hash of its content.
 */
const names = (merged: TasksViewConfig) => merged.views.map((entry) => entry.name);

/** The file of a first release. Devices compare it byte by byte. */
const STORED =
  '{\n  "filterPresets": [],\n  "query": "type:task",\n  "version": 2,\n  "views": [\n    {\n      "columns": [],\n' +
  '      "criteria": {\n        "filters": [],\n        "query": ""\n      },\n      "id": "a",\n      "name": "All"\n    }\n  ]\n}';

describe("tasks view definition", () => {
  // `STORED` has to be in the written form already, with sorted members and two-space indents, for
  // the round trip to return the same text.
  it("reads its file and writes it the same", () => {
    expect(
      new TextDecoder().decode(serializeTasksViewConfig(parseTasksViewConfig(new TextEncoder().encode(STORED)))),
    ).toBe(STORED);
  });

  // The checks run in order: the format of the whole, then the identity of each entry, then its
  // content. A column with a `width` therefore has to pass as a column with an identity before its
  // size is refused. The 1001 views are one more than a definition may have.
  it.each<[object, string]>([
    [{ version: 3 }, "Tasks: unsupported or invalid definition format"],
    [{ activeView: "a" }, "Tasks: unsupported or invalid definition format"],
    [{ views: [] }, "Tasks: unsupported or invalid definition format"],
    [
      { views: Array.from({ length: 1001 }, (_, index) => view(`v${index}`)) },
      "Tasks: unsupported or invalid definition format",
    ],
    [{ views: [view("a"), view("a")] }, "Tasks: invalid views identity"],
    [{ filterPresets: [preset("p", { name: " " })] }, "Tasks: invalid filterPresets identity"],
    [{ filterPresets: [preset("p", { query: null })] }, "Tasks: invalid filter preset"],
    [{ views: [view("a", { filter: [] })] }, "Tasks: invalid saved view"],
    [{ views: [view("a", { columns: ["title"] })] }, "Tasks: invalid saved view"],
    [{ views: [view("a", { columns: [{ key: "title", width: 3 }] })] }, "Tasks: column sizing must be local"],
  ])("refuses %j", (change, message) => {
    expect(() => validateTasksViewConfig(config(change))).toThrow(message);
  });
});

describe("merge", () => {
  it("puts together what does not contradict", () => {
    // Both sides keep "title" and add a column of their own. Columns are matched by identity, so
    // "due" and "tags" both stay, and the name changed on one side only.
    const column = (key: string) => ({ columns: [{ key: "title", visible: true }, { key }] });
    const merged = mergeTasksViewConfig(BASE, withA(column("due")), withA({ ...column("tags"), name: "Mine" }));
    expect(merged.views[0]).toMatchObject({
      name: "Mine",
      columns: [{ key: "title" }, { key: "due" }, { key: "tags" }],
    });
    // Without a base, "x" and "y" each count as an addition by one side, so neither is taken for a
    // removal.
    expect(names(mergeTasksViewConfig(null, config({ views: [view("x")] }), config({ views: [view("y")] })))).toEqual([
      "x",
      "y",
    ]);
  });

  it("keeps both versions of a view that both changed, and no third one when merged again", () => {
    const [ours, theirs] = [withA({ name: "Ours" }), withA({ name: "Theirs" })];
    const merged = mergeTasksViewConfig(BASE, ours, theirs);
    // Of two rivals, the one whose canonical JSON sorts first keeps the id. These differ only in
    // their names, so "Ours" stays "a" and "Theirs" becomes the alternative.
    expect(names(merged).sort()).toEqual(["Ours", "Theirs (alternative)", "b"]);
    // View "a" conflicts again here, but the alternative's id comes from the content of "Theirs"
    // alone. The merged list already has that id, so nothing is added.
    expect(mergeTasksViewConfig(BASE, merged, theirs)).toEqual(merged);
  });

  it.each<[string, object, object]>([
    ["two ways to sort", { sort: [{ key: "due", dir: "desc" }] }, { sort: [{ key: "title", dir: "asc" }] }],
    ["the halves of one filter", { criteria: { query: "x", filters: [] } }, { criteria: { query: "", filters: [{}] } }],
  ])("never mixes %s", (_, ours, theirs) => {
    // Both versions of "a" and the untouched "b" make three. A merge of single members would give
    // two, with the query "x" beside the other side's filter.
    expect(mergeTasksViewConfig(BASE, withA(ours), withA(theirs)).views).toHaveLength(3);
  });

  it("keeps a view that one side changed and the other removed", () => {
    const merged = mergeTasksViewConfig(BASE, withA({ name: "Mine" }), config({ views: [view("b")] }));
    // Only one rival is left, so nothing is kept under the id "a": the removal holds for the old
    // id, and the changed view goes on under a new one.
    expect(names(merged)).toEqual(["b", "Mine (alternative)"]);
  });

  it("never mixes the halves of a saved filter, and asks about the page's own query", () => {
    const saved = (change: object) => config({ filterPresets: [preset("p", change)] });
    // A preset holds `query` and `filters` as separate members, each changed by one side here, so
    // they would merge cleanly. Comparing them first as one criteria value makes this a conflict.
    const merged = mergeTasksViewConfig(saved({}), saved({ query: "x" }), saved({ filters: [{ property: "due" }] }));
    expect(merged.filterPresets).toHaveLength(2);
    // The page has one query and no id under which a second could stay, so this conflict throws.
    expect(() => mergeTasksViewConfig(BASE, config({ query: "a" }), config({ query: "b" }))).toThrow(
      "Tasks: incompatible root settings require review",
    );
  });

  it("comes to the same bytes on both devices", () => {
    // With no required keys, a change may leave out any of these members, and the view then keeps
    // the factory's value.
    const change = fc.record(
      {
        name: fc.constantFrom("x", "y"),
        sort: fc.constantFrom([], [{ key: "tags", dir: "asc" }]),
        columns: fc.uniqueArray(fc.constantFrom("title", "due", "tags")).map((keys) => keys.map((key) => ({ key }))),
      },
      { requiredKeys: [] },
    );
    // Ids are unique and at least one view exists, because validation refuses duplicates and an
    // empty list.
    const version = fc
      .uniqueArray(fc.tuple(fc.constantFrom("a", "b", "c", "d"), change), { minLength: 1, selector: ([id]) => id })
      .map((entries) => config({ views: entries.map(([id, fields]) => view(id, fields)) }));
    // `fc.option` also yields null, which covers two devices without a common base.
    fc.assert(
      fc.property(fc.option(version), version, version, (base, ours, theirs) => {
        const here = mergeTasksViewConfig(base, ours, theirs);
        expect(serializeTasksViewConfig(here)).toEqual(
          serializeTasksViewConfig(mergeTasksViewConfig(base, theirs, ours)),
        );
      }),
    );
  });

  it("lists every kept key once, with additions where they stood", () => {
    // Ours moved "c" to the front and theirs put "x" between "a" and "b"; both show in the result.
    // "new" is in none of the three lists, like the id of a fresh alternative, and goes last.
    expect(
      mergeIdentityOrder(["a", "b", "c"], ["c", "a", "b"], ["a", "x", "b", "c"], new Set(["a", "b", "c", "x", "new"])),
    ).toEqual(["c", "a", "x", "b", "new"]);
  });
});
