/*
 * Judges each user edit in a note that holds a calendar block, and lets it pass, drops it, refuses
 * it with a message or puts its text beside the block. The filter asks `answerTo` about every
 * changed range and then acts on the gravest answer: refusal before silence, silence before
 * writing beside. Transactions without an input, delete or move event pass unjudged.
 */
import { EditorState, type Extension, type Text, Transaction, type TransactionSpec } from "@codemirror/state";
import type { TextRange } from "../kit/contracts/view-modes";
import { refuseEdit } from "../kit/refused-edits";
import { calendarBlock } from "../kit/structure/calendar-block";

type Answer =
  | "fine"
  /** It would join a line to a marker. That this doesn't happen is plain to see. */
  | "keep-apart"
  | "above"
  | "below"
  | "refuse";

/**
 * Keeps people out of the lines that a calendar writes anew whenever it has news. Whoever writes in the empty lines at
 * either end, where the markers are, writes above or below.
 */
const keepCalendarLines = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, docChanged } = transaction;
  const isEdit = docChanged && ["input", "delete", "move"].some((event) => transaction.isUserEvent(event));
  // `field` throws where the state lacks the field, which is why `calendarLines` brings
  // `calendarBlock` along with the filter.
  const block = isEdit ? startState.field(calendarBlock) : null;
  if (!block) return transaction;
  const answers = new Map<Answer, Text>();
  changes.iterChanges(
    (from, to, _fromB, _toB, inserted) =>
      void answers.set(answerTo(startState.doc, block, { from, to }, inserted), inserted),
  );
  if (answers.has("refuse")) {
    return refuseEdit("These lines come from the calendar, which writes them anew. Your own go above or below them.");
  }
  // An empty list of specs leaves a transaction that changes nothing.
  if (answers.has("keep-apart")) return [];
  for (const place of ["above", "below"] as const) {
    const text = answers.get(place);
    if (text) return writeBeside(transaction, block, place, text.toString());
  }
  return transaction;
});

function answerTo(doc: Text, block: TextRange, { from, to }: TextRange, inserted: Text): Answer {
  // With a block at 10 to 50, a deletion of 10 to 50 takes all of it and is fine. An insertion at
  // 10 goes on to the tests below.
  if (to < block.from || from > block.to || (from < to && from <= block.from && to >= block.to)) return "fine";
  const [first, last] = [doc.lineAt(block.from), doc.lineAt(block.to)];
  const isEmpty = inserted.length === 0;
  const endsLine = inserted.lines > 1 && inserted.line(inserted.lines).length === 0;
  const startsLine = inserted.lines > 1 && inserted.line(1).length === 0;
  if (from === to) {
    if ((from === block.from && endsLine) || (to === block.to && startsLine)) return "fine";
    return from <= first.to ? "above" : from >= last.from ? "below" : "refuse";
  }
  // Taking whole lines above leaves the marker at the start of its line. Taking only the line
  // break would not.
  if (to === block.from) return endsLine || (isEmpty && doc.lineAt(from).from === from) ? "fine" : "keep-apart";
  if (from === block.to) return startsLine || (isEmpty && doc.lineAt(to).to === to) ? "fine" : "keep-apart";
  return "refuse";
}

function writeBeside(
  transaction: Transaction,
  { from, to }: TextRange,
  place: "above" | "below",
  text: string,
): TransactionSpec {
  // With the block ending at 50, "ab" is written below as a line break and "ab", and the caret
  // lands at 53.
  const change = place === "above" ? { from, insert: `${text}\n` } : { from: to, insert: `\n${text}` };
  return {
    changes: change,
    selection: { anchor: place === "above" ? from + text.length : to + 1 + text.length },
    userEvent: transaction.annotation(Transaction.userEvent),
    scrollIntoView: true,
  };
}

export const calendarLines: Extension = [calendarBlock, keepCalendarLines];
