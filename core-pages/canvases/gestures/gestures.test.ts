// @vitest-environment happy-dom
import { describe, expect, it, vi } from "vitest";
import { makeArrowNode } from "../../../ui/records/canvas/node-factories";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";
import { gestureOperations } from "./index";
import { settleKeyMoves } from "./key-moves";
import { createTestBoard, pointerEvent } from "./test-board";

/**
 * Reaches from x 400 to 800. The tests that use it add the child "in" themselves.
 */
const FRAME = { id: "frame", type: "frame", x: 400, width: 400, height: 300, props: { childIds: ["in"] } };
/**
 * Closed, with one member that the test has to add as a node.
 */
const PILE = { id: "pile", type: "pile", x: 0, y: 500, props: { memberIds: ["m"], collapsed: true } };

/**
 * Puts the real gesture operations on the test editor, so that code that calls them through the
 * editor gets them too, and returns them beside the helpers of the board.
 */
function open(nodes: readonly Partial<CanvasNode>[]) {
  const board = createTestBoard(nodes);
  const gestures = gestureOperations(board.editor);
  Object.assign(board.editor, gestures);
  /** Drags as the component does: it moves the node, then tells. */
  const drag = (id: string, x: number, y: number, event: object = {}) => {
    const node = board.flow(id);
    gestures.handleCanvasNodeDragStart(event, node);
    const moved = { ...node, position: { x, y } };
    // The handlers move what goes along, but a step leaves the dragged node to the component, so
    // it has to be in its new place first.
    board.editor.replaceNodes(board.editor.nodes().map((other) => (other.id === id ? moved : other)));
    gestures.handleCanvasNodeDrag(event, moved);
    gestures.handleCanvasNodeDragStop(event, moved);
  };
  return { ...board, ...gestures, drag };
}

describe("a dropped node", () => {
  // The card is 160 wide, so its right edge lands at 860, which is 460 from the frame's left edge
  // at 400. A width of 484 leaves 24 beyond it. With Alt held the frame keeps its 400.
  it.each([
    ["joins the frame it is dropped in, which grows", { x: 700, y: 50 }, {}, ["in", "card"], 484],
    ["stays out of it with Alt held", { x: 700, y: 50 }, { altKey: true }, ["in"], 400],
  ])("%s", (_, { x, y }, event, childIds, width) => {
    const { drag, stored } = open([FRAME, { id: "in", x: 420, y: 20 }, { id: "card" }]);
    drag("card", x, y, event);
    expect(stored("frame")).toMatchObject({ width, props: { childIds } });
  });

  it("leaves its frame on the empty canvas", () => {
    const { drag, stored } = open([FRAME, { id: "in", x: 420, y: 20 }]);
    // At 0 the card ends at x 160, well short of the frame's edge at 400.
    drag("in", 0, 0);
    expect(stored("frame").props["childIds"]).toEqual([]);
  });

  it("joins a closed pile, and lies where it came from when it comes out", () => {
    const { drag, stored } = open([PILE, { id: "m" }, { id: "card", x: 300, y: 10 }]);
    drag("card", 20, 520);
    // The newcomer comes before the member that was there. Its stored place is the one from before
    // the drag, not the 20, 520 of the drop.
    expect(stored("pile").props["memberIds"]).toEqual(["card", "m"]);
    expect(stored("card")).toMatchObject({ x: 300, y: 10 });
  });

  it("takes along what lies in a frame, and the arrows follow", () => {
    const { drag, stored, saves } = open([FRAME, { id: "in", x: 420, y: 20 }]);
    // The frame goes from 400, 0 to 500, 100, so its child moves by 100 both ways, from 420, 20 to
    // 520, 120.
    drag("frame", 500, 100);
    expect(stored("in")).toMatchObject({ x: 520, y: 120 });
    // Start and step ask for no save, so the whole drag counts as one.
    expect(saves()).toBe(1);
  });

  it("leaves what lies in a locked frame, though that is selected too", () => {
    const locked = { ...FRAME, props: { ...FRAME.props, locked: true } };
    const { drag, editor, stored } = open([locked, { id: "in", x: 420, y: 20 }, { id: "card" }]);
    // A locked frame is left out of the moving nodes, and so its children aren't carried. If it
    // counted, the child would go down by 500 with the card.
    editor.select(["frame", "card"]);
    drag("card", 0, 500);
    expect(stored("in")).toMatchObject({ x: 420, y: 20 });
  });

  it("goes back where it was with Escape, however far it is dragged on, and so do its arrows", () => {
    // The arrow begins at the middle of the card's right side, at 160, 50, and ends free at x 300,
    // which makes it 140 wide.
    const bindings = { start: { nodeId: "a", side: "right", ratio: 0.5 }, end: null };
    const line = makeArrowNode(
      [
        { x: 160, y: 50 },
        { x: 300, y: 50 },
      ],
      { bindings },
    );
    const { flow, stored, editor, ...gestures } = open([{ id: "a" }, { ...line, id: "arrow" }]);
    // Does the component's part of a step: it moves the card, has the arrows follow through the
    // normalizing, and then tells the handler.
    const moveTo = (x: number) => {
      const moved = { ...flow("a"), position: { x, y: 0 } };
      const nodes = editor.nodes().map((node) => (node.id === "a" ? moved : node));
      editor.replaceNodes(editor.normalizeCanvasFlowNodes(nodes, { smartBindings: true }));
      gestures.handleCanvasNodeDrag({}, moved);
      return moved;
    };
    gestures.handleCanvasNodeDragStart({}, flow("a"));
    moveTo(-500);
    // Sent to the window, since the drag listens there while it runs.
    window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
    // The argument is evaluated first, so the card is moved to -700 after Escape and before the
    // stop is told. The stop has to take back this step too.
    gestures.handleCanvasNodeDragStop({}, moveTo(-700));
    expect(stored("a").x).toBe(0);
    expect(stored("arrow")).toMatchObject({ x: 160, width: 140, props: { bindings } });
  });

  it("moves what it covers out of the way where the board keeps order", () => {
    const { drag, editor, stored } = open([{ id: "a" }, { id: "b", x: 300, y: 50 }]);
    // The drop makes room for the node only with this setting on. The card lands at 300, 0 and is
    // 100 high, so the other, which began at y 50, has to end up below 100.
    editor.view.set({ snapToGrid: true });
    drag("a", 300, 0);
    expect(stored("b").y).toBeGreaterThan(100);
  });
});

