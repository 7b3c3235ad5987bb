/*
 * Turns pasted text or a photo into a recipe draft with one request to an AI model. extractRecipe
 * refuses empty or oversized input, has a model chosen and checked, and sends the prompt. The
 * reply is then parsed and validated before the preview port makes a draft of it. Input, model or
 * reply that can't be used is reported as a RecipeExtractError, while errors of the request or the
 * preview pass through unchanged. Nothing is kept from one call to the next.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import {
  blocksText,
  getAiProvider,
  listAiProviders,
  pickCheapModel,
  pickVisionModel,
  resolveSelectedModel,
  sendModelRequest,
} from "../../ai/selected-model";
import type { ChatMessage, SendModelRequest } from "../../records/ai/chat";
import type { AiProvider, ModelSelection, ReadApiKey } from "../../records/ai/providers";
import type { RecipeDraft, RecipeImportOperations, RecipeSource } from "../../vault/meals/contracts/recipe-draft";
import { CaptureRequestError } from "../../viewers/capture/capture-request-error";
import { validateRecipePayload } from "../../viewers/capture/recipe-payload";

/**
 * Compared with the string's length, so it counts UTF-16 units: 32,768 of them.
 */
const MAX_TEXT = 32 * 1024;
/**
 * 4,194,304 bytes once decoded, which is about 5.59 million characters of base64.
 */
const MAX_PHOTO_BYTES = 4 * 1024 * 1024;
/**
 * Put first among the warnings of a draft made here.
 */
const NOTICE = "Extracted by AI — check quantities and steps before relying on them.";

/** Why a text or a photo gave no recipe, as a sentence for the person. */
export class RecipeExtractError extends Error {
  override readonly name = "RecipeExtractError";

  /**
   * "no-provider" stands for a missing key, "malformed" for a reply without a readable JSON
   * object. "not-a-recipe" covers both a model that says so and a payload that validation refuses.
   */
  constructor(
    readonly code: "empty" | "too-large" | "no-provider" | "no-vision-model" | "malformed" | "not-a-recipe",
    message: string,
  ) {
    super(message);
  }
}

export interface RecipeExtractInput {
  readonly text?: string;
  /** In base64. */
  readonly image?: { readonly mediaType: string; readonly data: string } | null;
  /** Where it comes from. */
  readonly hint?: string;
}

/**
 * Only the preview is required. Without the others, the real request and the real choice of a
 * model are used.
 */
export interface RecipeExtractPorts {
  readonly preview: RecipeImportOperations["previewRecipeImport"];
  readonly signal?: AbortSignal;
  readonly send?: SendModelRequest;
  readonly resolveModel?: typeof chooseRecipeExtractModel;
}

/**
 * The draft is built from the payload, which has passed validation by then.
 */
export interface ExtractedRecipe {
  readonly draft: RecipeDraft;
  readonly payload: PlainObject;
  readonly source: RecipeSource;
  readonly provider: string;
  readonly model: string;
}

/** Has a model read a recipe out of a text or a photo. What it answers is checked like any recipe from outside. */
export async function extractRecipe(input: RecipeExtractInput, ports: RecipeExtractPorts): Promise<ExtractedRecipe> {
  const { preview, signal, send = sendModelRequest, resolveModel = chooseRecipeExtractModel } = ports;
  // Trimmed before the checks, so text of nothing but spaces counts as empty.
  const text = input.text?.trim() ?? "";
  const image = input.image ?? null;
  if (text === "" && !image) {
    throw new RecipeExtractError("empty", "Paste some recipe text or choose a photo first.");
  }
  if (text.length > MAX_TEXT) {
    throw new RecipeExtractError("too-large", "That text is too long — paste the recipe only (up to 32 KB).");
  }
  // Four characters of base64 carry three bytes, so 8 characters count as 6. Padding can make the
  // estimate up to two bytes too high, never too low.
  if (image && Math.ceil(image.data.length * 0.75) > MAX_PHOTO_BYTES) {
    throw new RecipeExtractError("too-large", "That photo is too large even after resizing.");
  }
  // Throws before anything is sent. A photo asks for a vision model even when there is text as
  // well.
  const { provider, model, apiKey } = requireModel(resolveModel({ needsVision: image !== null }));
  // The trimmed text and the normalised image replace those of the input, and the hint goes along
  // as it was. The signal's key is left out altogether when there is none.
  const reply = await send({
    provider,
    model,
    apiKey,
    system: SYSTEM_PROMPT,
    messages: [buildRecipeExtractMessage({ ...input, text, image })],
    ...(signal && { signal }),
  });
  // The order matters: parsing only finds a JSON object, and checkedPayload then decides whether
  // it can be used as a recipe. The preview sees nothing that hasn't passed both.
  const payload = checkedPayload(parseRecipeReply(blocksText(reply.content)));
  const source = { site: image ? "Photo" : "Pasted text" };
  // The prompt asks for the key names of schema.org recipes, so the answer goes in as a single
  // object of that kind.
  const draft = preview({ kind: "schema-org", objects: [payload], source });
  // The filter keeps the notice from standing twice: warnings of ["A", NOTICE] become [NOTICE,
  // "A"].
  const warnings = [NOTICE, ...draft.warnings.filter((warning) => warning !== NOTICE)];
  return { draft: { ...draft, warnings }, payload, source, provider, model };
}

export interface RecipeExtractModel extends ModelSelection {
  readonly apiKey: string | null;
}

