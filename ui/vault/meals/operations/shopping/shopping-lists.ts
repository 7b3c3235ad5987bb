/*
 * Builds, stores and renews shopping lists for the meals of a date range. The meals are picked
 * first, then their recipe lines and extras are gathered, scaled by servings and grouped by aisle.
 * The result becomes a note whose frontmatter keeps the choices it was made from. Renewing a list
 * or asking whether it is private reads those fields back and runs the same build, so what is
 * stored and what readListAgain expects must stay in step. Recipes added by themselves are merged
 * into the existing body and noted in the frontmatter too.
 */
import { parseIngredientLine } from "../../../../records/meals/ingredient-line";
import { readMealExtras } from "../../../../records/meals/meal-extras";
import { readServings } from "../../../../records/meals/meal-summary";
import { STAPLES_MODES } from "../../../../records/meals/planning-settings";
import { addToShoppingList, renewShoppingList, writeShoppingList } from "../../../../records/meals/shopping-list-body";
import { isDateKey } from "../../../../records/routines/date-keys";
import { MONTH_NAMES } from "../../../../records/search/date-display";
import type { MealPlanningPort } from "../../../data-layer/operations/meals";
import type { MealEntry } from "../../contracts/meals";
import type {
  ShoppingListChanges,
  ShoppingListContent,
  ShoppingListEntry,
  ShoppingListInput,
  ShoppingNeed,
  StaplesMode,
} from "../../contracts/shopping";
import { listMeals, normalizeDateRange } from "../meal-entries";
import { mealPlanningSettings } from "../settings";
import { createIngredientResolver } from "./ingredient-notes";
import { groupByAisle, textOf } from "./merge-ingredients";
import { createRecipeLineCache, type NeededIngredient, RecipeExpansion } from "./recipe-lines";

/**
 * Counts meals that have a recipe, repeats included, while MAX_RECIPES counts distinct recipes:
 * one recipe planned on five days is five meals and one recipe.
 */
const MAX_MEALS = 200;
const MAX_RECIPES = 100;

export function listShoppingLists(port: MealPlanningPort): ShoppingListEntry[] {
  const lists = port.listFilesOfType("shopping-list").map(({ id, title, updated = null, mealPlanning = {} }) => {
    const { shoppingFrom: from = null, shoppingTo: to = null, shoppingOpenCount: openCount = null } = mealPlanning;
    return { id, title, from, to, openCount, updated };
  });
  // Start date decides first and last change second, newest on top. The line break sorts below
  // digits, so a list without a start date lands under the dated ones.
  const ageOf = ({ from, updated }: ShoppingListEntry) => `${from ?? ""}\n${updated ?? ""}`;
  return lists.sort((a, b) => (ageOf(a) < ageOf(b) ? 1 : ageOf(a) > ageOf(b) ? -1 : 0));
}

interface ShoppingListParts {
  readonly staplesMode?: StaplesMode | undefined;
  /** Recipes besides those of the meals. */
  readonly recipes?: readonly AddedRecipe[];
}

/** What is to be bought for some meals. */
export async function buildShoppingList(
  port: MealPlanningPort,
  meals: readonly MealEntry[],
  { staplesMode, recipes: added = [] }: ShoppingListParts = {},
): Promise<ShoppingListContent> {
  const settings = mealPlanningSettings(port);
  const planned = meals.flatMap((meal) => (meal.kind === "recipe" && meal.recipeId ? [[meal, meal.recipeId]] : [])) as [
    MealEntry,
    string,
  ][];
  const recipeIds = new Set(planned.map(([, recipeId]) => recipeId));
  if (planned.length > MAX_MEALS) throw new Error(`A shopping list can cover at most ${MAX_MEALS} meals`);
  if (recipeIds.size > MAX_RECIPES) throw new Error(`A shopping list can cover at most ${MAX_RECIPES} recipes`);

  const recipes = createRecipeLineCache(port);
  const withExtras = meals.filter(({ extrasCount }) => extrasCount > 0);
  // Asks for everything at once, so the reads overlap. Only the extras are kept from here; the
  // loops below ask the same recipe cache again, one by one, because they fill one shared
  // expansion.
  const [extras] = await Promise.all([
    Promise.all(withExtras.map((meal) => readExtras(port, meal))),
    ...[...recipeIds].map((recipeId) => recipes.get(recipeId)),
  ]);
  const expansion = new RecipeExpansion(port, recipes);
  for (const [meal, recipeId] of planned) {
    const recipe = await recipes.get(recipeId);
    if (recipe) await expansion.add(recipeId, factorOf(meal.servings, recipe.servings));
    else expansion.warnings.push(`Recipe for "${meal.title}" could not be read.`);
  }
  for (const { recipeId, servings } of added) {
    const recipe = await recipes.get(recipeId);
    if (recipe) await expansion.add(recipeId, factorOf(servings, recipe.servings));
  }
  const sections = groupByAisle(
    [...expansion.items, ...extras.flat()],
    settings,
    createIngredientResolver(port),
    staplesMode ?? settings.staplesMode,
  );
  // Holds the meal objects themselves, so a meal with both a recipe and extras counts once. Three
  // recipe meals, one of them with extras, and one meal with extras alone make 4.
  const shopped = new Set([...planned.map(([meal]) => meal), ...withExtras]);
  return {
    sections,
    summary: {
      meals: shopped.size,
      recipes: recipeIds.size,
      items: sections.reduce((sum, { items }) => sum + items.length, 0),
      aisles: sections.length,
      private: expansion.isPrivate || [...shopped].some(({ id }) => port.isSecret(id)),
      warnings: expansion.warnings,
    },
  };
}

