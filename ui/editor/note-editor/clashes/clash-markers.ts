import { EditorState, type Extension } from "@codemirror/state";
import type { TextRange } from "../../kit/contracts/view-modes";
import { keepCaretOutOf } from "../../kit/view-modes/caret-skips";
import { clashBlocks } from "./clashes";

/** The marker lines that are drawn as the frame of a clash. */
function drawnMarkers(state: EditorState): TextRange[] {
  const markers: TextRange[] = [];
  for (const cursor = state.field(clashBlocks).iter(); cursor.value; cursor.next()) {
    if (cursor.value.spec.widget) markers.push({ from: cursor.from, to: cursor.to });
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

export const protectClashMarkers: Extension = [keepMarkersApart, keepCaretOutOf(drawnMarkers)];
