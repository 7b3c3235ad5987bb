import { EditorSelection, EditorState, type Extension, type SelectionRange } from "@codemirror/state";
import type { TextRange } from "../contracts/view-modes";

/**
 * Moves the caret over lines that a view mode hides, as nobody could see where it stands there. `hiddenLines`
 * gives them from the start of their first line to the end of their last, top to bottom.
 */
export function keepCaretOutOf(hiddenLines: (state: EditorState) => readonly TextRange[]): Extension {
  return EditorState.transactionFilter.of((transaction) => {
    const { selection, startState, docChanged, effects } = transaction;
    if (!selection || docChanged || effects.length > 0 || !transaction.isUserEvent("select")) return transaction;
    const hidden = hiddenLines(startState);
    if (hidden.length === 0) return transaction;
    const before = startState.selection.main.head;
    const { length } = startState.doc;
    // Whoever selects up to the end of the text means what is hidden there, too.
    const isHidden = ({ head, empty }: SelectionRange) =>
      (empty || (head > 0 && head < length)) && hidden.some(({ from, to }) => from <= head && head <= to);
    if (!selection.ranges.some(isHidden)) return transaction;
    const ranges = selection.ranges.map((range): SelectionRange => {
      if (!isHidden(range)) return range;
      const head = visiblePosition(range.head, range.head >= before, hidden, length);
      return range.empty
        ? EditorSelection.cursor(head, range.assoc, range.bidiLevel ?? undefined, range.goalColumn)
        : EditorSelection.range(range.anchor, head, range.goalColumn);
    });
    return [transaction, { selection: EditorSelection.create(ranges, selection.mainIndex) }];
  });
}

/** The nearest place that shows, first in the direction in which the caret moves. */
function visiblePosition(
  position: number,
  isForward: boolean,
  hidden: readonly TextRange[],
  documentLength: number,
): number {
  const below = hidden.reduce((at, { from, to }) => (from <= at && at <= to ? to + 1 : at), position);
  const above = hidden.reduceRight((at, { from, to }) => (from <= at && at <= to ? from - 1 : at), position);
  const places = isForward ? [below, above] : [above, below];
  return places.find((place) => place >= 0 && place <= documentLength) ?? position;
}
