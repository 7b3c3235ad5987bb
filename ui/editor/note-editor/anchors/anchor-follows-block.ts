import { EditorState, type Text, type Transaction, type TransactionSpec } from "@codemirror/state";
import { trailingAnchorId } from "../../../note/structure/anchor-tokens";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { isParagraphLine, isQuoteLine, readListLine } from "../blocks/line-kinds";
import { isTypedAnchor } from "./anchor-entries";

/**
 * Takes a paragraph's anchor along when somebody writes on below it. Links find an anchor only at the end of its
 * block, and would be lost with the next line.
 */
export const anchorFollowsBlock = EditorState.transactionFilter.of((transaction) => {
  const isTyped = transaction.docChanged && transaction.isUserEvent("input");
  // An input method must not see its line change while it writes.
  if (!isTyped || transaction.isUserEvent("input.type.compose")) return transaction;
  const move = moveAnchorDown(transaction);
  return move ? [transaction, move] : transaction;
});

const ANCHOR = /(?<![ \t])[ \t]*(?:<!--\^=[A-Za-z0-9_-]{8,}-->|(?<=[ \t])\^[A-Za-z0-9-]+)[ \t]*$/;

/** What can't become a list, a fence or anything else with the next letters. */
const PROSE = /^\s*(?:\p{L}|\d+\s)/u;

function moveAnchorDown({ changes, newDoc, startState }: Transaction): TransactionSpec | null {
  let changedFrom = newDoc.length;
  let changedTo = 0;
  changes.iterChangedRanges((_fromA, _toA, from, to) => {
    changedFrom = Math.min(changedFrom, from);
    changedTo = Math.max(changedTo, to);
  });
  const first = newDoc.lineAt(changedFrom);
  if (first.number === 1 || !PROSE.test(first.text)) return null;
  const above = newDoc.line(first.number - 1);
  const anchor = above.text.includes("^") ? ANCHOR.exec(above.text) : null;
  // The line above is the same in both documents.
  const isCode = getStructureIndex(startState).fenced[above.number - 1] === 1;
  if (!anchor || isCode || isTypedAnchor(startState, above) || !goesOn(above.text.slice(0, anchor.index))) return null;

  const last = lastLineOfParagraph(newDoc, newDoc.lineAt(changedTo).number);
  if (trailingAnchorId(last.text) !== null) return null;
  return {
    changes: [
      { from: above.from + anchor.index, to: above.to },
      { from: last.to, insert: ` ${anchor[0].trim()}` },
    ],
    sequential: true,
  };
}

/** Whether a line belongs to the paragraph above it. */
function goesOn(text: string): boolean {
  return isParagraphLine(text) && !isQuoteLine(text) && !readListLine(text);
}

function lastLineOfParagraph(doc: Text, from: number) {
  let number = from;
  while (number < doc.lines && goesOn(doc.line(number + 1).text)) number += 1;
  return doc.line(number);
}
