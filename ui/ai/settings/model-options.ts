import type { AiProvider, ModelSelection, ReadApiKey } from "../../records/ai/providers";
import { readApiKey as readStoredKey } from "../selected-model/keys/api-keys";
import { listAiProviders } from "../selected-model/provider-registry";

export interface ModelOptionGroup {
  /** "" for options that stand alone. */
  readonly label: string;
  readonly options: readonly { readonly value: string; readonly label: string }[];
}

/** Stands for no choice of its own. */
export const SAME_AS_ASSISTANT = "";

/** A choice as the value of an option. */
export function encodeModelChoice(choice: ModelSelection | null): string {
  return choice ? JSON.stringify([choice.provider, choice.model]) : SAME_AS_ASSISTANT;
}

export function decodeModelChoice(value: string): ModelSelection | null {
  if (value === SAME_AS_ASSISTANT) return null;
  const [provider = "", model = ""] = JSON.parse(value) as string[];
  return { provider, model };
}

/** What can be chosen for a task beside the assistant's model. A choice that can't be used any more stays in sight. */
export function buildModelOptionGroups(request: {
  readonly choice: ModelSelection | null;
  readonly readApiKey?: ReadApiKey;
  readonly providers?: readonly AiProvider[];
}): readonly ModelOptionGroup[] {
  const { choice, readApiKey = readStoredKey, providers = listAiProviders() } = request;
  const usable = providers.filter(({ id, isLocal, models }) => models.length > 0 && (isLocal || readApiKey(id)));
  const groups = [
    { label: "", options: [{ value: SAME_AS_ASSISTANT, label: "Same as Assistant" }] },
    ...providerGroups(usable),
  ];
  const value = encodeModelChoice(choice);
  if (!choice || groups.some(({ options }) => options.some((option) => option.value === value))) return groups;
  return [...groups, { label: "Unavailable", options: [{ value, label: `${choice.model} (unavailable)` }] }];
}

/** The models of some providers, provider by provider. */
export function providerGroups(providers: readonly AiProvider[]): readonly ModelOptionGroup[] {
  return providers.map(({ id, label, models }) => ({
    label: label || id,
    options: models.map((model) => ({
      value: encodeModelChoice({ provider: id, model: model.id }),
      label: model.label || model.id,
    })),
  }));
}
