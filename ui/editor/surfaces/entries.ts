import type { KitEntries } from "../kit/positions";
import type { NoteEditorEntries } from "../note-editor/contracts";
import { TransclusionPlugin } from "./transclusion/transclusions";

// Embedded notes and property fields inside the text. Embeds take their editors from `nested-editors`, never from the note editor itself.

export const kitEntries: KitEntries = {};

export const noteEntries: NoteEditorEntries = { embeds: TransclusionPlugin };
