/*
 * Turns imported recipe data into a draft, puts it into the wanted units and writes it as a recipe
 * note. A payload either brings a finished draft or page objects in which a recipe is searched.
 * Preview and import share the same conversion, so with equal options and settings the note gets
 * the lines and steps that the preview showed. The draft keeps the original wording beside the
 * converted one, which lets the units be switched again and again.
 */
import { formatIngredientLine, parseIngredientLine } from "../../../../records/meals/ingredient-line";
import { writeRecipeBody } from "../../../../records/meals/recipe-body";
import { convertIngredientLine, convertMethodText, type UnitSystem } from "../../../../records/meals/unit-conversion";
import type { SourceSystem } from "../../../../records/meals/units";
import type { MealPlanningPort } from "../../../data-layer/operations/meals";
import type { NoteFields } from "../../../data-layer/operations/notes";
import type {
  RecipeDraft,
  RecipeDraftLine,
  RecipeImportOptions,
  RecipeImportPayload,
  RecipeSource,
} from "../../contracts/recipe-draft";
import { mealPlanningSettings } from "../settings";
import { buildRecipeImportDraft, findRecipeObject } from "./structured-recipe";

export interface DraftUnits {
  /** False gives back every word as it came. */
  readonly normaliseUnits: boolean;
  readonly target: UnitSystem;
  readonly source: SourceSystem;
}

/** The draft in other units. It starts from the original wording each time, so that nothing drifts. */
export function normaliseRecipeImportDraft(draft: RecipeDraft, units: DraftUnits): RecipeDraft {
  // Steps are rebuilt from the originals, so a change made only to the draft's steps is lost here.
  // The groups stay as they are.
  const steps = draft.originalSteps.map((step) =>
    units.normaliseUnits ? { ...step, text: convertMethodText(step.text, units.target) } : step,
  );
  return {
    ...draft,
    components: draft.components.map(({ heading, lines }) => ({
      heading,
      lines: lines.map((line) => lineIn(line, units)),
    })),
    steps,
    methodNormalised: steps.some(({ text }, index) => text !== draft.originalSteps[index]!.text),
  };
}

/**
 * An original of null means that the text itself is still the imported wording. A converted line
 * keeps that wording in original, so a second conversion starts from "1 cup flour" and not from
 * the rounded "235 ml flour".
 */
function lineIn({ text, original }: RecipeDraftLine, { normaliseUnits, target, source }: DraftUnits): RecipeDraftLine {
  const imported = original ?? text;
  const parsed = parseIngredientLine(imported);
  const converted = normaliseUnits ? convertIngredientLine(parsed, target, source) : parsed;
  // This relies on getting the same object back when there was nothing to convert. Such a line
  // keeps its imported text letter for letter instead of being formatted anew.
  if (converted === parsed) return { text: imported, parsed, original: null };
  return { text: formatIngredientLine(converted, undefined, { links: true }), parsed: converted, original: imported };
}

export function previewRecipeImport(
  port: Pick<MealPlanningPort, "settings">,
  payload: RecipeImportPayload,
  options: RecipeImportOptions = {},
): RecipeDraft {
  const settings = mealPlanningSettings(port);
  // An option that is given wins over the setting, even when it is false, because only null and
  // undefined fall through.
  return normaliseRecipeImportDraft(draftOf(payload), {
    normaliseUnits: options.normaliseUnits ?? settings.normaliseUnitsOnImport,
    target: options.unitSystem ?? settings.unitSystem,
    source: options.sourceSystem ?? settings.importSourceSystem,
  });
}

function draftOf(payload: RecipeImportPayload): RecipeDraft {
  // A ready draft skips the search, but its units are still normalised afterwards.
  if (payload.kind === "draft") return payload.draft;
  const recipe = findRecipeObject(payload.objects);
  if (!recipe) throw new Error("No structured recipe was found.");
  return buildRecipeImportDraft(recipe, payload.source);
}

/** The header and the body of a new recipe. */
export function recipeDraftToNote(draft: RecipeDraft, { url, site }: RecipeSource = {}) {
  const { prepTime, cookTime, totalTime, course, tags } = draft;
  // Dough that rests and meat that lies overnight take longer than both together.
  const isTotalKnown = prepTime !== null && cookTime !== null && (totalTime ?? 0) <= prepTime + cookTime;
  // The total is left out when preparation and cooking are both known and cover it: 10 and 20
  // minutes with a total of 30 store no total, with 750 they do. If either part is missing, the
  // total is stored as it is.
  const values: Readonly<Record<string, NoteFields[string] | null>> = {
    title: draft.title,
    servings: draft.servings,
    yieldUnit: draft.yieldUnit,
    prepTime,
    cookTime,
    totalTime: isTotalKnown ? null : totalTime,
    course: course.length > 0 ? [...course] : null,
    cuisine: draft.cuisine,
    tags: tags.length > 0 ? [...tags] : null,
    image: draft.image,
    sourceUrl: url,
    sourceSite: site,
    sourceAuthor: draft.author,
  };
  // Values that are null, undefined or empty text don't become fields; a zero would.
  const given = Object.entries(values).filter(([, value]) => value !== null && value !== undefined && value !== "");
  const body = writeRecipeBody({
    description: draft.description,
    components: draft.components.map(({ heading, lines }) => ({ heading, lines: lines.map(({ text }) => text) })),
    steps: draft.steps,
  });
  return { fields: Object.fromEntries(given) as NoteFields, body };
}

export async function importRecipe(
  port: MealPlanningPort,
  payload: RecipeImportPayload,
  { origin = "recipe-import", ...options }: RecipeImportOptions & { readonly origin?: string } = {},
): Promise<string> {
  // The origin was split off from the options above, so only unit choices reach the preview.
  const { fields, body } = recipeDraftToNote(previewRecipeImport(port, payload, options), payload.source);
  // This comes before the note is created, and is skipped for a recipe without a picture.
  if (fields["image"] !== undefined) await port.showAsImage("image");
  return port.create("recipe", fields, body, mealPlanningSettings(port).recipeFolder, origin);
}
