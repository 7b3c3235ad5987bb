import { EditorState, type Extension } from "@codemirror/state";
import type { TextRange } from "../../kit/contracts/view-modes";
import { keepCaretOutOf } from "../../kit/view-modes/caret-skips";
import { clashBlocks, unendedClashes } from "./clashes";

/** The marker lines that are drawn as the frame of a clash. */
function drawnMarkers(state: EditorState): TextRange[] {
  const markers: TextRange[] = [];
  for (const cursor = state.field(clashBlocks).iter(); cursor.value; cursor.next()) {
    if (cursor.value.spec.isMarker) markers.push({ from: cursor.from, to: cursor.to });
  }
  return markers;
}

/** A backspace at the edge of a version would join it with a marker, and the clash would fall to pieces. */
const keepMarkersApart = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc } = transaction;
  const isEdit = transaction.docChanged && ["input", "delete", "move"].some((event) => transaction.isUserEvent(event));
  if (!isEdit || startState.field(clashBlocks).size === 0) return transaction;
  const isTorn = drawnMarkers(startState).some(({ from, to }) => {
    const start = changes.mapPos(from, 1);
    const end = changes.mapPos(to, -1);
    if (start >= end) return false;
    const line = newDoc.lineAt(start);
    return line.from !== start || line.to !== end || end - start !== to - from;
  });
  return isTorn ? [] : transaction;
});

/**
 * Another program may have taken away the line break behind a clash. Whoever writes then, or goes there, has it back: the
 * marker shows nowhere, and what they write would get into it.
 */
const endClashes = EditorState.transactionFilter.of((transaction) => {
  const { startState, docChanged, selection } = transaction;
  if (startState.readOnly || startState.field(clashBlocks).size === 0) return transaction;
  const isEdit = docChanged && ["input", "delete", "move"].some((event) => transaction.isUserEvent(event));
  const isMove = !docChanged && selection?.main.empty && transaction.isUserEvent("select");
  const goes = (marker: number) => transaction.changes.touchesRange(marker - 1);
  const unended = isEdit || isMove ? unendedClashes(startState).filter((marker) => !goes(marker)) : [];
  if (unended.length === 0) return transaction;
  const changes = startState.changes(unended.map((from) => ({ from, insert: "\n" })));
  if (isEdit) return [{ changes }, transaction];
  const { head } = selection!.main;
  const line = startState.doc.lineAt(head);
  const marker = unended.find((at) => line.from <= at && at <= line.to);
  if (marker === undefined) return transaction;
  return [transaction, { changes, selection: { anchor: changes.mapPos(Math.max(head, marker), 1) } }];
});

/** The last one sees a transaction first. */
export const protectClashMarkers: Extension = [keepMarkersApart, keepCaretOutOf(drawnMarkers), endClashes];
