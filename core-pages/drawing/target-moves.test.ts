import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import { expect, it } from "vitest";
import { toStoredItemCard } from "../../ui/records/item-card/item-card";
import type { DrawingComponent } from "../../ui/vault/drawing/component";
import { TargetMoves } from "./target-moves";

const component = {
  newElementWith: (element: object, changes: object) => ({ ...element, ...changes }),
} as unknown as Pick<DrawingComponent, "newElementWith">;

it("leads cards that undo has brought back to where their files are now", () => {
  const moves = new TargetMoves();
  const cards = ["a.png", "c.png"].map((path) => ({
    type: "embeddable",
    customData: { quimbelItemCard: toStoredItemCard({ target: { kind: "asset", path } }) },
  })) as unknown as ExcalidrawElement[];
  const shown = () =>
    moves.follow(component, cards).map(({ customData }) => customData?.["quimbelItemCard"].target.path);
  expect(moves.follow(component, cards)).toBe(cards);
  moves.add("a.png", "b.png");
  moves.add("b.png", "sea/b.png");
  expect(shown()).toEqual(["sea/b.png", "c.png"]);
  moves.add("sea/b.png", "a.png");
  expect(shown()).toEqual(["a.png", "c.png"]);
  moves.add("a.png", "d.png");
  moves.forget({ kind: "asset", path: "a.png" });
  expect(shown()).toEqual(["a.png", "c.png"]);
});
