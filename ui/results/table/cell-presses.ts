/*
 * Decides what a press on a table cell does, with one pair of listeners on the whole table instead
 * of some on each cell. A press is traced to its row, cell and column, and then the first use that
 * fits wins: extending the selection, editing the cell, showing related notes, or opening the row.
 * Presses on fields, links and buttons inside a cell are left to those. A context menu is offered
 * by the bulk part, where the view has one.
 */
import { isInField } from "../../kit/in-field";
import type { SearchView } from "../contract/view";
import { showRelatedNotesPopover } from "./related-notes";
import type { TableFrame } from "./table-frame";

/** What has a use for presses itself. */
const PRESSABLE =
  "a, button, label, .md-wikilink, .md-tag-pill, .md-mention-pill, .quimbel-search-property-media-image";

/** Lets presses on the rows edit, select and open them. The answer ends that. */
export function listenForPresses(view: SearchView, results: TableFrame): () => void {
  const { table } = results;
  // One controller carries both listeners, so the returned function removes them together.
  const listeners = new AbortController();
  const { signal } = listeners;

  // Null when the press wasn't in a cell of a known row. The column can be missing even then, for
  // instance in a cell without a column key.
  const place = (target: EventTarget | null) => {
    const element = target instanceof Element ? target : null;
    const cell = element?.closest<HTMLTableCellElement>("td") ?? null;
    const row = results.rowOfElement(element);
    const column = cell && results.columnOf(cell.dataset["colKey"] ?? "");
    return row && cell ? { row, cell, column } : null;
  };

  const clicked = (event: MouseEvent) => {
    const at = place(event.target);
    // A press that something inside the cell has already handled is left alone.
    if (!at || event.defaultPrevented) return;
    const { row, cell, column } = at;
    const { selection, editing } = view.parts;
    if (cell.classList.contains("quimbel-search-cell-editing")) return;
    if (isInField(event.target) || (event.target as Element).closest(PRESSABLE)) return;
    event.stopPropagation();
    const isModified = event.ctrlKey || event.metaKey || event.shiftKey;
    // Where this doesn't apply, a press with a modifier key goes on below, and can end up opening
    // the row in a new pane.
    if (isModified && selection && view.can.select && !view.isRowReadOnly(row)) {
      return selection.extendRowSelection(row.id, event);
    }
    // Marking text ends in a click too, and that click must not open or edit anything.
    if (selectsWithin(cell)) return;
    // A plain press drops the selection and then still does its usual work.
    if (selection && selection.selectedIds.size > 0) selection.clear();
    if (column && editing.isCellEditable(row, column)) return editing.startCellEdit(cell, row, column, event);
    const related = column?.derivedId ? row.derived?.[column.derivedId] : undefined;
    if (related?.items && related.items.length > 0) {
      // The count may be larger than the list. With 5 items and a count of 12 the popover is told
      // 12, and without a count it is told 5.
      return showRelatedNotesPopover(view, cell, related.items, related.count ?? related.items.length);
    }
    view.openRow(row, { newPane: isModified });
  };

  const menuAsked = (event: MouseEvent) => {
    const at = place(event.target);
    const { bulk } = view.parts;
    // With Shift held, the browser's own menu comes up.
    if (!at || !bulk || event.shiftKey) return;
    // The file menu is offered first, for read-only rows as well. Only when it declines does the
    // row menu follow, and that needs a writable row with actions.
    if (bulk.offerFileContextMenu(event, at.row) || view.isRowReadOnly(at.row) || !bulk.hasRowActions(at.row)) return;
    event.preventDefault();
    event.stopPropagation();
    bulk.openRowContextMenu({ x: event.clientX, y: event.clientY }, at.row);
  };

  table.addEventListener("click", clicked, { signal });
  table.addEventListener("contextmenu", menuAsked, { signal });
  return () => listeners.abort();
}

/** Whether the press has marked some of the cell's text. */
function selectsWithin(cell: HTMLElement): boolean {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return false;
  // Both ends have to lie in this cell. A selection that reaches beyond it, or lies elsewhere on
  // the page, doesn't hold the press back.
  return cell.contains(selection.anchorNode) && cell.contains(selection.focusNode);
}
