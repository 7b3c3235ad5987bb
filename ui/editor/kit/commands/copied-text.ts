import type { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import type { TextRange } from "../contracts/view-modes";
import { indentWidth, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { shiftIndentation } from "./list-depth";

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
  const below = text
    .split("\n")
    .slice(1)
    .map((line) => line.replace(signs, ""));
  const isList = below.some((line) => parseListLine(line) !== null);
  const takesSign = from <= first.from + textFrom && (marker === "" || isList);
  // The further words of a single item stand below its first ones.
  const width = indentWidth(indent) + (marker === "" || isList ? 0 : marker.length + 1);
  const begin = state.sliceDoc(takesSign ? first.from + context : from, first.to);
  return [begin, ...below.map((line) => shiftIndentation(line, -width))].join("\n");
}

/** What the keys and the mouse copy. */
export const copyWithoutContext = EditorView.clipboardOutputFilter.of((text, state) => {
  const { main, ranges } = state.selection;
  return ranges.length > 1 || main.empty ? text : copiedLines(state, main);
});
