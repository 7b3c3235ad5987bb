/*
 * Checks how links between notes become lines between the cards of a canvas: which cards a link
 * joins, how counts, directions and the limit come out, and what path a line takes. Small builders
 * make bare nodes and links, and derive passes them on through a plain Map keyed by subject. The
 * last test runs LinkNeighborhoods against a fake vault and records the order in which notes are
 * read.
 */
import { describe, expect, it } from "vitest";
import type { LinkNeighborhood, LinkNeighborhoodItem } from "../../../ui/vault/data-layer/operations/links";
import type { VaultIndexChangeEvent } from "../../../ui/vault/index/changes";
import { connectionCurve, nodeBoundaryPointToward } from "./connection-geometry";
import { canvasSubjectKey, deriveCanvasLinkConnections } from "./derive-link-connections";
import { LinkNeighborhoods } from "./link-neighborhoods";
import { canvasLinkSubject, type LinkableNode } from "./link-subjects";

const card = (id: string, noteId: string, x = 0): LinkableNode => ({
  id,
  type: "item-card",
  x,
  y: 0,
  width: 100,
  height: 100,
  props: { target: { kind: "meta", id: noteId } },
});

const block = (id: string, noteId: string, blockId: string, x = 0): LinkableNode => ({
  ...card(id, noteId, x),
  type: "block-card",
  props: { target: { kind: "block", id: noteId, blockId } },
});

const link = (noteId: string, count = 1, blockId = "", type = "wikilink") =>
  ({
    note: { id: noteId },
    fragment: blockId ? { kind: "block", ref: blockId } : { kind: "note" },
    count,
    types: [type],
    sourceLines: [],
  }) as unknown as LinkNeighborhoodItem;

/** The links of each card's subject, by the card's id. */
function derive(
  nodes: readonly LinkableNode[],
  links: Record<string, readonly LinkNeighborhoodItem[]>,
  limit?: number,
) {
  // Links are given by card id but looked up by subject, so when two cards show the same note, the
  // entry of the later one wins.
  const lookup = new Map(
    nodes.map((node) => [
      canvasSubjectKey(canvasLinkSubject(node)!),
      { outgoing: { items: links[node.id!] ?? [], total: 0, truncated: false } },
    ]),
  );
  return deriveCanvasLinkConnections(nodes, lookup, limit === undefined ? {} : { limit });
}

describe("connections between cards", () => {
  it("joins two cards once, whichever of their notes links", () => {
    const { connections } = derive([card("b", "B"), card("a", "A")], {
      a: [link("B", 2)],
      b: [link("A", 1, "", "transclusion")],
    });
    // By id a comes before b, so a is the source although b is listed first. The counts 2 and 1
    // add up to 3, and each direction sets its own flag.
    expect(connections).toEqual([
      {
        id: "wikilink:a:b",
        kind: "wikilink",
        sourceNodeId: "a",
        targetNodeId: "b",
        count: 3,
        forward: true,
        reverse: true,
        types: ["transclusion", "wikilink"],
      },
    ]);
  });

  it("draws the links of a block from its own card, and joins the block to its note", () => {
    const { connections } = derive([card("a", "A"), block("a2", "A", "x"), card("b", "B")], {
      a: [link("B", 3)],
      a2: [link("B", 2)],
    });
    // The 3 links of note A include the 2 inside its block, so 3 - 2 = 1 is left for card a.
    expect(connections.map(({ id, count, forward }) => [id, count, forward])).toEqual([
      ["origin:a2:a", 1, false],
      ["wikilink:a:b", 1, true],
      ["wikilink:a2:b", 2, true],
    ]);
  });

  // All cards are equally large, so only x matters: 200 beats 900, while 200 and -200 tie and the
  // id decides.
  it.each([
    [
      "the nearest card of the note",
      [card("a", "A"), card("far", "B", 900), card("near", "B", 200)],
      link("B"),
      "near",
    ],
    ["the first of equally near ones", [card("a", "A"), card("z", "B", 200), card("m", "B", -200)], link("B"), "m"],
    ["the card of a block", [card("a", "A"), card("b", "B"), block("x", "B", "k", 900)], link("B", 1, "k"), "x"],
    ["the note where the block has none", [card("a", "A"), card("b", "B")], link("B", 1, "k"), "b"],
  ])("leads to %s", (_, nodes, item, target) => {
    const { connections } = derive(nodes, { a: [item] });
    // A block card next to a card of its note also yields an origin line, which is not what these
    // cases are about.
    const wikilinks = connections.filter(({ kind }) => kind === "wikilink");
    // Which end is the source depends on the order of ids, not on who links, so both pairs are
    // sorted first.
    expect(wikilinks.map(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId].sort())).toEqual([
      ["a", target].sort(),
    ]);
  });

  it("tells how many there are when it shows none, and joins no card to itself", () => {
    const nodes = [card("a", "A"), card("b", "B")];
    // The link from A to A finds no card but its own and is dropped; the limit shortens the list,
    // not the total.
    expect(derive(nodes, { a: [link("B"), link("A")] }, 0)).toEqual({ connections: [], total: 1, truncated: true });
  });
});

describe("the curve of a connection", () => {
  const box = { x: 0, y: 0, width: 100, height: 50 };

  // The middle of the box is (50, 25). A point right there gives no direction, and the top edge is
  // expected.
  it.each([
    ["beside", { x: 300, y: 25 }, { x: 100, y: 25 }],
    ["below", { x: 50, y: 400 }, { x: 50, y: 50 }],
    ["on its centre", { x: 50, y: 25 }, { x: 50, y: 0 }],
  ])("leaves a node towards a point %s", (_, point, expected) => {
    expect(nodeBoundaryPointToward(box, point)).toEqual(expected);
  });

  it("runs sideways between cards side by side, and down between cards one above the other", () => {
    // The facing edges lie at x 100 and 200, with both control points halfway at 150.
    expect(connectionCurve(box, { ...box, x: 200 }).path).toBe("M 100 25 C 150 25 150 25 200 25");
    expect(connectionCurve(box, { ...box, y: 150 }).path).toBe("M 50 50 C 50 100 50 100 50 150");
  });
});

it("reads again only the links of a note whose text changed, and all when one got another name", async () => {
  const asked: string[] = [];
  // Holds the latest listener only, so an event is taken in once however often settled has
  // subscribed.
  let tell: (event: VaultIndexChangeEvent) => void = () => {};
  const links = new LinkNeighborhoods({
    getLinkNeighborhood: async ({ noteId }) => {
      asked.push(noteId);
      return { outgoing: { items: [], total: 0, truncated: false } } as unknown as LinkNeighborhood;
    },
    onVaultChange: (listener) => {
      tell = listener;
      return () => {};
    },
  });
  const update = (id: string, changedKeys: readonly string[]) =>
    ({ indexChanged: true, fullReset: false, changes: [{ kind: "updated", id, changedKeys }], files: [] }) as never;
  // Has to be called before show or tell: nothing is read without a listener, and the listener is
  // what reports the end of a pass.
  const settled = () => new Promise<void>((resolve) => links.subscribe(resolve));
  let next = settled();
  links.show([
    { kind: "note", noteId: "a" },
    { kind: "note", noteId: "b" },
  ]);
  await next;
  next = settled();
  tell(update("b", ["updated"]));
  await next;
  next = settled();
  tell(update("elsewhere", ["title"]));
  await next;
  // First both notes, then b alone for its text, then both again, because a title changed on a
  // note that isn't even shown.
  expect(asked).toEqual(["a", "b", "b", "a", "b"]);
});
