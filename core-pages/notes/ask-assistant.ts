import { shellActions } from "../../ui/records/workspace/shell-actions";
import { hasPage } from "../../ui/records/workspace/workspace-state";

/** A piece of a note's text that somebody wants to ask about. */
export interface NoteQuestion {
  readonly question: string;
  readonly mode: "selection" | "block";
  /** Where it stands in the text, if it is one piece. */
  readonly from?: number;
  readonly to?: number;
}

export function isAssistantThere(): boolean {
  return hasPage("ai");
}

/** Opens the assistant with a piece of a note, and with the note to look into. */
export function askAboutNote(noteId: string, { question, mode, from, to }: NoteQuestion): void {
  shellActions.openAiForQuestion?.({
    question,
    scope: { type: "file", fileId: noteId },
    origin: {
      kind: mode === "block" ? "note-block" : "note-selection",
      sourceNoteId: noteId,
      ...(Number.isInteger(from) && { from }),
      ...(Number.isInteger(to) && { to }),
    },
  });
}
