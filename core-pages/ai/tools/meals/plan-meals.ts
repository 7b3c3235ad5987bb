/*
 * Plans a batch of meals for the assistant in two phases. Preparing validates the whole batch and
 * returns a review whose rows are marked create or skip; executing takes that review, or works it
 * out when it was handed none, and writes the create rows one after the other. Validation comes
 * before the first write, so one bad item fails the call while no meal of the batch exists yet. A
 * slot counts as taken when the vault lists a meal there or when an earlier item of the same batch
 * claimed it.
 */
import { countOf } from "../../../../shared/count-of";
import type {
  AssistantRecipe,
  AssistantTool,
  AssistantToolContext,
  NoteLines,
  ToolInput,
} from "../../../../ui/ai/assistant/contracts";
import { readServings } from "../../../../ui/records/meals/meal-summary";
import { mealLabelOf } from "../../../../ui/records/meals/meal-titles";
import { normalizeMealSlot } from "../../../../ui/records/meals/slots";
import { isDateKey } from "../../../../ui/records/routines/date-keys";
import { writeSource } from "../input";
import { assertPersonalVault } from "./reading";

const PLAN_MEALS_MAX_ITEMS = 60;

export interface MealPlanRow {
  readonly date: string;
  readonly slot: string;
  /**
   * For a recipe, the number asked for or else the recipe's own; undefined when neither is there.
   */
  readonly servings?: number | undefined;
  /**
   * Rows come out of readItem as "create"; prepareMealPlan alone turns one into "skip", and then
   * gives the reason with it.
   */
  readonly status: "create" | "skip";
  /** Why it is left out. */
  readonly reason?: string;
  readonly recipeId?: string;
  readonly leftoversOf?: string;
  readonly text?: string;
  /** The meal as a person reads it. */
  readonly what: string;
}

/** What "plan_meals" will do, which the person sees first. */
export interface MealPlanReview {
  readonly kind: "plan_meals";
  readonly rows: readonly MealPlanRow[];
  readonly toCreate: number;
  readonly skipped: number;
  /**
   * The earliest and latest date among all rows, skipped ones included.
   */
  readonly from: string;
  readonly to: string;
}

export const planMeals: AssistantTool = {
  name: "plan_meals",
  description:
    'Plans one or more meals in one batch, which the user sees whole and approves. Call "list_meals" first: a slot that ' +
    "has a meal is left alone and reported back. This tool never replaces or removes meals. Each item names a date, a " +
    "slot, and exactly one of recipe_id, recipe_title, leftovers_of and text.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      items: {
        type: "array",
        description: `Meals to plan (at most ${PLAN_MEALS_MAX_ITEMS}).`,
        items: {
          type: "object",
          properties: {
            date: { type: "string", description: "YYYY-MM-DD" },
            slot: { type: "string", description: "The meal of the day, such as breakfast, lunch, dinner or snack." },
            recipe_id: { type: "string", description: 'A recipe\'s id, from "list_recipes".' },
            recipe_title: { type: "string", description: "A recipe's exact title, in place of recipe_id." },
            leftovers_of: { type: "string", description: 'The id of the meal that is eaten again, from "list_meals".' },
            text: { type: "string", description: 'Any other meal, such as "Eating out".' },
            servings: { type: "number", description: "Servings of a recipe. The recipe's own unless given." },
          },
          required: ["date", "slot"],
        },
      },
    },
    required: ["items"],
  },
  async prepare(input, context) {
    assertPersonalVault(context);
    return { review: prepareMealPlan(input, context) };
  },
  async execute(input, context, preparation) {
    // Checked here as well as in prepare, because execution may come without a preparation.
    assertPersonalVault(context);
    // The rows of the review are used as they stand, so that what is written matches what the
    // person was shown.
    const { rows } = (preparation?.review as MealPlanReview | undefined) ?? prepareMealPlan(input, context);
    const planned: NoteLines[] = [];
    for (const { status, date, slot, recipeId, servings, leftoversOf, text, what } of rows) {
      if (status === "skip") continue;
      // Asked before each write, so an abort stops the batch between two meals. Those planned by
      // then stay.
      context.signal?.throwIfAborted();
      // One kind of dish goes to the vault. Servings go along with a recipe only, although
      // readItem puts the field on every row.
      const dish = recipeId ? { recipeId, servings } : leftoversOf ? { leftoversOf } : { text };
      const id = await context.data.meals.planMeal({ date, slot, ...dish }, writeSource(context));
      // Falls back to a made-up title when the new meal has no metadata or an empty title.
      const title = context.data.getMetaById(id)?.title || `${date} ${slot} – ${what}`;
      context.actionTracker?.recordNote(id, title, "create");
      // flat() drops the empty array, so a meal that is plain text lists its own id alone.
      const ids = [id, recipeId ?? leftoversOf ?? []].flat();
      planned.push({ ids, text: `- ${date} ${slot}: ${what} (meal ${id})` });
    }
    const skipped = rows.filter(({ status }) => status === "skip");
    const count = countOf(planned.length, "meal");
    return [
      planned.length === 0 ? "No meals were planned." : `Planned ${count}:`,
      ...planned,
      ...(skipped.length > 0
        ? [`Skipped ${skipped.length} because the slot already had a meal — ask the user before replacing anything:`]
        : []),
      ...skipped.map(({ date, slot, what, reason, recipeId, leftoversOf }) => {
        return { ids: [recipeId ?? leftoversOf ?? []].flat(), text: `- ${date} ${slot}: ${what} (${reason})` };
      }),
    ];
  },
};

