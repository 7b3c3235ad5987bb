/*
 * Translates by running a language task on a local model. The request is checked first, then a
 * model is looked up, and the task runs last, so a refused request never reaches a model. The
 * runner and the choice of the model can be replaced through the ports.
 */
import { LOCAL_PROVIDER_ID } from "../../records/ai/providers";
import {
  DEFAULT_TARGET_LANGUAGE,
  PRIVATE_TRANSLATION_REFUSAL,
  type TranslationRequest,
  type TranslationResult,
  type Translator,
} from "../../records/ai/translation";
import { type RunModelTask, runModelTask } from "../language-tasks/run-model-task";
import { cleanText } from "../language-tasks/texts";
import { getAiProvider } from "../selected-model/provider-registry";

export interface OnDeviceTranslatorPorts {
  readonly run?: RunModelTask;
  /** The model to use, if there is one. */
  readonly resolveModel?: () => string | null;
}

/** Translates with a model that runs here. The text never leaves the device. */
export class OnDeviceTranslator implements Translator {
  constructor(private readonly ports: OnDeviceTranslatorPorts = {}) {}

  async translate(request: TranslationRequest): Promise<TranslationResult> {
    const { run = runModelTask, resolveModel = chosenOnDeviceModel } = this.ports;
    // Stands before all other steps, so nothing of a private note is handed on.
    if (request.private) throw new Error(PRIVATE_TRANSLATION_REFUSAL);
    const text = cleanText(request.text);
    if (text === "") throw new Error("Nothing to translate.");
    const { sentence, from, to = DEFAULT_TARGET_LANGUAGE, signal } = request;
    if (!from) throw new Error("Translation needs a source language.");
    const model = resolveModel();
    if (!model) throw new Error("No on-device model is installed. Open Settings → AI to install one.");
    // The provider is fixed here, so `resolveModel` decides on the model alone.
    const { value } = await run({
      task: "translate",
      input: { text, sentence, from, to },
      selection: { provider: LOCAL_PROVIDER_ID, model },
      localOnly: true,
      signal,
    });
    // The languages of the request come last and win over those that the model's value may hold.
    return { ...value, from, to };
  }
}

/** The installed model that the user chose, else the first. */
function chosenOnDeviceModel(): string | null {
  // An empty name becomes null too, and `translate` then asks for an installation.
  return getAiProvider(LOCAL_PROVIDER_ID)?.defaultModel || null;
}
