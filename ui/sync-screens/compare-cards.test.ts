/*
 * Feeds compareCards pairs of canvases written as JSON text and checks which cards it lists, which
 * it merely counts, and when it calls the list cut. The cards come from one builder, so a case
 * differs only in props and x.
 */
import { expect, it } from "vitest";
import { compareCards } from "./compare-cards";

const card = (id: string, props: object, x = 0) => ({ id, type: "item-card", x, y: 0, width: 1, height: 1, props });
const canvas = (...nodes: object[]) => JSON.stringify({ version: 1, nodes, edges: [], viewport: {} });
const titleOf = (id: string) => ({ road: "Road", sea: "Sea" })[id] ?? null;

it("tells what differs between two canvases by what people read on their cards", () => {
  const to = (id: string) => ({ target: { kind: "meta", id } });
  const map = (text: string) => ({ root: { text, children: [{ text: "Leaf" }] } });
  const ours = canvas(
    card("1", to("road")),
    card("2", map("Old")),
    card("3", { text: "Same" }),
    card("4", { text: "Here" }),
  );
  // Card 2 has both another text and another x, so it is listed and also counted in moved. Card 3
  // says the same in another colour, which only raises restyled. Card 5 leads to an id that
  // titleOf doesn't know, hence "A note".
  const theirs = canvas(
    card("1", to("sea")),
    card("2", map("New"), 50),
    card("3", { text: "Same", backgroundColor: "red" }),
    card("5", to("gone")),
  );
  expect(compareCards(ours, theirs, titleOf)).toEqual({
    differences: [
      { ours: "Road", theirs: "Sea" },
      { ours: "Old\nLeaf", theirs: "New\nLeaf" },
      { ours: "Here", theirs: null },
      { ours: null, theirs: "A note" },
    ],
    moved: 1,
    restyled: 1,
    isCut: false,
  });
  // A lone brace is no JSON, and one unreadable side is enough for null.
  expect(compareCards(ours, "{", titleOf)).toBeNull();
});

it("shows what differs far down on a long card", () => {
  // 1000 lines of 5 characters put the first difference at 5000, past the 4000 that are told of
  // one card, so the common lines before it are left out.
  const long = (end: string) => canvas(card("1", { text: `${"Line\n".repeat(1000)}${end}` }));
  expect(compareCards(long("one"), long("two"), titleOf)).toMatchObject({
    differences: [{ ours: "one", theirs: "two" }],
    restyled: 0,
    isCut: true,
  });
});
