// @vitest-environment happy-dom
import type { KeyboardEvent } from "react";
import { expect, it, onTestFinished, vi } from "vitest";
import { createTestBoard } from "../gestures/test-board";
import { letterKeys } from "./letter-keys";

/**
 * The clock runs on through all tests, because letterKeys is one shared object that remembers the
 * time of its last key. Were it to start at 0 again, the difference would be negative and count as
 * inside a word.
 */
let now = 0;

function openBoard() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const actions: string[] = [];
  const { editor } = createTestBoard([], {
    runCanvasAction: (id: string) => actions.push(id),
    insertionPoint: () => ({ x: 0, y: 0 }),
  });
  const type = (text: string, pause: number) => {
    for (const key of text) {
      now += pause;
      vi.advanceTimersByTime(pause);
      letterKeys.press(editor, { key, timeStamp: now, shiftKey: key !== key.toLowerCase() } as KeyboardEvent);
    }
    // Outlasts both the 250 ms that an opening letter waits and the 400 ms that tie letters into a
    // word, so the next call begins afresh.
    vi.advanceTimersByTime(1000);
    now += 1000;
  };
  return { editor, actions, type };
}

it.each(["Why do any of this?", "note to self", "an arrow", "have a look"])(
  "takes no letter of %j for a tool",
  (text) => {
    const { editor, actions, type } = openBoard();
    type(text, 150);
    expect([editor.view.get().tool, actions]).toEqual(["select", []]);
  },
);

// Each call ends with a pause: "n" acts during it, "/" acts at once, and "a" changes the tool
// without running an action.
it("takes a letter by itself for one", () => {
  const { editor, actions, type } = openBoard();
  type("n", 0);
  type("/", 0);
  type("a", 0);
  expect([editor.view.get().tool, actions]).toEqual(["arrow", ["note", "find"]]);
});
