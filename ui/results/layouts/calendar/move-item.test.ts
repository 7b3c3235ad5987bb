import { expect, it } from "vitest";
import type { CalendarRow } from "../../../calendar/views/calendar-rows";
import type { CalendarOptions } from "../../../records/search/view-options";
import type { SearchView } from "../../contract/view";
import { moveItem } from "./move-item";

it("moves an event with its end, also where the calendar shows starts alone", async () => {
  const note = { start: "2026-05-08T10:00", end: "2026-05-08T11:00" };
  const view = {
    data: { setValues: async (_id: string, revise: (held: object) => object) => Object.assign(note, revise(note)) },
    dateContext: { timeZone: "UTC" },
    can: { editValues: true },
    parts: { columns: { resolve() {} }, editing: { isCellEditable: () => true, patchLocalRow() {} } },
    rowOf: () => ({ id: "e" }),
    updateRows() {},
    refresh() {},
  } as unknown as SearchView;
  const item = { noteId: "e", start: note.start, end: "" } as CalendarRow;
  await moveItem(view, item, "2026-05-04", "2026-05-08", { startField: "start" } as CalendarOptions);
  expect(note).toEqual({ start: "2026-05-04T10:00", end: "2026-05-04T11:00" });
});
