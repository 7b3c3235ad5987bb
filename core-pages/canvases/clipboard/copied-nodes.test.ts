/*
 * Checks copying, cloning and cutting on one small board of plain node objects, without an editor.
 * The board has a frame with a locked card and a pile in it, a card outside the frame, and arrows
 * that differ in what they hold on to.
 */
import { expect, it } from "vitest";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { makeCopies, nodesToCopy, nodesToCut } from "./copied-nodes";

const node = (id: string, type: string, x: number, props: object = {}): CanvasNode => ({
  id,
  type,
  x,
  y: 10,
  width: 100,
  height: 50,
  props: props as CanvasNode["props"],
});
/**
 * Side and ratio have to survive a copy unchanged while the node id is replaced.
 */
const anchor = (nodeId: string) => ({ nodeId, side: "right", ratio: 0.5 });
const BOARD = [
  node("frame", "frame", 0, { title: "Kitchen", childIds: ["shelf", "pile"] }),
  node("shelf", "item-card", 20, { locked: true }),
  node("pile", "pile", 140, { memberIds: ["oak"], homes: { oak: { x: 300, y: 10, width: 100, height: 50 } } }),
  node("oak", "item-card", 140),
  node("away", "item-card", 900),
  node("inside", "arrow", 40, { bindings: { start: anchor("shelf"), end: anchor("pile") } }),
  node("outside", "arrow", 50, { bindings: { start: anchor("shelf"), end: anchor("away") } }),
  node("free", "arrow", 60, { bindings: { start: null, end: null } }),
];

it("copies a frame with all that lies in it and what joins it, tied to each other and to nothing else", () => {
  const copied = nodesToCopy(BOARD, ["frame", "outside"]);
  // "oak" comes along through the pile inside the frame, and "inside" because both its ends are
  // taken. "outside" is here only because it was selected. The order is that of the board.
  expect(copied.map(({ id }) => id)).toEqual(["frame", "shelf", "pile", "oak", "inside", "outside"]);

  const copies = makeCopies(copied, { x: 1000, y: 10 });
  const [frame, shelf, pile, oak, inside, outside] = copies as [CanvasNode, ...CanvasNode[]];
  // Six originals and six copies make twelve ids, so no copy shares one.
  expect(new Set([...copies, ...copied].map(({ id }) => id)).size).toBe(12);
  // The leftmost node lies at 0 and the place at 1000, so each x grows by 1000.
  expect(copies.map(({ x }) => x)).toEqual([1000, 1020, 1140, 1140, 1040, 1050]);
  expect(frame.props).toEqual({ title: "Kitchen", childIds: [shelf!.id, pile!.id] });
  // The lock is not copied.
  expect(shelf!.props).toEqual({});
  // The home in the pile moves with the rest, from 300 to 1300.
  expect(pile!.props).toMatchObject({ memberIds: [oak!.id], homes: { [oak!.id]: { x: 1300, y: 10 } } });
  expect(inside!.props["bindings"]).toEqual({ start: anchor(shelf!.id), end: anchor(pile!.id) });
  // "away" was not copied, so the arrow's end there is let go.
  expect(outside!.props["bindings"]).toEqual({ start: anchor(shelf!.id), end: null });
});

it.each([
  ["a frame with its content and the arrows between", ["frame"], ["frame", "shelf", "pile", "oak", "inside"]],
  ["a pile with its cards", ["pile", "away"], ["pile", "away", "oak"]],
  ["a locked card alone, which stays", ["shelf"], ["shelf"]],
])("cuts %s", (_, selected, cut) => {
  expect(nodesToCut(BOARD, selected)).toEqual(cut);
});
