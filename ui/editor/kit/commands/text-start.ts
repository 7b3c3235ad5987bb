import { foldedRanges } from "@codemirror/language";
import { EditorSelection, EditorState, type Extension, type Line, type SelectionRange } from "@codemirror/state";
import { type Command, EditorView, keymap } from "@codemirror/view";
import { openFence } from "../../../note/text/fences";
import { caretPosition } from "../caret";
import type { TextRange } from "../contracts/view-modes";
import { parseCalloutLine } from "../markdown/callouts";
import { wordsFrom } from "../markdown/line-words";
import { getStructureIndex } from "../structure/structure-index";

/** Where the words of a line begin, behind all of its signs. Those of code are its language, or the line itself. */
export function wordsStart(state: EditorState, { number, from, text }: Line): number {
  const { fenced } = getStructureIndex(state);
  if (!fenced[number - 1]) return from + wordsFrom(text);
  const opensCode = !fenced[number - 2] && openFence(text) !== null;
  return opensCode ? from + /^[ `~]*/.exec(text)![0].length : from;
}

/** Where the text of an item begins, behind the signs that are drawn as a bullet or a box, also around the caret. */
function itemStart(state: EditorState, { number, from, text }: Line): number {
  if (getStructureIndex(state).fenced[number - 1]) return from;
  return from + (/^[ \t]*- (?:\[[ xX]\] )?/.exec(text)?.[0].length ?? 0);
}

/** Home and End have found their place, also before the signs. */
const LINE_EDGE = "select.line-edge";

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
    if (!selection.eq(state.selection, true)) view.dispatch({ selection, scrollIntoView: true, userEvent: LINE_EDGE });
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
 * Whoever comes to a heading, an item, a quote or code from another line, or by a click, wants to write in it. A letter
 * before its signs or within them would make plain text of it. In their own line all signs show but those of items: the
 * caret can go among them, and steps over a bullet or a box at once.
 */
const arriveInText = EditorState.transactionFilter.of((transaction) => {
  const { selection, startState, docChanged } = transaction;
  if (!selection || docChanged || selection.ranges.length > 1 || !selection.main.empty) return transaction;
  if (!transaction.isUserEvent("select") || transaction.isUserEvent(LINE_EDGE)) return transaction;
  const { assoc, bidiLevel, goalColumn } = selection.main;
  const isPointer = transaction.isUserEvent("select.pointer");
  const isSideways = goalColumn === undefined && !isPointer;
  const before = startState.selection.main.head;
  const head = besideFold(startState, selection.main.head, isSideways && before < selection.main.head);
  const line = startState.doc.lineAt(head);
  const words = wordsStart(startState, line);
  // Keys that go up lead to the start of the note, too.
  const isStep = isSideways && before >= line.from && before <= words && (head > 0 || before === 1);
  const shownAt = isPointer ? caretPosition(startState) : -1;
  const start = isStep || (shownAt >= line.from && shownAt <= line.to) ? itemStart(startState, line) : words;
  const place = head >= start ? head : isStep && head <= before ? line.from : start;
  if (place === selection.main.head) return transaction;
  const caret = EditorSelection.cursor(place, assoc, bidiLevel ?? undefined, goalColumn);
  return [transaction, { selection: EditorSelection.create([caret]) }];
});

/** A title that touches the signs of its callout would make a plain quote of it. */
const typeCalloutTitle = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view;
  const line = state.doc.lineAt(from);
  // At several carets the editor types by itself: here it would be at one only.
  if (state.selection.ranges.length > 1) return false;
  if (from !== to || from !== line.to || view.composing || !/^[\p{L}\p{N}]/u.test(text)) return false;
  if (!/\][+-]?$/.test(line.text) || parseCalloutLine(line.text)?.title !== "") return false;
  if (getStructureIndex(state).fenced[line.number - 1]) return false;
  const selection = { anchor: from + 1 + text.length };
  view.dispatch({ changes: { from, insert: ` ${text}` }, selection, userEvent: "input.type", scrollIntoView: true });
  return true;
});

/** Below code that is set in, the fence that ends it would be set in as well, and be a part of the code. */
const typeClosingFence = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view;
  const line = state.doc.lineAt(from);
  const [, indent = "", mark = ""] = /^([ \t]+)(```+|~~~+)$/.exec(line.text + text) ?? [];
  if (mark === "" || from !== to || from !== line.to || state.selection.ranges.length > 1 || view.composing)
    return false;
  const { fences } = getStructureIndex(state);
  const code = fences.find(({ lineStart, lineEnd }) => line.number > lineStart + 1 && line.number <= lineEnd);
  if (!code || code.fence.char !== mark[0] || code.fence.length !== mark.length) return false;
  // Code that ends further down may show a fence. What seems to be its end is that of other code if that begins before.
  const rest = () => state.sliceDoc(line.to, state.doc.line(code.lineEnd).from);
  if (code.closed && !/^[ \t]*(?:```|~~~)/m.test(rest())) return false;
  const [, own = "", opens] = /^([ \t]*)([`~])?/.exec(state.doc.line(code.lineStart + 1).text) ?? [];
  if (!opens || own.length >= indent.length) return false;
  const changes = { from: line.from, to, insert: own + mark };
  const selection = { anchor: line.from + own.length + mark.length };
  view.dispatch({ changes, selection, userEvent: "input.type", scrollIntoView: true });
  return true;
});

/** Leads the caret to the text of a line, past the signs before it. */
export const caretInText: Extension = [
  arriveInText,
  typeCalloutTitle,
  typeClosingFence,
  keymap.of([
    { key: "Home", run: moveTo(homeOf, 1, false), shift: moveTo(homeOf, 1, true), preventDefault: true },
    { key: "End", run: moveTo(endOf, -1, false), shift: moveTo(endOf, -1, true), preventDefault: true },
  ]),
];
