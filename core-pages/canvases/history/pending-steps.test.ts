import { expect, it } from "vitest";
import type { CanvasNodeList } from "../contracts/editor";
import { PendingSteps } from "./pending-steps";

const known = new Map<string, object>();
/** The board after an act: a place and a text for each of two nodes. What nobody touched stays the same object. */
const board = (...nodes: readonly (readonly [x: number, text: string])[]) =>
  nodes.map(([x, text], index) => {
    const key = JSON.stringify([index, x, text]);
    const node = { id: `n${index}`, type: "annotation", position: { x, y: 0 }, data: { props: { text } } };
    if (!known.has(key)) known.set(key, node);
    return known.get(key);
  }) as unknown as CanvasNodeList;

it("remembers the board after each thing that is done, but only once for what belongs together", () => {
  const steps = new PendingSteps();
  steps.take(board([0, ""], [0, ""]));
  const moved = board([5, ""], [0, ""]);
  const typed = board([5, "abc"], [0, ""]);
  const other = board([5, "abc"], [0, "x"]);
  steps.add(board([3, ""], [0, ""]), 0);
  // The end of a drag and what the board makes of it come at once.
  steps.add(moved, 20);
  steps.add(board([5, "a"], [0, ""]), 200);
  steps.add(board([5, "ab"], [0, ""]), 400);
  steps.add(typed, 600);
  steps.add(other, 800);
  const last = board([5, "abc"], [9, "x"]);
  steps.add(last, 1000);
  expect(steps.take(last)).toEqual([moved, typed, other]);
  expect(steps.take(last)).toEqual([]);
});

it("remembers what was written in a node that was removed at once", () => {
  const steps = new PendingSteps();
  steps.take(board([0, ""]));
  const written = board([0, ""], [5, "One leaf"]);
  steps.add(board([0, ""], [5, ""]), 0);
  steps.add(written, 20);
  steps.add(board([0, ""]), 40);
  expect(steps.take(board([0, ""]))).toEqual([written]);
});
