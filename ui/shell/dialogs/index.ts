// Everything that asks the user something, for features that load it when they first ask.

export { showConfirmDialog, showPromptDialog, showTitleDialog } from "../kit/dialogs";
export { showTemplatePickerDialog } from "./template-picker";
