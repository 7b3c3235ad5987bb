// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { CalendarRow } from "../../../calendar/views/calendar-rows";
import type { CalendarOptions } from "../../../records/search/view-options";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import type { SearchView } from "../../contract/view";
import { moveItem } from "./move-item";

it("moves an event with its end, also where the calendar shows starts alone, and takes both back", async () => {
  const { data, text } = await openTestVault({
    "E.md": "---\nid: e\ntype: event\ntitle: E\nstart: 2026-05-08T10:00\nend: 2026-05-08T11:00\n---\n",
  });
  // Holds just what moving and undoing reach for. Every cell counts as editable, so the move is
  // not turned away early.
  const view = {
    data,
    dateContext: { timeZone: "UTC" },
    can: { editValues: true },
    parts: {
      columns: { resolve() {} },
      editing: { isCellEditable: () => true, patchLocalRow() {}, forgetLocalValue() {} },
    },
    rowOf: () => ({ id: "e", title: "E" }),
    updateRows() {},
    refresh() {},
  } as unknown as SearchView;
  // The row has no end and the options name no end field, so the new end can only come from the
  // note itself.
  const item = { noteId: "e", start: "2026-05-08T10:00", end: "" } as CalendarRow;
  // Reads the note anew on each call and keeps date and hour, as the match stops at the colon
  // before the minutes.
  const times = async () => (await text("E.md"))?.match(/(?<=(?:start|end): "?)[\d-]+T\d+/g) ?? [];
  await moveItem(view, item, "2026-05-04", "2026-05-08", { startField: "start" } as CalendarOptions);
  expect(await times()).toEqual(["2026-05-04T10", "2026-05-04T11"]);
  // The click does not hand back the promise of the undo, so the text is polled until both times
  // are back.
  document.querySelector<HTMLElement>(".quimbel-toast-action")!.click();
  await expect.poll(times).toEqual(["2026-05-08T10", "2026-05-08T11"]);
  await data.shutdown();
});
