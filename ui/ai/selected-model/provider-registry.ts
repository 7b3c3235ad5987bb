import { type AiModelEntry, type AiProvider, LOCAL_PROVIDER_ID } from "../../records/ai/providers";
import { onDevicePreferences } from "./on-device/preferences";
import { onDeviceState } from "./on-device/state";

function model(id: string, label: string, differences: Partial<AiModelEntry> = {}): AiModelEntry {
  return {
    id,
    label,
    supportsTools: true,
    supportsVision: true,
    supportsWebResearch: true,
    supportsWebResearchWithTools: true,
    // The remote clients send no constraint, so an answer could have any form.
    supportsConstrainedOutput: false,
    ...differences,
  };
}

/** These search the web only in requests without tools. */
const SEARCH_ALONE = { supportsWebResearchWithTools: false };

const REMOTE_PROVIDERS: readonly AiProvider[] = [
  {
    id: "anthropic",
    label: "Anthropic",
    models: [
      model("claude-sonnet-4-5", "Claude Sonnet 4.5"),
      model("claude-opus-4-5", "Claude Opus 4.5"),
      model("claude-haiku-4-5", "Claude Haiku 4.5"),
    ],
    defaultModel: "claude-sonnet-4-5",
    isLocal: false,
  },
  {
    id: "openai",
    label: "OpenAI",
    models: [model("gpt-5.1", "GPT-5.1"), model("gpt-5", "GPT-5"), model("gpt-5-mini", "GPT-5 mini")],
    defaultModel: "gpt-5.1",
    isLocal: false,
  },
  {
    id: "gemini",
    label: "Gemini",
    models: [
      model("gemini-3-pro-preview", "Gemini 3 Pro"),
      model("gemini-2.5-pro", "Gemini 2.5 Pro", SEARCH_ALONE),
      model("gemini-2.5-flash", "Gemini 2.5 Flash", SEARCH_ALONE),
      model("gemini-2.5-flash-lite", "Gemini 2.5 Flash-Lite", SEARCH_ALONE),
    ],
    defaultModel: "gemini-2.5-flash",
    isLocal: false,
  },
];

/** All providers in the order in which they are offered. The on-device one is there without models, too. */
export function listAiProviders(): readonly AiProvider[] {
  const { models } = onDeviceState();
  const chosen = models.length > 1 ? models.find(({ id }) => id === onDevicePreferences.modelChoice) : undefined;
  const onDevice: AiProvider = {
    id: LOCAL_PROVIDER_ID,
    label: "On this device",
    models,
    defaultModel: (chosen ?? models[0])?.id ?? "",
    isLocal: true,
  };
  return [...REMOTE_PROVIDERS, onDevice];
}

export function getAiProvider(providerId: string): AiProvider | null {
  return listAiProviders().find(({ id }) => id === providerId) ?? null;
}

export function getAiModel(providerId: string, modelId: string): AiModelEntry | null {
  return getAiProvider(providerId)?.models.find(({ id }) => id === modelId) ?? null;
}

/** What the names of small, quick models have in common, the most telling first. */
const CHEAP_MODELS = [/haiku/i, /-mini\b/i, /luna/i, /lite/i, /flash/i];

function cheapestOf(models: readonly AiModelEntry[]): AiModelEntry | null {
  for (const pattern of CHEAP_MODELS) {
    const cheap = models.find(({ id }) => pattern.test(id));
    if (cheap) return cheap;
  }
  return null;
}

/** The id of a small, quick model for simple work; the provider's default one where none is known as such. */
export function pickCheapModel({ models, defaultModel }: AiProvider): string {
  return cheapestOf(models)?.id ?? defaultModel;
}

/** A model that reads pictures; a cheap one unless told otherwise. */
export function pickVisionModel(
  providerId: string,
  { preferCheap = true }: { readonly preferCheap?: boolean } = {},
): AiModelEntry | null {
  const provider = getAiProvider(providerId);
  const seeing = provider?.models.filter(({ supportsVision }) => supportsVision) ?? [];
  const cheap = preferCheap ? cheapestOf(seeing) : null;
  return cheap ?? seeing.find(({ id }) => id === provider?.defaultModel) ?? seeing[0] ?? null;
}

/** A model that searches the web while it uses tools: the provider's default one if it can. */
export function pickWebResearchModel(providerId: string): AiModelEntry | null {
  const provider = getAiProvider(providerId);
  const searching = provider?.models.filter(({ supportsWebResearchWithTools }) => supportsWebResearchWithTools) ?? [];
  return searching.find(({ id }) => id === provider?.defaultModel) ?? searching[0] ?? null;
}
