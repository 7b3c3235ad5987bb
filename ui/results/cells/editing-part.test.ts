// @vitest-environment happy-dom

import { expect, it, onTestFinished, vi } from "vitest";
import { nextTurn } from "../../../shared/fs/next-turn";
import { unsavedProperties } from "../../editor/pane/unsaved-properties";
import { unreadPlace } from "../../editor/properties/unread-value";
import { leftWords } from "../../note-session/half-typed";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { getSettings, updateSettings } from "../../vault/settings/settings";
import { rawCellValue } from "../columns/values";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { createCellEditor } from "./cell-editors";
import { createEditingPart } from "./editing-part";
import { removePillFromCell } from "./pills";
import { unsavedCell } from "./unsaved-cells";

it("writes further values of a file that got its id with the first, also when no page shows it any more", async () => {
  const { data } = await openTestVault({ "Plan.md": "Text" });
  // Until a file has an id, its path with this prefix stands for one.
  let rows = [data.getFile("bare:Plan.md")!] as unknown as ViewRow[];
  const view = {
    originToken: "view",
    active: { sort: [] },
    groupBy: null,
    can: { editValues: true },
    data,
    parts: { table: { redrawCell: () => {} } },
    rowOf: (id: string) => rows.find((row) => row.id === id),
    isRowReadOnly: () => false,
    isCalendarManagedField: () => false,
    showToast: () => {},
    updateRows: () => {},
    keepPlaces: () => {},
    // The first write gives the file an id, upon which the view is refreshed. Emptying the rows
    // here means that the second write finds no row and has to reach the file by its old id
    // through the vault.
    refresh: () => {
      rows = [];
    },
  } as unknown as SearchView;
  const editing = createEditingPart(view);
  await editing.commitCellValue("bare:Plan.md", "custom:Area", "a", { throwOnError: true });
  await editing.commitCellValue("bare:Plan.md", "custom:Size", "b", { throwOnError: true });
  expect(data.getFile("bare:Plan.md")).toMatchObject({ id: "id-1", custom: { Area: "a", Size: "b" } });
  await data.shutdown();
});

it("offers the words that somebody typed into the cell of a note that is gone by now", async () => {
  const { data } = await openTestVault({});
  // Without a row there is nothing to refuse the write by, so it goes on to the vault and fails
  // there because the note is missing.
  const view = { data, rowOf: () => undefined, keepPlaces: () => {}, refresh: () => {}, showToast: () => {} };
  const editing = createEditingPart({ ...view, parts: { table: { redrawCell: () => {} } } } as unknown as SearchView);
  await editing.commitCellValue("gone", "custom:Remark", "Two onions");
  // This message is looked for on the page, since the view's own showToast does nothing here. It
  // is removed afterwards so that later tests don't find it.
  const toast = document.querySelector(".quimbel-toast");
  expect(toast?.textContent).toMatch(/may have been deleted.*Copy text/);
  toast?.remove();
  await data.shutdown();
});

it("leaves a task open that is ticked and unticked while the disk is slow", async () => {
  const written: string[] = [];
  const view = {
    active: { sort: [] },
    data: {
      // A status write has to know the note's type first, and this read answers only a turn later.
      // That gives the second write a chance to overtake the first.
      get: () => nextTurn().then(() => ({ type: "task" })),
      getFile: () => ({ id: "tea" }),
      async setValues(_: string, revise: (held: object) => { status: string }) {
        written.push(revise({}).status);
        return {};
      },
    },
    rowOf: () => undefined,
    updateRows: () => {},
    keepPlaces: () => {},
  };
  const editing = createEditingPart(view as unknown as SearchView);
  // Both start at once. If they swapped places, the task would end as done although it was
  // unticked last.
  await Promise.all(["done", "todo"].map((status) => editing.commitCellValue("tea", "status", status)));
  expect(written).toEqual(["done", "todo"]);
});