/** A cheap model of the provider that the person uses; an empty one when none of them can read photos. */
export function chooseRecipeExtractModel(options: {
  readonly needsVision: boolean;
  readonly selection?: ModelSelection;
  readonly providers?: readonly AiProvider[];
  readonly readApiKey?: ReadApiKey;
}): RecipeExtractModel {
  // The rest holds the selection and the key reader when they are given. One list of providers
  // serves both the resolving and the lookup below, so the two can't disagree.
  const { needsVision, providers = listAiProviders(), ...choice } = options;
  const { provider: id, apiKey } = resolveSelectedModel({ ...choice, providers });
  const provider = providers.find((one) => one.id === id);
  // The null key makes requireModel report a missing provider.
  if (!provider) return { provider: "", model: "", apiKey: null };
  // An empty model isn't an error yet: requireModel turns it into "no-vision-model".
  const model = needsVision ? (pickVisionModel(provider.id)?.id ?? "") : pickCheapModel(provider);
  return { provider: provider.id, model, apiKey };
}

/** The model itself, when it can be asked. */
export function requireModel(chosen: RecipeExtractModel): RecipeExtractModel & { readonly apiKey: string } {
  const { provider, model, apiKey } = chosen;
  // Checked before the model, so someone without a key is told of the key first. An empty key
  // counts as none, and past this line the type is a plain string.
  if (!apiKey) {
    // Falls back from the label to the id, and from an empty id to general words.
    const name = getAiProvider(provider)?.label ?? (provider || "the AI provider");
    throw new RecipeExtractError("no-provider", `No API key configured for ${name}. Open Settings → AI to add one.`);
  }
  if (model === "") {
    throw new RecipeExtractError("no-vision-model", "None of your configured AI models can read photos.");
  }
  return { provider, model, apiKey };
}

function checkedPayload(recipe: PlainObject): PlainObject {
  try {
    return validateRecipePayload(recipe);
  } catch (error) {
    // Only refusals of the validation are reworded for the person. Other errors go on as they are,
    // so a programming mistake isn't shown as a bad recipe.
    if (!(error instanceof CaptureRequestError)) throw error;
    const isEmpty = error.code === "empty-recipe";
    throw new RecipeExtractError(
      "not-a-recipe",
      isEmpty
        ? "No ingredients or steps were found — is this a recipe?"
        : `The extracted recipe could not be used: ${error.message}`,
    );
  }
}

/** The recipe of an answer, which may stand in a code block or between sentences. */
export function parseRecipeReply(reply: string): PlainObject {
  const malformed = () => new RecipeExtractError("malformed", "The model returned an unexpected response.");
  // The first code block wins, with or without "json" after its fence. Without a block, the whole
  // reply is searched.
  const text = /```(?:json)?([\s\S]*?)```/i.exec(reply)?.[1] ?? reply;
  // From the first opening brace to the last closing one, so 'Here: {"name":"Soup"} Enjoy!' gives
  // the object alone. Two objects in a row would be cut out as one piece, which JSON.parse
  // refuses.
  const [start, end] = [text.indexOf("{"), text.lastIndexOf("}")];
  // Also catches a missing closing brace, as -1 is less than the start.
  if (start < 0 || end < start) throw malformed();
  let answer: unknown;
  try {
    answer = JSON.parse(text.slice(start, end + 1));
  } catch {
    throw malformed();
  }
  if (!isPlainObject(answer)) throw malformed();
  // The answer that the instructions ask for when the source is no recipe. It has to be tested
  // before the next line, which would take {"recipe": null} for the recipe itself.
  if (answer.recipe === null) throw new RecipeExtractError("not-a-recipe", "That does not look like a recipe.");
  // Accepts both shapes: {"recipe": {…}} is unwrapped, and an object without such a key is the
  // recipe.
  return isPlainObject(answer.recipe) ? answer.recipe : answer;
}

const SYSTEM_PROMPT =
  "You convert recipes into JSON of the Recipe type of the JSON-LD structured-data vocabulary for a cooking app. " +
  "Return a single JSON object and nothing else — no markdown, no code fences, no commentary.";

/**
 * The last instruction and the null test in parseRecipeReply belong together: change one and the
 * other must follow.
 */
const INSTRUCTIONS = [
  "Return ONLY a JSON object with these keys (omit any you cannot fill):",
  '- "name": the recipe title (string, required)',
  '- "description": a short description if the source has one',
  '- "recipeYield": the yield exactly as written, e.g. "4 servings" or "12 muffins"',
  '- "prepTime", "cookTime", "totalTime": ISO-8601 durations such as "PT20M" or "PT1H30M"',
  '- "recipeIngredient": an array of strings, ONE ingredient per entry, keeping quantities, units and wording exactly as written',
  '- "recipeInstructions": an array of strings, one step per entry, in order, keeping the wording',
  '- "recipeCategory": e.g. "dinner", "dessert"; "recipeCuisine": e.g. "indian"; "keywords": comma-separated tags',
  "Never invent ingredients, quantities or steps that are not in the source. Do not convert units.",
  'If the source is not a recipe, return {"recipe": null} instead.',
];

/**
 * Builds one user message: context, task, instructions and the quoted text in one block, then the
 * photo in a block of its own. An empty hint or text leaves its lines out. The triple quotes mark
 * where the source text begins and ends.
 */
export function buildRecipeExtractMessage({ text = "", image, hint }: RecipeExtractInput): ChatMessage {
  const lines = [
    ...(hint ? [`Context: ${hint}`] : []),
    image ? "Extract the recipe shown in the attached photo." : "Extract the recipe from the text below.",
    "",
    ...INSTRUCTIONS,
    ...(text === "" ? [] : ["", "Text:", '"""', text, '"""']),
  ];
  return {
    role: "user",
    content: [
      { type: "text", text: lines.join("\n") },
      ...(image
        ? [{ type: "image", source: { type: "base64", media_type: image.mediaType, data: image.data } } as const]
        : []),
    ],
  };
}
