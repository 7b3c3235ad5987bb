/*
 * Tests the meal tools against a small fake vault: the checks on a meal plan, the planning itself,
 * the list of recipes and the question whether an import may skip the confirmation. The notes are
 * shared and read-only, while kitchen() builds a new context with its own record of planned meals
 * for each call, so the cases don't affect one another. The preview of an import runs the real
 * function, so those cases cover the making of the draft too.
 */
import { expect, it } from "vitest";
import type { AssistantData, AssistantToolContext } from "../../../../ui/ai/assistant/contracts";
import { joinToolAnswer } from "../../../../ui/ai/assistant/withhold-notes";
import type { MealSummary } from "../../../../ui/records/meals/meal-summary";
import type { MealInput } from "../../../../ui/vault/meals/contracts/meals";
import type { RecipeImportPayload } from "../../../../ui/vault/meals/contracts/recipe-draft";
import { previewRecipeImport } from "../../../../ui/vault/meals/operations/recipe-import/import-recipe";
import { importRecipe } from "./import-recipe";
import { planMeals, prepareMealPlan } from "./plan-meals";
import { MEAL_READ_TOOLS } from "./reading";

const recipe = (id: string, title: string, mealPlanning: MealSummary, more = {}) => {
  return { id, title, type: "recipe", tags: [], mealPlanning, ...more };
};
/**
 * The order counts: getRecipes below takes the first three, so another public recipe has to go
 * before the private one and the slice has to grow with it.
 */
const notes = [
  recipe("soup", "Soup", { servings: 4, totalMinutes: 25, timesCooked: 2, lastCooked: "2026-05-01" }),
  recipe("stew", "Stew", { totalMinutes: 95 }),
  recipe("salad", "Salad", {}),
  recipe("secret", "Secret", { totalMinutes: 5 }, { private: true }),
  { id: "monday", title: "2026-06-01 Dinner · Soup", type: "meal", mealPlanning: { mealRecipeId: "soup" } },
];

/**
 * The kind of workspace is the one thing a test can vary; "shared" serves to show that planning is
 * refused there.
 */
function kitchen(kind = "personal") {
  const planned: MealInput[] = [];
  const data = {
    getMetaById: (id: string) => notes.find((note) => note.id === id) ?? null,
    resolveTitle: (title: string) => notes.find((note) => note.title === title)?.id ?? null,
    defaultFolder: () => "recipes",
    isShared: () => false,
    findFolderForNew: (folder: string) => folder,
    search: async () => ({ results: notes.filter(({ type }) => type === "recipe"), total: 4 }),
    meals: {
      // The private one isn't among them.
      getRecipes: () => new Map(notes.slice(0, 3).map((note) => [note.id, note])),
      // Takes the dinner of 2026-06-01, which makes that slot the occupied one in the planning
      // test.
      listMeals: () => [{ id: "monday", date: "2026-06-01", slot: "Dinner", recipeTitle: "Soup", label: "Soup" }],
      previewRecipeImport: (payload: RecipeImportPayload) => previewRecipeImport({ settings: undefined }, payload),
      // push returns the new length, so the ids run meal-1, meal-2, and the inputs stay in
      // `planned` for the test to compare.
      planMeal: async (meal: MealInput) => `meal-${planned.push(meal)}`,
    },
  } as unknown as AssistantData;
  const context = { data, workspaceContext: { kind }, sessionId: "tab" } as AssistantToolContext;
  return { context, planned };
}

const day = { date: "2026-06-02", slot: "dinner" };

// Each message is matched as a part of the error. 2026-02-30 has the right form but is no day of
// the calendar. A null recipe_id and a blank text both count as not given, which leaves none
// instead of one. The last row names an id that exists, but belongs to a recipe and not to a meal.
it.each([
  [[], "items must be a non-empty array."],
  [[{ ...day, date: "2026-02-30", text: "Out" }], "items[0]: date must be YYYY-MM-DD."],
  [
    [
      { ...day, text: "Out" },
      { ...day, recipe_id: "soup", text: "Out" },
    ],
    "items[1]: give exactly one of",
  ],
  [[{ ...day, recipe_id: null, text: " " }], "items[0]: give exactly one of"],
  [[{ ...day, recipe_id: "soup", servings: -2 }], "items[0]: servings must be a positive number."],
  [[{ ...day, recipe_title: " Pie" }], 'items[0]: no recipe titled " Pie".'],
  [[{ ...day, leftovers_of: "soup" }], "items[0]: leftovers_of must be the id of an existing meal"],
])("tells the model what is wrong with a plan: %j", (items, message) => {
  expect(() => prepareMealPlan({ items }, kitchen().context)).toThrow(message);
});