it("takes frames along with the arrow keys, and lets cards join those that they reach", () => {
  const { editor } = createTestBoard([FRAME, { id: "in", x: 420, y: 20 }, { id: "card", x: 300, y: 150 }]);
  // Changes one node as the arrow keys would, with no drag, and has the rest settled from the
  // lists before and after.
  const move = (id: string, dx: number) => {
    const before = editor.nodes();
    const after = before.map((node) =>
      node.id === id ? { ...node, position: { x: node.position.x + dx, y: node.position.y } } : node,
    );
    editor.replaceNodes(settleKeyMoves(before, after, new Set([id])));
  };
  move("card", 100);
  move("frame", 30);
  // The card reaches x 400 and joins the frame. The frame's step of 30 then takes both children
  // along: "in" from 420 to 450, and the card from 400 to 430.
  expect(editor.canvasNodes()).toMatchObject([{ props: { childIds: ["in", "card"] } }, { x: 450 }, { x: 430 }]);
});

describe("fingers", () => {
  // Makes a finger that lands on an element standing for the node, or on the board itself when no
  // id is given. The pointer id tells several fingers apart.
  function touch(board: ReturnType<typeof open>, nodeId?: string) {
    const target = document.createElement("div");
    target.className = "react-flow__node";
    if (nodeId) target.dataset["id"] = nodeId;
    board.editor.element()!.append(target);
    const at = (x: number, y: number, pointerId = 1) =>
      pointerEvent(x, y, { pointerType: "touch", pointerId, target: nodeId ? target : board.editor.element() });
    return {
      down: (x: number, y: number, id?: number) => board.handleCanvasTouchStart(at(x, y, id)),
      move: (x: number, y: number, id?: number) => board.handleCanvasTouchMove(at(x, y, id)),
      up: (x: number, y: number, id?: number) => board.handleCanvasTouchEnd(at(x, y, id), false),
    };
  }

  it("drags the whole selection by one of its cards, but what is locked stays", () => {
    const board = open([{ id: "a" }, { id: "b", x: 300 }, { id: "c", y: 200, props: { locked: true } }]);
    board.editor.select(["a", "b", "c"]);
    const finger = touch(board, "a");
    finger.down(10, 10);
    finger.move(60, 40);
    // True tells that the touch was used for a drag, unlike the tap below, which gives false.
    expect(finger.up(60, 40)).toBe(true);
    // The finger goes 50 to the right, and so do both free cards; the locked one stays at 0.
    expect(["a", "b", "c"].map((id) => board.stored(id).x)).toEqual([50, 350, 0]);
  });

  it("moves the view and no card where a board is only to be read", () => {
    const board = open([{ id: "a" }]);
    Object.assign(board.editor, { isReadOnly: () => true });
    const finger = touch(board, "a");
    finger.down(10, 10);
    finger.move(60, 40);
    finger.up(60, 40);
    // The finger begins on the card, yet its 50 pixels go to the viewport.
    expect([board.stored("a").x, board.editor.view.get().viewport.x]).toEqual([0, 50]);
  });

  it("leaves a tap to the card", () => {
    const board = open([{ id: "a" }]);
    const finger = touch(board, "a");
    finger.down(10, 10);
    // Two pixels each way are less than the 8 that a drag of a node takes.
    finger.move(12, 12);
    expect(finger.up(12, 12)).toBe(false);
    expect(board.stored("a").x).toBe(0);
  });

  it("zooms to what lies between two of them", () => {
    const board = open([]);
    const finger = touch(board);
    finger.down(100, 100, 1);
    finger.down(200, 100, 2);
    // The distance between the fingers grows from 100 to 200, so the zoom doubles.
    finger.move(300, 100, 2);
    const { x, y, zoom } = board.editor.view.get().viewport;
    expect(zoom).toBe(2);
    // What lay at 150 lies between the fingers, at 200.
    expect([150 * zoom + x, 100 * zoom + y]).toEqual([200, 100]);
  });

  it("pans with one, and opens the menu where it rested", () => {
    // Has to come before the first touch, so that the timer for a resting finger is a fake one as
    // well.
    vi.useFakeTimers();
    const openMenu = vi.fn();
    const board = open([]);
    Object.assign(board.editor, { onCanvasContextMenu: openMenu } satisfies Partial<CanvasEditorInternals>);
    const finger = touch(board);
    finger.down(0, 0);
    finger.move(40, 10);
    finger.up(40, 10);
    expect(board.editor.view.get().viewport).toMatchObject({ x: 40, y: 10 });
    finger.down(0, 0);
    // Well past the 450 ms after which a finger counts as resting.
    vi.advanceTimersByTime(1000);
    finger.up(0, 0);
    // Once in all, so the pan before it opened no menu.
    expect(openMenu).toHaveBeenCalledOnce();
    vi.useRealTimers();
  });
});
