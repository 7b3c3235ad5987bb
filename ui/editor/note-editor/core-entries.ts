import type { NoteEditorEntries } from "./contracts";

export const noteEntries: NoteEditorEntries = {};
