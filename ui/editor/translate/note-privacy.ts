import type { EditorState } from "@codemirror/state";
import type { FrontmatterValue } from "../../note/text/records";
import { isWithheld } from "../../vault/index/withheld";
import { getSettings } from "../../vault/settings/settings";
import { editorServices } from "../kit/services";
import { editorNoteContext, editorPropertyPort, editorSourceNoteId, editorVault } from "../kit/state-values";

/** The note's properties as they are now, or as they were when the editor opened where nobody knows more. */
export function noteFields(state: EditorState): Readonly<Record<string, FrontmatterValue | undefined>> {
  const noteId = state.facet(editorSourceNoteId);
  const custom = noteId === null ? null : state.facet(editorVault)?.getFile(noteId)?.custom;
  const live = state.facet(editorPropertyPort)?.snapshot().values;
  return { ...state.facet(editorNoteContext), ...custom, ...live };
}

/** Whether nobody outside may see the note's text. Ask again before each request: a note can become private. */
export function isPrivateNote(state: EditorState): boolean {
  const noteId = state.facet(editorSourceNoteId);
  const meta = noteId === null ? null : state.facet(editorVault)?.getFile(noteId);
  const live = state.facet(editorPropertyPort)?.get("private");
  if (meta) return isWithheld(meta) || live === true;
  return (live ?? state.facet(editorNoteContext)["private"]) === true;
}

/** Whether words of the note can be translated. */
export function isTranslationAvailable(state: EditorState): boolean {
  const isOn = getSettings().general.translateEnabled !== false && editorServices().languageTools !== undefined;
  return isOn && !isPrivateNote(state);
}
