// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { vaultWith } from "../../editor/kit/test-editor";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import { exportCellValue, exportListOptions, exportValueType } from "./cell-values";

// A date with a time is cut to its day, while words that are no date come through as they were
// written.
it.each([
  ["2026-05-01T14:30", "2026-05-01"],
  ["next summer", "next summer"],
])("exports the date %j as %j", (when, exported) => {
  const column = { key: "custom:when", source: "custom", definition: { type: "date" } } as unknown as SearchColumnDef;
  expect(exportCellValue(vaultWith({}), { custom: { when } } as unknown as ViewRow, column, {})).toBe(exported);
});

// 1234567890123456 lies below 9007199254740991, the largest integer up to which a double is exact,
// so it becomes a number. The twenty digits of the second would be rounded, so they stay text.
it.each([
  ["1234567890123456", 1234567890123456],
  ["12345678901234567890", "12345678901234567890"],
  ["2.5", 2.5],
])("exports the number %s with the digits that it has", (size, exported) => {
  const column = { key: "custom:size", source: "custom", definition: { type: "number" } } as unknown as SearchColumnDef;
  expect(exportCellValue(vaultWith({}), { custom: { size } } as unknown as ViewRow, column, {})).toBe(exported);
});

// A list in a text column is joined with a comma and a space, and its numbers must not be rounded
// on the way.
it("exports the numbers of a text with all their digits", () => {
  const column = { key: "custom:size", source: "custom", definition: { type: "text" } } as unknown as SearchColumnDef;
  const row = { custom: { size: [0.1234567890123456, 2] } } as unknown as ViewRow;
  expect(exportCellValue(vaultWith({}), row, column, {})).toBe("0.1234567890123456, 2");
});

it("gives the choices of the application their colours on white", () => {
  // The path is relative, so the test has to run from the folder that holds `ui`. What follows the
  // split begins inside the light theme, which makes the first match its orange.
  const [, theme = ""] = readFileSync("ui/kit/themes.css", "utf8").split(':root[data-theme="light"] {');
  const light = /--hue-orange: (#\w+)/.exec(theme)?.[1];
  const column = { key: "priority", source: "builtin" } as SearchColumnDef;
  // An entry with a background as well would not equal this one, so the test also holds that none
  // is exported.
  expect(exportListOptions(column)).toContainEqual({ value: "high", color: light });
});

// "shown" is what `get` returns, so it marks the cases that fall back to the displayed text.
it.each([
  ["sum", { value: 5, display: "5" }, 5, "number"],
  ["sum", { value: 5, display: "5 (partial)", completeness: "partial" }, "shown", "number"],
  ["latest", { value: "2026-05-01", display: "1 May 2026" }, "2026-05-01", "date"],
  ["list", { value: 2, display: "A, B" }, "shown", "text"],
])("lets a spreadsheet count with a %s that is whole: %j", (calc, result, cell, type) => {
  const derivedSpec = { kind: "rollup", via: { property: "Project" }, sourceTypes: [], filter: "", calc, field: null };
  const column = { key: "derived:a", source: "derived", derivedId: "a", derivedSpec, get: () => "shown" };
  const row = { derived: { a: { status: "ok", ids: [], ...result } } };
  expect(exportCellValue(vaultWith({}), row as unknown as ViewRow, column as unknown as SearchColumnDef, {})).toBe(
    cell,
  );
  // The type comes from the column alone: the partial sum stays a number column although its cell
  // holds text.
  expect(exportValueType(column as unknown as SearchColumnDef)).toBe(type);
});
