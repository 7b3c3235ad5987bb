import { EditorSelection, EditorState, type Extension, type Line, type Range, RangeSet } from "@codemirror/state";
import { type Command, Decoration, EditorView, keymap } from "@codemirror/view";
import { getStructureIndex } from "../structure/structure-index";
import { visibleLines } from "../visible-lines";

/** The signs that make a line a heading, a quote or an item, with the blanks around them. */
const BLOCK_SIGNS = /^[ \t]*(?:(?:>|#{1,6}|[-*+]|\d{1,9}[.)])[ \t]+)*(?:\[[ xX]\][ \t]+)?/;

/** The signs that are drawn as a bullet or a box. */
const DRAWN_SIGNS = /^[ \t]*- (?:\[[ xX]\] )?/;

function textStart(state: EditorState, { number, from, text }: Pick<Line, "number" | "from" | "text">, signs: RegExp) {
  return getStructureIndex(state).fenced[number - 1] ? from : from + (signs.exec(text)?.[0].length ?? 0);
}

/** Home goes to where the text of a line begins, and from there before its signs. */
function moveHome(view: EditorView, extend: boolean): boolean {
  const { state } = view;
  const ranges = state.selection.ranges.map((range) => {
    const line = state.doc.lineAt(range.head);
    const start = textStart(state, line, BLOCK_SIGNS);
    const boundary = view.moveToLineBoundary(range, false);
    // Further rows of a long line begin where they are wrapped.
    const isFirstRow = boundary.head <= start;
    const head = !isFirstRow ? boundary.head : range.head === start ? line.from : start;
    return extend ? EditorSelection.range(range.anchor, head) : EditorSelection.cursor(head, 1);
  });
  const selection = EditorSelection.create(ranges, state.selection.mainIndex);
  if (!selection.eq(state.selection)) view.dispatch({ selection, scrollIntoView: true, userEvent: "select" });
  return true;
}

const cursorHome: Command = (view) => moveHome(view, false);
const selectHome: Command = (view) => moveHome(view, true);

/**
 * Whoever comes to an item from another line, or by a click, wants to write in it. A letter before the bullet or
 * within it would make plain text of the item.
 */
const arriveInText = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState, docChanged } = transaction;
  if (!selection || docChanged || selection.ranges.length > 1 || !selection.main.empty) return transaction;
  if (!transaction.isUserEvent("select")) return transaction;
  const { head, assoc, bidiLevel, goalColumn } = selection.main;
  const line = startState.doc.lineAt(head);
  const before = startState.selection.main.head;
  const isFromHere = before >= line.from && before <= line.to && !transaction.isUserEvent("select.pointer");
  const start = isFromHere ? head : textStart(startState, line, DRAWN_SIGNS);
  if (head >= start) return transaction;
  return [transaction, { selection: EditorSelection.cursor(start, assoc, bidiLevel ?? undefined, goalColumn) }];
});

const sign = Decoration.mark({});

/** Steps over a bullet or a box with the blank behind it at once. */
const wholeSigns = EditorView.atomicRanges.of((view) => {
  const signs: Range<Decoration>[] = [];
  for (const line of visibleLines(view)) {
    const start = textStart(view.state, line, DRAWN_SIGNS);
    if (start > line.from) signs.push(sign.range(line.from + line.text.indexOf("-"), start));
  }
  return RangeSet.of(signs);
});

/** Leads the caret to the text of a line, past the signs before it. */
export const caretInText: Extension = [
  arriveInText,
  wholeSigns,
  keymap.of([{ key: "Home", run: cursorHome, shift: selectHome, preventDefault: true }]),
];
