import { Annotation, EditorState, type Extension, StateField, type Transaction } from "@codemirror/state";
import { readLineStart } from "../../note/text/line-start";

/** On changes that come from another device or program. */
export const writtenElsewhere = Annotation.define<boolean>();

/**
 * Two people may go to the same empty line, and one of them writes there first. What the other one types then gets a line of
 * its own above: in front of the first one's words, it would become a part of them.
 */
export function ownLineBesideOthers(): Extension {
  return [isFilledByOthers, beginOwnLine];
}

/** Whether others have written into the line that was empty when the caret came there. */
const isFilledByOthers = StateField.define<boolean>({
  create: () => false,
  update(isFilled, transaction) {
    if (!transaction.annotation(writtenElsewhere)) {
      return isFilled && !transaction.docChanged && !transaction.selection;
    }
    const { startState, newDoc, newSelection } = transaction;
    const before = placeInLine(startState.doc, startState.selection);
    const after = placeInLine(newDoc, newSelection);
    return (isFilled || before === "empty") && after === "before words";
  },
});

function placeInLine(
  doc: Transaction["newDoc"],
  { main }: Transaction["newSelection"],
): "empty" | "before words" | null {
  const { from, text } = doc.lineAt(main.head);
  if (!main.empty || main.head !== from + readLineStart(text).textFrom) return null;
  return main.head === from + text.length ? "empty" : "before words";
}

const beginOwnLine = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes } = transaction;
  // An input method still changes the words that it has begun.
  const isTyped = transaction.isUserEvent("input.type") && !transaction.isUserEvent("input.type.compose");
  if (!isTyped || !startState.field(isFilledByOthers)) return transaction;
  const { head } = startState.selection.main;
  const { from, text } = startState.doc.lineAt(head);
  let end: number | null = null;
  changes.iterChanges((start, to, _start, typedTo, typed) => {
    if (start === head && to === head && typed.lines === 1) end = typedTo;
  });
  if (end === null) return transaction;
  return [transaction, { changes: { from: end, insert: `\n${text.slice(0, head - from)}` }, sequential: true }];
});
