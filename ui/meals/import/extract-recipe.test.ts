/*
 * Checks how a recipe is read out of pasted text or a photo, with a canned model reply in place of
 * a real request. The preview step is the real one, so the expected drafts and warnings come from
 * both working together. The cases cover a full photo import, the messages for input or replies
 * that can't be used, and a reply that wraps the recipe.
 */
import { expect, it } from "vitest";
import type { ModelRequest } from "../../records/ai/chat";
import { previewRecipeImport } from "../../vault/meals/operations/recipe-import/import-recipe";
import { extractRecipe, parseRecipeReply } from "./extract-recipe";

/**
 * Has no steps on purpose of the photo test, which expects the warning about them.
 */
const RECIPE = { name: "Soup", recipeIngredient: ["1 onion"] };

/**
 * Returns the unfinished answer beside the list of requests. The list fills only when `send` runs,
 * so await the answer before looking into it.
 */
function extract(input: Parameters<typeof extractRecipe>[0], reply: string, apiKey: string | null = "key") {
  const requests: ModelRequest[] = [];
  const answer = extractRecipe(input, {
    preview: (payload) => previewRecipeImport({ settings: undefined }, payload),
    resolveModel: () => ({ provider: "openai", model: "small", apiKey }),
    send: async (request) => {
      requests.push(request);
      return { role: "assistant", content: [{ type: "text", text: reply }] };
    },
  });
  return { answer, requests };
}

it("reads a recipe out of a photo with its text", async () => {
  const image = { mediaType: "image/jpeg", data: "AAAA" };
  // The reply puts the JSON in a fenced block after some chat, so this also covers finding it
  // there.
  const { answer, requests } = extract({ image, text: "Soup" }, `Sure!\n\`\`\`json\n${JSON.stringify(RECIPE)}\n\`\`\``);
  const { draft, source } = await answer;
  expect([draft.title, source.site]).toEqual(["Soup", "Photo"]);
  expect(draft.warnings).toEqual([
    "Extracted by AI — check quantities and steps before relying on them.",
    "No method steps were found on the page.",
  ]);
  // The order counts: the prompt comes first and the photo second.
  const [text, photo] = requests[0]!.messages[0]!.content as readonly { text?: string; source?: unknown }[];
  expect(text!.text).toMatch(/^Extract the recipe shown in the attached photo\.\n\n.*\nText:\n"""\nSoup\n"""$/s);
  expect(photo!.source).toEqual({ type: "base64", media_type: "image/jpeg", data: "AAAA" });
});

// Each row holds the input, the model's reply, the key and the message. `toThrow` with a string
// looks for a part of the message, so the beginning is enough.
it.each([
  [{ text: " " }, "", "key", "Paste some recipe text or choose a photo first."],
  [{ text: "x".repeat(32_769) }, "", "key", "That text is too long"],
  [{ image: { mediaType: "image/jpeg", data: "x".repeat(5_600_000) } }, "", "key", "That photo is too large"],
  [{ text: "x" }, "", null, "No API key configured for OpenAI."],
  [{ text: "x" }, "I can't.", "key", "The model returned an unexpected response."],
  [{ text: "x" }, '{"recipe": null}', "key", "That does not look like a recipe."],
  [{ text: "x" }, '{"name": "Soup"}', "key", "No ingredients or steps were found"],
])("says why there is no recipe: %#", async (input, reply, apiKey, message) => {
  await expect(extract(input, reply, apiKey).answer).rejects.toThrow(message);
});

it("takes the recipe out of an answer that wraps it", () => {
  expect(parseRecipeReply(`{"recipe": ${JSON.stringify(RECIPE)}}`)).toEqual(RECIPE);
});
