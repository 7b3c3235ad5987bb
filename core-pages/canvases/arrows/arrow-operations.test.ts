// @vitest-environment happy-dom
import { describe, expect, it, onTestFinished } from "vitest";
import { makeArrowNode } from "../../../ui/records/canvas/node-factories";
import { appSettings } from "../../../ui/vault/settings/settings";
import { createTestBoard, pointerEvent } from "../gestures/test-board";
import { arrowOperations } from "./arrow-operations";
import { nodeChangeOperations } from "./node-changes";

/**
 * The tests read the layout from these boxes. The right anchor of "a" at ratio 0.5 is expected at
 * 160, 50, so "a" covers 0 to 160 across and 0 to 100 down, with "b" beside it and "c" below "b".
 */
const CARDS = [{ id: "a" }, { id: "b", x: 300 }, { id: "c", x: 300, y: 400 }];
/**
 * Ratio 0.5 is the middle of a side, the same value `onArrowConnectionStart` gives an anchor made
 * from a handle.
 */
const bound = (nodeId: string, side: string) => ({ nodeId, side, ratio: 0.5 });

/**
 * The arrow's points already lie on its two anchors, 160, 50 and 300, 50. A width other than 140
 * afterwards therefore comes from the operation under test.
 */
function boardWithArrow() {
  const bindings = { start: bound("a", "right"), end: bound("b", "left") };
  const arrow = {
    ...makeArrowNode(
      [
        { x: 160, y: 50 },
        { x: 300, y: 50 },
      ],
      { bindings },
    ),
    id: "arrow",
  };
  const board = createTestBoard([...CARDS, arrow]);
  // Both groups of operations work on one editor, so a test can lock a card with one and look at
  // the arrow with the other.
  return { ...board, ...arrowOperations(board.editor), ...nodeChangeOperations(board.editor) };
}

const bindingsOf = (props: object) => (props as { bindings: { start: object | null; end: object | null } }).bindings;

describe("drawing an arrow", () => {
  it("joins the card it starts at with the one where it ends", () => {
    const { editor, saves } = createTestBoard(CARDS);
    const arrows = arrowOperations(editor);
    // The press at 100, 50 is inside "a", yet the preview starts at 160, 50: a start with a known
    // side is taken from the anchor, not from the pointer.
    arrows.onArrowConnectionStart("a", "right", pointerEvent(100, 50));
    arrows.moveArrowInProgress(pointerEvent(310, 440));
    expect(editor.view.get()).toMatchObject({ hoverTargetId: "c", arrowPreview: { start: { x: 160, y: 50 } } });
    // The release is 10 from the left edge of "c" and 40 from its top, so the nearest side is the
    // left one.
    arrows.endArrowInProgress(pointerEvent(310, 440), false);
    const arrow = editor.nodes().at(-1)!;
    expect(arrow.type).toBe("arrow");
    expect(bindingsOf(arrow.data.props)).toMatchObject({
      start: bound("a", "right"),
      end: { nodeId: "c", side: "left" },
    });
    expect(editor.view.get()).toMatchObject({ arrowPreview: null, hoverTargetId: null, tool: "select" });
    // Adding the arrow, selecting it and going back to the select tool make one save together.
    expect(saves()).toBe(1);
  });

  // The first case moves 2 pixels, less than the 8 of `MIN_DRAWN_LENGTH`. The second moves 80 but
  // ends on "a", the card it left.
  it.each([
    ["a click", 102],
    ["a way back to the card where it began", 20],
  ])("makes nothing of %s", (_, end) => {
    const { editor } = createTestBoard(CARDS);
    const arrows = arrowOperations(editor);
    arrows.onArrowConnectionStart("a", "right", pointerEvent(100, 50));
    arrows.endArrowInProgress(pointerEvent(end, 50), false);
    expect(editor.nodes()).toHaveLength(3);
  });

  it("forgets where one was begun with the keyboard, once another tool is taken", () => {
    const { editor } = createTestBoard(CARDS);
    const arrows = arrowOperations(editor);
    arrows.onArrowConnectionStart("a", "right", pointerEvent(0, 0), { keyboard: true });
    // Leaving the arrow tool drops the pending start, and coming back doesn't restore it. The
    // press at 10, 300 is below "a", on the empty canvas, so the new arrow has no binding.
    editor.view.set({ tool: "select" });
    editor.view.set({ tool: "arrow" });
    arrows.startArrowFromCanvas(pointerEvent(10, 300));
    expect(editor.view.get().arrowPreview).toMatchObject({ start: { x: 10, y: 300 }, startBinding: null });
  });

  it("is given up with Escape", () => {
    const { editor } = createTestBoard(CARDS);
    const arrows = arrowOperations(editor);
    arrows.onArrowConnectionStart("a", "right", pointerEvent(100, 50));
    window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
    expect(editor.view.get().arrowPreview).toBeNull();
    // After Escape there is no arrow in progress whose pointer could match, so the release is
    // refused with false.
    expect(arrows.endArrowInProgress(pointerEvent(310, 440), false)).toBe(false);
  });

  it("takes the path that new arrows have in the settings", () => {
    // The settings are shared by the tests, so the changed path style would reach the later ones.
    onTestFinished(() => appSettings.resetAll());
    const { editor } = createTestBoard(CARDS);
    const { onArrowConnectionStart } = arrowOperations(editor);
    // Changed after the operations were made: the style is read when an arrow is created, not
    // before.
    appSettings.updateSettings({ general: { canvasArrowPathStyle: "straight" } });
    onArrowConnectionStart("a", "right", pointerEvent(0, 0), { keyboard: true });
    onArrowConnectionStart("b", "left", pointerEvent(0, 0), { keyboard: true });
    expect(editor.nodes().at(-1)!.data.props).toMatchObject({ pathStyle: "straight" });
  });

  it("takes two cards that are chosen with the keyboard", () => {
    const { editor } = createTestBoard(CARDS);
    const arrows = arrowOperations(editor);
    arrows.onArrowConnectionStart("a", "right", pointerEvent(0, 0), { keyboard: true });
    // The first choice makes no arrow and shows no preview. It only switches the tool and
    // remembers the anchor.
    expect(editor.view.get()).toMatchObject({ tool: "arrow", arrowPreview: null });
    arrows.onArrowConnectionStart("b", "left", pointerEvent(0, 0), { keyboard: true });
    expect(bindingsOf(editor.nodes().at(-1)!.data.props)).toMatchObject({
      start: bound("a", "right"),
      end: bound("b", "left"),
    });
  });

  it("joins whole cards on the sides that face each other", () => {
    const { editor } = createTestBoard(CARDS);
    const { chooseArrowEnd } = arrowOperations(editor);
    // The side of "c" is provisional until "b" is known. The centres are 380, 450 and 380, 50, so
    // the arrow runs straight up, from the top of "c" to the bottom of "b".
    chooseArrowEnd("c");
    chooseArrowEnd("b");
    const arrow = editor.nodes().at(-1)!;
    expect(bindingsOf(arrow.data.props)).toMatchObject({ start: bound("c", "top"), end: bound("b", "bottom") });
  });
});

