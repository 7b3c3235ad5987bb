import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { copyTextAction } from "../../kit/copy-text-action";
import { showConfirmDialog } from "../../kit/dialogs";
import { showToast } from "../../kit/toast";

/**
 * Takes the words that are meant for a note which can't be made, and has the focus once this returns. Gives them to try
 * again, or null when somebody gives the note up.
 */
export async function askToMakeNoteAgain(
  title: string,
  error: unknown,
  words: string,
  /** Hears the words as they are written. */
  onInput: (words: string) => void,
): Promise<string | null> {
  const text = buildElement("textarea", {
    class: "kit-input",
    rows: 6,
    "aria-label": "Text of the new note",
    onInput: () => onInput(text.value),
  });
  text.value = words;
  const answer = showConfirmDialog({
    heading: `Could not create “${title}”`,
    message: `${messageOf(error)} What you write here goes into the note once it can be made.`,
    bodyNode: text,
    confirmText: "Try again",
    width: 480,
  });
  text.focus();
  if ((await answer) === true) return text.value;
  if (text.value.trim() !== "") {
    const { value } = text;
    showToast({
      message: `“${title}” was not created. Its text can still be copied.`,
      action: copyTextAction(() => value),
      duration: 0,
    });
  }
  return null;
}
