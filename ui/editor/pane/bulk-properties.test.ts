// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import { readItemPropertyValue } from "./bulk-property-row";
import { showNoteTagsDialog } from "./note-tags-dialog";
import {
  createPropertySelectionBar,
  NEW_NOTE_TYPE,
  showBulkPropertyDialog,
  showBulkTypeDialog,
} from "./property-selection-bar";

// Dialogs open in the document's body, and the helpers below search the whole document, so one
// left over from an earlier test could be found in place of the new one.
afterEach(() => document.body.replaceChildren());

/**
 * Matches the exact text and takes the first hit. The cast hides a miss, so a wrong name shows up
 * as an error on the `undefined` that comes back.
 */
const button = (name: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name) as HTMLButtonElement;
const press = (target: Element, key: string) =>
  target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));

// Each row holds the state, the count, the label of the first button, whether that button and then
// all the others are disabled, and whether the bar shows. With 13 selected of 12, the label still
// says that all are selected.
it.each([
  [{}, "0 files selected", "Select all 0", [true, true], false],
  [{ selected: 1, total: 12 }, "1 file selected", "Select all 12", [false, false], true],
  [{ selected: 13, total: 12 }, "13 files selected", "All 12 selected", [true, false], true],
  [{ selected: 2, total: 12, busy: true }, "2 files selected", "Select all 12", [true, true], true],
])("shows what is selected: %o", (state, count, all, disabled, visible) => {
  const ignore = () => {};
  const bar = createPropertySelectionBar({ onSelectAll: ignore, onBulkEdit: ignore, onClear: ignore });
  bar.update(state);
  const [selectAll, ...actions] = bar.el.querySelectorAll("button");
  expect([bar.el.firstElementChild?.textContent, selectAll?.textContent]).toEqual([count, all]);
  expect([selectAll?.disabled, actions.every((action) => action.disabled)]).toEqual(disabled);
  expect(bar.el.classList.contains("is-visible")).toBe(visible);
  expect(actions).toHaveLength(2);
});

it("asks for one type, or a new one", async () => {
  const typeOptions = { optionGroups: [{ label: "Built in", options: ["note"] }], optionLabels: { note: "Note" } };
  const chosen = showBulkTypeDialog({ count: 1, typeOptions });
  expect(document.body.textContent).toContain("Choose the type for 1 selected file.");
  const select = document.querySelector("select")!;
  // Nothing is chosen yet, so this Enter must leave the dialog open. If it settled the promise,
  // the second Enter could no longer give "note".
  press(select, "Enter");
  expect(button("Continue").disabled).toBe(true);
  select.value = "note";
  press(select, "Enter");
  expect(await chosen).toBe("note");
  const wanted = showBulkTypeDialog({ count: 2, typeOptions, allowNewType: true });
  button("New type from these files…").click();
  expect(await wanted).toBe(NEW_NOTE_TYPE);
});

