import { EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { getStructureIndex } from "../structure/structure-index";

const EMPTY_ITEM = /^([ \t]*)[-+*] (\[[ xX]\] )?$/;
const ITEM = /^([ \t]*)[-+*][ \t]+(?:\[([ xX])\][ \t]+)?/;

/**
 * What is pasted into a quote stays in it. A list that is pasted behind words begins below them, where its first sign is
 * one.
 */
export const pasteLines = EditorView.clipboardInputFilter.of((text, state) => {
  const { from } = state.selection.main;
  const line = state.doc.lineAt(from);
  const lines = text.split(/\r\n?|\n/);
  if (lines.length < 2 || getStructureIndex(state).fenced[line.number - 1] === 1) return text;
  const { quote, indent, marker, textFrom } = readLineStart(line.text);
  const isBehindWords = from > line.from + textFrom && from === line.to;
  const beginsList = isBehindWords && ITEM.test(lines[0]!) && ITEM.test(lines[1]!);
  // Below an item, others stand where it does.
  const begin = quote + (beginsList && marker !== "" ? indent : "");
  if (!beginsList && quote === "") return text;
  return (beginsList ? `\n${begin}` : "") + lines.join(`\n${begin}`);
});

/** Items that are pasted into an empty item take its place at its depth, so that no sign stands there twice. */
export const pasteItems = EditorView.clipboardInputFilter.of((text, state) => {
  const { main, ranges } = state.selection;
  const line = state.doc.lineAt(main.head);
  const empty = EMPTY_ITEM.exec(line.text);
  const item = ITEM.exec(text);
  if (!empty || !item || ranges.length > 1 || !main.empty || main.head < line.to) return text;
  const [sign, ownIndent = "", box] = item;
  // An open box must not take the place of a ticked one.
  const isTicked = empty[2] === "[ ] " && box !== undefined && box !== " ";
  if (isTicked || getStructureIndex(state).fenced[line.number - 1] === 1) return text;
  const [first = "", ...others] = text.split(/\r\n?|\n/);
  const begun = empty[2] === undefined ? first.replace(/^[ \t]*[-+*][ \t]+/, "") : first.slice(sign.length);
  const indented = others.map((other) => {
    if (other === "") return other;
    return empty[1] + (other.startsWith(ownIndent) ? other.slice(ownIndent.length) : other);
  });
  return [begun, ...indented].join("\n");
});
