/*
 * Plans meals as notes and changes them afterwards. A new meal takes its name from a recipe,
 * another meal's leftovers or free text, and that name joins the date and slot in its title.
 * Changes to an existing meal first make sure that the id belongs to a meal. Date, slot and text
 * updates run in order per meal because the title is rebuilt from all of them, while ratings and
 * extras are worked out inside a callback that is handed the note's body.
 */
import { readMealExtras, setMealExtras, writeMealExtras } from "../../../records/meals/meal-extras";
import { readServings } from "../../../records/meals/meal-summary";
import { leftoversLabel, mealLabelOf, mealTitle } from "../../../records/meals/meal-titles";
import { matchMealSlot } from "../../../records/meals/slots";
import { isDateKey } from "../../../records/routines/date-keys";
import type { MealPlanningPort } from "../../data-layer/operations/meals";
import type { NoteMeta } from "../../index/records";
import type { MealChanges, MealInput, MealRating } from "../contracts/meals";
import { dishNameOf, readMealRating } from "./meal-entries";
import { mealPlanningSettings } from "./settings";

const NO_DATE = "A meal needs a YYYY-MM-DD date";
const NO_TEXT = "A note meal needs some text";
export const MEAL_ORIGIN = "meal-plan";

/**
 * The date is checked first, so a bad one fails before any id is ensured or note created. The
 * private flag of the input is spread after the dish's fields and only when it is set: it can make
 * a meal private, but false can't undo the privacy that came from the dish.
 */
export async function planMeal(port: MealPlanningPort, input: MealInput, origin = MEAL_ORIGIN): Promise<string> {
  const { date } = input;
  if (!isDateKey(date)) throw new Error(NO_DATE);
  const { slots, mealFolder } = mealPlanningSettings(port);
  const slot = matchMealSlot(input.slot, slots);
  const { label, fields } = await dishOf(port, input);
  return port.create(
    "meal",
    {
      title: mealTitle(date, slot, label),
      date,
      ...(slot !== "" && { slot }),
      mealStatus: "planned",
      ...fields,
      ...(input.private && { private: true }),
    },
    writeMealExtras(input.extras ?? []),
    mealFolder,
    origin,
  );
}

/** What a new meal is called and what it is made of. */
async function dishOf(port: MealPlanningPort, { recipeId, servings, leftoversOf, text }: MealInput) {
  // When the input names several sources, the recipe wins over leftovers and leftovers win over
  // text.
  if (recipeId) {
    const recipe = port.getMeta(await port.ensureId(recipeId));
    if (recipe?.type !== "recipe") throw new Error("planMeal requires an existing recipe");
    // Servings that can't be read fall back to the recipe's own. With neither, the field is left
    // out.
    const served = readServings(servings) ?? recipe.mealPlanning?.servings;
    return {
      label: oneLine(recipe.title),
      fields: { recipe: recipe.id, ...(served !== undefined && { servings: served }), ...privacyOf(port, recipe) },
    };
  }
  if (leftoversOf) {
    const source = port.getMeta(await port.ensureId(leftoversOf));
    if (source?.type !== "meal") throw new Error("planMeal leftovers need an existing meal");
    // The label comes from the dish of the earlier meal and not from its whole title, which also
    // holds that meal's date and slot.
    return {
      label: leftoversLabel(oneLine(dishNameOf(port, source))),
      fields: { leftoversOf: source.id, ...privacyOf(port, source) },
    };
  }
  return { label: textLabel(text), fields: {} };
}

/** A meal is called after its dish, and so is its file. */
function privacyOf(port: MealPlanningPort, { id }: NoteMeta): { readonly private?: true } {
  // The dish's name would otherwise show in the title of an open meal. An empty object, not false,
  // keeps the field out when it is spread.
  return port.isSecret(id) ? { private: true } : {};
}

function oneLine(text: unknown): string {
  return typeof text === "string" ? text.replace(/\s+/g, " ").trim() : "";
}

function textLabel(text: unknown): string {
  const label = oneLine(text);
  if (label === "") throw new Error(NO_TEXT);
  return label;
}