async function readExtras(port: MealPlanningPort, { id, label }: MealEntry): Promise<NeededIngredient[]> {
  const note = await port.get(id);
  // A secret meal gives its extras without a source, so its label does not get into the list.
  return readMealExtras(note?.content ?? "").map((extra) => neededOf(extra, port.isSecret(id) ? null : label));
}

function neededOf(text: string, source: string | null): NeededIngredient {
  const line = parseIngredientLine(text);
  return { line, quantity: line.quantity, source };
}

/**
 * Six wanted from a recipe for four gives 1.5. Where either number is unknown, the recipe is taken
 * as written, with factor 1.
 */
function factorOf(wanted: number | null, servings: number | null): number {
  return wanted !== null && servings !== null ? wanted / servings : 1;
}

/** "Shopping 14–20 Sep". */
export function defaultShoppingListTitle(from: string, to: string): string {
  const [start, end] = [from, to].map((date) => ({
    day: Number(date.slice(8)),
    month: MONTH_NAMES[Number(date.slice(5, 7)) - 1]?.slice(0, 3),
  }));
  // The month is named once when both ends share it; 28 September to 4 October gives "Shopping 28
  // Sep–4 Oct".
  const first = start!.month === end!.month ? start!.day : `${start!.day} ${start!.month}`;
  return `Shopping ${first}–${end!.day} ${end!.month}`;
}

export async function generateShoppingList(
  port: MealPlanningPort,
  { mealIds, staplesMode, title, ...givenRange }: ShoppingListInput,
  origin = "shopping-generate",
): Promise<string> {
  const { from, to } = normalizeDateRange(givenRange);
  const settings = mealPlanningSettings(port);
  const meals = chosenMeals(port, { from, to }, mealIds);
  const { sections } = await buildShoppingList(port, meals, { staplesMode });
  // A list of all meals takes in those that are planned later, when it is made again.
  const isPart = mealIds?.length === 0 || meals.length < listMeals(port, { from, to }).length;
  // Meal ids are stored only for a partial choice, and the staples mode only if it differs from
  // the setting, which a renewal otherwise follows. With five meals in range, three of them
  // recipes, naming two recipes leaves 4 < 5, so the ids are stored. An empty choice is stored as
  // an empty array, which chosenMeals tells apart from none at all.
  const fields = {
    title: title?.trim() || freeTitle(port, defaultShoppingListTitle(from, to)),
    from,
    to,
    generatedAt: new Date(port.now()).toISOString(),
    ...(mealIds && isPart && { shoppingMealIds: await Promise.all(mealIds.map((id) => port.ensureId(id))) }),
    ...(staplesMode && staplesMode !== settings.staplesMode && { shoppingStaplesMode: staplesMode }),
  };
  const body = writeShoppingList(withSources(sections, settings.shoppingProvenance));
  return port.create("shopping-list", fields, body, settings.shoppingFolder, origin);
}

/** Nobody could tell two lists of one week apart. */
function freeTitle(port: MealPlanningPort, title: string): string {
  const taken = new Set(listShoppingLists(port).map((list) => list.title));
  let free = title;
  // Starts at 2, since the plain title stands for the first: with "X" and "X (2)" taken, the
  // result is "X (3)". A title given by the caller does not come through here.
  for (let number = 2; taken.has(free); number += 1) free = `${title} (${number})`;
  return free;
}

/** Only recipes are chosen: what else is to be bought for the days belongs to every list of them, but to an empty one. */
function chosenMeals(port: MealPlanningPort, range: { from: string; to: string }, mealIds?: readonly unknown[]) {
  const meals = listMeals(port, range);
  if (!mealIds) return meals;
  // Ids may come straight from a list's frontmatter, hence unknown values; one that belongs to no
  // meal in the range matches nothing.
  return mealIds.length === 0 ? [] : meals.filter(({ id, kind }) => kind !== "recipe" || mealIds.includes(id));
}

function withSources(sections: ShoppingListContent["sections"], isWanted: boolean): ShoppingListContent["sections"] {
  if (isWanted) return sections;
  return sections.map(({ heading, items }) => ({ heading, items: items.map((item) => ({ ...item, sources: [] })) }));
}

