import type { EditorState } from "@codemirror/state";
import { findCodeSpans, touchesSpan } from "../../../note/text/inline-code";
import { getStructureIndex } from "../structure/structure-index";

/** The text between the start of the line and the caret, or null where nothing is typed into prose. */
export function typedBeforeCaret(state: EditorState): string | null {
  const { main } = state.selection;
  if (!main.empty) return null;
  const line = state.doc.lineAt(main.head);
  if (getStructureIndex(state).fenced[line.number - 1]) return null;
  const offset = main.head - line.from;
  const isCode = line.text.includes("`") && touchesSpan(findCodeSpans(line.text), offset - 1, offset);
  return isCode ? null : line.text.slice(0, offset);
}
