/*
 * Tests the undo history of a canvas. Steps are recorded from a canvas before and after a change,
 * while undo and redo are handed the canvas as it is now and answer with a status and, if applied,
 * a new canvas. Many cases pass in a canvas that differs from the recorded one, to pin down which
 * foreign changes a step tolerates, keeps or refuses. Others cover merging of typed steps, the
 * limit on entries, and what was removed in private.
 */
import { expect, it } from "vitest";
import { stampCanvasLayouts } from "../../../ui/records/canvas/layout-stamps";
import { normalizeCanvas } from "../../../ui/records/canvas/normalize";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import { createCanvasHistory } from "./canvas-history";

const box = { x: 0, y: 0, width: 200, height: 100 };
/**
 * The extra fields come last and replace whole members: passing props drops the default text.
 */
const card = (id: string, more: object = {}) => ({ id, type: "annotation", ...box, props: { text: id }, ...more });
/**
 * Normalizing both what goes in and what is expected lets toEqual compare whole canvases.
 */
const canvasOf = (...nodes: object[]): CanvasDocument => normalizeCanvas({ version: 1, nodes, edges: [] });
/**
 * Throws the status itself, so a failing test says whether the step was "invalidated" or "empty".
 */
const applied = (step: ReturnType<ReturnType<typeof createCanvasHistory>["undo"]>) => {
  if (step.status !== "applied") throw new Error(step.status);
  return step.canvas;
};
const ids = (canvas: CanvasDocument) => canvas.nodes.map(({ id }) => id);

it("brings a removed card back to its place, with its frame and its arrow, and removes it again", () => {
  const bindings = { start: { nodeId: "a", side: "right", ratio: 0.5 }, end: null };
  const arrow = (bound: object | null, end = 50) => ({
    ...card("arrow", { type: "arrow" }),
    props: {
      points: [
        { x: 0, y: 0 },
        { x: end, y: 0 },
      ],
      bindings: { ...bindings, start: bound },
    },
  });
  const frame = (childIds: string[]) => card("frame", { type: "frame", width: 600, height: 400, props: { childIds } });
  const before = canvasOf(frame(["a"]), card("a"), arrow(bindings.start), card("b"));
  // Removing the card also empties the frame's childIds and unbinds the arrow's start. One step
  // thus touches three nodes, and undo has to restore them together.
  const after = canvasOf(frame([]), arrow(null), card("b"));
  const history = createCanvasHistory();
  expect(history.record(before, after)).toBe(true);
  // Since then the arrow was drawn anew, with other errors of rounding.
  const undone = history.undo(canvasOf(frame([]), arrow(null, 50 + 1e-13), card("b")));
  expect(undone).toMatchObject({ changedIds: ["frame", "a", "arrow"] });
  expect(applied(undone)).toEqual(before);
  expect(applied(history.redo(before))).toEqual(after);
});

it("takes back a step although every save stamps what it moved anew, and leaves others' cards alone", () => {
  const stamp = (canvas: CanvasDocument, counter: number) =>
    stampCanvasLayouts(canvas, ["a"], { counter, actor: "desk" });
  const history = createCanvasHistory();
  const [before, after] = [canvasOf(card("a")), stamp(canvasOf(card("a", { x: 50 })), 1)];
  history.record(before, after);
  // The new stamp has counter 2 where the recorded canvas has 1, so the redo below succeeds only
  // if stamps don't count as a change.
  const undone = stamp(applied(history.undo(after)), 2);
  expect(undone.nodes[0]!.x).toBe(0);
  // A card that the history has never seen. Redo must leave it at x 0 while card "a" goes back to
  // 50.
  const withForeign = { ...undone, nodes: [...undone.nodes, canvasOf(card("foreign")).nodes[0]!] };
  const redone = applied(history.redo(withForeign));
  expect(redone.nodes.map(({ x }) => x)).toEqual([50, 0]);
  expect(ids(redone)).toEqual(["a", "foreign"]);
});

