/*
 * Checks the sentence that describePageDifferences builds for two versions of one handwritten
 * page. Each row overrides parts of a shared page with a single stroke, once for ours and once for
 * theirs, and names the expected words.
 */
import { expect, it } from "vitest";
import { createEmptyInkSheet } from "../records/ink/ink-document";
import type { InkSheet } from "../records/ink/types";
import { describePageDifferences } from "./compare-pages";

const placement = {
  id: "s",
  orderKey: "a",
  owner: { kind: "word", id: "w" },
  styleId: "pen",
  tool: "pen",
  translation: { x: 0, y: 0 },
} as InkSheet["placements"][string];
const page: InkSheet = {
  ...createEmptyInkSheet({ id: "n", paragraphId: "p", styleId: "pen" }),
  placements: { s: placement },
};
const link = (url: string) => ({ l: { id: "l", strokeIds: ["s"], target: { kind: "url" as const, url } } });

// In the third row the placement is the same on both sides: the stroke counts because the style
// behind its styleId differs. In the fourth, only theirs has the link, which counts like a changed
// one.
it.each<[string | null, Partial<InkSheet>, Partial<InkSheet>]>([
  [null, {}, {}],
  ["the paper", { page: { ...page.page, ruling: "grid" } }, {}],
  ["the look of 1 stroke", { styles: { pen: { ...page.styles["pen"]!, opacity: 0.5 } } }, {}],
  [
    "where words and drawings stand and 1 link",
    { placements: { s: { ...placement, orderKey: "b" } } },
    { links: link("b") },
  ],
  ["1 link", { links: link("a") }, { links: link("b") }],
])("says what differs but for strokes: %s", (text, ours, theirs) => {
  const said = describePageDifferences({ ...page, ...ours }, { ...page, ...theirs });
  // A null text stays null here, so the first row expects no sentence at all.
  expect(said).toBe(text && `What differs: ${text}.`);
});
