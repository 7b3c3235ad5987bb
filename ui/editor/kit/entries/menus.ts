import type { NoteEditorEntries } from "../../note-editor/contracts";
import type { KitEntries } from "../positions";

// Selection menu, highlights and the menus that follow what is typed.

export const kitEntries: KitEntries = {};

export const noteEntries: NoteEditorEntries = {};
