/*
 * Turns a stored recipe note into the view that is shown or copied. The note is read and checked
 * first; the rest of the work is synchronous, so a caller that already holds a note can go
 * straight to recipeViewOf. There the body is parsed, the ingredient lines are converted to the
 * wanted units, and one factor is worked out from them. That factor then scales each line. Wishes
 * that can't be met leave the factor at 1 and add a warning, while a missing note or one of
 * another type throws.
 */
import { formatIngredientLine, type IngredientLine } from "../../../records/meals/ingredient-line";
import { readServings, recipeMinutes } from "../../../records/meals/meal-summary";
import { scaleQuantity } from "../../../records/meals/quantities";
import { parseRecipeBody } from "../../../records/meals/recipe-body";
import { readMinutes } from "../../../records/meals/step-durations";
import { convertIngredientLine, scaleFactorForIngredient } from "../../../records/meals/unit-conversion";
import type { MealPlanningPort } from "../../data-layer/operations/meals";
import type { RecipeView, RecipeViewLine, RecipeViewOptions } from "../contracts/recipe-view";
import { mealPlanningSettings } from "./settings";

const NO_SERVINGS = "This recipe has no servings, so it cannot be scaled.";

export type RecipeNote = NonNullable<Awaited<ReturnType<MealPlanningPort["get"]>>>;

/** A recipe scaled and in the wanted units. What can't be met becomes one of the view's warnings. */
export async function getRecipeView(
  port: MealPlanningPort,
  recipeId: string,
  options: RecipeViewOptions = {},
): Promise<RecipeView> {
  return recipeViewOf(port, await readRecipe(port, recipeId, "getRecipeView"), options);
}

/**
 * Throws instead of returning null, so callers can rely on a note of type "recipe". The operation
 * only names the caller in the message about a wrong type.
 */
export async function readRecipe(port: MealPlanningPort, recipeId: string, operation: string): Promise<RecipeNote> {
  const note = await port.get(recipeId);
  if (!note) throw new Error(`Recipe not found: ${recipeId}`);
  if (note.type !== "recipe") throw new Error(`${operation} requires a recipe note`);
  return note;
}

export function recipeViewOf(port: MealPlanningPort, note: RecipeNote, options: RecipeViewOptions): RecipeView {
  const settings = mealPlanningSettings(port);
  // The settings fill in only when the options leave the unit system undefined.
  const { unitSystem = settings.unitSystem } = options;
  const { customProperties } = note;
  const parsed = parseRecipeBody(note.content);
  const servings = readServings(customProperties["servings"]) ?? null;
  // One flat list over all components, in their order. An index in scaleBy.line counts through it:
  // with components of 3 and 2 lines, index 3 is the first line of the second component.
  const own = parsed.components.flatMap(({ lines }) => lines);
  // The factor goes into the conversion, but the quantity that comes back is still for the
  // unscaled recipe; scaledLine multiplies it afterwards.
  const inUnits = (line: IngredientLine, factor: number) =>
    convertIngredientLine(line, unitSystem, settings.importSourceSystem, factor);
  // The factor isn't known yet, so the lines are converted with 1. They must be converted all the
  // same, because the quantity in scaleBy is compared with a line in the units of the view.
  // Warnings are split off so that the one about a missing section can join them below.
  const { warnings, ...scale } = scaleOf(
    own.map((line) => inUnits(line, 1)),
    servings,
    options,
  );
  const minutesOf = (key: string) => readMinutes(customProperties[key]) ?? null;
  const totalTime = recipeMinutes(customProperties) ?? null;
  const yieldUnit = customProperties["yieldUnit"];
  // isConverted compares objects, not text: a line counts as converted when convertIngredientLine
  // gives back another object than it was given. A yieldUnit that is blank or no string becomes
  // null.
  return {
    id: note.id,
    title: note.title ?? "",
    servings,
    yieldUnit: (typeof yieldUnit === "string" && yieldUnit.trim()) || null,
    ...scale,
    unitSystem,
    isConverted: own.some((line) => inUnits(line, scale.factor) !== line),
    prepTime: minutesOf("prepTime"),
    cookTime: minutesOf("cookTime"),
    totalTime,
    totalTimeLabel: totalTime === null ? "" : minutesText(totalTime),
    description: parsed.description,
    steps: parsed.steps,
    notes: parsed.notes,
    components: parsed.components.map(({ heading, lines }) => ({
      heading,
      lines: lines.map((line) => scaledLine(inUnits(line, scale.factor), scale.factor)),
    })),
    warnings: parsed.hasIngredients ? warnings : [...warnings, 'No "Ingredients" section was found.'],
    parsed,
  };
}

type Scale = Pick<RecipeView, "factor" | "targetServings" | "scaleBy" | "warnings">;

/**
 * Finds the one factor for the whole recipe. A wish for one ingredient goes before a wish for
 * servings, which is then not looked at.
 */
function scaleOf(
  lines: readonly IngredientLine[],
  servings: number | null,
  { scaleBy, servings: wanted }: RecipeViewOptions,
): Scale {
  const unscaled: Scale = { factor: 1, targetServings: servings, scaleBy: null, warnings: [] };
  if (scaleBy) {
    // The index may come from an earlier state of the recipe, so a line that isn't there gives a
    // warning and no scaling.
    const line = lines[scaleBy.line];
    if (!line) return { ...unscaled, warnings: ["That ingredient line no longer exists."] };
    const result = scaleFactorForIngredient(line, scaleBy.quantity, scaleBy.unit);
    if (result.factor === null) return { ...unscaled, warnings: [result.reason] };
    // With 4 servings and a factor of 1.5 the target is 6. Without servings the factor still
    // holds, and only the target stays null. A wish without a unit takes the unit of the converted
    // line.
    return {
      factor: result.factor,
      targetServings: servings === null ? null : roundedServings(servings * result.factor),
      scaleBy: { line: scaleBy.line, quantity: scaleBy.quantity, unit: scaleBy.unit ?? line.unit },
      warnings: [],
    };
  }
  // This comes after scaleBy because only scaling by servings needs the recipe's own number. The
  // warning is given even when the options ask for no number.
  if (servings === null) return { ...unscaled, warnings: [NO_SERVINGS] };
  // A number that can't be read leaves the recipe as it is. From 4 servings to 6 the factor is 6 /
  // 4 = 1.5.
  const target = readServings(wanted);
  return target === undefined ? unscaled : { ...unscaled, targetServings: target, factor: target / servings };
}

/** Nobody serves a hundredth of a portion, but a recipe never serves none. */
function roundedServings(servings: number): number {
  // Keeps one decimal: 2.67 becomes 2.7. A value such as 0.04 would round to 0, so 0.1 is the
  // floor.
  return Math.max(0.1, Math.round(servings * 10) / 10);
}

/**
 * Expects a line that is converted but not yet scaled. A line without a quantity is never marked
 * as scaled, whatever the factor.
 */
function scaledLine(line: IngredientLine, factor: number): RecipeViewLine {
  const quantity = scaleQuantity(line.quantity, factor);
  return { line, quantity, text: formatIngredientLine(line, quantity), scaled: quantity !== null && factor !== 1 };
}

function minutesText(total: number): string {
  // 90 gives "1 h 30 min", 120 gives "2 h" and 0 gives "0 min": the minutes are left out only when
  // there are hours and nothing remains. The filter drops the parts that are false.
  const [hours, minutes] = [Math.floor(total / 60), total % 60];
  return [hours > 0 && `${hours} h`, (minutes > 0 || hours === 0) && `${minutes} min`].filter(Boolean).join(" ");
}
