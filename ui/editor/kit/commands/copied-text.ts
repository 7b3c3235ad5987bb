import type { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import type { TextRange } from "../contracts/view-modes";
import { indentWidth, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { isBlank, shiftIndentation } from "./list-depth";

/**
 * Several lines as they read elsewhere. The signs of the quote around them and the indentation that they share stay
 * behind. An item or a heading that is selected from its first word on is meant with its sign, as those below it are:
 * the caret can't go before the sign.
 */
export function copiedLines(state: EditorState, { from, to }: TextRange): string {
  const { doc } = state;
  const first = doc.lineAt(from);
  const text = state.sliceDoc(from, to);
  const { quote, indent, marker, level, textFrom } = readLineStart(first.text);
  const context = quote.length + indent.length;
  const isWhole =
    to <= first.to || from < first.from + context || getStructureIndex(state).fenced[first.number - 1] === 1;
  if (isWhole || (context === 0 && marker === "" && level === 0)) return text;

  const signs = new RegExp(`^(?:[ \\t]*>[ \\t]?){${quote.split(">").length - 1}}`);
  let isQuoted = true;
  const below = text
    .split("\n")
    .slice(1)
    .map((line) => {
      isQuoted &&= signs.test(line);
      return isQuoted ? line.replace(signs, "") : line;
    });
  const isList = below.some((line) => parseListLine(line) !== null);
  const takesSign = from <= first.from + textFrom && (marker === "" || isList);
  // The further words of a single item stand below its first ones.
  let width = indentWidth(indent) + (marker === "" || isList ? 0 : marker.length + 1);
  const begin = state.sliceDoc(takesSign ? first.from + context : from, first.to);
  const shifted = below.map((line) => {
    // Below a line further left, as in code behind the list, the blanks are no longer shared.
    if (!isBlank(line)) width = Math.min(width, indentWidth(line));
    return width === 0 ? line : shiftIndentation(line, -width);
  });
  return [begin, ...shifted].join("\n");
}

/** What the keys and the mouse copy. */
export const copyWithoutContext = EditorView.clipboardOutputFilter.of((text, state) => {
  const { main, ranges } = state.selection;
  return ranges.length > 1 || main.empty ? text : copiedLines(state, main);
});
