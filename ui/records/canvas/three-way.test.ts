/*
 * Tests layout stamps on their own and then the classification and merge of canvases built from
 * three plain cards. Most cases derive two edited versions from one base, stamped as moves are,
 * and merge them, often in both directions, since swapping the sides must not change which edit
 * wins. The last test does the same with random edits and checks that both directions end in the
 * same canvas.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { routeArrowToBindings } from "./arrows";
import {
  advanceCanvasLayoutStamp,
  classifyCanvasLayoutStamp,
  compareCanvasLayoutStamps,
  stampCanvasLayouts,
  stampChangedCanvasLayouts,
} from "./layout-stamps";
import { normalizeCanvas } from "./normalize";
import { classifyCanvasThreeWay } from "./three-way-classify";
import { type CanvasMergeOptions, mergeCanvasThreeWay } from "./three-way-merge";
import type { CanvasDocument, CanvasNode } from "./types";

const card = (id: string, x = 0, props: object = {}): CanvasNode => ({
  id,
  type: "link-card",
  x,
  y: 0,
  width: 300,
  height: 200,
  props: { title: id, ...props },
});
const canvas = (...nodes: CanvasNode[]): CanvasDocument => ({
  version: 1,
  nodes,
  edges: [],
  viewport: { x: 0, y: 0, zoom: 1 },
});
/**
 * All cards lie at x 0 and carry no stamp, so the ancestor's horizon is 0 and a first stamp with
 * counter 1 already counts.
 */
const BASE = canvas(card("a"), card("b"), card("c"));

/** The canvas after one device changed some nodes, stamped as the editor does it. */
function edited(actor: string, changes: Record<string, Partial<CanvasNode> | null>, base = BASE): CanvasDocument {
  // Null removes a node and a missing entry leaves it alone. The change is spread over the node,
  // so a given props object replaces the old one completely.
  const nodes = base.nodes.flatMap((node) => {
    const change = changes[node.id];
    return change === null ? [] : [{ ...node, ...change }];
  });
  return stampChangedCanvasLayouts(base, { ...base, nodes }, actor, []);
}

/**
 * The base comes last because nearly every test uses the default one.
 */
const merged = (ours: unknown, theirs: unknown, options?: CanvasMergeOptions, base: unknown = BASE) =>
  mergeCanvasThreeWay(base, ours, theirs, options);

describe("layout stamps", () => {
  // The limits of a valid stamp: 0 is still a counter, but 2 ** 53 lies above the largest safe
  // integer, and an extra member is enough to make a stamp malformed.
  it.each<[unknown, string]>([
    [undefined, "unstamped"],
    [{ counter: 0, actor: "a" }, "stamped"],
    [null, "malformed"],
    [{ counter: 1, actor: "a", more: 1 }, "malformed"],
    [{ counter: -1, actor: "a" }, "malformed"],
    [{ counter: 1.5, actor: "a" }, "malformed"],
    [{ counter: 2 ** 53, actor: "a" }, "malformed"],
    [{ counter: 1, actor: "" }, "malformed"],
  ])("classifies %j as %s", (value, classification) => {
    expect(classifyCanvasLayoutStamp(value).classification).toBe(classification);
  });

  it("advances above every counter it can see, a damaged stamp's included", () => {
    // The empty actor makes this stamp malformed, yet its counter of 7 is still seen, so the next
    // one is 8.
    const nodes = [card("a"), { ...card("b"), layoutStamp: { counter: 7, actor: "" } }];
    expect(advanceCanvasLayoutStamp({ nodes }, "me")).toEqual({ counter: 8, actor: "me" });
    expect(advanceCanvasLayoutStamp([{ counter: 3, actor: "x" }], "me")).toEqual({ counter: 4, actor: "me" });
    expect(advanceCanvasLayoutStamp(null, "me")).toEqual({ counter: 1, actor: "me" });
    // There is no safe integer above this counter, so advancing must fail and not repeat it.
    expect(() => advanceCanvasLayoutStamp([{ counter: Number.MAX_SAFE_INTEGER, actor: "x" }], "me")).toThrow(
      RangeError,
    );
    expect(() => advanceCanvasLayoutStamp([], "")).toThrow(TypeError);
    expect(() => advanceCanvasLayoutStamp("canvas", "me")).toThrow("requires a Canvas or an array");
    // Equal counters fall back to the actor. "a" ranks after "B" by character code, where the
    // alphabetical order of a locale would put it first; devices with different locales have to
    // agree.
    expect(compareCanvasLayoutStamps({ counter: 2, actor: "a" }, { counter: 2, actor: "B" })).toBe(1);
  });

  it("stamps what moved and nothing else", () => {
    // Card b got only a new title, which is content, so it stays unstamped.
    expect(edited("me", { a: { x: 5 }, b: { props: { title: "new" } } }).nodes.map((node) => node.layoutStamp)).toEqual(
      [{ counter: 1, actor: "me" }, undefined, undefined],
    );
    // With two nodes of one id a stamp couldn't be matched to its node.
    const twice = canvas(card("a"), card("a"));
    expect(() => stampCanvasLayouts(twice, [], { counter: 1, actor: "me" })).toThrow("unique stable node IDs");
  });
});

