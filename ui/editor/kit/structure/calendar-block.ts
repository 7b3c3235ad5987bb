import { type EditorState, StateField, type Text, type Transaction } from "@codemirror/state";
import { CALENDAR_MANAGED_END_MARKER, CALENDAR_MANAGED_START_MARKER } from "../../../../shared/calendar/constants";
import type { TextRange } from "../contracts/view-modes";
import { documentReading } from "./read-ahead";

const blockOfDocument = documentReading((doc) => ({ block: findBlock(doc) }));

/** What a calendar says in the note of an event, with the marker lines around it. Null in any other note. */
export const calendarBlock = StateField.define<TextRange | null>({
  create: ({ doc }) => blockOfDocument(doc).block,
  update(block, transaction) {
    if (!transaction.docChanged) return block;
    const moved = block && {
      from: transaction.changes.mapPos(block.from, 1),
      to: transaction.changes.mapPos(block.to, -1),
    };
    if (moved && isBlock(transaction.newDoc, moved)) return moved;
    // To look through a long text at each key would be felt.
    return block || bringsMarker(transaction) ? findBlock(transaction.newDoc) : null;
  },
});

/** That of an editor which may know nothing of calendars. */
export function calendarBlockOf(state: EditorState): TextRange | null {
  return state.field(calendarBlock, false) ?? null;
}

function findBlock(doc: Text): TextRange | null {
  let from: number | null = null;
  let at = 0;
  for (const line of doc.iterLines()) {
    if (from === null && line === CALENDAR_MANAGED_START_MARKER) from = at;
    if (from !== null && line === CALENDAR_MANAGED_END_MARKER) return { from, to: at + line.length };
    at += line.length + 1;
  }
  return null;
}

function isBlock(doc: Text, { from, to }: TextRange): boolean {
  if (from >= to) return false;
  const [first, last] = [doc.lineAt(from), doc.lineAt(to)];
  return (
    first.from === from &&
    first.text === CALENDAR_MANAGED_START_MARKER &&
    last.to === to &&
    last.text === CALENDAR_MANAGED_END_MARKER
  );
}

/** Also one that stood there, and has got a line of its own. */
function bringsMarker({ changes, newDoc }: Transaction): boolean {
  let isThere = false;
  changes.iterChangedRanges((_fromA, _toA, from, to) => {
    const text = newDoc.sliceString(newDoc.lineAt(from).from, newDoc.lineAt(to).to);
    isThere ||= text.includes(CALENDAR_MANAGED_START_MARKER) || text.includes(CALENDAR_MANAGED_END_MARKER);
  });
  return isThere;
}
