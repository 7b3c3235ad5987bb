import { copyTextAction } from "../kit/copy-text-action";
import { keepTyping } from "../kit/keep-typing";
import { showToast } from "../kit/toast";
import { keepWordsForNew } from "./last-note/page-end";

/**
 * Makes a note, and keeps what is typed meanwhile for it. When it can't be made, its words wait in a dialog, until it
 * can or somebody gives it up: the note from before is no place for them. `make` tells whether the new one has the caret.
 */
export async function makeNote(title: string, make: () => Promise<boolean>): Promise<void> {
  let words = "";
  let forgetWords = () => {};
  for (;;) {
    const handOverTyping = keepTyping();
    let hasCaret = false;
    let again: Promise<string | null> | null = null;
    try {
      hasCaret = await make();
      if (words !== "") await writeWords(words, hasCaret);
    } catch (error) {
      const { askToMakeNoteAgain } = await import("../note-actions/dialogs/unmade-note-dialog");
      const kept = keepWordsForNew(title, words);
      again = askToMakeNoteAgain(title, error, words, kept.keep);
      forgetWords = kept.forget;
      hasCaret = true;
    } finally {
      handOverTyping(hasCaret);
    }
    const next = await again;
    forgetWords();
    if (next === null) return;
    words = next;
  }
}

async function writeWords(words: string, hasCaret: boolean): Promise<void> {
  const { writeAtCaret } = await import("../note-actions/link-place");
  if (hasCaret && writeAtCaret(document.activeElement, words)) return;
  showToast({
    message: "What you wrote for the new note was not written into it.",
    action: copyTextAction(() => words),
    duration: 0,
  });
}
