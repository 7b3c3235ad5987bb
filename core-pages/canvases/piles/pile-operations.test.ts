/*
 * Runs the pile operations on small canvases and compares the nodes that come out. Each plan goes
 * through `after`, which applies its patch and normalizes the result, so a step starts from what a
 * reader of the written canvas would get. Chained steps show that places, homes and membership
 * survive from one operation to the next; refusals are compared directly with the blocked plan.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { DEFAULT_PILE_SIZE } from "../../../ui/records/canvas/constants";
import { normalizeCanvas } from "../../../ui/records/canvas/normalize";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasPatch, CanvasPlan } from "../contracts/patch";
import { addToPile, collapsePile, createPile, dissolvePile, expandPile, removeFromPile } from "./pile-operations";

/**
 * Normalized from the start, so that a card can be compared as a whole with what `after` returns.
 */
const card = (id: string, x: number, y: number, props: object = {}) =>
  normalizeCanvas({ nodes: [{ id, type: "link-card", x, y, width: 200, height: 120, props }] }).nodes[0]!;
const frame = (childIds: string[]): CanvasNode => ({ ...card("f", 0, 0), type: "frame", props: { childIds } });
const pileOf = (nodes: readonly CanvasNode[]) => nodes.find(({ type }) => type === "pile");

/** What the page does with a patch, and what the next reader makes of the file. */
function patched(nodes: readonly CanvasNode[], { add, set, remove }: CanvasPatch): readonly CanvasNode[] {
  // A change replaces whole fields: `props` are not merged, so an operation that sets them must
  // carry the old ones along. Added nodes go last.
  const kept = nodes.filter(({ id }) => !remove.includes(id)).map((node) => ({ ...node, ...set[node.id] }));
  return normalizeCanvas({ nodes: [...kept, ...add] }).nodes;
}
function after(nodes: readonly CanvasNode[], plan: CanvasPlan<string>): readonly CanvasNode[] {
  // An unexpected refusal fails the test with its reason, at the step where it happened.
  if (plan.status !== "ok") throw new Error(plan.reason);
  return patched(nodes, plan.patch);
}

it("brings every card back to where it began: piled, laid out in a grid, collapsed, dissolved", () => {
  // Places are random and may overlap or coincide, so the way back can't rely on cards lying
  // apart.
  const coordinate = fc.integer({ min: -3000, max: 3000 });
  fc.assert(
    fc.property(fc.array(fc.tuple(coordinate, coordinate), { minLength: 2, maxLength: 8 }), (places) => {
      const cards = places.map(([x, y], index) => card(`c${index}`, x, y));
      const ids = cards.map(({ id }) => id);
      let nodes = after(cards, createPile(cards, ids));
      const face = pileOf(nodes)!;
      nodes = after(nodes, expandPile(nodes, face.id, "grid"));
      nodes = after(nodes, collapsePile(nodes, face.id));
      // Compares the props too, so the region and the face size that expanding stored must be gone
      // again.
      expect(pileOf(nodes)).toEqual(face);
      // The pile was added last, so cutting off the last node leaves just the cards.
      expect(nodes.slice(0, -1)).toEqual(cards);
      // Dissolves the pile while it is open, so dissolving has to bring the cards home by itself.
      nodes = after(nodes, expandPile(nodes, face.id, "grid"));
      expect(after(nodes, dissolvePile(nodes, face.id))).toEqual(cards);
    }),
  );
});

it("leaves locked cards outside, puts the pile into its cards' frame, and takes cards from older piles", () => {
  const nodes = [frame(["a", "b", "c"]), card("a", 0, 0), card("b", 300, 0), card("c", 600, 0, { locked: true })];
  const plan = createPile(nodes, ["a", "b", "c"]);
  expect(plan).toMatchObject({ skippedLocked: 1 });
  const first = after(nodes, plan);
  const pile = pileOf(first)!;
  // The locked card stays a child of the frame though it is no member, and the pile comes after
  // the older children.
  expect(first[0]!.props["childIds"]).toEqual(["a", "b", "c", pile.id]);
  expect(createPile([...nodes, card("out", 0, 900)], ["a", "out"])).toEqual({
    status: "blocked",
    reason: "spans-frames",
  });
  // Two are selected, but the locked one drops out before the count, and one is too few.
  expect(createPile(nodes, ["a", "c"])).toEqual({ status: "blocked", reason: "too-few" });
  // Both members leave with the third: nothing of the old pile remains.
  const freed = first.map((node) => (node.id === "c" ? { ...node, props: { ...node.props, locked: false } } : node));
  const second = after(freed, createPile(freed, ["a", "b", "c"]));
  expect(second.filter(({ type }) => type === "pile").map(({ props }) => props["memberIds"])).toEqual([
    ["a", "b", "c"],
  ]);
});

it("hides an added card and remembers where it was taken from", () => {
  const cards = [card("a", 0, 0), card("b", 300, 0), card("late", 20, 20)];
  let nodes = after(cards, createPile(cards, ["a", "b"]));
  const { id } = pileOf(nodes)!;
  // The card lies at 20, 20 but is said to come from 900, 900. The pile is closed, so the card is
  // moved there at once and lies there when it is taken out.
  nodes = after(nodes, addToPile(nodes, id, ["late"], { late: { x: 900, y: 900 } }));
  expect(pileOf(nodes)!.props["memberIds"]).toEqual(["late", "a", "b"]);
  expect(addToPile(nodes, id, ["late"])).toEqual({ status: "blocked", reason: "nothing-to-add" });
  nodes = after(nodes, removeFromPile(nodes, id, ["late"]));
  expect(nodes.find((node) => node.id === "late")).toMatchObject({ x: 900, y: 900 });
  nodes = after(nodes, expandPile(nodes, id));
  // In an open pile the card stays visible where it is, and the given place is only kept as its
  // home, with the card's own size.
  nodes = after(nodes, addToPile(nodes, id, ["late"], { late: { x: 5, y: 5 } }));
  expect(pileOf(nodes)!.props["homes"]).toEqual({ late: { x: 5, y: 5, width: 200, height: 120 } });
  expect(pileOf(after(nodes, removeFromPile(nodes, id, ["late", "a", "b"])))).toBeUndefined();
});

it("refuses what a locked, missing, open or closed pile can't do, and copes without a stored face", () => {
  const cards = [card("a", 0, 0), card("b", 300, 0)];
  const pile = (props: object): CanvasNode => ({
    ...card("p", 0, 0),
    type: "pile",
    props: { memberIds: ["a"], ...props },
  });
  // The answers come in the order expand, collapse, dissolve.
  const reasons = (props: object) =>
    [expandPile, collapsePile, dissolvePile].map((plan) => {
      const result = plan([...cards, pile(props)], "p");
      return result.status === "ok" ? "ok" : result.reason;
    });
  // The lock is checked before the state: a closed pile that is locked answers "locked-pile" to
  // collapsing, not "already-collapsed".
  expect(reasons({ locked: true })).toEqual(["locked-pile", "locked-pile", "locked-pile"]);
  // A pile that doesn't say whether it is collapsed counts as collapsed.
  expect(reasons({})).toEqual(["ok", "already-collapsed", "ok"]);
  expect(reasons({ collapsed: false })).toEqual(["already-expanded", "ok", "ok"]);
  // The id belongs to a node, but one that is no pile.
  expect(expandPile(cards, "a")).toEqual({ status: "blocked", reason: "missing" });
  const nodes = [...cards, pile({ collapsed: false })];
  expect(pileOf(after(nodes, collapsePile(nodes, "p")))).toMatchObject(DEFAULT_PILE_SIZE);
});
