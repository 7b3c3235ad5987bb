import { EditorView } from "@codemirror/view";
import type { NoteEditorEntries } from "../../note-editor/contracts";
import { formattingKeys } from "../formatting/inline-formatting";
import { markerAwareDoubleClick } from "../formatting/text-ranges";
import { highlightColorTrigger } from "../highlights/color-trigger";
import type { KitEntries } from "../positions";

// Selection menu, highlights and the menus that follow what is typed.

export const kitEntries: KitEntries = {
  highlightColorTrigger,
  formattingKeys,
  markerAwareDoubleClick: EditorView.domEventHandlers({ dblclick: markerAwareDoubleClick }),
};

export const noteEntries: NoteEditorEntries = {};
