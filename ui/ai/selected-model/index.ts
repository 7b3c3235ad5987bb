/** Language models, whichever provider serves them, and the keys and choices that a request needs. */

export { AiProviderError, isAbortError } from "./ai-provider-error";
export { getAiDefaultMode, rememberAiWebOnly, setAiDefaultMode } from "./default-mode";
export { clearAiApiKeys, onApiKeysChange, readApiKey, setAiApiKey, startApiKeys } from "./keys/api-keys";
export { blocksText, contentBlocks, hasImageBlocks } from "./messages";
export {
  type ChosenModel,
  chooseProviderModel,
  type ModelCapability,
  onModelSelectionChange,
  type ResolvedModel,
  readModelSelection,
  resolveSelectedModel,
  saveModelSelection,
} from "./model-choice";
export { onDevicePreferences } from "./on-device-preferences";
export {
  getAiModel,
  getAiProvider,
  listAiProviders,
  pickVisionModel,
  pickWebResearchModel,
} from "./provider-registry";
export { sendModelRequest } from "./send-model-request";
