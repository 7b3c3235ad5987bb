// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openMarkedEditor } from "../kit/test-editor";
import type { NoteEditorView } from "../note-editor/contracts";
import { FindBar } from "./find-bar";

document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

/**
 * The callback runs anew on each search with a non-empty query, so a test can change the matches
 * between two refreshes.
 */
function openFindBar(findBodyMatches: () => { from: number; to: number }[]) {
  const revealBodyFindRange = vi.fn();
  const editor = {
    getView: () => openMarkedEditor("|a word"),
    // With nothing selected, opening leaves the input empty, and that first refresh ends before it
    // asks for a panel.
    getSelectedTextForFind: () => "",
    setFindQuery() {},
    clearFindQuery() {},
    findBodyMatches,
    revealBodyFindRange,
  } as Partial<NoteEditorView> as NoteEditorView;
  const main = document.createElement("main");
  document.body.replaceChildren(main);
  const find = new FindBar({
    main,
    getEditor: () => editor,
    // Without a panel, matches can come only from the body.
    getPanel: async () => null,
    focusProperties: async () => null,
  });
  find.open();
  return { find, main, input: main.querySelector("input")!, revealBodyFindRange };
}

it("goes to a match that came only after the search began", async () => {
  let matches: { from: number; to: number }[] = [];
  const { find, main, input, revealBodyFindRange } = openFindBar(() => matches);
  input.value = "word";
  await find.refresh({ resetIndex: true, reveal: true });
  matches = [{ from: 2, to: 6 }];
  // The index is still -1 from the empty search, so even without resetIndex this picks match 0 and
  // leaves it unrevealed.
  await find.refresh();
  // The reveal of a body match happens before the handler's first await, so the expectations can
  // follow at once.
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  expect(revealBodyFindRange).toHaveBeenCalledWith(expect.objectContaining({ from: 2, to: 6 }));
  expect(main.textContent).toContain("1 of 1");
});

it("shows the match of a composed word once the word is finished", async () => {
  vi.useFakeTimers();
  const { input, revealBodyFindRange } = openFindBar(() => [{ from: 2, to: 3 }]);
  // A plain Event has no isComposing, so it is added here; the input handler then searches without
  // revealing.
  const compose = (type: string) => input.dispatchEvent(Object.assign(new Event(type), { isComposing: true }));
  for (const value of ["ㅎ", "하", "한"]) {
    input.value = value;
    compose("input");
  }
  // The next syllable begins at once.
  compose("compositionend");
  // This cancels the delayed refresh that compositionend has just set, so running the timers
  // reveals nothing.
  compose("compositionstart");
  await vi.runAllTimersAsync();
  expect(revealBodyFindRange).not.toHaveBeenCalled();
  compose("compositionend");
  await vi.runAllTimersAsync();
  expect(revealBodyFindRange).toHaveBeenCalled();
  vi.useRealTimers();
});
