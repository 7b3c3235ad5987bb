/** Language models, whichever provider serves them, and the keys and choices that a request needs. */

export { AiProviderError, isAbortError } from "./ai-provider-error";
export { blocksText, contentBlocks, hasImageBlocks } from "./messages";
export {
  getAiModel,
  getAiProvider,
  listAiProviders,
  pickVisionModel,
  pickWebResearchModel,
} from "./provider-registry";
export { sendModelRequest } from "./send-model-request";
