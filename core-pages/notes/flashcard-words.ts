import { isFlashcardMatchesEnabled, setFlashcardMatchesEnabled } from "../../ui/editor/flashcards/match-preference";
import type { NoteExtraFactory } from "./contracts";

/** Whether notes underline the words that are on flashcards. Who has no flashcards isn't asked. */
export const createFlashcardSwitch: NoteExtraFactory = ({ data }) => ({
  actions: [
    {
      label: "Underline flashcard words",
      isOn: isFlashcardMatchesEnabled,
      isAvailable: () => data.listFilesOfType("flashcard").length > 0,
      run: () => setFlashcardMatchesEnabled(!isFlashcardMatchesEnabled()),
    },
  ],
  dispose() {},
});
