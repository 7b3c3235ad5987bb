import type { NoteEditorEntries } from "../../note-editor/contracts";
import type { KitEntries } from "../positions";

// Folding, focus, filter, structure mode and the text commands.

export const kitEntries: KitEntries = {};

export const noteEntries: NoteEditorEntries = {};
