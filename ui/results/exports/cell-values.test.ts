// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import { exportCellValue } from "./cell-values";

it.each([
  ["2026-05-01T14:30", "2026-05-01"],
  ["next summer", "next summer"],
])("exports the date %j as %j", (when, exported) => {
  const column = { key: "custom:when", source: "custom", definition: { type: "date" } } as unknown as SearchColumnDef;
  expect(exportCellValue({ custom: { when } } as unknown as ViewRow, column, {})).toBe(exported);
});
