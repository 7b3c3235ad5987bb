/*
 * Hands the note editor its flashcard extension and, as a side effect of being imported, adds the
 * flashcard action to the translate popup.
 */
import { editorVault } from "../kit/state-values";
import type { NoteEditorEntries } from "../note-editor/contracts";
import { registerTranslatePopupAction } from "../translate/popup-actions";
import { flashcardMatches } from "./match-plugin";

export const noteEntries: NoteEditorEntries = { flashcards: flashcardMatches };

registerTranslatePopupAction({
  id: "flashcard",
  render(translated) {
    const place = document.createElement("div");
    const vault = translated.view.state.facet(editorVault);
    if (!vault) return place;
    // The empty place is returned at once and filled when both modules have loaded.
    void Promise.all([import("./translate-action"), import("./window-ports")]).then(
      ([{ renderFlashcardTranslateAction }, { flashcardPorts }]) =>
        place.replaceChildren(renderFlashcardTranslateAction(translated, flashcardPorts(vault))),
    );
    return place;
  },
});
