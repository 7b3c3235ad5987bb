import { syntaxTree } from "@codemirror/language";
import type { ViewUpdate } from "@codemirror/view";
import { movesCaret } from "../kit/caret";
import { changesLines } from "../kit/hidden-ranges";

/** Whether the text in view may have to be drawn otherwise after an update. */
export function changesPreview(update: ViewUpdate): boolean {
  return (
    changesLines(update) ||
    movesCaret(update.startState, update.state) ||
    syntaxTree(update.startState) !== syntaxTree(update.state)
  );
}
