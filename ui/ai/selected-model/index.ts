/** Language models, whichever provider serves them, and the keys and choices that a request needs. */

export { AiProviderError, isAbortError } from "./ai-provider-error";
export { getAiDefaultMode, rememberAiWebOnly } from "./default-mode";
export { onApiKeysChange, startApiKeys } from "./keys/api-keys";
export { blocksText, contentBlocks } from "./messages";
export {
  type ChosenModel,
  type ModelCapability,
  type ResolvedModel,
  readChosenModel,
  resolveSelectedModel,
  saveModelSelection,
} from "./model-choice";
export { buildNoteContextPrompt, type NoteContext } from "./on-device/note-context-prompt";
export { onDevicePreferences } from "./on-device/preferences";
export {
  getAiModel,
  getAiProvider,
  listAiProviders,
  pickCheapModel,
  pickVisionModel,
  pickWebResearchModel,
} from "./provider-registry";
export { onModelSelectionChange } from "./selection-changes";
export { sendModelRequest } from "./send-model-request";
