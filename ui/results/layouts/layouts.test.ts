// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ViewRow } from "../contract/columns";
import { bentoSize, bentoSizeRule } from "./bento/size-rule";
import { moveCardWithKeys } from "./board/move-with-keys";
import { trimPreviewBlocks } from "./cards/card-preview";
import { extendedTo, only, toggled } from "./list/list-selection";
import { withWidth } from "./settings-menu/board-widths";

const row = (id: string, fields: object) => ({ id, title: id, tags: [], custom: {}, ...fields }) as unknown as ViewRow;

// Every row is asked about with the same 200, so sizes within a case differ only through the rows'
// values under the rule. 200 lies between the budgets 120 and 320, which fits the md expected
// where a value is missing.
it.each([
  ["a number ranks cards", "custom:Hours", [{ custom: { Hours: 1 } }, { custom: { Hours: 5 } }], ["sm", "xl"]],
  ["the first choice is the largest", "priority", [{ priority: "critical" }, { priority: "low" }], ["xl", "md"]],
  ["what has no value goes by what it shows", "custom:Hours", [{ custom: { Hours: 2 } }, {}], ["lg", "md"]],
  ["nobody has a value", "custom:Hours", [{}, {}], ["md", "md"]],
])("sizes cards: %s", (_, key, fields, sizes) => {
  const rows = fields.map((each, index) => row(`${index}`, each));
  const rule = bentoSizeRule(rows, key, {});
  expect(rows.map((each) => bentoSize(each, 200, rule))).toEqual(sizes);
});

// Empty divider blocks do not count towards the limit, an ellipsis appears only when some text is
// left and some is cut, and a limit of 0 leaves nothing at all.
it.each([
  ["<p>1</p><p>2</p><p>3</p>", 2, "12…"],
  ["<p>1</p><p>2</p>", 2, "12"],
  ['<div class="md-blank-line"></div><p>1</p><div class="md-blank-line"></div><p>2</p>', 2, "12"],
  ["<p>1</p>", 0, ""],
])("cuts the text of a card: %s to %i", (html, count, text) => {
  const container = document.createElement("div");
  container.innerHTML = html;
  trimPreviewBlocks(container, count);
  expect(container.textContent).toBe(text);
  // A blank line must not stay at the top; with no child left, the fallback lets the check pass.
  expect(container.firstElementChild?.className ?? "").toBe("");
  // A preview that is drawn again is cut again.
  trimPreviewBlocks(container, count);
  expect(container.textContent).toBe(text);
});

it("selects from where the selection began", () => {
  const order = ["a", "b", "c", "d"];
  // The range runs from the anchor c back to a, and c stays the anchor.
  const some = extendedTo(only("c"), "a", order);
  expect([[...some.ids], some.primary, some.anchor]).toEqual([["a", "b", "c"], "a", "c"]);
  // From that same anchor the range now runs forwards, so a and b drop out.
  expect([...extendedTo(some, "d", order).ids]).toEqual(["c", "d"]);
  const fewer = toggled(some, "a", order);
  expect([[...fewer.ids], fewer.primary]).toEqual([["b", "c"], "c"]);
});

it("takes the other limit along when one passes it", () => {
  const widths = { autoFitColumns: true, minCardWidth: 200, maxCardWidth: 300, cardWidth: 280 };
  // A minimum of 400 passes the maximum of 300 and lifts it; a maximum of 150 pulls the minimum
  // down from 200.
  expect(withWidth(widths, "minCardWidth", 400)).toMatchObject({ minCardWidth: 400, maxCardWidth: 400 });
  expect(withWidth(widths, "maxCardWidth", 150)).toMatchObject({ minCardWidth: 150, maxCardWidth: 150 });
});

it("moves a card on from the folder that it is still on its way to", async () => {
  const column = (key: string, cards = "") =>
    `<section class="quimbel-search-board-col" data-group-key="${key}">${cards}</section>`;
  const card = '<div class="quimbel-search-card" data-id="plan" data-card-draggable="true"></div>';
  document.body.innerHTML = `<div>${column("a", card)}${column("b")}${column("c")}</div>`;
  const moves: string[] = [];
  let arrive = (_: boolean) => {};
  // The callback answers with a promise that stays open until arrive is called, and leaves the
  // card's element in column a.
  moveCardWithKeys(document.body.firstElementChild as HTMLElement, (_, key) => {
    moves.push(key);
    return new Promise((resolve) => {
      arrive = resolve;
    });
  });
  const right = { key: "ArrowRight", ctrlKey: true, shiftKey: true, bubbles: true };
  for (let press = 0; press < 2; press += 1) {
    document.querySelector(".quimbel-search-card")?.dispatchEvent(new KeyboardEvent("keydown", right));
  }
  // The second press waits while the first move is open, then goes on from b to c.
  expect(moves).toEqual(["b"]);
  arrive(true);
  await expect.poll(() => moves).toEqual(["b", "c"]);
});
