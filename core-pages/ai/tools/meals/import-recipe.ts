/*
 * Gives the model a tool that turns a recipe object into a recipe note. Its prepare step checks
 * the vault, builds a review with the draft and decides whether the user has to be asked; execute
 * saves from that same review, or builds one if it got none. Both go through prepareRecipeImport,
 * so the payload is validated and the source tidied in one place. The answer counts what the draft
 * holds and passes on its warnings.
 */
import { countOf } from "../../../../shared/count-of";
import { messageOf } from "../../../../shared/error-message";
import { asPlainObject, type PlainObject } from "../../../../shared/json/values";
import type { AssistantTool, AssistantToolContext, ToolInput } from "../../../../ui/ai/assistant/contracts";
import type { RecipeDraft, RecipeSource } from "../../../../ui/vault/meals/contracts/recipe-draft";
import { recipeDraftToNote } from "../../../../ui/vault/meals/operations/recipe-import/import-recipe";
import { validateRecipePayload } from "../../../../ui/viewers/capture/recipe-payload";
import { isReadByOthers, reachOfNewNote } from "../../approval/reach";
import { bringsPictures, writeSource } from "../input";
import { assertPersonalVault } from "./reading";

/** A recipe as it would be saved. */
export interface RecipeImportReview {
  readonly kind: "import_recipe";
  readonly draft: RecipeDraft;
  /**
   * Kept beside the draft because execute imports from the payload when localizing leaves the
   * draft as it was.
   */
  readonly payload: PlainObject;
  readonly source: RecipeSource;
}

const TEXT = { type: "string" };
const TEXTS = { type: "array", items: TEXT };

export const importRecipe: AssistantTool = {
  name: "import_recipe",
  description:
    "Creates a recipe note from a recipe that the user gave, or that web research found in this conversation. Pass it " +
    'as an object of the JSON-LD type Recipe: recipeYield as written, such as "4 servings"; times as ISO 8601 durations ' +
    'such as "PT20M", or in minutes; one text for each ingredient, with quantities and units exactly as written; one text ' +
    "for each step, in order; and the address of the main image when the source has one. Invent no missing ingredients " +
    "or steps, and keep the source's words. Give the source's address and site when you know them. Units follow the " +
    "user's settings. The note is saved in the user's folder for recipes: don't guess or look for a folder. It is saved " +
    "at once, unless the recipe holds web addresses, such as that of an image: then the user may be asked first. Recipes " +
    "that exist are neither read nor changed.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      recipe: {
        type: "object",
        description: "The recipe, as an object of the JSON-LD type Recipe.",
        properties: {
          name: TEXT,
          description: TEXT,
          recipeYield: TEXT,
          prepTime: TEXT,
          cookTime: TEXT,
          totalTime: TEXT,
          recipeIngredient: TEXTS,
          recipeInstructions: TEXTS,
          recipeCategory: TEXT,
          recipeCuisine: TEXT,
          keywords: TEXT,
          image: { type: "string", description: "The address of the main image, when the source has one." },
        },
        required: ["name", "recipeIngredient", "recipeInstructions"],
      },
      source: {
        type: "object",
        description: "Where the recipe comes from.",
        properties: { url: TEXT, site: TEXT },
      },
    },
    required: ["recipe"],
  },
  async prepare(input, context) {
    assertPersonalVault(context);
    const review = prepareRecipeImport(input, context);
    const { data } = context;
    const reach = reachOfNewNote(review.draft.title, data.findFolderForNew(data.defaultFolder("recipe")), data);
    // Both conditions must hold to save unasked: nothing in the recipe that could call on a web
    // address, and no other readers where the note will land.
    return { review, ...reach, skipConfirmation: !holdsAddress(review) && !isReadByOthers(reach, data) };
  },
  async execute(input, context, preparation) {
    // Checked again, since execute can also run without a preparation.
    assertPersonalVault(context);
    const plan = (preparation?.review as RecipeImportReview | undefined) ?? prepareRecipeImport(input, context);
    const { draft, payload, source } = plan;
    // This importRecipe is the vault's operation and hides the tool of the same name inside this
    // function.
    const { importRecipe, localizeRecipeImage } = context.data.meals;
    // Without an address of the source, the draft stays the very same object, which the comparison
    // below relies on. It goes by identity, not content: the same object means that the payload is
    // imported, another one that the changed draft is.
    const localized = source.url ? await localizeRecipeImage(draft) : draft;
    const recipe =
      localized === draft
        ? ({ kind: "schema-org", objects: [payload], source } as const)
        : ({ kind: "draft", draft: localized, source } as const);
    const id = await importRecipe(recipe, { origin: writeSource(context) });
    context.actionTracker?.recordNote(id, draft.title, "create");
    // Ingredient lines are summed over the components: two components with 3 and 2 lines count as
    // 5.
    const lines = draft.components.reduce((sum, component) => sum + component.lines.length, 0);
    const steps = draft.steps.length;
    const done =
      `Imported recipe "${draft.title}" (id: ${id}) with ${countOf(lines, "ingredient line")} ` +
      `and ${countOf(steps, "step")}.`;
    const warnings = draft.warnings.length > 0 ? `\nWarnings: ${draft.warnings.join(" ")}` : "";
    return [{ ids: [id], text: done + warnings }];
  },
};

/**
 * A page is asked for what its address names, now for the picture or later when the recipe is read. The model may have
 * put anything into it. Pictures among the words load without slashes, too.
 */
function holdsAddress({ draft, source }: RecipeImportReview): boolean {
  if (JSON.stringify(draft).includes("//")) return true;
  // The second test looks at the note as it would be written, source included. That catches a
  // source that is shown as a picture, and picture addresses written without slashes.
  const { fields, body } = recipeDraftToNote(draft, source);
  return bringsPictures({ header: fields, body });
}

export function prepareRecipeImport(input: ToolInput, { data }: AssistantToolContext): RecipeImportReview {
  const payload = usableRecipe(input["recipe"]);
  const { url, site } = asPlainObject(input["source"]) ?? {};
  // Blank texts and values of other types are dropped and the rest is trimmed: {url: " ", site: "
  // Example "} becomes {site: "Example"}. An absent url is then a missing member, which execute
  // tests for.
  const given = Object.entries({ url, site }).flatMap(([name, value]) =>
    typeof value === "string" && value.trim() !== "" ? [[name, value.trim()]] : [],
  );
  const source = Object.fromEntries(given) as RecipeSource;
  const draft = data.meals.previewRecipeImport({ kind: "schema-org", objects: [payload], source });
  return { kind: "import_recipe", draft, payload, source };
}

/**
 * Names the input member in the error, so that the model knows which part to correct.
 */
function usableRecipe(recipe: unknown): PlainObject {
  try {
    return validateRecipePayload(recipe);
  } catch (error) {
    throw new Error(`recipe is not usable: ${messageOf(error)}`);
  }
}
