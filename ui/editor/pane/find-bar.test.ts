// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openMarkedEditor } from "../kit/test-editor";
import type { NoteEditorView } from "../note-editor/contracts";
import { FindBar } from "./find-bar";

document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

it("goes to a match that came only after the search began", async () => {
  let matches: { from: number; to: number }[] = [];
  const revealBodyFindRange = vi.fn();
  const editor = {
    getView: () => openMarkedEditor("|a word"),
    getSelectedTextForFind: () => "",
    setFindQuery() {},
    clearFindQuery() {},
    findBodyMatches: () => matches,
    revealBodyFindRange,
  } as Partial<NoteEditorView> as NoteEditorView;
  const main = document.body;
  const find = new FindBar({
    main,
    getEditor: () => editor,
    getPanel: async () => null,
    focusProperties: async () => null,
  });
  find.open();
  const input = main.querySelector("input")!;
  input.value = "word";
  await find.refresh({ resetIndex: true, reveal: true });
  matches = [{ from: 2, to: 6 }];
  await find.refresh();
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  expect(revealBodyFindRange).toHaveBeenCalledWith(expect.objectContaining({ from: 2, to: 6 }));
  expect(main.textContent).toContain("1 of 1");
});
