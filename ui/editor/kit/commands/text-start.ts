import { foldedRanges } from "@codemirror/language";
import { EditorSelection, EditorState, type Extension, type Line, type SelectionRange } from "@codemirror/state";
import { type Command, type EditorView, keymap } from "@codemirror/view";
import { openFence } from "../../../note/text/fences";
import { readLineStart } from "../../../note/text/line-start";
import type { TextRange } from "../contracts/view-modes";
import { parseCalloutLine } from "../markdown/callouts";
import { getStructureIndex } from "../structure/structure-index";

/** Where the text of a line begins, behind the signs that `signsOf` counts. */
function textStart(state: EditorState, { number, from, text }: Line, signsOf: (text: string) => number) {
  return getStructureIndex(state).fenced[number - 1] ? from : from + signsOf(text);
}

/** Where the words of a line begin, behind all of its signs. */
export function wordsStart(state: EditorState, line: Line): number {
  return textStart(state, line, (text) => readLineStart(text).textFrom);
}

/**
 * Where somebody who opens a text begins to write. A letter before the signs of a heading, an item or a quote would make
 * plain text of it, and one beside those of a callout or of code would end the whole block.
 */
export function firstCaret(text: string): number {
  const [first = "", second] = text.split("\n", 2);
  const callout = parseCalloutLine(first);
  if (callout && (callout.title || second === undefined)) return callout.markerEnd;
  if (second === undefined || !(callout || openFence(first))) return readLineStart(first).textFrom;
  return first.length + 1 + (callout ? readLineStart(second).textFrom : 0);
}

/** How long the signs are that are drawn as a bullet or a box. */
function drawnSigns(text: string): number {
  return /^[ \t]*- (?:\[[ xX]\] )?/.exec(text)?.[0].length ?? 0;
}

/** Home goes to where the text of a line begins, and from there before its signs. */
function homeOf(view: EditorView, range: SelectionRange): number {
  const { state } = view;
  const line = state.doc.lineAt(range.head);
  const start = wordsStart(state, line);
  const boundary = view.moveToLineBoundary(range, false);
  // Further rows of a long line begin where they are wrapped.
  const isFirstRow = boundary.head <= start;
  return !isFirstRow ? boundary.head : range.head === start ? line.from : start;
}

/** End goes to where the words of a line end, and not behind what is folded below them. */
function endOf(view: EditorView, range: SelectionRange): number {
  return besideFold(view.state, view.moveToLineBoundary(range, true).head, false);
}

/** `side` keeps the caret in its row, where a long line is wrapped. */
function moveTo(edgeOf: typeof homeOf, side: 1 | -1, extend: boolean): Command {
  return (view) => {
    const { state } = view;
    const ranges = state.selection.ranges.map((range) => {
      const head = edgeOf(view, range);
      return extend ? EditorSelection.range(range.anchor, head) : EditorSelection.cursor(head, side);
    });
    const selection = EditorSelection.create(ranges, state.selection.mainIndex);
    if (!selection.eq(state.selection, true)) view.dispatch({ selection, scrollIntoView: true, userEvent: "select" });
    return true;
  };
}

/** What is folded away around a position, or right before it. */
function foldAt(state: EditorState, position: number): TextRange | null {
  let fold: TextRange | null = null;
  foldedRanges(state).between(position, position, (from, to) => {
    if (from < position && !(fold && fold.from < from)) fold = { from, to };
  });
  return fold;
}

/** A step to the right from before a fold goes on behind it. All others that lead into it end before it. */
function besideFold(state: EditorState, position: number, isStepRight: boolean): number {
  const fold = foldAt(state, position);
  if (!fold) return position;
  return isStepRight && fold.to < state.doc.length ? fold.to + 1 : fold.from;
}

/**
 * Whoever comes to an item from another line, or by a click, wants to write in it. A letter before the bullet or
 * within it would make plain text of the item. From the text, the caret steps over all signs at once.
 */
const arriveInText = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState, docChanged } = transaction;
  if (!selection || docChanged || selection.ranges.length > 1 || !selection.main.empty) return transaction;
  if (!transaction.isUserEvent("select")) return transaction;
  const { assoc, bidiLevel, goalColumn } = selection.main;
  const isSideways = goalColumn === undefined && !transaction.isUserEvent("select.pointer");
  const before = startState.selection.main.head;
  const head = besideFold(startState, selection.main.head, isSideways && before < selection.main.head);
  const line = startState.doc.lineAt(head);
  const start = textStart(startState, line, drawnSigns);
  const isStep = isSideways && before >= line.from && before <= line.to;
  const isInPlace = head >= start || (isStep && head === line.from);
  const place = isInPlace ? head : isStep && head < before ? line.from : start;
  if (place === selection.main.head) return transaction;
  const caret = EditorSelection.cursor(place, assoc, bidiLevel ?? undefined, goalColumn);
  return [transaction, { selection: EditorSelection.create([caret]) }];
});

/** Leads the caret to the text of a line, past the signs before it. */
export const caretInText: Extension = [
  arriveInText,
  keymap.of([
    { key: "Home", run: moveTo(homeOf, 1, false), shift: moveTo(homeOf, 1, true), preventDefault: true },
    { key: "End", run: moveTo(endOf, -1, false), shift: moveTo(endOf, -1, true), preventDefault: true },
  ]),
];
