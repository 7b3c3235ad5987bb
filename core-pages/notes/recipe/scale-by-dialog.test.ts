// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { RecipeView } from "../../../ui/vault/meals/contracts/recipe-view";
import { followScaledLine } from "./scale-by-dialog";

/**
 * Has just what `followScaledLine` reads, the names in their order; the cast stands for the rest
 * of a view.
 */
const recipeOf = (...names: string[]) =>
  ({ components: [{ heading: null, lines: names.map((name) => ({ line: { name } })) }] }) as unknown as RecipeView;

it.each([
  ["an ingredient comes before it", ["sugar", "milk", "flour"], 2],
  ["another one of its name is farther away", ["flour", "salt", "sugar", "milk", "flour"], 0],
  ["it gets another name", ["milk", "rye flour"], 1],
  ["it is taken out", ["milk"], null],
  ["it is taken out, and others come", ["milk", "sugar", "salt"], null],
])("scales a recipe by the same ingredient when %s", (_, names, line) => {
  const choice = { line: 1, quantity: 750, unit: "g" };
  const followed = followScaledLine(choice, recipeOf("milk", "flour"), recipeOf(...names));
  expect(followed?.line ?? null).toBe(line);
});