it("tries a value that no disk takes until the note has it, or somebody gives another one", async () => {
  // The pauses between tries are timers, so a minute of them passes at once.
  vi.useFakeTimers();
  let disk: Error | null = new Error("The disk is full");
  const said: string[] = [];
  const metas: Record<string, { status: string }> = { tea: { status: "todo" }, milk: { status: "todo" } };
  const view = {
    originToken: "view",
    active: { sort: [] },
    can: { editValues: true },
    data: {
      get: async () => ({ type: "task" }),
      getFile: (id: string) => metas[id],
      // As long as disk holds an error, a write fails and metas stays as it is.
      async setValues(id: string, revise: (held: object) => { status: string }) {
        if (disk) throw disk;
        metas[id] = revise({});
        return {};
      },
    },
    parts: { table: { redrawCell: () => {} } },
    rowOf: () => undefined,
    showToast: (text: string) => said.push(text),
    updateRows: () => {},
    keepPlaces: () => {},
    refresh: () => {},
    isDestroyed: false,
  };
  const editing = createEditingPart(view as unknown as SearchView);
  await editing.commitCellValue("tea", "status", "done");
  await editing.commitCellValue("milk", "status", "done");
  await vi.advanceTimersByTimeAsync(60_000);
  // Further tries fail for the same reason within that minute and say nothing more, which leaves
  // one message for each of the two cells.
  expect(said).toEqual(["Save failed: The disk is full", "Save failed: The disk is full"]);
  // A flush must not pass over a value that no note has; its error names the property.
  await expect(unsavedProperties.flush()).rejects.toThrow("status");
  expect(unsavedCell("tea", "status")?.value).toBe("done");

  // The kept values have to go on without the view they were typed in.
  view.isDestroyed = true;
  // Milk has been given another value meanwhile, so the done that is kept for it must give way,
  // while tea still gets its own.
  metas["milk"] = { status: "in-progress" };
  disk = null;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(metas).toEqual({ tea: { status: "done" }, milk: { status: "in-progress" } });
  // Nothing is waiting now, neither for tea, which was written, nor for milk, which was given up.
  await unsavedProperties.flush();
  expect(unsavedCell("tea", "status")).toBeUndefined();
  vi.useRealTimers();
});

it("leaves a value that another program has changed while it was edited, and asks whose counts", async () => {
  const plan = (due: string) => `---\nid: plan\ntitle: Plan\ntype: task\ndue: ${due}\n---\n`;
  const { data, fs, text } = await openTestVault({ "Plan.md": plan("2026-05-17") });
  // A copy of what the vault held at the start, so it goes on showing 17 May when the file
  // changes.
  const row = { ...data.getFile("plan"), custom: {} } as unknown as ViewRow;
  const view = {
    originToken: "view",
    active: { sort: [] },
    groupBy: null,
    can: { editValues: true },
    options: {},
    data,
    parts: { table: { redrawCell: () => {} }, columns: { rawValue: () => row.due } },
    rowOf: () => row,
    isRowReadOnly: () => false,
    isCalendarManagedField: () => false,
    updateRows: () => {},
    keepPlaces: () => {},
  } as unknown as SearchView;
  const editing = createEditingPart(view);
  const cell = document.body.appendChild(document.createElement("div"));
  // Tasks have a format of their own.
  const { taskDateFormat, taskDateCustomFormat } = getSettings().general;
  // Settings are shared by the tests here, so they are put back even if this one fails.
  onTestFinished(() => updateSettings({ general: { taskDateFormat, taskDateCustomFormat } }));
  updateSettings({ general: { taskDateFormat: "custom", taskDateCustomFormat: "DD/MM/YY" } });
  editing.startCellEdit(cell, row, { key: "due" } as SearchColumnDef);
  // The format has a year of two digits, but the input shows all four.
  expect(cell.querySelector("input")!.value).toBe("17/05/2026");
  cell.querySelector("input")!.value = "20/05/2026";
  // Written past the vault's own methods while the editor is open. The cell started from 17 May
  // and wants 20 May, but the note says 1 June by the time the edit ends.
  await fs.write("Plan.md", new TextEncoder().encode(plan("2026-06-01")));
  editing.endEdit();
  await expect.poll(() => document.body.textContent).toContain("to “2026-06-01”. You wrote “2026-05-20”.");
  expect(await text("Plan.md")).toContain("due: 2026-06-01");
  // The button writes again without naming an old value, so nothing is compared and 20 May
  // replaces 1 June.
  document.querySelector<HTMLElement>(".quimbel-toast-action")!.click();
  await expect.poll(() => text("Plan.md")).toContain("due: 2026-05-20");
  await data.shutdown();
});

