/*
 * Checks that NodeOrder gives the same board whether it works from its last list or from nothing.
 * A small board of four cards, three arrows and a collapsed pile is put through random steps, and
 * after each one the running order is compared with a fresh one. The other tests pin down single
 * rules: which nodes are made anew, which arrows are hidden and which layer a pile gets.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { canvasNodesToFlow } from "../../../ui/records/canvas/flow";
import { makeArrowNode } from "../../../ui/records/canvas/node-factories";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasNodeList } from "../contracts/editor";
import { flowNodeToCanvasNode, placeFlowNode } from "./node-forms";
import { mapChanged, withProps } from "./node-operations";
import { NodeOrder } from "./node-order";

const IDS = ["a", "b", "c", "d"];
/**
 * Cards start 300 apart and 200 wide, so "a" covers 0 to 200 and "b" begins at 300.
 */
const card = (id: string, index: number): CanvasNode => ({
  id,
  type: "item-card",
  x: index * 300,
  y: 0,
  width: 200,
  height: 100,
  props: { target: null },
});
const arrow = (start: string, end: string): CanvasNode => {
  const bindings = {
    start: { nodeId: start, side: "right", ratio: 0.5 },
    end: { nodeId: end, side: "left", ratio: 0.5 },
  };
  // The id is built from both ends, as in "a-b", and the expectations below look for it.
  return { ...makeArrowNode([], { bindings }), id: `${start}-${end}` };
};
/**
 * Card "c" begins hidden in this pile, so the arrow from "b" to "c" has a hidden end from the
 * start.
 */
const pile: CanvasNode = { ...card("pile", 5), type: "pile", props: { memberIds: ["c"], collapsed: true } };
const BOARD = [...IDS.map(card), arrow("a", "b"), arrow("b", "c"), pile, arrow("d", "pile")];
const make = (nodes: readonly CanvasNode[]) => canvasNodesToFlow(nodes) as unknown as CanvasNodeList;

/**
 * Steps may do nothing, such as removing a card that has already gone. The pile is never removed,
 * so a toggle always finds it.
 */
const change = fc.oneof(
  fc.record({
    kind: fc.constant("move" as const),
    id: fc.constantFrom(...IDS, "pile"),
    x: fc.integer({ min: 0, max: 900 }),
  }),
  fc.record({ kind: fc.constant("toggle" as const) }),
  fc.record({ kind: fc.constant("remove" as const), id: fc.constantFrom(...IDS) }),
  fc.record({ kind: fc.constant("lock" as const), id: fc.constantFrom(...IDS) }),
);

it("keeps a board in the same order whether it looks at what changed or at all of it", () => {
  fc.assert(
    fc.property(fc.array(change, { maxLength: 12 }), (changes) => {
      const order = new NodeOrder();
      let nodes = order.apply(make(BOARD), false);
      for (const step of changes) {
        const changed = mapChanged(nodes, (node) => {
          if (step.kind === "move" && node.id === step.id) return placeFlowNode(node, { x: step.x });
          if (step.kind === "lock" && node.id === step.id) return withProps(node, { ...node.data.props, locked: true });
          if (step.kind !== "toggle" || node.id !== "pile") return node;
          // Collapsed true gives `true === false`, so the pile opens; the next toggle gives `false
          // === false` and closes it.
          return withProps(node, { ...node.data.props, collapsed: node.data.props["collapsed"] === false });
        });
        const next = step.kind === "remove" ? changed.filter((node) => node.id !== step.id) : changed;
        // New objects have never been looked at.
        const fresh = next.map((node) => ({ ...node }));
        // The copies are made before this call, from the same input. What is remembered by node
        // object, such as the ends an arrow was bound for, doesn't carry over to them, so the
        // fresh order has to bind the arrows again.
        nodes = order.apply(next, false);
        const whole = new NodeOrder().apply(fresh, false);
        const look = (list: CanvasNodeList) =>
          list.map((node) => [flowNodeToCanvasNode(node), node.hidden, node.zIndex, node.draggable]);
        expect(look(nodes)).toEqual(look(whole));
      }
    }),
    { numRuns: 200 },
  );
});

it("draws only the arrows anew whose cards moved", () => {
  const order = new NodeOrder();
  const nodes = order.apply(make(BOARD), false);
  const next = order.apply(
    mapChanged(nodes, (node) => (node.id === "a" ? placeFlowNode(node, { y: 80 }) : node)),
    false,
  );
  // Compared by identity: "b-c" and "d-pile" don't end at "a" and must come back as the same
  // objects.
  expect(next.flatMap((node, index) => (node === nodes[index] ? [] : [node.id]))).toEqual(["a", "a-b"]);
});

it("hides an arrow with both its cards in one collapsed pile", () => {
  const members = { ...pile, props: { memberIds: ["a", "b"], collapsed: true } };
  const nodes = new NodeOrder().apply(make([...IDS.map(card), members, arrow("a", "b"), arrow("b", "c")]), false);
  // "b-c" stays visible although "b" is hidden: the pile stands for "b" at one end, and "c" shows
  // itself at the other.
  expect(nodes.flatMap(({ id, hidden }) => (hidden ? [id] : []))).toEqual(["a", "b", "a-b"]);
});

it("shows a card that was taken out of a pile above the pile", () => {
  // The pile gets the place of card "a" and its props are replaced, so it has no members. It comes
  // last in the list, so its place there doesn't put the card on top; the zIndex must.
  const taken = { ...pile, ...card("pile", 0), type: "pile" };
  const [top, , , , face] = new NodeOrder().apply(make([...IDS.map(card), taken]), false);
  expect(top!.zIndex).toBeGreaterThan(face!.zIndex!);
});
