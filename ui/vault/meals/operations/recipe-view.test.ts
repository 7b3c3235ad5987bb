/*
 * Checks how a recipe is shown for other servings or units and how that view is saved as a copy.
 * Each test writes small notes into its own vault, asks for a view or a copy by id and compares
 * amounts, warnings and files. The source note must stay as it was, whatever is shown or saved.
 */
import { afterEach, expect, it } from "vitest";
import { openTestVault, type TestVault } from "../../data-layer/test-vault";

let vault: TestVault;
// The variable is shared by all tests here, so each has to open its own vault before this closes
// it.
afterEach(() => vault.data.shutdown());

/**
 * The lines differ on purpose: one with a checkbox, one with a bare count, one in cups and one
 * without an amount. Only the preparation time is given, and the cooking history must not reach a
 * copy.
 */
const PANCAKES = `---
id: p
type: recipe
title: Pancakes
servings: 4
prepTime: 10
lastCooked: 2026-04-01
timesCooked: 3
tags: [sweet]
---

Thin ones.

## Ingredients

- [ ] 200 g flour
- 2 eggs
- 1 cup milk
- salt

## Method

1. Bake at 350 °F.
`;

it("shows a recipe for other servings, and leaves its text alone", async () => {
  vault = await openTestVault({ "Pancakes.md": PANCAKES });
  const { data, text } = vault;
  const view = await data.getRecipeView("p", { servings: 8 });
  // 8 servings instead of 4 double each amount. The cup of milk is also shown in millilitres, and
  // salt has nothing to scale.
  expect(view.components[0]!.lines.map((line) => [line.text, line.scaled])).toEqual([
    ["400 g flour", true],
    ["4 eggs", true],
    ["475 ml milk", true],
    ["salt", false],
  ]);
  expect(view).toMatchObject({ factor: 2, targetServings: 8, totalTime: 10, totalTimeLabel: "10 min", warnings: [] });
  // The step's text keeps its Fahrenheit in the view, whereas the saved copy further down has
  // Celsius.
  expect(view.steps[0]!.text).toBe("Bake at 350 °F.");

  const byEggs = await data.getRecipeView("p", { scaleBy: { line: 1, quantity: 3 }, servings: 8 });
  expect(byEggs).toMatchObject({ factor: 1.5, targetServings: 6, scaleBy: { line: 1, quantity: 3, unit: null } });
  expect(await text("Pancakes.md")).toBe(PANCAKES);
});

it.each([
  [
    "a line that is gone",
    "servings: 4",
    { scaleBy: { line: 9, quantity: 1 } },
    "That ingredient line no longer exists.",
  ],
  [
    "a line without an amount",
    "servings: 4",
    { scaleBy: { line: 1, quantity: 1 } },
    '"salt" has no quantity to scale from.',
  ],
  ["no servings", "cuisine: x", { servings: 8 }, "This recipe has no servings, so it cannot be scaled."],
])("says why it can't be scaled: %s", async (_, header, options, warning) => {
  const body = "## Ingredients\n\n- 1 egg\n- salt\n";
  vault = await openTestVault({ "A.md": `---\nid: a\ntype: recipe\ntitle: A\n${header}\n---\n${body}` });
  const view = await vault.data.getRecipeView("a", options);
  // A recipe that can't be scaled is still shown, at factor 1 and with exactly one warning, rather
  // than failing.
  expect([view.factor, view.warnings]).toEqual([1, [warning]]);
});

it("rounds an amount once it is scaled, and says when units aren't the recipe's own", async () => {
  const body = "## Ingredients\n\n- 2 g malt\n- 100 g flour\n- 1 400 g tin tomatoes\n- 1 200 ml milk\n";
  vault = await openTestVault({ "sweet/A.md": `---\nid: a\ntype: recipe\ntitle: A\nservings: 1\n---\n${body}` });
  const { data } = vault;
  const textsOf = ({ components }: Awaited<ReturnType<typeof data.getRecipeView>>) =>
    components.flatMap(({ lines }) => lines.map(({ text }) => text));
  const one = await data.getRecipeView("a", { unitSystem: "imperial" });
  // 2 g are about 0.07 oz and 100 g about 3.5 oz. The size of a tin is part of what is bought, so
  // its 400 g stay in grams.
  expect(textsOf(one)).toEqual(["0.07 oz malt", "3½ oz flour", "1 400 g tin tomatoes", "1 200 ml milk"]);
  const ten = await data.getRecipeView("a", { unitSystem: "imperial", servings: 10 });
  // Ten times 2 g are 20 g, about 0.7 oz, shown as ⅔. Ten times 100 g are about 2.2 lb, shown as
  // 2¼. The tins are counted up to 10 at the same size, and the "1 200 ml" line is neither scaled
  // nor converted.
  expect(textsOf(ten)).toEqual(["⅔ oz malt", "2¼ lb flour", "10 400 g tin tomatoes", "1 200 ml milk"]);
  expect(ten.components[0]!.lines.map(({ scaled }) => scaled)).toEqual([true, true, true, false]);
  // Scaling alone doesn't count as converting.
  expect([one.isConverted, (await data.getRecipeView("a", { servings: 10 })).isConverted]).toEqual([true, false]);
  const { title } = await data.saveScaledRecipeCopy("a", { unitSystem: "imperial", servings: 10 });
  expect(await vault.text(`sweet/${title}.md`)).toContain("- ⅔ oz malt\n- 2¼ lb flour\n");
});

it("saves what the view shows as a recipe of its own", async () => {
  vault = await openTestVault({ "sweet/Pancakes.md": PANCAKES });
  const { data, text } = vault;
  const copy = await data.saveScaledRecipeCopy("p", { servings: 8 });
  expect(copy).toMatchObject({ title: "Pancakes (8 servings)", changed: true });
  const written = await text("sweet/Pancakes (8 servings).md");
  // The checkbox of the flour line survives although its amount is rewritten.
  expect(written).toContain("- [ ] 400 g flour\n- 4 eggs\n- 475 ml milk\n- salt\n");
  expect(written).toContain("Bake at 180°C.");
  expect(written).toMatch(/servings: 8\n/);
  expect(written).toContain("scaledFrom: p");
  // This covers both the last date and the count of the source, as the copy has not been cooked
  // yet.
  expect(written).not.toMatch(/Cooked/);
  expect(await text("sweet/Pancakes.md")).toBe(PANCAKES);

  // The copy is in metric units already and no servings are asked for, so nothing changes. The new
  // title then says "(copy)" instead of naming servings.
  const plain = await data.saveScaledRecipeCopy(copy.id, { unitSystem: "metric" });
  expect(plain).toMatchObject({ title: "Pancakes (8 servings) (copy)", changed: false });
  await expect(data.saveScaledRecipeCopy("gone")).rejects.toThrow("Recipe not found: gone");
});

it("keeps the pictures of a private recipe in its copy, and keeps that private too", async () => {
  const body = "![](img/soup.jpg)\n\n## Ingredients\n\n- 2 onions\n";
  vault = await openTestVault({
    "Soup.md": `---\nid: s\ntype: recipe\ntitle: Soup\nprivate: true\nservings: 2\n---\n${body}`,
    "img/soup.jpg": "x",
  });
  const { id } = await vault.data.saveScaledRecipeCopy("s", { servings: 4 });
  expect(vault.data.getFile(id)?.private).toBe(true);
  // The source lies at the top of the vault and its copy in the recipes folder, so the picture's
  // relative path has to gain a step up to keep working.
  expect(await vault.text("recipes/Soup (4 servings).md")).toContain("![](../img/soup.jpg)");
});