it("takes steps back and makes them again whatever the file of their card is called by then", () => {
  const file = (name: string, x: number) =>
    card("a", { x, type: "item-card", props: { target: { kind: "asset", path: name } } });
  const history = createCanvasHistory();
  history.record(canvasOf(), canvasOf(file("old.pdf", 0)));
  history.record(canvasOf(file("old.pdf", 0)), canvasOf(file("old.pdf", 50)));
  // The step was recorded under the old name. Undo takes the position from the step, 50 back to 0,
  // and the name from the current canvas.
  const back = applied(history.undo(canvasOf(file("new.pdf", 50))));
  expect(back).toEqual(canvasOf(file("new.pdf", 0)));
  expect(ids(applied(history.undo(back)))).toEqual([]);
  // Redo creates the card under the name it had when undo removed it, not the one first recorded.
  expect(applied(history.redo(canvasOf()))).toEqual(back);
  expect(applied(history.redo(canvasOf(file("newest.pdf", 0))))).toEqual(canvasOf(file("newest.pdf", 50)));

  history.record(canvasOf(file("files/a.pdf", 0)), canvasOf());
  // The card is gone here, so no current canvas can supply the new name. The history has to be
  // told of the move, and rewrites the folder in the path it holds.
  history.followMoves([{ from: "files", to: "papers" }]);
  expect(applied(history.undo(canvasOf()))).toEqual(canvasOf(file("papers/a.pdf", 0)));
});

it("refuses a step whose card has changed since, and goes on to the one before", () => {
  const history = createCanvasHistory();
  const [one, two] = [canvasOf(card("a"), card("b")), canvasOf(card("a", { x: 9 }), card("b"))];
  history.record(one, two);
  const three = canvasOf(card("a", { x: 9 }), card("b", { x: 9 }));
  history.record(two, three);
  // The last step left "b" at 9, but it now lies at 70, so undoing would overwrite someone else's
  // move.
  const changedElsewhere = canvasOf(card("a", { x: 9 }), card("b", { x: 70 }));
  expect(history.undo(changedElsewhere)).toEqual({ status: "invalidated" });
  // The refused step is dropped and doesn't become a redo. The earlier one is still there, and it
  // concerns only "a": that goes from 9 to 0 while "b" stays at 70.
  expect(history.state()).toEqual({ canUndo: true, canRedo: false });
  expect(applied(history.undo(changedElsewhere)).nodes.map(({ x }) => x)).toEqual([0, 70]);
  expect(history.undo(one)).toEqual({ status: "empty" });
});

it("makes one step of what is typed in one go, and a step of each move", () => {
  const history = createCanvasHistory({ coalesceWindowMs: 100 });
  const typed = (text: string, more: object = {}) => canvasOf(card("a", { props: { text }, ...more }));
  const states = [typed(""), typed("w"), typed("wo", { width: 240 }), typed("word", { width: 240 })];
  // Records at 0, 50 and 100 ms, each within the window of 100 after the one before. The second
  // also widens the card, which must not split the typing.
  for (const [index, next] of states.slice(1).entries()) history.record(states[index]!, next, { now: index * 50 });
  const moved = typed("word", { width: 240, x: 10 });
  history.record(states[3]!, moved, { now: 160 });
  const again = typed("word", { width: 240, x: 20 });
  // Comes 10 ms after the last move, well inside the window, and still has to be a step of its
  // own.
  history.record(moved, again, { now: 170 });
  expect(applied(history.undo(again))).toEqual(moved);
  expect(applied(history.undo(moved))).toEqual(states[3]);
  expect(applied(history.undo(states[3]!))).toEqual(states[0]);
  expect(history.state().canUndo).toBe(false);
  // After an undo a new step begins, however soon.
  applied(history.redo(states[0]!));
  // Only 71 ms after the last typing at 100, so time alone would allow a merge. That undo returns
  // to "word" and not to the empty text proves a separate step.
  history.record(states[3]!, typed("words", { width: 240 }), { now: 171 });
  expect(applied(history.undo(typed("words", { width: 240 })))).toEqual(states[3]);
});

