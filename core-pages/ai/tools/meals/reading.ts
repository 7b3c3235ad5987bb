/*
 * Lets the assistant list planned meals and recipes, and holds the guard that keeps meal tools to
 * a personal vault. Both listings run the guard first, then check their input, ask the vault and
 * hand each entry to a describing function that makes one line of it. Recipes are narrowed in two
 * stages: a search takes care of title words and tag, and a filter over the recipes found takes
 * care of cooking history and total time.
 */
import { countOf } from "../../../../shared/count-of";
import type { AssistantTool, AssistantToolContext } from "../../../../ui/ai/assistant/contracts";
import { localDateKey } from "../../../../ui/records/routines/completion-inputs";
import { addDaysToDateKey, isDateKey } from "../../../../ui/records/routines/date-keys";
import { getSearchDateContext } from "../../../../ui/search/dates/context";
import { buildToolSearchQuery } from "../../context/narrow-query";
import { optionalText } from "../input";
import { describeSearchError } from "../read-tools";
import { describeMealForTool, describeRecipeForTool, filterRecipesForTool, recipeFactsForTool } from "./recipe-facts";

/**
 * Returns quietly for a personal vault and throws for every other kind, so it has to run before a
 * tool touches meal data.
 */
export function assertPersonalVault({ workspaceContext }: Pick<AssistantToolContext, "workspaceContext">): void {
  if (workspaceContext.kind === "personal") return;
  throw new Error(
    "Meal planning is available in a personal vault only. Switch to your personal vault to plan meals or import recipes.",
  );
}

const DAYS_LISTED = 14;

const listMeals: AssistantTool = {
  name: "list_meals",
  description: "Lists the planned and cooked meals of some days, a line for each, with its id.",
  input_schema: {
    type: "object",
    properties: {
      from: { type: "string", description: "The first day, as YYYY-MM-DD. Today unless given." },
      to: { type: "string", description: `The last day, as YYYY-MM-DD. ${DAYS_LISTED} days are listed unless given.` },
    },
    required: [],
  },
  async execute(input, context) {
    assertPersonalVault(context);
    const from = dateInput(input, "from") ?? localDateKey(Date.now());
    // The first day counts as one of the 14, so the last lies 13 days after it.
    const to = dateInput(input, "to") ?? addDaysToDateKey(from, DAYS_LISTED - 1);
    const meals = context.data.meals.listMeals({ from, to });
    if (meals.length === 0) return `No meals from ${from} to ${to}.`;
    return [`Meals from ${from} to ${to}:`, ...meals.map(describeMealForTool)];
  },
};

/**
 * A blank value counts as not given, which lets the caller's default apply. Other text has to be a
 * date key, or the error names the input at fault.
 */
function dateInput(input: Readonly<Record<string, unknown>>, name: string): string | undefined {
  const date = optionalText(input, name)?.trim() || undefined;
  if (date !== undefined && !isDateKey(date)) throw new Error(`${name} must be a YYYY-MM-DD date.`);
  return date;
}

const LIST_RECIPES_DEFAULT_LIMIT = 50;
const LIST_RECIPES_MAX_LIMIT = 200;

const listRecipes: AssistantTool = {
  name: "list_recipes",
  description:
    "Lists the user's recipes with what one plans by: servings, total time, cuisine, course, when and how often each " +
    "was cooked, rating, tags and main ingredients. The filters narrow the list. Choose among the result yourself: " +
    'nothing here recommends. Use "read_note" only when you need a recipe\'s whole method.',
  input_schema: {
    type: "object",
    properties: {
      query: { type: "string", description: "Words of the title, if any." },
      tag: { type: "string", description: "Only recipes with this tag." },
      never_cooked: { type: "boolean", description: "Only recipes that were never marked cooked." },
      not_cooked_since: {
        type: "string",
        description: "A YYYY-MM-DD date: only recipes that were last cooked before it, or never.",
      },
      max_minutes: { type: "number", description: "Only recipes whose total time is at most this many minutes." },
      limit: {
        type: "number",
        description: `Max results (default ${LIST_RECIPES_DEFAULT_LIMIT}, max ${LIST_RECIPES_MAX_LIMIT}).`,
      },
    },
    required: [],
  },
  async execute(input, context) {
    assertPersonalVault(context);
    const { data, signal } = context;
    const notCookedSince = dateInput(input, "not_cooked_since");
    // Takes off one leading "#", so "#soup" and "soup" ask for the same tag. An empty tag is left
    // out of the query below.
    const tag = optionalText(input, "tag")?.trim().replace(/^#/, "");
    const query = buildToolSearchQuery({ query: optionalText(input, "query"), type: "recipe", ...(tag && { tag }) });
    // Asks for the maximum and not for the caller's limit, since filtering and sorting come later.
    // With a limit of 10, the first ten hits might all fail the filters while later ones pass.
    const reply = await data.search(query, {
      limit: LIST_RECIPES_MAX_LIMIT,
      includeBare: true,
      includeAssets: false,
      dateContext: getSearchDateContext(),
      ...(signal && { signal }),
    });
    if (reply.error) throw new Error(`Invalid search query: ${describeSearchError(reply)}`);
    const recipes = data.meals.getRecipes();
    // The search gives ids; the facts come from the recipe map. A hit that the map doesn't know is
    // dropped.
    const found = reply.results.flatMap(({ id }) => {
      const recipe = recipes.get(id);
      return recipe ? [recipeFactsForTool(recipe)] : [];
    });
    // Only a real true turns on never_cooked; the text "true" doesn't.
    const { kept, noTime } = filterRecipesForTool(found, {
      neverCooked: input["never_cooked"] === true,
      notCookedSince,
      maxMinutes: numberInput(input["max_minutes"]),
    });
    // Rounded here and clamped below: 2.6 gives 3, 0 gives 1, 500 gives 200, and anything but a
    // finite number gives the default of 50.
    const limit = Math.round(numberInput(input["limit"]) ?? LIST_RECIPES_DEFAULT_LIMIT);
    // Copied before sorting, because sort() works in place and the filter's result is read-only.
    const shown = [...kept]
      .sort((a, b) => a.title.localeCompare(b.title))
      .slice(0, Math.min(LIST_RECIPES_MAX_LIMIT, Math.max(1, limit)));
    // The two answers tell the model whether the search found nothing or the filters removed what
    // it found.
    if (shown.length === 0) return found.length === 0 ? "No recipes match." : "No recipes match those filters.";
    // A count such as "50 of 120" shows that the limit cut the list short.
    const count = kept.length > shown.length ? `${shown.length} of ${kept.length}` : shown.length;
    return [
      `Recipes (${count}):`,
      ...shown.map(describeRecipeForTool),
      ...(noTime > 0 ? [`${countOf(noTime, "recipe")} without a total time left out of the time filter.`] : []),
    ];
  },
};

/**
 * Takes finite numbers only. Numeric text such as "30" isn't parsed but treated as not given.
 */
function numberInput(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

export const MEAL_READ_TOOLS: readonly AssistantTool[] = [listMeals, listRecipes];
