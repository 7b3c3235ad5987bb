// Everything that asks the user something, for features that load it when they first ask.

export { showConfirmDialog, showPromptDialog, showTitleDialog } from "../kit/dialogs";
export { showExtractDialog, showExtractNewFileDialog } from "./extract-dialog";
export { showQuickNoteDialog } from "./new-note-dialog";
export { showTemplatePickerDialog } from "./template-picker";