it("changes by a press only what the cell has shown, and asks where another program has written meanwhile", async () => {
  const plan = (steps: string, tags: string) =>
    `---\nid: plan\ntitle: Plan\ntags: [${tags}]\nSteps: |-\n  - [ ] ${steps}\n  - [ ] go\n---\n`;
  const { data, fs, text } = await openTestVault({ "Plan.md": plan("pack", "a, b") });
  const row = { ...data.getFile("plan"), tags: ["a", "b"] } as unknown as ViewRow;
  const view = {
    originToken: "view",
    active: { sort: [] },
    groupBy: null,
    can: { editValues: true },
    data,
    parts: {
      table: { redrawCell: () => {} },
      columns: { rawValue: rawCellValue, renderCell: () => {}, resolve: (key: string) => ({ key }) },
    },
    rowOf: () => row,
    isRowReadOnly: () => false,
    showToast: () => {},
    refresh: () => {},
    isCalendarManagedField: () => false,
    updateRows: () => {},
    keepPlaces: () => {},
  } as unknown as SearchView;
  const editing = createEditingPart(view);
  // The editing part needs the view to be made, so it can join the view's parts only afterwards.
  Object.assign(view.parts, { editing });
  const steps = { key: "custom:Steps" } as SearchColumnDef;
  const cell = document.body.appendChild(document.createElement("div"));
  editing.renderTaskText(cell, row, steps, String(rawCellValue(row, steps.key)));
  await expect.poll(() => cell.querySelectorAll("input").length).toBe(2);
  // The row still says pack, so the tick below is worked out from a text that the note no longer
  // has.
  await fs.write("Plan.md", new TextEncoder().encode(plan("pack all", "a, b, theirs")));
  cell.querySelector("input")!.click();
  await expect.poll(() => document.body.textContent).toContain("You wrote “- [x] pack");
  expect(await text("Plan.md")).toContain("- [ ] pack all");

  // So does trying again what no disk has taken.
  vi.spyOn(data, "setValues").mockRejectedValueOnce(new Error("The disk is full"));
  await editing.replaceValue("plan", steps.key, "mine");
  await fs.write("Plan.md", new TextEncoder().encode(plan("theirs", "a, b")));
  // The row now shows what the other program wrote. Trying again must still compare with what
  // stood there before the failed write, or theirs would be overwritten unasked.
  Object.assign(row, { custom: { Steps: "- [ ] theirs\n- [ ] go" } });
  editing.decorateCell(cell, row, steps);
  cell.querySelector<HTMLElement>(".quimbel-search-unsaved")!.click();
  [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')]
    .find((item) => item.textContent === "Try again")!
    .click();
  await expect.poll(() => document.body.textContent).toContain("You wrote “mine”");
  expect(await text("Plan.md")).toContain("- [ ] theirs");

  // Only the pill for a is on the page, and the row knows of a and b. Taking a out must leave
  // theirs, which neither of them has seen.
  document.body.innerHTML =
    '<div class="quimbel-search-data-row" data-id="plan"><i data-col-key="tags"><b class="md-tag-pill">#a</b></i></div>';
  await fs.write("Plan.md", new TextEncoder().encode(plan("pack all", "a, b, theirs")));
  removePillFromCell(view, document.querySelector("b")!, new Event("click"));
  // The pattern leaves open how the list is written in the file.
  await expect.poll(() => text("Plan.md")).toMatch(/tags:\W+b\W+theirs\W/);
  await data.shutdown();
});

// The first is no date and the second names a day that February doesn't have. Finishing without
// typing has to hand back the very same text, not an empty or corrected date.
it.each(["next week", "2026-02-30"])("leaves a due date of %j to whoever only opened it", (value) => {
  const handlers = { onCommit: vi.fn(), onDetached: () => {}, onCancel: () => {}, onTab: () => {} };
  const cell = document.createElement("div");
  const field = { key: "due", label: "Due", type: "date" } as const;
  createCellEditor({ cell, host: {} as never, vault: {} as never, field, value, handlers }).finish();
  expect(handlers.onCommit).toHaveBeenCalledWith(value);
});

// April ends with the 30th, so the first one looks like a date and still names no day.
it.each([
  ["date", "31 Apr 2027", "There is no 31 April 2027."],
  ["number", "many", "Enter a number."],
] as const)(
  "keeps a %s that nobody can read in its cell, and tells of it once that is gone",
  (type, typed, problem) => {
    const handlers = { onCommit: vi.fn(), onDetached: vi.fn(), onCancel: vi.fn(), onTab() {}, sourceNoteId: "plan" };
    const cell = document.body.appendChild(document.createElement("div"));
    const field = { key: "p", label: "P", type };
    const editor = createCellEditor({ cell, host: {} as never, vault: {} as never, field, value: "", handlers });
    cell.querySelector("input")!.value = typed;
    // A plain finish leaves the editor open so that the person can correct the text. Only the
    // forced one below closes it, and then as a cancel and not as a commit.
    expect(editor.finish()).toBe(false);
    expect(handlers.onCancel).not.toHaveBeenCalled();
    expect(editor.finish(true)).toBe(true);
    expect(handlers.onCancel).toHaveBeenCalledOnce();
    expect(handlers.onCommit).not.toHaveBeenCalled();
    expect(document.body.textContent).toContain(`“P” was not saved. ${problem}`);
    // The typed words outlive the editor in the store for half-typed text.
    expect(leftWords(unreadPlace("plan", "p", ""))).toBe(typed);
  },
);
