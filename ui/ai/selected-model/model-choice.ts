import { isPlainObject } from "../../../shared/json/values";
import {
  type AiModelEntry,
  type AiProvider,
  LOCAL_PROVIDER_ID,
  type ModelSelection,
  type ReadApiKey,
} from "../../records/ai/providers";
import { DEFAULT_MODEL_SELECTION } from "../../vault/settings/limits";
import { getSettings, updateSettings } from "../../vault/settings/settings";
import { readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { readApiKey as readStoredKey } from "./keys/api-keys";
import { onDevicePreferences } from "./on-device/preferences";
import { getAiModel, listAiProviders } from "./provider-registry";
import { refreshModelSelection } from "./selection-changes";

/** Something that a request needs its model to be able to do. */
export type ModelCapability = "tools" | "vision" | "webResearch" | "webResearchWithTools" | "constrainedOutput";

const CAPABILITIES: Readonly<Record<ModelCapability, { has(model: AiModelEntry): boolean; readonly missing: string }>> =
  {
    tools: { has: (model) => model.supportsTools, missing: "No model here can use tools." },
    vision: { has: (model) => model.supportsVision, missing: "No model here can read images." },
    webResearch: { has: (model) => model.supportsWebResearch, missing: "No model here can search the web." },
    webResearchWithTools: {
      has: (model) => model.supportsWebResearchWithTools,
      missing: "No model here can search the web while it uses tools.",
    },
    constrainedOutput: {
      has: (model) => model.supportsConstrainedOutput,
      missing: "No model here can keep its answer to a given form.",
    },
  };

export interface ChooseModelOptions {
  readonly preferredProviderId?: string;
  readonly providers?: readonly AiProvider[];
  readonly readApiKey?: ReadApiKey;
  readonly requires?: readonly ModelCapability[];
  /** The request must stay on the device. */
  readonly localOnly?: boolean;
}

export interface ChosenModel {
  readonly provider: AiProvider | null;
  /** Null for the on-device provider, and where none is set. */
  readonly apiKey: string | null;
  /** Only when the request needs something of its model. */
  readonly model?: string;
  readonly missingCapability?: ModelCapability;
  /** Why nothing can serve the request, for the user. */
  readonly error?: string;
}

/** Finds a provider, and with requirements a model, that can serve a request: one with a key if there is any. */
export function chooseProviderModel(options: ChooseModelOptions = {}): ChosenModel {
  const { preferredProviderId, providers = listAiProviders(), readApiKey = readStoredKey } = options;
  const { requires = [], localOnly = false } = options;
  if (localOnly) return chooseOnDevice(providers, requires);

  const preferred = providers.find(({ id }) => id === preferredProviderId);
  const others = providers.filter((provider) => provider !== preferred);
  const ordered = [
    ...(preferred ? [preferred] : []),
    ...(preferred?.isLocal
      ? others
      : [...others.filter((one) => !one.isLocal), ...others.filter((one) => one.isLocal)]),
  ];
  const candidates = ordered.flatMap((provider) => {
    const model = suitableModel(provider, requires);
    return model ? [{ provider, ...(requires.length > 0 && { model: model.id }) }] : [];
  });
  for (const candidate of candidates) {
    const apiKey = candidate.provider.isLocal ? null : readApiKey(candidate.provider.id);
    if (candidate.provider.isLocal || apiKey) return { ...candidate, apiKey };
  }
  const [firstRequired] = requires;
  if (candidates.length === 0 && firstRequired) {
    const models = providers.flatMap((provider) => provider.models);
    return nothingHas(firstMissing(models, requires) ?? firstRequired);
  }
  const keyless = candidates.find(({ provider }) => provider === preferred) ?? candidates[0];
  return { ...(keyless ?? { provider: preferred ?? providers[0] ?? null }), apiKey: null };
}

function chooseOnDevice(providers: readonly AiProvider[], requires: readonly ModelCapability[]): ChosenModel {
  const provider = providers.find(({ isLocal }) => isLocal);
  const model = provider && suitableModel(provider, requires);
  if (model) return { provider, apiKey: null, model: model.id };
  const missing = provider && provider.models.length > 0 ? firstMissing(provider.models, requires) : null;
  return missing ? nothingHas(missing) : { provider: null, apiKey: null, error: "No on-device model is available." };
}

/** The provider's default model if it can do everything, else the first that can. */
function suitableModel({ models, defaultModel }: AiProvider, requires: readonly ModelCapability[]) {
  const suitable = models.filter((model) => requires.every((name) => CAPABILITIES[name].has(model)));
  return suitable.find(({ id }) => id === defaultModel) ?? suitable[0] ?? null;
}

function firstMissing(models: readonly AiModelEntry[], requires: readonly ModelCapability[]): ModelCapability | null {
  return requires.find((name) => !models.some((model) => CAPABILITIES[name].has(model))) ?? null;
}

function nothingHas(missingCapability: ModelCapability): ChosenModel {
  return { provider: null, apiKey: null, missingCapability, error: CAPABILITIES[missingCapability].missing };
}

/** Where the selection stood before it became a setting. */
const OLD_SELECTION_KEY = "quimbel-ai-selection";

/** The model that the person chose last among those of outside providers. Null for who has never chosen one. */
export function readChosenModel(): ModelSelection | null {
  const { aiProvider: provider, aiModel: model, aiModelChosen } = getSettings().general;
  const isDefault = provider === DEFAULT_MODEL_SELECTION.provider && model === DEFAULT_MODEL_SELECTION.model;
  return readOldSelection() ?? (aiModelChosen || !isDefault ? { provider, model } : null);
}

/** The same, or the one of an outside provider that answers who has never chosen. */
export function readModelSelection(): ModelSelection {
  const chosen = readChosenModel();
  if (chosen) return chosen;
  const { provider, model } = resolveSelectedModel({ providers: listAiProviders().filter(({ isLocal }) => !isLocal) });
  return { provider, model };
}

function readOldSelection(): ModelSelection | null {
  try {
    const old: unknown = JSON.parse(readDeviceKey(localStorage, OLD_SELECTION_KEY) ?? "null");
    const { provider, model } = isPlainObject(old) ? old : {};
    if (typeof provider !== "string" || typeof model !== "string") return null;
    return getAiModel(provider, model) ? { provider, model } : null;
  } catch {
    return null;
  }
}

export interface ResolvedModel extends ModelSelection {
  readonly apiKey: string | null;
}

/**
 * Provider, model and key of the next request. What was meant for one company, or for this device, is sent to no other:
 * the key is null where it is missing, and the model "" where one of this device is gone. Who has never chosen gets a
 * model that can answer.
 */
export function resolveSelectedModel(
  options: {
    readonly selection?: ModelSelection | null;
    readonly providers?: readonly AiProvider[];
    readonly readApiKey?: ReadApiKey;
  } = {},
): ResolvedModel {
  const { selection = readChosenModel(), providers = listAiProviders(), readApiKey = readStoredKey } = options;
  const isOnDevice = selection?.provider === LOCAL_PROVIDER_ID;
  const chosen = providers.find(({ id }) => id === selection?.provider);
  const isThere = chosen?.models.some(({ id }) => id === selection?.model) === true;
  if (isOnDevice) return { provider: LOCAL_PROVIDER_ID, model: isThere ? selection.model : "", apiKey: null };
  if (chosen) {
    return {
      provider: chosen.id,
      model: isThere ? selection!.model : chosen.defaultModel,
      apiKey: readApiKey(chosen.id),
    };
  }
  const { provider: preferredProviderId } = DEFAULT_MODEL_SELECTION;
  const { provider, apiKey } = chooseProviderModel({ preferredProviderId, providers, readApiKey });
  return { provider: provider?.id ?? "", model: provider?.defaultModel ?? "", apiKey };
}

/** Remembers a choice; one that names nothing known changes nothing. */
export function saveModelSelection({ provider, model }: ModelSelection): void {
  if (!getAiModel(provider, model)) return;
  if (provider === LOCAL_PROVIDER_ID) {
    onDevicePreferences.setModelChoice(model);
    return;
  }
  writeDeviceKey(localStorage, OLD_SELECTION_KEY, null);
  updateSettings({ general: { aiProvider: provider, aiModel: model, aiModelChosen: true } });
  refreshModelSelection();
}
