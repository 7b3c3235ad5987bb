/*
 * Tests which requests are refused before sending, with their exact message and kind, and what the
 * provider list offers when no on-device model is registered.
 */
import { expect, it } from "vitest";
import type { ModelRequest } from "../../records/ai/chat";
import { getAiProvider, listAiProviders, pickVisionModel, pickWebResearchModel } from "./provider-registry";
import { sendModelRequest } from "./send-model-request";

const base = { provider: "gemini", model: "gemini-2.5-pro", apiKey: "k", messages: [] };
const picture = { type: "image", source: { type: "base64", media_type: "image/png", data: "" } } as const;
const withPicture = { messages: [{ role: "user", content: [picture] }] } as const;
const constraint = { type: "enum", values: ["a"] } as const;

// The first unmet condition decides: the row with both a constraint and a picture reports the
// constraint. The suggested models come from the registry: "lite" is tried before "flash" among
// cheap names, and Gemini 3 Pro is the one Gemini model listed as searching the web along with
// tools.
it.each<[Partial<ModelRequest>, string, string]>([
  [{ provider: "hal" }, "Unknown provider: hal", "provider"],
  [{ apiKey: "" }, "No API key configured for Gemini. Open Settings → AI to add one.", "auth"],
  [{ constraint, ...withPicture, model: "old" }, "Gemini old cannot constrain its output.", "capability"],
  [
    { ...withPicture, model: "old" },
    "Images are not supported by Gemini old. Use Gemini 2.5 Flash-Lite to send images.",
    "capability",
  ],
  [
    { webResearch: { enabled: true } },
    "Web research is not available for Gemini gemini-2.5-pro. Use Gemini 3 Pro for web research.",
    "capability",
  ],
])("refuses %j before anything is sent", async (differences, message, kind) => {
  await expect(sendModelRequest({ ...base, ...differences })).rejects.toMatchObject({ message, kind });
});

it("has a default model for each provider, and knows what its models can do", () => {
  for (const { id, models, defaultModel, isLocal } of listAiProviders()) {
    // Nothing registers models here, so the local provider has an empty list and an empty default
    // that matches none.
    expect(models.some((model) => model.id === defaultModel)).toBe(!isLocal);
    expect(pickWebResearchModel(id) !== null).toBe(!isLocal);
  }
  // The name pattern for "-mini" finds the cheap model; without that preference the provider's
  // default is taken.
  expect(pickVisionModel("openai")?.id).toBe("gpt-5-mini");
  expect(pickVisionModel("openai", { preferCheap: false })?.id).toBe(getAiProvider("openai")?.defaultModel);
  expect(pickVisionModel("hal")).toBeNull();
});
