/*
 * Asks a model to explain a translated word, using either a model chosen for that on this device
 * or the assistant's own. `explainTranslation` first settles privacy, then the model, then the
 * key, and sends nothing until all three are in order. It then runs one task for the explanation
 * and at times a second for verb forms. Whatever it reaches outside comes through `ExplainPorts`,
 * whose gaps are filled with the real functions.
 */
import { isPlainObject } from "../../../shared/json/values";
import type { SendModelRequest } from "../../records/ai/chat";
import type { ModelSelection, ReadApiKey } from "../../records/ai/providers";
import { DEFAULT_TARGET_LANGUAGE, type ExplainRequest, type Explanation } from "../../records/ai/translation";
import { readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { readApiKey as readStoredKey } from "../selected-model/keys/api-keys";
import { resolveSelectedModel } from "../selected-model/model-choice";
import { getAiModel, getAiProvider } from "../selected-model/provider-registry";
import { type RunModelTask, runModelTask } from "./run-model-task";
import { isSingleWord } from "./texts";

/** A model of its own for explanations, as JSON. Without it the assistant's model explains. */
const EXPLAIN_CHOICE_KEY = "quimbel-ai-explain-model";

export interface ExplainPorts {
  readonly send?: SendModelRequest;
  readonly selectModel?: () => ModelSelection & { readonly apiKey: string | null };
  /** Settles once keys can be read. A model of this device does without. */
  readonly startKeys?: () => Promise<void>;
  readonly readApiKey?: ReadApiKey;
  readonly readChoice?: () => ModelSelection | null;
  readonly run?: RunModelTask;
}

/**
 * Gives null for no entry, broken JSON or a choice that lacks its provider or model, so a damaged
 * entry falls back to the assistant's model.
 */
export function readExplainModelChoice(): ModelSelection | null {
  try {
    const choice: unknown = JSON.parse(readDeviceKey(localStorage, EXPLAIN_CHOICE_KEY) ?? "null");
    const { provider, model } = isPlainObject(choice) ? choice : {};
    const isWhole = typeof provider === "string" && provider !== "" && typeof model === "string" && model !== "";
    return isWhole ? { provider, model } : null;
  } catch {
    return null;
  }
}

/** Null lets the assistant's model explain. */
export function writeExplainModelChoice(choice: ModelSelection | null): void {
  // A null choice is handed on as null itself, not as the JSON text "null".
  writeDeviceKey(localStorage, EXPLAIN_CHOICE_KEY, choice && JSON.stringify(choice));
}

/**
 * A stored choice can outlive its model, so it has to be looked up again before use.
 */
export function isExplainChoiceAvailable({ provider, model }: ModelSelection): boolean {
  return getAiModel(provider, model) !== null;
}

/** Lets a model say what a translated word means in its sentence. */
export async function explainTranslation(request: ExplainRequest, ports: ExplainPorts = {}): Promise<Explanation> {
  const { send, selectModel = resolveSelectedModel, readApiKey = readStoredKey } = ports;
  const { readChoice = readExplainModelChoice, run = runModelTask, startKeys = async () => {} } = ports;
  // Stands before keys and model are touched, so that a private text gets no further.
  if (request.private) throw new Error("Explanations are disabled for private notes.");
  // The promise is kept because it is awaited twice. The first time its failure is swallowed, as a
  // local model needs no key. The second time, when a needed key is missing, the same failure is
  // thrown.
  const keys = startKeys();
  await keys.catch(() => {});
  const choice = readChoice();
  const selected = choice ?? selectModel();
  const { provider, model } = selected;
  const isLocal = getAiProvider(provider)?.isLocal ?? false;
  // A choice that is gone stops here with an error. It doesn't fall back to the assistant's model,
  // which the person didn't pick for this.
  if (choice && !isExplainChoiceAvailable(choice)) {
    throw new Error(
      isLocal
        ? "The on-device model chosen for Explain is not installed. Choose another one in Settings → AI."
        : "The model chosen for Explain is no longer offered. Choose another one in Settings → AI.",
    );
  }
  const apiKey = isLocal ? null : readApiKey(provider);
  if (!isLocal && !apiKey) {
    // Says why none could be read.
    await keys;
    // Reached only when loading the keys succeeded and there is still none for this provider.
    const whose = choice ? "the model chosen for Explain" : "the selected assistant";
    throw new Error(`No API key configured for ${whose}. Open Settings → AI to add one.`);
  }

  const { text, sentence, from, to = DEFAULT_TARGET_LANGUAGE, translation, conjugate = false, signal } = request;
  // An unknown source language is put in words, which then stand in for a language code.
  const input = { text, sentence, from: from ?? "the language of the sentence", to };
  const selection = { provider, model, apiKey };
  const taskPorts = { readApiKey, ...(send && { send }) };
  const { value } = await run({ task: "explain", input: { ...input, translation }, selection, signal }, taskPorts);
  let { conjugation } = value;
  // A second request is made only if forms were asked for, the explanation brought none and the
  // text is a single word.
  if (conjugate && !conjugation && isSingleWord(text)) {
    const forms = await run({ task: "conjugate", input, selection, signal }, taskPorts).catch((error: unknown) => {
      // An abort must end the whole call. Without this line it would pass for an explanation
      // without forms.
      if (signal?.aborted) throw error;
      // An explanation without forms is still one.
      return null;
    });
    conjugation = forms?.value ?? null;
  }
  // `conjugation` comes after the spread so that forms from the second request replace the null of
  // the first.
  return { ...value, conjugation, provider, model };
}