it("plans meals in free slots only", async () => {
  const { context, planned } = kitchen();
  // Two of the four are skipped. The first meets Monday's dinner, which was there before. The
  // third meets the soup that the second has just planned in the same call, although one says
  // "Dinner" and the other "dinner".
  const items = [
    { ...day, date: "2026-06-01", text: "Out" },
    { ...day, recipe_title: "Soup" },
    { ...day, slot: "Dinner", text: "Pizza" },
    { ...day, slot: "lunch", leftovers_of: "monday" },
  ];
  expect(joinToolAnswer(await planMeals.execute({ items }, context)).content).toBe(
    "Planned 2 meals:\n- 2026-06-02 dinner: Soup (meal meal-1)\n- 2026-06-02 lunch: Leftovers of Soup (meal meal-2)\n" +
      "Skipped 2 because the slot already had a meal — ask the user before replacing anything:\n" +
      "- 2026-06-01 dinner: Out (slot already has Soup)\n- 2026-06-02 Dinner: Pizza (slot already has Soup)",
  );
  // The 4 servings weren't in the input; they come from the recipe for soup. The leftovers get no
  // servings.
  expect(planned).toEqual([
    { ...day, recipeId: "soup", servings: 4 },
    { ...day, slot: "lunch", leftoversOf: "monday" },
  ]);
  await expect(planMeals.execute({ items }, kitchen("shared").context)).rejects.toThrow("personal vault only");
});

// Of the three public recipes, 30 minutes lets soup (25) in and keeps stew (95) out; salad has no
// total time and is counted in the last sentence. Stew and salad were never cooked, hence "of 2",
// and a limit of 0 still lists one.
it.each([
  [
    { max_minutes: 30 },
    "Recipes (1):\n- Soup (id soup) · 4 servings · 25 min · last cooked 2026-05-01 (2×)\n1 recipe without a total time left out of the time filter.",
  ],
  [{ never_cooked: true, limit: 0 }, "Recipes (1 of 2):\n- Salad (id salad) · never cooked"],
  [{ max_minutes: 0 }, "No recipes match those filters."],
])("lists the recipes that one asks for: %j", async (input, text) => {
  // Picks the tool by its place, so the list of recipes has to stay second in MEAL_READ_TOOLS.
  const [, listRecipes] = MEAL_READ_TOOLS;
  expect(joinToolAnswer(await listRecipes!.execute(input, kitchen().context)).content).toBe(text);
});

// The vault is the same in each row, so the outcome depends on the recipe and its source alone.
// The two source rows differ in the ending: the .png is shown as a picture, the page is a link.
// The last address has no "//", so it shows that the search for slashes isn't enough.
it.each([
  ["no address", {}, {}, true],
  ["a source, which is only a link", {}, { url: "https://a.example/soup" }, true],
  ["a source that is shown as a picture", {}, { url: "https://a.example/secret.png" }, false],
  ["an image", { image: "https://a.example/?secret" }, {}, false],
  ["a picture without slashes among the words", { description: "![](https:a.example/?secret)" }, {}, false],
])("saves a recipe unasked only if nobody is told of it: %s", async (_, more, source, isUnasked) => {
  const soup = { name: "Soup", recipeIngredient: ["1 leek"], recipeInstructions: ["Boil."], ...more };
  // Stops at prepare, so nothing is saved; the fake vault has no operation for importing or for
  // localizing a picture.
  const preparation = await importRecipe.prepare!({ recipe: soup, source }, kitchen().context);
  expect(preparation).toMatchObject({ skipConfirmation: isUnasked });
});