/**
 * Throws at the first bad item, in the order given, and keeps that order in the rows. It only
 * reads, so it can run for the review and again on execution.
 */
export function prepareMealPlan({ items }: ToolInput, context: AssistantToolContext): MealPlanReview {
  if (!Array.isArray(items) || items.length === 0) throw new Error("items must be a non-empty array.");
  if (items.length > PLAN_MEALS_MAX_ITEMS) {
    throw new Error(`plan_meals accepts at most ${PLAN_MEALS_MAX_ITEMS} items per call.`);
  }
  const recipes = context.data.meals.getRecipes();
  // Object() turns null or a bare number into an object, so that reading its fields can't throw a
  // TypeError and the item is checked under its own label, such as "items[2]".
  const wanted = items.map((item, index) => readItem(Object(item) as ToolInput, `items[${index}]`, context, recipes));
  // Date keys are year first with fixed widths, so sorting them as text puts them in order of
  // time. The list isn't empty here, which is why both ends exist.
  const dates = wanted.map(({ date }) => date).sort();
  const [from, to] = [dates[0]!, dates.at(-1)!];
  // Slots are compared without regard to case: "Dinner" and "dinner" on one date share a key.
  const placeOf = ({ date, slot }: { readonly date: string; readonly slot: string }) => `${date} ${slot.toLowerCase()}`;
  // Asks for the span of the batch once instead of once per item. Where a slot holds several
  // meals, the last one listed is named in the reason.
  const taken = new Map(
    context.data.meals.listMeals({ from, to }).map((meal) => [placeOf(meal), meal.recipeTitle ?? meal.label]),
  );
  const rows = wanted.map((row): MealPlanRow => {
    const there = taken.get(placeOf(row));
    if (there !== undefined) return { ...row, status: "skip", reason: `slot already has ${there}` };
    // Claims the slot for the rest of the batch. Of two items for the same dinner, the first is
    // created and the second is skipped with the first one's name as its reason.
    taken.set(placeOf(row), row.what);
    return row;
  });
  const skipped = rows.filter(({ status }) => status === "skip").length;
  return { kind: "plan_meals", rows, toCreate: rows.length - skipped, skipped, from, to };
}

const DISHES = ["recipe_id", "recipe_title", "leftovers_of", "text"] as const;

/**
 * Turns one raw item into a row or throws with the item's label. The recipes are passed in so that
 * a batch fetches them once.
 */
function readItem(
  item: ToolInput,
  label: string,
  { data }: AssistantToolContext,
  recipes: ReadonlyMap<string, AssistantRecipe>,
): MealPlanRow {
  // Throws at every call. Where the code below relies on a narrowed type, it says "return
  // fail(...)", since the compiler doesn't end the flow at a bare call of this function.
  const fail = (message: string): never => {
    throw new Error(`${label}: ${message}`);
  };
  const date = String(item["date"] ?? "").trim();
  if (!isDateKey(date)) fail("date must be YYYY-MM-DD.");
  const slot = normalizeMealSlot(item["slot"]);
  if (slot === "") fail("slot is required.");
  // Blank values count as not given, so a recipe_id beside an empty text is still exactly one
  // dish.
  const given = DISHES.filter((name) => String(item[name] ?? "").trim() !== "");
  const [dish] = given;
  if (given.length !== 1 || !dish) {
    return fail("give exactly one of recipe_id, recipe_title, leftovers_of or text.");
  }
  const servings = readServings(item["servings"]);
  // Missing or null servings are fine. Anything else that readServings can't make a number of is
  // refused rather than dropped in silence.
  if (servings === undefined && (item["servings"] ?? null) !== null) fail("servings must be a positive number.");
  const raw = String(item[dish]);
  const value = raw.trim();
  const row = { date, slot, servings, status: "create" } as const;
  if (dish === "text") {
    // Line breaks and runs of spaces become one space, which keeps the meal on a single line in
    // the report.
    const text = value.replace(/\s+/g, " ");
    return { ...row, text, what: text };
  }
  if (dish === "leftovers_of") {
    const meal = data.getMetaById(value);
    if (meal?.type !== "meal") return fail("leftovers_of must be the id of an existing meal (see list_meals).");
    // Named after the recipe of the earlier meal. If that meal has no recipe, or its note is gone,
    // the label from the meal's own title serves.
    const recipe = data.getMetaById(meal.mealPlanning?.mealRecipeId ?? "");
    return { ...row, leftoversOf: value, what: `Leftovers of ${recipe?.title ?? mealLabelOf(meal.title)}` };
  }
  const recipe =
    recipes.get(dish === "recipe_id" ? value : (data.resolveTitle(value) ?? "")) ??
    (dish === "recipe_title" ? [...recipes.values()].find(({ title }) => title === value) : undefined);
  if (!recipe) {
    return fail(
      dish === "recipe_id"
        ? `no recipe with id "${raw}". Use list_recipes to find ids.`
        : `no recipe titled "${raw}". Use list_recipes to find the exact title or id.`,
    );
  }
  // An item that asks for 4 servings of a recipe for 2 gets 4; without a number it gets 2.
  const served = servings ?? recipe.mealPlanning?.servings;
  return { ...row, servings: served, recipeId: recipe.id, what: recipe.title };
}
