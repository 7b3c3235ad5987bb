/*
 * Applies each kind of column edit to one shared three-column body and reads the outcome back
 * through the parser. `result` replays the edits by hand and holds them against `resultSource`,
 * and `region` demands a parse without diagnostics, so a broken marker fails a test even where the
 * compared fields look right. Refusals are gathered in one table at the end.
 */
import { expect, it } from "vitest";
import {
  addColumn,
  type ColumnsEditResult,
  deleteColumn,
  reorderColumns,
  setColumnAppearance,
  setColumnsLayout,
} from "./column-edits";
import { parseColumnsDocument } from "./columns-document";

/**
 * Column a has a border, to see whether changes keep it. Column b holds a single blank, which
 * counts as empty, and is twice as wide as the others.
 */
const THREE = [
  "Before",
  "<!-- quimbel:columns-start v=1 id=r min=200 -->",
  "<!-- quimbel:column id=a width=1 border=#112233 border-width=2 -->",
  "One",
  "<!-- quimbel:column id=b width=2 -->",
  " ",
  "<!-- quimbel:column id=c width=1 -->",
  "Three",
  "<!-- quimbel:columns-end id=r -->",
  "After",
].join("\n");

function region(source: string) {
  const { regions, diagnostics } = parseColumnsDocument(source);
  expect(diagnostics).toEqual([]);
  return regions[0]!;
}

/** The result's body, after checking that its edits lead there. */
function result(edit: ColumnsEditResult): string {
  // A refusal throws its reason, so a failing test names it.
  if (!edit.ok) throw new Error(edit.invalidReason);
  let body = edit.expectedSource;
  for (const { from, to, expected, insert } of edit.edits) {
    // Checked against the body as changed so far. That only works because the edits come last
    // first: the text in front of each is still untouched.
    expect(body.slice(from, to)).toBe(expected);
    body = body.slice(0, from) + insert + body.slice(to);
  }
  expect(body).toBe(edit.resultSource);
  return body;
}

it("shares the width anew and rewrites only what differs", () => {
  // Column b goes from 2 to 1, and the fill becomes 1 whatever it was.
  const equal = setColumnsLayout({ source: THREE, regionId: "r", layoutMode: "equal" });
  expect(region(result(equal))).toMatchObject({ layoutMode: "equal", manualFill: 1 });
  expect(region(result(equal)).columns.map((column) => column.width)).toEqual([1, 1, 1]);
  // Only b's width differs, so a and c get no edit. Widths and fill are rounded to six places. The
  // width edit comes first because b's marker stands behind the start marker.
  const widths = setColumnsLayout({ source: THREE, regionId: "r", widths: [1, 1.23456789, 1], manualFill: 1 / 3 });
  expect(region(result(widths)).manualFill).toBe(0.333333);
  expect(widths.ok && widths.edits.map(({ label, insert }) => `${label} ${insert}`)).toEqual([
    "column-width 1.234568",
    "columns-layout <!-- quimbel:columns-start v=1 id=r min=200 max=640 mode=manual fill=0.333333 -->",
  ]);
  // With nothing named there is nothing to rewrite.
  expect(setColumnsLayout({ source: THREE, regionId: "r" })).toMatchObject({ ok: true, changed: false });
});

it("changes a column's look and keeps what isn't named", () => {
  const look = (change: object) =>
    region(result(setColumnAppearance({ source: THREE, regionId: "r", columnId: "a", ...change }))).columns[0];
  expect(look({ backgroundColor: "#FFF" })).toMatchObject({ borderColor: "#112233", backgroundColor: "#ffffff" });
  // Clearing the colour leaves the width of 2 in place, so a colour set later finds it again.
  expect(look({ borderColor: null })).toMatchObject({ borderColor: null, borderWidth: 2 });
  // Column b has no border width, so the new colour brings the default of 1. Its `width` of 2 is
  // its share of the region and stays.
  const plain = setColumnAppearance({ source: THREE, regionId: "r", columnId: "b", borderColor: "#000000" });
  expect(region(result(plain)).columns[1]).toMatchObject({ borderWidth: 1, width: 2 });
});

it.each([
  [{}, ["a", "b", "c", "new"]],
  [{ beforeColumnId: "a" }, ["new", "a", "b", "c"]],
  [{ afterColumnId: "a" }, ["a", "new", "b", "c"]],
])("adds a column %j", (place, order) => {
  const body = result(addColumn({ source: THREE, regionId: "r", columnId: "new", ...place }));
  const { columns } = region(body);
  expect(columns.map((column) => column.id)).toEqual(order);
  expect(columns.find((column) => column.id === "a")!.borderWidth).toBe(2);
  // The region now has four columns, the most it may have.
  expect(addColumn({ source: body, regionId: "r" })).toMatchObject({ invalidReason: "column-limit" });
});

it("deletes an empty column, and the region with the last but one", () => {
  const two = result(deleteColumn({ source: THREE, regionId: "r", columnId: "b" }));
  expect(region(two).columns.map((column) => column.id)).toEqual(["a", "c"]);
  // Column c is emptied by hand, since a column with text can't be deleted. Removing it then
  // leaves only a, and all markers give way to "One".
  const emptied = two.replace("Three\n", "");
  expect(result(deleteColumn({ source: emptied, regionId: "r", columnId: "c" }))).toBe("Before\nOne\nAfter");
});

// Even the blank in b travels with its column.
it("reorders columns with their text", () => {
  const body = result(reorderColumns({ source: THREE, regionId: "r", columnIds: ["c", "a", "b"] }));
  expect(
    region(body).columns.map(({ id, contentRange }) => [id, body.slice(contentRange.from, contentRange.to)]),
  ).toEqual([
    ["c", "Three"],
    ["a", "One"],
    ["b", " "],
  ]);
  // The same order builds the same text, which leaves no edit.
  expect(reorderColumns({ source: THREE, regionId: "r", columnIds: ["a", "b", "c"] })).toMatchObject({
    changed: false,
  });
});

const input = { source: THREE, regionId: "r" };
// 199 lies below the region's minimum of 200, 1e-7 rounds to 0 at six places, and "a, b, b" has
// the right length but names c nowhere. These calls run while the table is built, before the tests
// themselves.
it.each([
  ["stale-parse-evidence", addColumn({ ...input, document: parseColumnsDocument("other") })],
  ["missing-columns-region", setColumnsLayout({ source: "", regionId: "r" })],
  ["invalid-minimum-column-width", setColumnsLayout({ ...input, minimumColumnWidth: 2.5 })],
  ["invalid-maximum-auto-width", setColumnsLayout({ ...input, maximumAutoWidth: 199 })],
  ["invalid-manual-fill", setColumnsLayout({ ...input, manualFill: 1e-7 })],
  ["invalid-column-widths", setColumnsLayout({ ...input, widths: [1, 2] })],
  ["missing-column", setColumnAppearance({ ...input, columnId: "x" })],
  ["invalid-column-appearance", setColumnAppearance({ ...input, columnId: "a", borderColor: "red" })],
  ["missing-adjacent-column", addColumn({ ...input, afterColumnId: "x" })],
  ["ambiguous-column-position", addColumn({ ...input, afterColumnId: "a", beforeColumnId: "b" })],
  ["column-not-empty", deleteColumn({ ...input, columnId: "a" })],
  ["invalid-column-order", reorderColumns({ ...input, columnIds: ["a", "b", "b"] })],
])("refuses with %s", (invalidReason, edit) => {
  expect(edit).toMatchObject({ ok: false, invalidReason });
});
