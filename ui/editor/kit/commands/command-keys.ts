/*
 * Gathers the commands that change lines into CodeMirror extensions. The plain line keys form one
 * fixed extension, while the block commands are built from the kit's options and add nothing
 * unless these ask for block markdown.
 */
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { EditorKitOptions } from "../contracts/kit-options";
import { bindEditorKeys } from "../editor-keys";
import { copiedMarks } from "./copied-marks";
import { copyWithoutContext } from "./copied-text";
import { toggleHeadingLevel } from "./heading-levels";
import { indentSelection, listAwareIndentation, outdentSelection } from "./indentation";
import { pasteItems, pasteLines } from "./item-paste";
import { deleteSelectedLines, toggleSelectedTasks } from "./lines";
import { moveBlockDown, moveBlockUp } from "./move-at-caret";
import { countOnBelowDeleted } from "./ordered-lists";
import { pasteTable } from "./table-paste";
import { caretInText } from "./text-start";

/**
 * Fixes the level beforehand, as a key hands over only the view: makeHeading(2) gives a command
 * that calls toggleHeadingLevel(view, 2).
 */
const makeHeading = (level: number) => (view: EditorView) => toggleHeadingLevel(view, level);

/** The keys of the commands that change lines. */
export const lineCommandKeys: Extension = bindEditorKeys({
  indent: indentSelection,
  outdent: outdentSelection,
  toggleTask: toggleSelectedTasks,
  deleteLine: (view) => {
    deleteSelectedLines(view);
    // By CodeMirror's convention, true claims the key, whatever deleteSelectedLines did.
    return true;
  },
});

/** What only a document of blocks needs: headings, moving blocks, lists that grow by Tab, and tables. */
export function blockCommands({ blockMarkdown }: EditorKitOptions): Extension {
  if (!blockMarkdown) return [];
  // At equal precedence the earlier extension goes first. The paste handler in copiedMarks has the
  // highest, so it sees a paste before pasteTable despite its place, and sends it again with the
  // marks.
  return [
    bindEditorKeys({
      heading1: makeHeading(1),
      heading2: makeHeading(2),
      heading3: makeHeading(3),
      heading4: makeHeading(4),
      heading5: makeHeading(5),
      heading6: makeHeading(6),
      moveUp: moveBlockUp,
      moveDown: moveBlockDown,
    }),
    caretInText,
    listAwareIndentation.of(true),
    EditorView.domEventHandlers({ paste: pasteTable }),
    pasteItems,
    pasteLines,
    copyWithoutContext,
    copiedMarks,
    countOnBelowDeleted,
  ];
}
