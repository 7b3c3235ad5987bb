import { type ChangeSpec, EditorSelection, EditorState, type Extension } from "@codemirror/state";
import { selectionTouches } from "./caret";
import type { TextRange } from "./contracts/view-modes";
import { allLinksInLine } from "./links-in-line";
import { readHighlightColorMarker } from "./markdown/highlight-markup";

interface HiddenEnds extends TextRange {
  readonly shownFrom: number;
  readonly shownTo: number;
}

/**
 * The brackets of a link don't show until the caret is there. Whoever arrives at the end of a line, or beside a
 * link, means the place outside: what is typed within the brackets would lead the link elsewhere.
 */
export const caretBesideLinks: Extension = EditorState.transactionFilter.of((transaction) => {
  const { startState, selection, docChanged } = transaction;
  if (!selection || docChanged || selection.ranges.length > 1) return transaction;
  if (!transaction.isUserEvent("select") || transaction.isUserEvent("select.search")) return transaction;
  const { main } = selection;
  const head = besideLink(startState, main.head);
  if (head === main.head) return transaction;
  const { anchor, empty, assoc, bidiLevel, goalColumn } = main;
  const range = empty
    ? EditorSelection.cursor(head, assoc, bidiLevel ?? undefined, goalColumn)
    : EditorSelection.range(anchor, head, goalColumn, bidiLevel ?? undefined);
  return [transaction, { selection: EditorSelection.create([range]) }];
});

/** Words that are dropped beside a link come outside of its hidden brackets, too. */
export const dropBesideLinks: Extension = EditorState.transactionFilter.of((transaction) => {
  const event = ["move.drop", "input.drop"].find((name) => transaction.isUserEvent(name));
  if (!event || !transaction.docChanged) return transaction;
  const { startState, effects, scrollIntoView } = transaction;
  const changes: ChangeSpec[] = [];
  let dropped: number | null = null;
  transaction.changes.iterChanges((from, to, _from, _to, insert) => {
    const at = from === to ? besideLink(startState, from) : from;
    if (at !== from) dropped = at;
    changes.push({ from: at, to: from === to ? at : to, insert });
  });
  if (dropped === null) return transaction;
  const moved = startState.changes(changes);
  const selection = { anchor: moved.mapPos(dropped, -1), head: moved.mapPos(dropped, 1) };
  return { changes: moved, selection, effects, scrollIntoView, userEvent: event };
});

function besideLink(state: EditorState, head: number): number {
  const line = state.doc.lineAt(head);
  const links = allLinksInLine(state, line).map(
    ({ from, to, labelFrom, labelTo }): HiddenEnds => ({ from, to, shownFrom: labelFrom, shownTo: labelTo }),
  );
  const { markerLength } = readHighlightColorMarker(line.text, head - line.from);
  if (markerLength > 0) links.push({ from: head, to: head + markerLength, shownFrom: head, shownTo: head });
  for (const { from, to, shownFrom, shownTo } of links) {
    // Around the caret the brackets show, and can be gone into.
    if (head < from || head >= to || selectionTouches(state, from, to)) continue;
    if (head >= shownTo) return to;
    if (head <= shownFrom) return from;
  }
  return head;
}