describe("three-way merge", () => {
  // In the case where both moved one card, each side has counter 1, above the horizon of 0, and
  // the different actors break the tie, so the order is proven. The unstamped pair has nothing to
  // prove it with and ends as "mixed-legacy".
  it.each<[string, unknown, unknown, string]>([
    ["nothing but the view differs", { ...BASE, viewport: { x: 9, y: 0, zoom: 2 } }, BASE, "identical"],
    ["one side moved a card", edited("me", { a: { x: 5 } }), BASE, "one-sided"],
    ["each moved its card", edited("me", { a: { x: 5 } }), edited("you", { b: { x: 5 } }), "layout-only"],
    ["both moved one card", edited("me", { a: { x: 5 } }), edited("you", { a: { x: 6 } }), "layout-only"],
    [
      "one moved what the other removed",
      edited("me", { a: { x: 5 } }),
      edited("you", { a: null }),
      "overlapping-content",
    ],
    ["both moved one card, unstamped", canvas(card("a", 1)), canvas(card("a", 2)), "mixed-legacy"],
    ["a later version", { ...BASE, version: 2 }, BASE, "malformed-unsupported"],
    [
      "nesting without end",
      { ...BASE, deep: JSON.parse("[".repeat(1e5) + "]".repeat(1e5)) },
      BASE,
      "malformed-unsupported",
    ],
  ])("classifies: %s", (_, ours, theirs, classification) => {
    // The unstamped versions hold just one card. Against the usual base they would also count as
    // having removed b and c.
    const base = classification === "mixed-legacy" ? canvas(card("a")) : BASE;
    expect(classifyCanvasThreeWay(base, ours, theirs).classification).toBe(classification);
  });

  it("lets go of a node that one side removes while the other draws an arrow to it", () => {
    const bindings = {
      start: { nodeId: "a", side: "right", ratio: 0.5 },
      end: { nodeId: "c", side: "left", ratio: 0.5 },
    };
    const points = [0, 90].map((x) => ({ x, y: 0 }));
    const arrow = { ...card("arrow"), type: "arrow", props: { points, bindings } };
    // The arrow exists on this side only and is bound to card c, which the other side removes.
    const drawn = { ...BASE, nodes: [...BASE.nodes, arrow] };
    const removed = edited("b", { c: null });
    // The arrow must let go whichever side drew it.
    for (const result of [merged(drawn, removed), merged(removed, drawn)]) {
      // A conflict makes props false, so the expectation below fails for it too.
      const props = result.kind === "clean" && result.value.nodes.find(({ id }) => id === "arrow")?.props;
      // Only the binding to the removed card becomes null; the points and the other binding stay
      // as drawn.
      expect(props).toEqual({ points, bindings: { ...bindings, end: null } });
    }
  });

  it("lets the later move of one card win, and says so", () => {
    const first = edited("me", { a: { x: 5 } });
    // This device moved b first, which gave counter 1, so its move of a gets counter 2 and beats
    // the 1 of the other device.
    const second = edited("you", { a: { x: 7 } }, edited("you", { b: { x: 1 } }));
    expect(merged(first, second)).toMatchObject({
      kind: "clean",
      discardedLocalLayout: true,
      value: { nodes: [{ x: 7 }, { x: 1 }, {}] },
    });
    // With the sides swapped the same move wins, but now it is the local one, so no local layout
    // is lost.
    expect(merged(second, first)).toMatchObject({
      kind: "clean",
      discardedLocalLayout: false,
      value: { nodes: [{ x: 7 }, { x: 1 }, {}] },
    });
  });

  it("keeps a new title and a new place of one card", () => {
    // A new title gives no stamp, so this side counts as not having moved the card.
    const renamed = edited("me", { a: { props: { title: "Road" } } });
    const result = merged(renamed, edited("you", { a: { x: 50 } }));
    // The stamp travels with the layout it belongs to, hence the actor "you" on a card whose title
    // came from "me".
    expect(result).toMatchObject({
      classification: { classification: "disjoint-content" },
      value: { nodes: [{ id: "a", x: 50, props: { title: "Road" }, layoutStamp: { actor: "you" } }, {}, {}] },
    });
  });

  it("asks when both changed one text, and says where", () => {
    const result = merged(
      edited("me", { a: { props: { title: "x" } } }),
      edited("you", { a: { props: { title: "y" } } }),
    );
    expect(result).toMatchObject({
      kind: "conflict",
      reason: "concurrent Canvas content changes require review",
      classification: { overlappingContentPaths: ["/nodes/a/props/title"] },
    });
    // Both sides rearranged the same three cards in different ways, and neither sequence can be
    // kept without dropping the other.
    const orders = [canvas(card("b"), card("a"), card("c")), canvas(card("a"), card("c"), card("b"))];
    expect(merged(orders[0], orders[1])).toMatchObject({
      classification: { overlappingContentPaths: ["/nodes/@order"] },
    });
  });

  it("takes the server's layout only when told that it is the accepted one", () => {
    // The card lies at 0, 1 and 2 without any stamp, so both sides moved it and nothing tells
    // which move was later.
    const [base, ours, theirs] = [0, 1, 2].map((x) => canvas(card("a", x)));
    expect(merged(ours, theirs, {}, base)).toMatchObject({ kind: "conflict" });
    expect(merged(ours, theirs, { acceptedIncoming: true }, base)).toMatchObject({
      kind: "clean",
      discardedLocalLayout: true,
      value: { nodes: [{ x: 2 }] },
    });
  });

  it("lets a removal win over a move when asked to, and says whose move was lost", () => {
    const removed = edited("me", { a: null });
    // Without the option this is a conflict at "/nodes/a". With it card a goes, and the lost move
    // is reported as incoming because theirs made it; the move of b meets no other change and is
    // kept.
    const result = merged(removed, edited("you", { a: { x: 5 }, b: { x: 5 } }), { allowDeletionOverLayout: true });
    expect(result).toMatchObject({
      kind: "clean",
      discardedLocalLayout: false,
      discardedIncomingLayout: true,
      discardedDeletionLayout: true,
      value: { nodes: [{ id: "b", x: 5 }, { id: "c" }] },
    });
  });

  it("merges two cards put into one frame at the same time", () => {
    // The ancestor's frame is empty and each side adds one id to the same list, so both changes
    // have one path but still merge.
    const frame = (...childIds: string[]) =>
      canvas(card("a"), card("b"), { ...card("f"), type: "frame", props: { childIds } });
    expect(merged(frame("a"), frame("b"), {}, frame())).toMatchObject({
      kind: "clean",
      value: { nodes: [{}, {}, { props: { childIds: ["a", "b"] } }] },
    });
  });

  it("lets two devices move the two ends of one arrow", () => {
    const bindings = {
      start: { nodeId: "a", side: "right", ratio: 0.5 },
      end: { nodeId: "b", side: "left", ratio: 0.5 },
    };
    const arrow = { ...card("arrow"), type: "arrow", props: { bindings } };
    // Moving a card leaves the arrow's points behind, so arrows are routed again after each move,
    // before the stamps are set.
    const route = (board: CanvasDocument) => ({
      ...board,
      nodes: board.nodes.map((node) => (node.type === "arrow" ? routeArrowToBindings(node, board.nodes) : node)),
    });
    // The base is normalised before anything moves, so that the last expectation doesn't trip over
    // members that normalising would have filled in anyway.
    const base = route(normalizeCanvas(canvas(card("a"), card("b", 900), arrow)));
    const moved = (actor: string, id: string, y: number) => {
      const nodes = base.nodes.map((node) => (node.id === id ? { ...node, y } : node));
      return stampChangedCanvasLayouts(base, route({ ...base, nodes }), actor, []);
    };
    // Both devices changed the arrow's layout as well as their own card, so taking one side's
    // arrow whole would leave its other end at the old place.
    const result = merged(moved("me", "a", 100), moved("you", "b", 500), {}, base);
    if (result.kind !== "clean") throw new Error(result.reason);
    expect(result.value.nodes).toMatchObject([{ y: 100 }, { y: 500 }, { props: { bindings } }]);
    // Normalising finds nothing to change, so the merged canvas is already in the form that it
    // produces.
    expect(normalizeCanvas(result.value)).toEqual(result.value);
  });

  it("comes to the same canvas on both devices, and keeps every change that only one made", () => {
    // The option yields null for some cards, which means removal. An x from 1 to 9 and the titles
    // "x" and "y" differ from what the base cards have, so every other change is a real one.
    const change = fc.option(
      fc.oneof(
        fc.record({ x: fc.integer({ min: 1, max: 9 }) }),
        fc.constantFrom("x", "y").map((title) => ({ props: { title } })),
      ),
    );
    const changes = fc.dictionary(fc.constantFrom("a", "b", "c"), change);
    // The ids must be unique, since a duplicate would make the canvas unusable for a merge.
    const added = fc.uniqueArray(fc.constantFrom("n1", "n2", "n3"));
    fc.assert(
      fc.property(changes, changes, added, (mine, yours, ids) => {
        const ours = edited("me", mine);
        const theirs = edited("you", yours);
        // New cards go in front and on one side only, so the order of the result is tested as
        // well.
        const grown = { ...theirs, nodes: [...ids.map((id) => card(id)), ...theirs.nodes] };
        // The option lets a removal meet a move without a conflict, so that more of the random
        // pairs get as far as the comparison of values.
        const here = merged(ours, grown, { allowDeletionOverLayout: true });
        const there = merged(grown, ours, { allowDeletionOverLayout: true });
        expect(here.kind).toBe(there.kind);
        // Two different titles for one card, for example, are a conflict in both directions, and
        // then there are no values to compare.
        if (here.kind === "conflict" || there.kind === "conflict") return;
        expect(canonicalJson(here.value)).toBe(canonicalJson(there.value));
        const result = new Map(here.value.nodes.map((node) => [node.id, node]));
        // An added card comes out exactly as it went in, without a stamp.
        for (const id of ids) expect(result.get(id)).toEqual(card(id));
        for (const id of ["a", "b", "c"]) {
          // A card that the other side left alone must show this side's change. Removals are null
          // and skipped here.
          if (!(id in mine) && yours[id]) expect(result.get(id)).toMatchObject(yours[id]);
          if (!(id in yours) && mine[id]) expect(result.get(id)).toMatchObject(mine[id]);
        }
      }),
      { numRuns: 300 },
    );
  });
});
