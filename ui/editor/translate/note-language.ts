import type { EditorState } from "@codemirror/state";
import { normalizeLanguageCode } from "../../note/locale/languages";
import { getSettings } from "../../vault/settings/settings";
import { noteFields } from "./note-privacy";

/** The language that a note is written in, as the note or else the settings say. */
export function readNoteLanguage(state: EditorState): string | null {
  const { videoLanguage, language } = noteFields(state);
  for (const given of [videoLanguage, language, getSettings().general.translateSourceLanguage]) {
    const code = normalizeLanguageCode(given);
    if (code) return code;
  }
  return null;
}
