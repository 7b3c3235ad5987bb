import type { KitEntries } from "../kit/positions";
import type { NoteEditorEntries } from "../note-editor/contracts";

// What draws Markdown as a finished page while it is edited.

export const kitEntries: KitEntries = {};

export const noteEntries: NoteEditorEntries = {};
