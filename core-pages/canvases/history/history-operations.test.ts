/*
 * Runs the undo and redo operations against a small fake editor held in memory. The fake keeps
 * three things apart: the base that was last saved, the nodes on the board, and a canvas still
 * owed to the file. Saves, owed saves and view states go into one log, so the tests can check both
 * what was written and in which order.
 */
import { expect, it, vi } from "vitest";
import { emptyCanvas } from "../../../ui/records/canvas/normalize";
import type { CanvasDocument, CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";
import { createHistoryOperations } from "./history-operations";

const card = (id: string, x = 0): CanvasNode => ({
  id,
  type: "link-card",
  x,
  y: 0,
  width: 200,
  height: 100,
  props: {},
});
const canvasOf = (...nodes: CanvasNode[]): CanvasDocument => ({ ...emptyCanvas(), nodes });

/** A board that keeps its base as the real one does, and tells in which order it was asked. */
function boardWith(start: CanvasDocument) {
  const log: string[] = [];
  const board = {
    base: start,
    nodes: start.nodes as readonly object[],
    owed: null as CanvasDocument | null,
    isFull: false,
    log,
  };
  const editor = {
    isLoaded: () => true,
    isReadOnly: () => false,
    view: { set: (state: object) => log.push(JSON.stringify(state)) },
    nodes: () => board.nodes,
    baseCanvas: () => board.base,
    nodesFromCanvas: (nodes: readonly CanvasNode[]) => nodes.map((node) => ({ ...node })),
    normalizeCanvasFlowNodes: (nodes: readonly object[]) => nodes,
    replaceNodes: (nodes: readonly object[]) => {
      board.nodes = nodes;
    },
    // Stands for a save that was still waiting. It moves the base and records the change, so a
    // step that flushes first finds this change on top of the history.
    async flushSaves() {
      await null;
      if (!board.owed) return;
      const [before, after] = [board.base, board.owed];
      board.base = after;
      board.owed = null;
      history.recordCanvasChange(before, after);
    },
    scheduleSave: (options: object) => log.push(`owed ${JSON.stringify(options)}`),
    // The base moves only after an await, and not at all when the disk is full. A step that didn't
    // wait for this save would still read the old base.
    async guardedCanvasSave(nodes: readonly CanvasNode[], options: object) {
      log.push(`save ${nodes.map(({ id, x }) => `${id}${x}`).join()} ${JSON.stringify(options)}`);
      await null;
      if (board.isFull) throw new Error("disk full");
      board.base = canvasOf(...nodes);
      return true;
    },
  };
  const history = createHistoryOperations(editor as unknown as CanvasEditorInternals);
  return { board, history };
}

it("saves what is pending, then takes back one step after the other, each from what the last one wrote", async () => {
  const { board, history } = boardWith(canvasOf(card("a"), card("b")));
  const second = canvasOf(card("a", 5), card("b"));
  history.recordCanvasChange(board.base, second);
  board.base = second;
  // The move of b to 7 is not in the history yet. The flush inside the first undo records it, so
  // that undo takes b back to 0 and leaves a at 5.
  board.owed = canvasOf(card("a", 5), card("b", 7));
  const untouched = card("a", 5);
  board.nodes = [untouched, card("b", 7), card("unsaved", 9)];
  board.log.length = 0;
  const first = history.applyCanvasUndoRedo("undo");
  await first;
  expect(board.nodes).toEqual([card("a", 5), card("b"), card("unsaved", 9)]);
  // What the step left alone isn't drawn again.
  expect(board.nodes[0]).toBe(untouched);
  // Both are asked for at once, yet run in turn: undo takes a from 5 to 0, then redo starts from
  // that saved board and puts it at 5 again.
  await Promise.all([history.applyCanvasUndoRedo("undo"), history.applyCanvasUndoRedo("redo")]);
  expect(board.log.filter((line) => line.startsWith("save"))).toEqual([
    'save a5,b0,unsaved9 {"record":false,"allowEmpty":true}',
    'save a0,b0,unsaved9 {"record":false,"allowEmpty":true}',
    'save a5,b0,unsaved9 {"record":false,"allowEmpty":true}',
  ]);
});

it("owes the file a step that it didn't take", async () => {
  const { board, history } = boardWith(canvasOf(card("a")));
  // The recorded step is the removal of a, so undo has to put the card back on an empty board.
  history.recordCanvasChange(board.base, canvasOf());
  board.base = canvasOf();
  board.nodes = [];
  board.isFull = true;
  await history.applyCanvasUndoRedo("undo");
  expect(board.nodes).toEqual([card("a")]);
  expect(board.log.at(-1)).toBe('owed {"record":false,"allowEmpty":true}');
});

it("has what was done elsewhere follow a card that undo takes away, and doesn't bring back the card alone", async () => {
  const { board, history } = boardWith(canvasOf(card("text")));
  const extracted = canvasOf(card("note"));
  history.recordCanvasChange(board.base, extracted);
  board.base = extracted;
  board.nodes = extracted.nodes;
  const takeBack = vi.fn();
  history.whenNodeUndone("note", takeBack);
  await history.applyCanvasUndoRedo("undo");
  expect(takeBack).toHaveBeenCalledOnce();
  // Running the follower emptied the redo steps, so this call finds nothing to do and the board
  // keeps its text card.
  await history.applyCanvasUndoRedo("redo");
  expect(board.nodes).toEqual([card("text")]);
});