it("takes a new text back with what was first written into it, and forgets one that stayed empty", () => {
  const [none, empty] = [canvasOf(), canvasOf(card("a", { props: { text: "" } }))];
  const written = canvasOf(card("a", { props: { text: "word" }, height: 140 }));
  const history = createCanvasHistory({ coalesceWindowMs: 100 });
  history.record(none, empty, { now: 0 });
  // Far beyond the window of 100 ms, yet the first text joins the step that created the card: one
  // undo removes both.
  history.record(empty, written, { now: 5000 });
  expect(applied(history.undo(written))).toEqual(none);
  history.reset();
  history.record(none, empty, { now: 0 });
  // Creating the empty card and removing it cancel out, so no step is left, however much later the
  // removal comes.
  history.record(empty, none, { now: 5000 });
  expect(history.state().canUndo).toBe(false);
});

it("forgets a word that was typed and deleted in one go, and steps beyond the limit", () => {
  const history = createCanvasHistory({ maxEntries: 1 });
  const text = (value: string) => canvasOf(card("a", { props: { text: value } }));
  history.record(text(""), text("x"), { now: 1 });
  // The merged step would lead from the empty text to the empty text, so it vanishes.
  history.record(text("x"), text(""), { now: 2 });
  expect(history.state().canUndo).toBe(false);
  expect(history.record(text(""), text(""))).toBe(false);
  // Two moves, 0 to 1 and 1 to 2, with room for one entry. The older is pushed out, so after a
  // single undo there is just the redo.
  for (const x of [1, 2]) history.record(canvasOf(card("a", { x: x - 1 })), canvasOf(card("a", { x })));
  applied(history.undo(canvasOf(card("a", { x: 2 }))));
  expect(history.state()).toEqual({ canUndo: false, canRedo: true });
});

it("takes a move back and makes it again, whatever became of the arrow that followed it", () => {
  const arrow = (label: string, y: number, more: object = {}) => ({
    id: "arrow",
    type: "arrow",
    props: {
      points: [
        { x: 0, y: 0 },
        { x: 9, y },
      ],
      bindings: { start: { nodeId: "a", side: "top", ratio: 0 } },
      ...more,
    },
    ...(label && { label }),
  });
  // As another program wrote it: short, and in the words of its own that the first save makes ours.
  const canvas = (x: number, drawn: object) =>
    ({ version: 1, nodes: [card("a", { x }), drawn], edges: [] }) as unknown as CanvasDocument;
  // The first canvas skips normalizing while the second has been through it, so the recorded step
  // also contains differences in form that no user made.
  const [before, after] = [canvas(0, arrow("", 1)), canvasOf(card("a", { x: 50 }), arrow("", 5))];
  const history = createCanvasHistory();
  history.record(before, after);
  applied(history.undo(after));
  // The arrow now ends at y 2, a value that neither recorded canvas has. Only the card's own move
  // decides whether the step applies.
  expect(applied(history.redo(canvasOf(card("a"), arrow("", 2)))).nodes[0]!.x).toBe(50);
  const labelled = canvasOf(card("a", { x: 50 }), arrow("", 5, { label: "why" }));
  // Undo moves the card back to 0 and must keep the label that the arrow has gained since.
  const undone = applied(history.undo(labelled));
  expect([undone.nodes[0]!.x, undone.nodes[1]!.props["label"]]).toEqual([0, "why"]);
});

it("tells what undo would bring back from the time when the canvas was private, until others may have it", () => {
  const [empty, both, moved] = [
    canvasOf(),
    canvasOf(card("a"), card("b")),
    canvasOf({ ...card("a"), x: 90 }, card("b")),
  ];
  const history = createCanvasHistory();
  const brings = () => [history.bringsBackPrivate("undo"), history.bringsBackPrivate("redo")];
  history.record(empty, both);
  // Card "b" is removed while the canvas is private, so undo would reveal it; redo has nothing to
  // offer yet.
  history.record(both, canvasOf(card("a")), { isPrivate: true });
  expect(brings()).toEqual([true, false]);
  history.undo(canvasOf(card("a")));
  expect(brings(), "a card that goes once more tells nobody anything").toEqual([false, false]);
  // Both cards exist before and after this step, so neither direction would bring one back.
  history.record(both, moved, { isPrivate: true });
  expect(brings(), "nor does one that moves").toEqual([false, false]);
  history.record(moved, canvasOf(), { isPrivate: true });
  expect(brings()).toEqual([true, false]);
  // Clears the private mark without dropping the step: from here on, what undo restores no longer
  // counts as private.
  history.publish();
  expect(brings()).toEqual([false, false]);
});
