/*
 * Turns clicks, keys and right clicks anywhere in the results table into actions on one row or
 * cell. The listeners sit on the table element, and the click, key and menu handlers first trace
 * the event's target back to its row, cell and column, doing nothing outside a row. A click then
 * runs through a fixed sequence in which the first step that applies wins: extend the selection,
 * edit the cell, show related notes, open the row. Keys count only while a cell itself has focus,
 * and arrows carry the table's single Tab stop along with them.
 */
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { showRelatedNotesPopover } from "./related-notes";
import type { TableFrame } from "./table-frame";

/** What has a use for presses itself. */
const PRESSABLE =
  "a, button, input, select, textarea, label, [contenteditable], .md-wikilink, .md-tag-pill, .md-mention-pill, .quimbel-search-property-media";

/** Lets presses and keys on the rows edit, select and open them. The answer ends that. */
export function listenForPresses(view: SearchView, results: TableFrame): () => void {
  const { table } = results;
  const listeners = new AbortController();
  const { signal } = listeners;

  // Row and cell are both present or the answer is null, but the column can be missing even then,
  // so callers check it separately.
  const place = (target: EventTarget | null) => {
    const element = target instanceof Element ? target : null;
    const cell = element?.closest<HTMLTableCellElement>("td") ?? null;
    const row = results.rowOfElement(element);
    const column = cell && results.columnOf(cell.dataset["colKey"] ?? "");
    return row && cell ? { row, cell, column } : null;
  };

  const clicked = (event: MouseEvent) => {
    const at = place(event.target);
    if (!at || event.defaultPrevented) return;
    const { row, cell, column } = at;
    const { selection, editing } = view.parts;
    if (cell.classList.contains("quimbel-search-cell-editing")) return;
    if ((event.target as Element).closest(PRESSABLE)) return;
    event.stopPropagation();
    const isModified = event.ctrlKey || event.metaKey || event.shiftKey;
    // A modified press that can't select, for instance on a read-only row, goes on to the steps
    // below and may end in a new pane.
    if (isModified && selection && view.can.select && !view.isRowReadOnly(row)) {
      return selection.extendRowSelection(row.id, event);
    }
    // Dragging over text ends in a click as well; without this check, marking text to copy it
    // would start an edit or open the row.
    if (selectsWithin(cell)) return;
    if (selection && selection.selectedIds.size > 0) selection.clear();
    // Editing comes before related notes and opening, so a plain click on an editable cell doesn't
    // leave the table.
    if (column && editing?.isCellEditable(row, column)) return editing.startCellEdit(cell, row, column, event);
    const related = column?.derivedId ? row.derived?.[column.derivedId] : undefined;
    if (related?.items && related.items.length > 0) {
      return showRelatedNotesPopover(view, cell, related.items, related.count ?? related.items.length);
    }
    view.openRow(row, { newPane: isModified });
  };

  const keyed = (event: KeyboardEvent) => {
    const at = place(event.target);
    // Keys pressed in a field or button inside a cell bubble up to here too, and must stay with
    // that element.
    if (!at || event.target !== at.cell || event.altKey) return;
    const { row, cell, column } = at;
    const isEditable = column && view.parts.editing?.isCellEditable(row, column);
    // Enter on the title opens the row even where the title is editable; F2 is the key that edits
    // it.
    if (event.key === "F2" || (event.key === "Enter" && column?.key !== "title" && isEditable)) {
      if (!column || !isEditable) return;
      view.parts.editing?.startCellEdit(cell, row, column);
    } else if (event.key === "Enter") {
      view.openRow(row, { newPane: event.ctrlKey || event.metaKey });
    } else {
      const next = neighbour(view, results, row, cell, event.key);
      if (!next) return;
      focusCell(table, next);
    }
    event.preventDefault();
    event.stopPropagation();
  };

  const menuAsked = (event: MouseEvent) => {
    const at = place(event.target);
    const { bulk } = view.parts;
    if (!at || !bulk || event.shiftKey) return;
    // The file menu gets the first chance at the event. The row menu follows only if that is
    // declined, the row is writable and it has actions.
    if (bulk.offerFileContextMenu(event, at.row) || view.isRowReadOnly(at.row) || !bulk.hasRowActions(at.row)) return;
    event.preventDefault();
    event.stopPropagation();
    bulk.openRowContextMenu({ x: event.clientX, y: event.clientY }, at.row);
  };

  table.addEventListener("click", clicked, { signal });
  table.addEventListener("keydown", keyed, { signal });
  table.addEventListener("contextmenu", menuAsked, { signal });
  // One cell of the table can be reached with Tab; arrows lead to the others.
  table.addEventListener(
    "focusin",
    ({ target }) => {
      if (target instanceof HTMLTableCellElement) makeReachable(table, target);
    },
    { signal },
  );
  return () => listeners.abort();
}

export function makeReachable(table: HTMLTableElement, cell: HTMLElement): void {
  for (const other of table.querySelectorAll('td[tabindex="0"]'))
    if (other !== cell) other.setAttribute("tabindex", "-1");
  cell.tabIndex = 0;
}

function focusCell(table: HTMLTableElement, cell: HTMLElement): void {
  makeReachable(table, cell);
  cell.focus();
}

function neighbour(
  view: SearchView,
  results: TableFrame,
  row: ViewRow,
  cell: HTMLTableCellElement,
  key: string,
): HTMLElement | null {
  const columnKey = cell.dataset["colKey"] ?? "";
  if (key === "ArrowLeft" || key === "ArrowRight") {
    const other = key === "ArrowLeft" ? cell.previousElementSibling : cell.nextElementSibling;
    return other instanceof HTMLElement && other.dataset["colKey"] !== undefined ? other : null;
  }
  const rows = view.displayedRows();
  // A row that is no longer displayed gives -1, so ArrowDown leads to the first row and ArrowUp
  // asks for -2, which finds nothing. In a list of five, ArrowDown on the last row asks for index
  // 5 and focus stays put. Keys not named here give undefined and are left to the browser.
  const at = rows.findIndex(({ id }) => id === row.id);
  const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: rows.length - 1 }[key];
  const next = to === undefined ? undefined : rows[to];
  if (!next) return null;
  results.reveal(next.id);
  return results.cellOf(next.id, columnKey);
}

/** Whether the press has marked some of the cell's text. */
function selectsWithin(cell: HTMLElement): boolean {
  const selection = document.getSelection();
  // A mere caret marks nothing, and a selection that reaches beyond this cell doesn't count
  // either.
  if (!selection || selection.isCollapsed) return false;
  return cell.contains(selection.anchorNode) && cell.contains(selection.focusNode);
}
