// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { focusNewNoteEditor, markRecentlyCreatedNote, takeNewNoteCaret, whenNewNoteSettles } from "./new-note-focus";
import { createNoteOpenButton } from "./note-open-button";

// The hover delay and the frames are waited out by hand, so no test depends on the real clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("previews a note under a resting mouse, opens it on a click, and leaves the row around it alone", () => {
  const heard: string[] = [];
  for (const name of ["quimbel:openHoverFloat", "quimbel:scheduleHoverDismiss"]) {
    // A dismissal carries no detail, so the optional chain ends in the text "undefined" where a
    // preview names its note.
    window.addEventListener(name, (event) => heard.push(`${name} ${(event as CustomEvent).detail?.options?.noteId}`));
  }
  const button = createNoteOpenButton({ noteId: "n", onOpen: () => heard.push("open") });
  const row = document.createElement("div");
  row.addEventListener("click", () => heard.push("row"));
  row.append(button);
  const pointer = (type: string, pointerType = "mouse") =>
    button.dispatchEvent(new PointerEvent(type, { pointerType }));

  pointer("pointerenter");
  // One millisecond short of the 500 that a hover takes: leaving clears the timer, and only the
  // dismissal is heard.
  vi.advanceTimersByTime(499);
  pointer("pointerleave");
  // Taking everything out of the list lets the next expectation see only what came since.
  expect(heard.splice(0)).toEqual(["quimbel:scheduleHoverDismiss undefined"]);
  pointer("pointerenter");
  vi.advanceTimersByTime(500);
  expect(heard.splice(0)).toEqual(["quimbel:openHoverFloat n"]);
  // A finger starts no timer and asks for no dismissal, so the click alone is heard. "row" is
  // missing because the button stops the click on its way up.
  pointer("pointerenter", "touch");
  vi.advanceTimersByTime(500);
  pointer("pointerleave", "touch");
  button.click();
  expect(heard).toEqual(["open"]);
});

it("tells once, and not for long, that a note is new", () => {
  markRecentlyCreatedNote("a", 0);
  markRecentlyCreatedNote("b", 0);
  // The first call uses the mark up. Its 0 is a real caret, which must not be confused with null.
  // A mark made at 0 still counts at 15,000 and no longer at 15,001.
  expect([takeNewNoteCaret("a", 15_000), takeNewNoteCaret("a", 15_000)]).toEqual([0, null]);
  expect(takeNewNoteCaret("b", 15_001)).toBeNull();
});

it("focuses the editor of a new note when it comes, and never takes the caret from what is typed by then", () => {
  const frames: (() => void)[] = [];
  vi.stubGlobal("requestAnimationFrame", (step: () => void) => frames.push(step));
  const run = (count: number) => {
    for (; count > 0; count--) frames.shift()?.();
  };
  const editors = [0, 0, 3, 0].map((head) => ({
    state: { selection: { main: { head } }, doc: { length: 9 } },
    hasFocus: false,
    dispatch: vi.fn(),
    focus: vi.fn(),
  }));
  let editor: (typeof editors)[number] | null = null;
  let current = true;
  focusNewNoteEditor(() => editor, { isCurrent: () => current, caret: 2 });
  // Thirty frames without an editor must not end the waiting.
  run(30);
  for (const next of editors) {
    if (next === editors[3]) current = false;
    editor = next;
    run(5);
    // Stands for typing: a head still at 0 moves to 5, while the third editor keeps its 3.
    next.state.selection.main.head ||= 5;
  }
  expect(editors.map(({ focus }) => focus.mock.calls.length)).toEqual([1, 1, 1, 0]);
  const carets = editors.map(({ dispatch }) => dispatch.mock.calls[0]?.[0].selection.anchor);
  // The first gets the caret asked for, the second the 5 where the first was left. The third
  // already has a caret of its own and is only focused; the fourth comes when the note is no
  // longer current.
  expect(carets).toEqual([2, 5, undefined, undefined]);
  expect(frames).toEqual([]);
  vi.unstubAllGlobals();
});

// "- [ ] " takes six characters, so a head at 6 is an untouched start and may move to 14. A head
// at 9 has been moved and stays, and a caret of 0 doesn't pull it back before the checkbox.
it.each([
  [14, 6, [14]],
  [0, 6, []],
  [14, 9, []],
])("puts the caret where a template wants it (%d), also if it begins with a checkbox", (caret, head, carets) => {
  const dispatch = vi.fn();
  const doc = { length: 20, toString: () => "- [ ] Prepare soon" };
  const editor = { state: { selection: { main: { head } }, doc }, hasFocus: false, dispatch, focus: vi.fn() };
  focusNewNoteEditor(() => editor, { caret, startOf: () => 6 });
  vi.advanceTimersByTime(50);
  expect(dispatch.mock.calls.map(([change]) => change.selection.anchor)).toEqual(carets);
});

it.each([true, false])(
  "waits for a new note beyond its last frame; it takes the focus itself: %s",
  async (hasFocus) => {
    const frames: (() => void)[] = [];
    vi.stubGlobal("requestAnimationFrame", (step: () => void) => frames.push(step));
    const state = { selection: { main: { head: 0 } }, doc: { length: 9 } };
    const late = { state, hasFocus, dispatch: vi.fn(), focus: vi.fn() };
    let editor: typeof late | null = null;
    const settled = whenNewNoteSettles();
    focusNewNoteEditor(() => editor, { caret: 2 });
    // Ends only if the search for an editor gives up by itself.
    while (frames.length > 0) frames.shift()?.();
    vi.unstubAllGlobals();
    editor = late;
    // With no frame left, this event is what makes the late editor known.
    document.dispatchEvent(new Event("focusin"));
    expect(await settled).toBe(hasFocus);
    expect(late.dispatch).toHaveBeenCalledTimes(hasFocus ? 1 : 0);
  },
);