describe("the end of an arrow", () => {
  it.each([
    ["binds to the card where it is dropped", "end", { x: 310, y: 440 }, { nodeId: "c", side: "left" }],
    ["stays free on the empty canvas", "end", { x: 200, y: 700 }, null],
    ["stays free where its drag was cancelled", "cancel", { x: 310, y: 440 }, null],
  ] as const)("%s", (_, phase, client, expected) => {
    // Only the end is dragged. In each case the start has to stay bound to "a".
    const { stored, saves, onArrowEndpointDrag } = boardWithArrow();
    // The drag is grasped exactly at the end's own place, so the end follows the pointer without
    // an offset.
    onArrowEndpointDrag("arrow", "end", "start", { x: 300, y: 50 });
    onArrowEndpointDrag("arrow", "end", "move", { x: 250, y: 300 });
    // The cancelled case is over "c" like the first one, which shows that the phase and not the
    // place decides about binding.
    onArrowEndpointDrag("arrow", "end", phase, client);
    const { end, start } = bindingsOf(stored("arrow").props);
    if (expected) expect(end).toMatchObject(expected);
    else expect(end).toBeNull();
    expect(start).toMatchObject({ nodeId: "a" });
    // The steps are shown without a save. One is scheduled when the drag is over.
    expect(saves()).toBe(1);
  });

  it("is nudged off its card", () => {
    const { stored, onArrowEndpointNudge } = boardWithArrow();
    onArrowEndpointNudge("arrow", "end", { x: -10, y: 0 });
    // The end goes from 300 to 290 while the start stays at 160, which leaves a width of 130. Were
    // the end still bound, routing would put it back on "b".
    expect(stored("arrow")).toMatchObject({ x: 160, width: 130 });
  });
});

describe("changes of nodes", () => {
  it("saves a style only when it says something else", () => {
    const { saves, onArrowStyleChange, stored } = boardWithArrow();
    // These values normalise to what the arrow has already, so nothing counts as changed.
    onArrowStyleChange("arrow", { strokeWidth: 4, strokeColor: null });
    expect(saves()).toBe(0);
    onArrowStyleChange("arrow", { strokeWidth: 8 });
    expect(stored("arrow").props).toMatchObject({ strokeWidth: 8 });
  });

  it("locks a mixed selection, and frees one that is locked", () => {
    const { onToggleLock, stored, saves } = boardWithArrow();
    onToggleLock(["arrow"]);
    // Arrows are left out of locking, and a list of nothing else makes no edit.
    expect(saves()).toBe(0);
    onToggleLock(["a"]);
    // "a" is locked and "b" isn't: one unlocked card is enough to lock them all. Only the next
    // call, with both locked, frees them.
    onToggleLock(["a", "b"]);
    expect([stored("a"), stored("b")].map(({ props }) => props["locked"])).toEqual([true, true]);
    onToggleLock(["a", "b"]);
    // Unlocking takes the key away instead of storing false.
    expect(stored("a").props).not.toHaveProperty("locked");
  });

  it("leaves a removed card's arrow where it was, and locked cards on the board", () => {
    const { editor, onToggleLock, removeCanvasNodes, stored } = boardWithArrow();
    // The lock on "a" keeps it on the board, so only the end at "b" loses its binding.
    onToggleLock(["a"]);
    removeCanvasNodes(["a", "b"]);
    expect(editor.nodes().map(({ id }) => id)).toEqual(["a", "c", "arrow"]);
    expect(bindingsOf(stored("arrow").props)).toMatchObject({ start: { nodeId: "a" }, end: null });
    expect(stored("arrow")).toMatchObject({ x: 160, width: 140 });
  });
});
