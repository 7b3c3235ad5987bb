import type { NoteEditorEntries } from "../note-editor/contracts";
import { inlinePropertyFields } from "./inline-property-fields";

// The properties that a note's text names.

export const noteEntries: NoteEditorEntries = {
  propertyFields: ({ options }) => inlinePropertyFields({ focusPanelRow: options.onFocusPropertyPanelRow }),
};
