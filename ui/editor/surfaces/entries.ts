import type { KitEntries } from "../kit/positions";
import type { NoteEditorEntries } from "../note-editor/contracts";

// Embedded notes and property fields inside the text. Embeds take their editors from `nested-editors`, never from the note editor itself.

export const kitEntries: KitEntries = {};

export const noteEntries: NoteEditorEntries = {};
