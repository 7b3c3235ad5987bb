/*
 * Cuts a recipe of unknown origin down to a plain object of limited size with known keys.
 * validateRecipePayload measures the whole payload first, then passes the value of each known key
 * through boundValue, which copies it recursively and answers undefined for what has to go.
 * Refusals leave as a CaptureRequestError with a code.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { CaptureRequestError } from "./capture-request-error";

const MAX_BYTES = 256 * 1024;
const MAX_DEPTH = 4;
const MAX_TEXT = 8000;
const MAX_ITEMS = 300;
const MAX_STEPS = 200;

/** What is taken of a recipe as pages describe it for search engines. */
const KEYS = new Set(
  (
    "name description image author url datePublished recipeYield yield prepTime cookTime totalTime recipeIngredient " +
    "recipeInstructions recipeCategory recipeCuisine keywords nutrition suitableForDiet tool video inLanguage"
  ).split(" "),
);

/** Checks a recipe that came from a page or a model, and keeps what is known of it, within limits. */
export function validateRecipePayload(payload: unknown): PlainObject {
  if (!isPlainObject(payload)) throw new CaptureRequestError("invalid-recipe");
  if (jsonBytes(payload) > MAX_BYTES) throw new CaptureRequestError("recipe-too-large");
  const recipe: Record<string, unknown> = { "@type": "Recipe" };
  for (const [key, value] of Object.entries(payload)) {
    const kept = KEYS.has(key) ? boundValue(value, 0) : undefined;
    if (kept !== undefined) recipe[key] = kept;
  }
  const { recipeIngredient, recipeInstructions } = recipe;
  if (Array.isArray(recipeInstructions)) recipe.recipeInstructions = recipeInstructions.slice(0, MAX_STEPS);
  const isFilled = (list: unknown) => Array.isArray(list) && list.length > 0;
  // A list whose items were all dropped is empty by now, and instructions given as one string
  // don't count, so such a recipe needs ingredients.
  if (!isFilled(recipeIngredient) && !isFilled(recipeInstructions)) throw new CaptureRequestError("empty-recipe");
  return recipe;
}

function jsonBytes(payload: PlainObject): number {
  try {
    // Stringify throws for cyclic values, which are thus refused before boundValue walks into
    // them.
    return new TextEncoder().encode(JSON.stringify(payload)).length;
  } catch {
    throw new CaptureRequestError("invalid-recipe", "The recipe payload cannot be read.");
  }
}

/** Undefined for what is left out. */
function boundValue(value: unknown, depth: number): unknown {
  // The value of a recipe key has depth 0: a list of sections (0), a section (1), its list (2), a
  // step (3) and its text (4) still fit.
  if (depth > MAX_DEPTH) return undefined;
  if (typeof value === "string") return value.normalize("NFC").slice(0, MAX_TEXT);
  if (typeof value === "number") return Number.isFinite(value) ? value : undefined;
  if (Array.isArray(value)) {
    return value
      .slice(0, MAX_ITEMS)
      .map((item) => boundValue(item, depth + 1))
      .filter((item) => item !== undefined);
  }
  if (!isPlainObject(value)) return undefined;
  const kept = Object.entries(value)
    .filter(([key]) => /^[A-Za-z@]+$/.test(key))
    .map(([key, inner]) => [key, boundValue(inner, depth + 1)] as const);
  return Object.fromEntries(kept.filter(([, inner]) => inner !== undefined));
}