export async function tellsPrivateNeeds(port: MealPlanningPort, need: ShoppingNeed): Promise<boolean> {
  if ("listId" in need) return (await readListAgain(port, need.listId)).summary.private;
  // For a single recipe the servings are null, as only summary.private is read and the amounts are
  // thrown away.
  const { summary } =
    "recipeId" in need
      ? await buildShoppingList(port, [], { recipes: [{ recipeId: need.recipeId, servings: null }] })
      : await buildShoppingList(port, chosenMeals(port, normalizeDateRange(need), need.mealIds));
  return summary.private;
}

async function requireList(port: MealPlanningPort, listId: string) {
  // The type is checked on the metadata before the content is fetched; a note of another type
  // fails like one that is not there.
  const list = port.getMeta(listId)?.type === "shopping-list" ? await port.get(listId) : null;
  if (!list) throw new Error(`Shopping list not found: ${listId}`);
  return list;
}

/** What a list would hold if it were made now. */
async function readListAgain(port: MealPlanningPort, listId: string): Promise<ShoppingListContent> {
  const { customProperties } = await requireList(port, listId);
  const { from, to, shoppingMealIds, shoppingStaplesMode } = customProperties;
  if (!isDateKey(from) || !isDateKey(to)) throw new Error("This list has no date range to regenerate from");
  const meals = chosenMeals(port, { from, to }, Array.isArray(shoppingMealIds) ? shoppingMealIds : undefined);
  // A stored mode that is not among STAPLES_MODES gives undefined, and buildShoppingList then
  // falls back to the setting.
  const staplesMode = STAPLES_MODES.find((mode) => mode === shoppingStaplesMode);
  const recipes = readAddedRecipes(customProperties[ADDED_RECIPES]);
  return buildShoppingList(port, meals, { staplesMode, recipes });
}

export async function regenerateShoppingList(
  port: MealPlanningPort,
  listId: string,
  origin = "shopping-regenerate",
): Promise<ShoppingListChanges> {
  const content = await readListAgain(port, listId);
  const { aisles, shoppingProvenance } = mealPlanningSettings(port);
  const sections = withSources(content.sections, shoppingProvenance);
  let changes: ShoppingListChanges = { added: 0, removed: 0, moved: 0 };
  // The new content is worked out beforehand, since this callback is not async. It sees the old
  // generatedAt, whose absence is passed on before a new stamp replaces it, and hands the counts
  // out through changes.
  await port.reviseNote(listId, { source: "shopping-regenerate", origin }, (before, { generatedAt }) => {
    const { body, added, moved } = renewShoppingList(before, sections, aisles, generatedAt === undefined);
    changes = { added, removed: 0, moved };
    return { body, fields: { generatedAt: new Date(port.now()).toISOString() } };
  });
  return changes;
}

export async function addRecipeToShoppingList(
  port: MealPlanningPort,
  listId: string,
  givenRecipeId: string,
  servings?: number | null,
  origin = "shopping-add-recipe",
): Promise<void> {
  await requireList(port, listId);
  const recipeId = await port.ensureId(givenRecipeId);
  const recipes = createRecipeLineCache(port);
  const recipe = await recipes.get(recipeId);
  if (!recipe) throw new Error(`Recipe not found: ${recipeId}`);
  const expansion = new RecipeExpansion(port, recipes);
  await expansion.add(recipeId, factorOf(readServings(servings) ?? null, recipe.servings));
  const settings = mealPlanningSettings(port);
  const sections = groupByAisle(expansion.items, settings, createIngredientResolver(port), settings.staplesMode);
  const shown = withSources(sections, settings.shoppingProvenance);
  // Must stay readable for the pattern in readAddedRecipes: an id alone, or "abc ×4" for four
  // servings.
  const added = readServings(servings) === undefined ? recipeId : `${recipeId} ×${readServings(servings)}`;
  // The inner callback joins an existing line with a new item by parsing both texts and letting
  // textOf write one line for the two. A recipe added twice is stored twice, and a renewal then
  // counts it twice as well.
  await port.reviseNote(listId, { source: "shopping-add-recipe", origin }, (before, frontmatter) => ({
    body: addToShoppingList(before, shown, settings.aisles, (text, item) =>
      textOf([neededOf(text, null), neededOf(item.text, null)], settings),
    ),
    fields: { [ADDED_RECIPES]: [...textsOf(frontmatter[ADDED_RECIPES]), added] },
  }));
}

/** The recipes that were added to a list by themselves. Made again from its meals alone, it would lose them. */
const ADDED_RECIPES = "shoppingRecipes";

interface AddedRecipe {
  readonly recipeId: string;
  readonly servings: number | null;
}

function readAddedRecipes(value: unknown): readonly AddedRecipe[] {
  return textsOf(value).map((text) => {
    // "abc ×4" gives the id abc and 4 servings. Text that does not match is an id as a whole, with
    // servings null, for which factorOf returns 1.
    const [, recipeId = text, servings] = /^(.+) ×([\d.]+)$/.exec(text) ?? [];
    return { recipeId, servings: readServings(servings) ?? null };
  });
}

function textsOf(value: unknown): readonly string[] {
  // Frontmatter can hold anything: a value that is no list counts as empty, and entries that are
  // not text are dropped.
  return Array.isArray(value) ? value.filter((text) => typeof text === "string") : [];
}
