// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { createEditingPart } from "./editing-part";

it("writes further values of a file that got its id with the first", async () => {
  const bareRef = { subdir: "", filename: "Plan.md" };
  // Reassigned by `refresh` below, so later lookups see the new row.
  let rows = [{ id: "bare", type: "note", tags: [], custom: {}, bareRef } as unknown as ViewRow];
  const update = vi.fn(async (_id: string, _fields: object) => {});
  const view = {
    originToken: "view",
    active: { sort: [] },
    groupBy: null,
    can: { editValues: true },
    data: {
      adoptAndOpen: async () => "note",
      // The file has metadata under its new id alone.
      getDerivedReadableMetaById: (id: string) => (id === "note" ? rows[0] : null),
      update,
    },
    parts: { table: { redrawCell: () => {} } },
    rowOf: (id: string) => rows.find((row) => row.id === id),
    isRowReadOnly: () => false,
    isCalendarManagedField: () => false,
    showToast: () => {},
    updateRows: () => {},
    // Stands for the moment when the row comes back under its new id. From then on `rowOf("bare")`
    // finds nothing.
    refresh: () => {
      rows = [{ ...rows[0]!, id: "note", bareRef: undefined } as unknown as ViewRow];
    },
  } as unknown as SearchView;
  const editing = createEditingPart(view);
  await editing.commitCellValue("bare", "custom:Area", "a", { throwOnError: true });
  // Still uses the old id, as a caller does that holds on to it while writing several values in a
  // row.
  await editing.commitCellValue("bare", "custom:Size", "b", { throwOnError: true });
  // Both writes must reach "note", with the "custom:" prefix taken off the property names.
  expect(update.mock.calls.map(([id, fields]) => [id, fields])).toEqual([
    ["note", { Area: "a" }],
    ["note", { Size: "b" }],
  ]);
});
