import { followFirstLink } from "../../editor/properties/value-interactions";
import { commandKey } from "../../kit/command-key";
import { canTakeFocus } from "../../kit/focus";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { SearchView } from "../contract/view";
import { cellFieldOf } from "./cell-field";

const CELL = ".quimbel-search-data-row [data-col-key]";
export const ROW_CONTROLS = ".quimbel-search-row-control-cell :is(input, button)";

/**
 * Lets the keyboard go through the cells of a table: arrows move, and with Shift select rows, Ctrl+A selects them
 * all, Enter edits, Space ticks a box, Ctrl+Enter follows the cell's link or opens the row. What completes or selects a
 * row stands left of its first cell. One cell at a time can be reached with Tab: the last one that had the focus, or
 * else the first. Tab leads out again, and for whoever has edited a cell on to the next one.
 */
export function installCellKeys(view: SearchView, root: HTMLElement): () => void {
  const listening = new AbortController();
  const { signal } = listening;

  root.addEventListener(
    "focusin",
    ({ target }) => {
      if (!(target instanceof HTMLElement) || !target.matches(CELL)) return;
      // A table that was drawn anew begins at its first cell again, whichever had the focus.
      for (const cell of root.querySelectorAll<HTMLElement>(`${CELL}[tabindex="0"]`)) cell.tabIndex = -1;
      target.tabIndex = 0;
    },
    { signal },
  );
  root.addEventListener(
    "focusout",
    ({ relatedTarget }) => {
      // An editor outside the table, such as a list of choices, belongs to its cell.
      if (relatedTarget instanceof Node && !root.contains(relatedTarget) && !view.parts.editing.activeEdit) {
        filledTables.delete(root);
      }
    },
    { signal },
  );
  root.addEventListener(
    "keydown",
    (event) => {
      const { target } = event;
      // Keys that are pressed in something inside the cell belong to that.
      if (!(target instanceof HTMLElement) || !target.matches(CELL) || event.isComposing || event.altKey) return;
      const place = placeOf(target);
      if (event.key === "Escape") filledTables.delete(root);
      const isNext =
        event.key === "Tab" && filledTables.has(root) && focusBeside(view, target, event.shiftKey ? -1 : 1);
      if (isNext || (place && takeKey(view, target, place, event))) {
        event.preventDefault();
        event.stopPropagation();
      }
    },
    { signal },
  );
  return () => listening.abort();
}

interface CellPlace {
  readonly id: string;
  readonly key: string;
}

function placeOf(cell: HTMLElement): CellPlace | null {
  const id = cell.closest<HTMLElement>(".quimbel-search-data-row")?.dataset["id"];
  const key = cell.dataset["colKey"];
  return id !== undefined && key !== undefined ? { id, key } : null;
}

function takeKey(view: SearchView, cell: HTMLElement, { id, key }: CellPlace, event: KeyboardEvent): boolean {
  const { parts } = view;
  const row = view.rowOf(id);
  if (!row) return false;
  const isCommand = event.ctrlKey || event.metaKey;
  if (event.key === " " && !isCommand && !event.shiftKey) {
    const column = parts.columns.resolve(key);
    const field = cellFieldOf(view, row, column);
    // Elsewhere it scrolls.
    if (!field || !fieldKindOf(field).isSwitch) return false;
    parts.editing.startCellEdit(cell, row, column);
    return true;
  }
  if (event.key === "Enter" || event.key === "F2") {
    if (isCommand) {
      if (!followFirstLink(cell)) view.openRow(row);
      return true;
    }
    const column = parts.columns.resolve(key);
    if (parts.editing.isCellEditable(row, column)) parts.editing.startCellEdit(cell, row, column);
    else if (key === "title") view.openRow(row);
    return true;
  }
  const rows = view.displayedRows().map((other) => other.id);
  const keys = parts.columns.tableColumns().map((column) => column.key);
  const [rowAt, keyAt] = [parts.table.positionOf(cell), keys.indexOf(key)];
  const goTo = (rowIndex: number, keyIndex: number) => {
    const next = rows[rowIndex];
    if (!focusCell(view, rowIndex, keys[keyIndex])) return false;
    if (event.shiftKey && next !== undefined && next !== id) parts.selection?.extendWithKeys(id, next);
    return true;
  };
  switch (event.key) {
    case "ArrowDown":
      return goTo(isCommand ? rows.length - 1 : rowAt + 1, keyAt);
    case "ArrowUp":
      return goTo(isCommand ? 0 : rowAt - 1, keyAt);
    case "ArrowRight":
      return goTo(rowAt, keyAt + 1);
    case "ArrowLeft":
      return keyAt === 0 ? focusControl(cell) : goTo(rowAt, keyAt - 1);
    case "Home":
      return goTo(isCommand ? 0 : rowAt, 0);
    case "End":
      return goTo(isCommand ? rows.length - 1 : rowAt, keys.length - 1);
    default:
      if (commandKey(event) !== "a" || !isCommand || event.shiftKey || !view.can.select) return false;
      parts.selection?.setSelection(rows);
      return true;
  }
}

/** What stands before the first cell of a row, such as the box that completes its task. */
function focusControl(cell: HTMLElement): boolean {
  const control = [...(cell.closest("tr")?.querySelectorAll<HTMLElement>(ROW_CONTROLS) ?? [])].findLast(canTakeFocus);
  control?.focus();
  return control !== undefined;
}

/** Goes from there into the row's cells. */
export function leaveControls(event: KeyboardEvent): void {
  const { target, key } = event;
  const row = target instanceof HTMLElement ? target.closest("tr") : null;
  const last = [...(row?.querySelectorAll<HTMLElement>(ROW_CONTROLS) ?? [])].findLast(canTakeFocus);
  if (key !== "ArrowRight" || event.shiftKey || event.ctrlKey || event.metaKey || event.altKey || target !== last)
    return;
  event.preventDefault();
  event.stopPropagation();
  row?.querySelector<HTMLElement>("td[data-col-key]")?.focus();
}

/** The tables in which somebody fills in one cell after the other. */
const filledTables = new WeakSet<HTMLElement>();

/** To be called when a cell begins to be edited. */
export function beginFilling(root: HTMLElement): void {
  filledTables.add(root);
}

/** Goes to the next cell or the one before, also in another row. False at the ends of the table. */
export function focusBeside(view: SearchView, cell: HTMLElement, step: 1 | -1): boolean {
  const { columns, table } = view.parts;
  const keys = columns.tableColumns().map(({ key }) => key);
  const row = table.positionOf(cell);
  const next = keys.indexOf(cell.dataset["colKey"] ?? "") + step;
  if (keys[next] !== undefined) return focusCell(view, row, keys[next]);
  return focusCell(view, row + step, keys.at(step > 0 ? 0 : -1));
}

function focusCell(view: SearchView, position: number, key: string | undefined): boolean {
  const cell = key === undefined || position < 0 ? null : view.parts.table.cellAt(position, key);
  if (!cell) return false;
  if (!cell.hasAttribute("tabindex")) cell.tabIndex = -1;
  cell.focus();
  // Of a cell that is wider than the room beside the pinned ones, the beginning is read.
  const pinned = Number.parseFloat(getComputedStyle(cell).scrollMarginLeft) || 0;
  const room = (cell.closest(".quimbel-search-table-scroll")?.clientWidth ?? 0) - pinned;
  cell.scrollIntoView({ block: "nearest", inline: cell.offsetWidth > room ? "start" : "nearest" });
  return true;
}