export function updateMeal(
  port: MealPlanningPort,
  mealId: string,
  changes: MealChanges,
  origin = MEAL_ORIGIN,
): Promise<void> {
  // The title is made of all three, so a second change must see what the first one wrote.
  return port.inOrder(mealId, async () => {
    const meal = requireMeal(port, mealId);
    const { mealPlanning: summary = {} } = meal;
    // The stored date is checked like a new one, so a meal whose date is broken can't be updated
    // without giving it a valid date.
    const date = changes.date ?? summary.mealDate;
    if (!isDateKey(date)) throw new Error(NO_DATE);
    const slot =
      changes.slot === undefined
        ? (summary.mealSlot ?? "")
        : matchMealSlot(changes.slot, mealPlanningSettings(port).slots);
    // Only a meal without a recipe and without leftovers is named by its text. For the others a
    // changed text is ignored and the label is taken back out of the present title.
    const isNote = summary.mealRecipeId === undefined && summary.mealLeftoversOf === undefined;
    const label = changes.text !== undefined && isNote ? textLabel(changes.text) : mealLabelOf(meal.title);
    // The title is written each time, the other fields only when the change names them.
    await port.update(
      mealId,
      {
        title: mealTitle(date, slot, label),
        ...(changes.date !== undefined && { date }),
        ...(changes.slot !== undefined && { slot }),
        ...(changes.servings !== undefined && { servings: readServings(changes.servings) }),
      },
      { source: "meal-update", origin },
    );
  });
}

export function requireMeal(port: Pick<MealPlanningPort, "getMeta">, mealId: string): NoteMeta {
  const meal = port.getMeta(mealId);
  if (meal?.type !== "meal") throw new Error(`Meal not found: ${mealId}`);
  return meal;
}

export async function rateMeal(
  port: MealPlanningPort,
  mealId: string,
  { rating, note = "" }: MealRating,
  origin = MEAL_ORIGIN,
): Promise<void> {
  requireMeal(port, mealId);
  // Null means no rating and passes. A value that can't be read also ends as undefined here, so
  // the next check has to look at the rating itself to tell the two apart.
  const stars = rating === null ? undefined : (readMealRating(rating) ?? undefined);
  if (rating !== null && stars === undefined) throw new Error("A rating is 1 to 5 stars");
  const words = note.replace(/\r\n?/g, "\n").trim();
  await port.reviseNote(mealId, { source: "meal-rate", origin }, (body) => ({
    fields: { rating: stars },
    ...(words !== "" && { body: withRemark(body, words) }),
  }));
}

/**
 * Adds the words at the end of the body and counts the extras before and after. If a body ends in
 * the extra "- milk", adding "- less garlic" would raise the count from 1 to 2, so the words go
 * below a heading of their own instead.
 */
function withRemark(body: string, words: string): string {
  const joined = (...parts: string[]) => `${[body.trimEnd(), ...parts].filter(Boolean).join("\n\n")}\n`;
  const next = joined(words);
  // "- less garlic" below the things to buy would be bought.
  const isBought = readMealExtras(next).length !== readMealExtras(body).length;
  return isBought ? joined("## Notes", words) : next;
}

export async function readExtras(port: MealPlanningPort, mealId: string): Promise<readonly string[]> {
  const meal = await port.get(mealId);
  if (meal?.type !== "meal") throw new Error(`Meal not found: ${mealId}`);
  return readMealExtras(meal.content);
}

/**
 * Without the edited list, the new extras replace the old ones. With it, extras that somebody else
 * added in the meantime survive: if editing began at milk and salt, ends at milk, and the body now
 * has milk, salt and bread, then salt is dropped as known and bread is kept, giving milk and
 * bread.
 */
export async function updateExtras(
  port: MealPlanningPort,
  mealId: string,
  extras: readonly string[],
  origin = MEAL_ORIGIN,
  edited?: readonly string[],
): Promise<void> {
  requireMeal(port, mealId);
  await port.reviseNote(mealId, { source: "meal-update", origin }, (body) => {
    const known = edited && [...edited, ...extras];
    const added = known ? readMealExtras(body).filter((extra) => !known.includes(extra)) : [];
    const next = setMealExtras(body, [...extras, ...added]);
    // Null instead of an equal body tells reviseNote that there is nothing to change.
    return next === body ? null : { body: next };
  });
}
