import type { EditorView } from "@codemirror/view";
import { UNSPACED, wordWithin } from "../../../note/text/unspaced-words";

/** No word is longer. A line may be. */
const NEAR = 64;
const LETTERS_BEFORE = /([\p{L}\p{M}\p{N}_]+) ?$/u;
const LETTERS_BEHIND = /^ ?([\p{L}\p{M}\p{N}_]+)/u;

/**
 * Deletes one word of a clause in Japanese or Chinese, before the caret or behind it. All else is left to the usual
 * command, which ends at a blank or a sign.
 */
export function deleteUnspacedWord({ state, dispatch }: EditorView, forward: boolean): boolean {
  const { ranges, main } = state.selection;
  const { head } = main;
  if (state.readOnly || ranges.length > 1 || !main.empty) return false;
  const line = state.doc.lineAt(head);
  const near = forward
    ? state.sliceDoc(head, Math.min(line.to, head + NEAR))
    : state.sliceDoc(Math.max(line.from, head - NEAR), head);
  const [found = "", letters = ""] = (forward ? LETTERS_BEHIND : LETTERS_BEFORE).exec(near) ?? [];
  if (!UNSPACED.test(letters)) return false;
  const word = wordWithin(letters, forward ? 0 : letters.length - 1);
  const length = found.length - letters.length + word.to - word.from;
  dispatch({
    changes: forward ? { from: head, to: head + length } : { from: head - length, to: head },
    scrollIntoView: true,
    userEvent: forward ? "delete.forward" : "delete.backward",
  });
  return true;
}
