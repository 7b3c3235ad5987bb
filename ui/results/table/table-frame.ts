import type { TableColumn, ViewRow } from "../contract/columns";

/** What the parts of a table know of it. */
export interface TableFrame {
  readonly table: HTMLTableElement;
  /** Scrolls the table sideways, and its rows where the view has a height of its own. */
  readonly scroller: HTMLElement;
  readonly shownColumns: readonly TableColumn[];
  /** Rows begin with a cell for their handle, circle and box. */
  readonly showsControls: boolean;
  columnOf(key: string): TableColumn | undefined;
  cellOf(id: string, key: string): HTMLTableCellElement | null;
  /** The row that an element stands in. */
  rowOfElement(element: Element | null): ViewRow | null;
  setColumnWidth(key: string, width: number): void;
}

/** The width of the cell for handles, circles and boxes, in pixels. */
export const CONTROL_WIDTH = 40;

/** Keeps a cell where it is while the table moves sideways. Columns before it may be shown narrower than they are. */
export function pinAt(cell: HTMLElement, left: number, columnsBefore = 0): void {
  cell.classList.add("quimbel-search-cell-pinned");
  cell.style.left = columnsBefore
    ? `calc(${left}px + ${columnsBefore}px * var(--search-pinned-scale, 1))`
    : `${left}px`;
}
