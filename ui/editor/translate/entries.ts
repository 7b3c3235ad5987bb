/*
 * Hands the translation popup to the note editor as its entry.
 */
import type { NoteEditorEntries } from "../note-editor/contracts";
import { translatePopup } from "./popup-field";

export const noteEntries: NoteEditorEntries = { translate: translatePopup };
