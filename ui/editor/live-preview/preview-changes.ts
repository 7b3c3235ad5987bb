import { syntaxTree } from "@codemirror/language";
import type { ViewUpdate } from "@codemirror/view";
import { movesCaret } from "../kit/caret";
import { changesViewMode } from "../kit/hidden-ranges";

/** Whether the text in view may have to be drawn otherwise after an update. */
export function changesPreview(update: ViewUpdate): boolean {
  return (
    update.docChanged ||
    update.viewportChanged ||
    movesCaret(update.startState, update.state) ||
    syntaxTree(update.startState) !== syntaxTree(update.state) ||
    changesViewMode(update)
  );
}
