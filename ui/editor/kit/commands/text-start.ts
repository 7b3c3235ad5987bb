import { EditorSelection, EditorState, type Extension, type Line } from "@codemirror/state";
import { type Command, type EditorView, keymap } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { getStructureIndex } from "../structure/structure-index";

/** Where the text of a line begins, behind the signs that `signsOf` counts. */
function textStart(state: EditorState, { number, from, text }: Line, signsOf: (text: string) => number) {
  return getStructureIndex(state).fenced[number - 1] ? from : from + signsOf(text);
}

/**
 * How long the signs are that are drawn as a bullet or a box. Where somebody who opens a text begins to write: an item
 * that it begins with stays one.
 */
export function firstCaret(text: string): number {
  return /^[ \t]*- (?:\[[ xX]\] )?/.exec(text)?.[0].length ?? 0;
}

/** Home goes to where the text of a line begins, and from there before its signs. */
function moveHome(view: EditorView, extend: boolean): boolean {
  const { state } = view;
  const ranges = state.selection.ranges.map((range) => {
    const line = state.doc.lineAt(range.head);
    const start = textStart(state, line, (text) => readLineStart(text).textFrom);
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
 * within it would make plain text of the item. From the text, the caret steps over all signs at once.
 */
const arriveInText = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState, docChanged } = transaction;
  if (!selection || docChanged || selection.ranges.length > 1 || !selection.main.empty) return transaction;
  if (!transaction.isUserEvent("select")) return transaction;
  const { head, assoc, bidiLevel, goalColumn } = selection.main;
  const line = startState.doc.lineAt(head);
  const start = textStart(startState, line, firstCaret);
  const before = startState.selection.main.head;
  const isSideways = goalColumn === undefined && !transaction.isUserEvent("select.pointer");
  const isStep = isSideways && before >= line.from && before <= line.to;
  if (head >= start || (isStep && head === line.from)) return transaction;
  const place = isStep && head < before ? line.from : start;
  const caret = EditorSelection.cursor(place, assoc, bidiLevel ?? undefined, goalColumn);
  return [transaction, { selection: EditorSelection.create([caret]) }];
});

/** Leads the caret to the text of a line, past the signs before it. */
export const caretInText: Extension = [
  arriveInText,
  keymap.of([{ key: "Home", run: cursorHome, shift: selectHome, preventDefault: true }]),
];
