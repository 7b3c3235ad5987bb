import { getReadingMode, onReadingModeChange, setReadingMode } from "../../ui/note-actions/reading-mode";
import type { NoteExtraFactory } from "./contracts";

/** The switch between writing in a note and only reading it. */
export const createReadingSwitch: NoteExtraFactory = ({ noteId, refreshActions }) => ({
  actions: [
    {
      label: "Reading mode",
      icon: "flashcards",
      inBar: true,
      isOn: () => getReadingMode(noteId),
      run: () => setReadingMode(!getReadingMode(noteId), noteId),
    },
  ],
  // Another tab may show the same note.
  dispose: onReadingModeChange(refreshActions, noteId),
});
