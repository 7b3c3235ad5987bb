import type { EditorView } from "@codemirror/view";
import { documentText } from "../../editor/kit/structure/document-text";
import { minimalContentChange } from "../../editor/note-editor/minimal-change";
import { tableGridOf } from "../../editor/note-editor/tables/table-grid";
import { mergeBodies } from "../../note-session/merge-bodies";

/** How long a key may be without the one that completes it. */
const KEY_PATIENCE_MS = 3000;

/** What comes before a letter, such as an accent, or goes to an input method first. */
const UNFINISHED_KEY = /^(Dead|Compose|Process)$/;
const MODIFIER = /^(Shift|Control|Alt|AltGraph|Meta|CapsLock)$/;

/** Tells whether a letter or word is just being composed inside an element. It would be lost with the focus. */
export function followComposition(element: HTMLElement): () => boolean {
  let isComposing = false;
  let unfinishedUntil = 0;
  const onKey = ({ key }: KeyboardEvent) => {
    if (!MODIFIER.test(key)) unfinishedUntil = UNFINISHED_KEY.test(key) ? performance.now() + KEY_PATIENCE_MS : 0;
  };
  element.addEventListener("keydown", onKey, { capture: true });
  element.addEventListener("compositionstart", () => (isComposing = true), { capture: true });
  element.addEventListener("compositionend", () => (isComposing = false), { capture: true });
  element.addEventListener("input", () => (unfinishedUntil = 0), { capture: true });
  element.addEventListener("focusout", () => {
    isComposing = false;
    unfinishedUntil = 0;
  });
  return () => isComposing || performance.now() < unfinishedUntil;
}

/**
 * Puts into `own` what was typed into `ahead`, whose text was `before` at first, and the caret to the same place. The
 * note may have changed since: both stay. False when the note doesn't take it.
 */
export function handOver(before: string, ahead: EditorView, own: EditorView): boolean {
  const [typed, current] = [documentText(ahead.state.doc), documentText(own.state.doc)];
  const wanted = mergeBodies(before, typed, current);
  if (wanted !== current) {
    if (own.state.readOnly) return false;
    own.dispatch({ changes: minimalContentChange(current, wanted) ?? [], userEvent: "input" });
    if (documentText(own.state.doc) !== wanted) return false;
  }
  const toWanted = ahead.state.changes(minimalContentChange(typed, wanted) ?? []);
  const { anchor, head } = ahead.state.selection.main;
  own.dispatch({ selection: { anchor: toWanted.mapPos(anchor), head: toWanted.mapPos(head) } });
  return true;
}

/** A cell of a table, which has an editor of its own while somebody writes in it. */
interface TableCell {
  readonly table: number;
  readonly row: number;
  readonly column: number;
}

const TABLE = ".cm-table-widget-host";

export function focusedCell({ contentDOM }: EditorView): TableCell | null {
  const cell = document.activeElement?.closest<HTMLTableCellElement>("td, th");
  const row = cell?.closest("tr");
  const table = [...contentDOM.querySelectorAll(TABLE)].findIndex((each) => each.contains(cell ?? null));
  return cell && row && table >= 0 ? { table, row: row.rowIndex - 1, column: cell.cellIndex } : null;
}

export function focusCell({ contentDOM }: EditorView, { table, ...address }: TableCell): void {
  const element = contentDOM.querySelectorAll(TABLE)[table];
  if (element) tableGridOf(element)?.edit(address);
}
