/*
 * Checks the import of recipes from structured page data, first the single readers and then the
 * whole way into a vault. The reader tests work on plain values, while the last one opens a vault,
 * imports a page and reads the note back. That test also turns a draft into metric units and back
 * to show that the page's wording survives.
 */
import { afterEach, describe, expect, it } from "vitest";
import { openTestVault, type TestVault } from "../../../data-layer/test-vault";
import { normaliseRecipeImportDraft, recipeDraftToNote } from "./import-recipe";
import {
  buildRecipeImportDraft,
  findRecipeObject,
  flattenRecipeInstructions,
  parseRecipeYield,
} from "./structured-recipe";

/**
 * The type is a list with a full address in it, so finding this recipe covers both ways of writing
 * a type at once.
 */
const recipe = { "@type": ["Thing", "https://schema.org/Recipe"], name: "Soup" };
/**
 * Wraps the recipe in as many pages as the depth says, to reach the search limit exactly.
 */
const nested = (depth: number): unknown =>
  depth === 0 ? recipe : { "@type": "WebPage", mainEntity: nested(depth - 1) };

it("finds the recipe of a page", () => {
  expect(findRecipeObject([{ "@graph": [{ "@type": "WebPage" }, recipe] }])).toBe(recipe);
  // Four levels down is the last depth that is searched; at five the recipe is never looked at.
  expect(findRecipeObject(nested(4))).toBe(recipe);
  expect(findRecipeObject(nested(5))).toBeNull();
  expect(findRecipeObject({ "@type": "RecipeCollection" })).toBeNull();
});

// The cases cover the upper end of a range, a zero that is passed over for the next entry, a
// leading "x" that is no unit, and a bare number that wins over the fuller text behind it.
it.each([
  ["Serves 4", 4, null],
  ["4-6 servings", 6, null],
  [["0", "Makes 12 muffins"], 12, "muffins"],
  ["2 x loaves", 2, "loaves"],
  [["4", "4 servings"], 4, null],
  ["plenty", null, null],
])("reads how much it makes: %s", (text, servings, yieldUnit) => {
  expect(parseRecipeYield(text)).toEqual({ servings, yieldUnit });
});

it("takes steps out of sections, lists and marked-up text", () => {
  const sauce = { "@type": "HowToSection", name: "Sauce", itemListElement: [{ "@type": "HowToStep", text: "Stir." }] };
  const list = {
    "@type": "ItemList",
    itemListElement: [{ "@type": "HowToStep", itemListElement: [{ text: "Chop." }] }],
  };
  // The step has no text of its own, so its words come from the list below it.
  expect(flattenRecipeInstructions(list)).toEqual([{ text: "Chop.", group: null }]);
  // The section's name groups its own steps only. The marked-up string after it is split at its
  // paragraphs, loses its number and has no group.
  expect(flattenRecipeInstructions([sauce, "<p>1. Heat to 180&deg;C.</p><p>Bake &amp; serve</p>"])).toEqual([
    { text: "Stir.", group: "Sauce" },
    { text: "Heat to 180°C.", group: null },
    { text: "Bake & serve", group: null },
  ]);
});

describe("a recipe of a page", () => {
  let vault: TestVault;
  // Each test in this block has to open a vault, since this shuts one down after it.
  afterEach(() => vault.data.shutdown());

  const page = {
    ...recipe,
    recipeYield: "4 servings",
    prepTime: "PT10M",
    cookTime: "PT20M",
    totalTime: "PT30M",
    keywords: "Easy, Crème brûlée",
    recipeIngredient: ["1 cup &frac12; fat milk", "1 cup flour (optional)", "salt"],
    recipeInstructions: [{ "@type": "HowToStep", text: "Bake at 350°F." }],
    author: [{ name: "Ann" }, { name: "Bo" }],
  };

  it("is created in the person's own units, and gives its own wording back", async () => {
    vault = await openTestVault();
    const { data, text } = vault;
    const payload = {
      kind: "schema-org",
      objects: [page],
      source: { url: "https://a.example/soup", site: "A" },
    } as const;
    const id = await data.importRecipe(payload);
    const note = (await data.get(id))!;
    expect(note.customProperties).toMatchObject({ servings: 4, prepTime: 10, cookTime: 20, sourceAuthor: "Ann, Bo" });
    // 10 and 20 minutes already make the 30 of the page, so the total isn't stored.
    expect(note.customProperties).not.toHaveProperty("totalTime");
    expect(note.tags).toEqual(["easy", "creme-brulee"]);
    expect(await text("recipes/Soup.md")).toContain(
      "- 235 ml flour (optional)\n- salt\n\n## Method\n\n1. Bake at 180°C.\n",
    );

    // 12 hours 30 minutes are 750 minutes, far more than 10 and 20 together, so this total is
    // kept.
    const slow = recipeDraftToNote(buildRecipeImportDraft({ ...page, totalTime: "PT12H30M" }));
    expect(slow.fields).toMatchObject({ prepTime: 10, cookTime: 20, totalTime: 750 });

    const draft = buildRecipeImportDraft(page);
    const units = { target: "metric", source: "us" } as const;
    const converted = normaliseRecipeImportDraft(draft, { ...units, normaliseUnits: true });
    expect(converted).toMatchObject({ methodNormalised: true, steps: [{ text: "Bake at 180°C." }] });
    // Equality with the untouched draft proves that switching the units off restores texts, parsed
    // lines and flags alike.
    expect(normaliseRecipeImportDraft(converted, { ...units, normaliseUnits: false })).toEqual(draft);
    expect(() => data.previewRecipeImport({ kind: "schema-org", objects: [{}] })).toThrow("No structured recipe");
  });
});