describe("values of several items", () => {
  // Both items have the same tags but differ in rating and done, which makes two of the three
  // properties mixed.
  const rows = [
    { id: "a", tags: ["x"], custom: { rating: 4, done: true } },
    { id: "b", tags: ["x"], custom: { rating: 5, done: false } },
  ];
  const properties = [
    { key: "tags", type: "tags", label: "Tags" },
    { key: "custom:rating", type: "number", label: "Rating" },
    { key: "custom:done", type: "checkbox", label: "Done" },
  ];
  const tick = (key: string) => document.querySelector<HTMLInputElement>(`input[data-property-key="${key}"]`)?.click();

  it("reads them where each item keeps them", () => {
    // Plain keys are read from the item itself, those with "custom:" from its `custom` object, and
    // an unknown key gives an empty string.
    expect(["tags", "custom:rating", "id", "none"].map((key) => readItemPropertyValue(rows[0]!, key))).toEqual([
      ["x"],
      4,
      "a",
      "",
    ]);
  });

  it("applies what was ticked, and mixed values only once one was given", async () => {
    const onApply = vi.fn();
    const answer = showBulkPropertyDialog({ vault: null, rows, properties, heading: "Edit 2 files", onApply });
    expect(document.querySelectorAll(".quimbel-property-dialog__mixed:not([hidden])")).toHaveLength(2);
    // A tick alone doesn't enable a row of mixed values, so "Apply" stays disabled until another
    // row counts.
    tick("custom:rating");
    expect(button("Apply").disabled).toBe(true);
    tick("tags");
    // Clearing counts as giving a value: the rating goes out as "", while "done", never ticked, is
    // left out.
    const clear = document.querySelector<HTMLElement>('[aria-label="Clear Rating"]');
    clear?.click();
    button("Apply").click();
    expect(await answer).toBe(true);
    expect(onApply).toHaveBeenCalledExactlyOnceWith(
      { tags: ["x"], "custom:rating": "" },
      new Set(),
      expect.any(Function),
    );
  });

  it.each([
    ["adds to different tags", false, ["tags"]],
    ["replaces them once they were cleared", true, []],
  ])("%s", async (_, isCleared, added) => {
    // The value handed over is `["new"]` in both cases. Only the set of added keys tells whether
    // it joins each item's own tags or replaces them.
    const onApply = vi.fn();
    const different = [{ tags: ["x"] }, { tags: ["y"] }];
    void showBulkPropertyDialog({ vault: null, rows: different, properties, heading: "Edit 2 files", onApply });
    if (isCleared) document.querySelector<HTMLElement>('[aria-label="Clear Tags"]')?.click();
    const input = document.querySelector<HTMLInputElement>('[data-property-key="tags"] input:not([type="checkbox"])')!;
    // Nothing is ticked here. The input event tells the dialog that a tag was begun, which enables
    // "Apply", and the space at the end is gone from the applied tag.
    input.value = "new ";
    input.dispatchEvent(new Event("input", { bubbles: true }));
    button("Apply").click();
    await vi.waitFor(() =>
      expect(onApply).toHaveBeenCalledExactlyOnceWith({ tags: ["new"] }, new Set(added), expect.any(Function)),
    );
  });

  it("can be cancelled once something is done", async () => {
    const goesOn: boolean[] = [];
    const answer = showBulkPropertyDialog({
      ...{ vault: null, rows, properties, heading: "Edit 2 files" },
      async onApply(_values, _added, onProgress) {
        // "Cancel" is disabled from the start of applying until the first progress report. After
        // that it stops the run, so the next report gets false.
        expect(button("Cancel").disabled).toBe(true);
        goesOn.push(onProgress(1));
        button("Cancel").click();
        goesOn.push(onProgress(2));
      },
    });
    tick("tags");
    button("Apply").click();
    // Stopping isn't a failure: `onApply` returns normally, so the dialog closes with true.
    expect(await answer).toBe(true);
    expect(goesOn).toEqual([true, false]);
  });

  it("stays open with what went wrong", async () => {
    const onApply = vi.fn(async () => Promise.reject(new Error("2 habits could not be updated.")));
    const answer = showBulkPropertyDialog({ vault: null, rows, properties, heading: "Edit 2 files", onApply });
    tick("tags");
    button("Apply").click();
    await vi.waitFor(() => expect(document.body.textContent).toContain("2 habits could not be updated."));
    // Applying is over once the message shows, so "Cancel" closes the dialog again instead of
    // stopping a run.
    button("Cancel").click();
    expect(await answer).toBe(false);
  });
});

it("edits a note's tags, and counts what is still being typed", async () => {
  const answer = showNoteTagsDialog({ title: "Plan", tags: ["a", "b"] });
  const input = document.querySelector<HTMLInputElement>('[role="dialog"] input')!;
  expect(document.activeElement).toBe(input);
  // No Enter or input event follows, so "Save" itself has to pick up the unfinished tag.
  input.value = "c";
  button("Save").click();
  expect(await answer).toEqual(["a", "b", "c"]);
  const cancelled = showNoteTagsDialog({ tags: ["a"] });
  press(document.querySelector('[role="dialog"] input')!, "Escape");
  expect(await cancelled).toBeNull();
});
