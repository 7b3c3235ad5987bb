/*
 * Draws a read-only table of which only the cells around the visible area are in the page, beside
 * a strip of column letters and a gutter of row numbers. A sizer as large as the whole table gives
 * the scroller its range; scrolling and resizing call `draw`, which works out the area and lets
 * `drawCells` bring the elements in line with it. Keys and pointer end in `goTo`, which sets the
 * current cell, scrolls and draws before it marks the cell for screen readers. The owner has to
 * call `destroy` when the grid goes.
 */
import { columnLetters } from "../../import/cell-reference";
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { type CellPlace, cellAfterKey } from "./cell-keys";

/** In pixels. The strip of column letters is as high as a row. */
export const ROW_HEIGHT = 26;
/**
 * One width for all columns lets a position be had by multiplying and a column by dividing,
 * without measuring. `visibleArea`, `goToPoint` and `goTo` rely on this, as they do on
 * `ROW_HEIGHT`.
 */
export const COLUMN_WIDTH = 150;
export const GUTTER_WIDTH = 56;

/** Rows and columns drawn beyond each edge, so that a short scroll shows no gap. */
const OVERSCAN = 3;
/** What counts as the visible area before there is one. */
const ASSUMED_AREA = { width: 960, height: 520 };

/**
 * Several cells drawn as one. Only the text at its first row and column is shown.
 */
export interface GridMerge {
  /** Row and column count from 0. */
  readonly row: number;
  readonly column: number;
  readonly rowSpan: number;
  readonly columnSpan: number;
}

export interface GridOptions {
  /**
   * A row may be shorter than `columnCount`; what it lacks counts as empty.
   */
  readonly rows: readonly (readonly string[])[];
  readonly columnCount: number;
  readonly merges?: readonly GridMerge[];
  readonly label: string;
}

export interface TableGrid {
  readonly element: HTMLElement;
  readonly scroller: HTMLElement;
  /** Draws anew, such as after the grid has got its place in the page. */
  refresh(): void;
  destroy(): void;
}

/** A table of any size, of which only the cells in sight exist. */
export function createGrid(options: GridOptions): TableGrid {
  return new Grid(options);
}

/** The first and last row and column that are drawn. */
interface Area {
  readonly top: number;
  /**
   * Included, as is `right`. A table without rows has top 0 and bottom -1, so loops over it don't
   * run.
   */
  readonly bottom: number;
  readonly left: number;
  readonly right: number;
}

class Grid implements TableGrid {
  readonly element: HTMLElement;
  readonly scroller: HTMLElement;
  private readonly letters = buildElement("div", { class: "table-grid-letters" });
  private readonly numbers = buildElement("div", { class: "table-grid-numbers" });
  private readonly layer = buildElement("div", { class: "table-grid-cells" });
  private readonly merges: readonly GridMerge[];
  /**
   * The cells now in the page, by "row:column".
   */
  private readonly cells = new Map<string, HTMLElement>();
  private readonly rowElements = new Map<number, HTMLElement>();
  /** Where the arrow keys are. It is drawn wherever one has scrolled meanwhile. */
  private current: CellPlace | null = null;
  private readonly resizes: ResizeObserver | null;
  /**
   * The area of the last drawing, by which a scroll that brings no new row or column is told.
   */
  private drawn: Area | null = null;
  private readonly cellId = uniqueElementId("table-cell");

  constructor(private readonly options: GridOptions) {
    const { rows, columnCount, label } = options;
    this.merges = options.merges ?? [];
    const sizer = buildElement("div", {
      class: "table-grid-sizer",
      style: `width: ${columnCount * COLUMN_WIDTH}px; height: ${rows.length * ROW_HEIGHT}px`,
    });
    this.scroller = buildElement(
      "div",
      {
        class: "table-grid-scroller",
        role: "grid",
        tabindex: "0",
        "aria-label": label,
        "aria-readonly": "true",
        "aria-rowcount": rows.length,
        "aria-colcount": columnCount,
        onPointerover: (event) => tellCutText(event.target),
        onKeydown: (event) => this.takeKey(event),
        onPointerdown: ({ clientX, clientY }) => this.goToPoint(clientX, clientY),
        // By key one comes to the first cell in sight.
        onFocus: () => this.current || this.goToPoint(0, 0),
      },
      sizer,
      this.layer,
    );
    this.element = buildElement(
      "div",
      { class: "table-grid", style: `--row-height: ${ROW_HEIGHT}px; --gutter-width: ${GUTTER_WIDTH}px` },
      buildElement("div", { class: "table-grid-corner", "aria-hidden": "true" }),
      buildElement("div", { class: "table-grid-strip", "aria-hidden": "true" }, this.letters),
      buildElement("div", { class: "table-grid-gutter", "aria-hidden": "true" }, this.numbers),
      this.scroller,
    );
    this.scroller.addEventListener("scroll", this.onScroll, { passive: true });
    // Without a ResizeObserver the grid still draws on scrolling, on moves and on `refresh`.
    this.resizes = typeof ResizeObserver === "undefined" ? null : new ResizeObserver(() => this.draw(false));
    this.resizes?.observe(this.scroller);
    this.draw(true);
  }

  refresh(): void {
    this.draw(true);
  }

  /**
   * Leaves the element in the page; taking it out is up to the owner.
   */
  destroy(): void {
    this.resizes?.disconnect();
    this.scroller.removeEventListener("scroll", this.onScroll);
  }

  /**
   * A field rather than a method, so that `destroy` removes the very function that was added.
   */
  private readonly onScroll = () => this.draw(false);

  private draw(isForced: boolean): void {
    const { scrollLeft, scrollTop } = this.scroller;
    // The strips lie outside the scroller and have to follow each scroll, even one that ends at
    // the check below.
    this.letters.style.transform = `translateX(${-scrollLeft}px)`;
    this.numbers.style.transform = `translateY(${-scrollTop}px)`;
    const area = this.visibleArea(scrollTop, scrollLeft);
    const { drawn } = this;
    // Before the first drawing `drawn?.top` is undefined and equals no number, so the other
    // comparisons aren't reached.
    const isSame =
      drawn?.top === area.top && drawn.bottom === area.bottom && drawn.left === area.left && drawn.right === area.right;
    if (isSame && !isForced) return;
    this.drawn = area;
    this.drawCells(area);
    const strip = range(area.left, area.right).map((column) =>
      headerCell(columnLetters(column), `left: ${column * COLUMN_WIDTH}px; width: ${COLUMN_WIDTH}px`),
    );
    this.letters.replaceChildren(...strip);
    const gutter = range(area.top, area.bottom).map((row) =>
      headerCell(String(row + 1), `top: ${row * ROW_HEIGHT}px; height: ${ROW_HEIGHT}px`),
    );
    this.numbers.replaceChildren(...gutter);
  }

  /**
   * Scrolled to 260 in a view 520 high, rows 10 to 29 are in sight; with the overscan, a long
   * table gets top 7 and bottom 32. A scroller not yet laid out has size 0, for which the assumed
   * area steps in.
   */
  private visibleArea(scrollTop: number, scrollLeft: number): Area {
    const { rows, columnCount } = this.options;
    const width = this.scroller.clientWidth || ASSUMED_AREA.width;
    const height = this.scroller.clientHeight || ASSUMED_AREA.height;
    return {
      top: Math.max(0, Math.floor(scrollTop / ROW_HEIGHT) - OVERSCAN),
      bottom: Math.min(rows.length, Math.ceil((scrollTop + height) / ROW_HEIGHT) + OVERSCAN) - 1,
      left: Math.max(0, Math.floor(scrollLeft / COLUMN_WIDTH) - OVERSCAN),
      right: Math.min(columnCount, Math.ceil((scrollLeft + width) / COLUMN_WIDTH) + OVERSCAN) - 1,
    };
  }

  /** Adds the cells that have come into the area and removes those that have left it; the others stay as they are. */
  private drawCells(area: Area): void {
    // A merge counts as soon as any part of it is in the area, even if its first cell is not. One
    // at row 1 with a span of 2 still shows at top 2, but no longer at top 3.
    const merges = this.merges.filter(
      ({ row, column, rowSpan, columnSpan }) =>
        row <= area.bottom && row + rowSpan > area.top && column <= area.right && column + columnSpan > area.left,
    );
    const wanted: (CellPlace & { readonly merge?: GridMerge })[] = [...merges.map((merge) => ({ ...merge, merge }))];
    for (let row = area.top; row <= area.bottom; row++) {
      const texts = this.options.rows[row] ?? [];
      const last = Math.min(area.right, texts.length - 1);
      for (let column = area.left; column <= last; column++) {
        // Empty cells get no element, and cells under a merge are left to the merge.
        if (texts[column] && !mergeAt(merges, { row, column })) wanted.push({ row, column });
      }
    }
    const { current } = this;
    // `aria-activedescendant` names the current cell by its id, so it needs an element even when
    // it is empty or out of the area.
    if (current && !wanted.some(({ row, column }) => row === current.row && column === current.column)) {
      const merge = mergeAt(this.merges, current);
      wanted.push(merge ? { ...merge, merge } : current);
    }
    // Merges were put in first and the current cell last; sorting gives the elements reading
    // order.
    wanted.sort((a, b) => a.row - b.row || a.column - b.column);
    const rows = new Map<number, typeof wanted>();
    for (const place of wanted) {
      const places = rows.get(place.row);
      if (places) places.push(place);
      else rows.set(place.row, [place]);
    }
    // Starts with all the cells drawn before. Those still wanted are struck off below, and the
    // rest are forgotten.
    const known = new Set(this.cells.keys());
    for (const [row, places] of rows) {
      const cells = places.map(({ column, merge }) => {
        const key = `${row}:${column}`;
        known.delete(key);
        let cell = this.cells.get(key);
        if (!cell) {
          cell = buildCell(this.options.rows[row]?.[column] ?? "", row, column, merge);
          this.cells.set(key, cell);
        }
        return cell;
      });
      arrange(this.rowElement(row), cells);
    }
    // Their elements are already out of the rows that remain, through `arrange`, or leave together
    // with their row.
    for (const key of known) this.cells.delete(key);
    for (const row of this.rowElements.keys()) if (!rows.has(row)) this.rowElements.delete(row);
    // Rows met by scrolling up were added to the map last, hence the sorting; it is by number, as
    // plain `sort` would put 10 before 9.
    arrange(
      this.layer,
      [...this.rowElements.keys()].sort((a, b) => a - b).map((row) => this.rowElement(row)),
    );
  }

  private rowElement(row: number): HTMLElement {
    let element = this.rowElements.get(row);
    if (!element) {
      element = buildElement("div", { role: "row", "aria-rowindex": row + 1 });
      this.rowElements.set(row, element);
    }
    return element;
  }

  private takeKey(event: KeyboardEvent): void {
    const { rows, columnCount } = this.options;
    const from = this.current ?? { row: 0, column: 0 };
    // The current cell of a merge is its first one, so only the ways down and right need a
    // correction. From a merge at row 1 with a span of 2, ArrowDown starts at row 2 and leads to
    // row 3.
    const merge = mergeAt(this.merges, from);
    // A merged cell is left by its far side.
    const start = {
      row: event.key === "ArrowDown" && merge ? merge.row + merge.rowSpan - 1 : from.row,
      column: event.key === "ArrowRight" && merge ? merge.column + merge.columnSpan - 1 : from.column,
    };
    // One row less than fits, so that a row stays in sight: 520 pixels hold 20 rows and give 19.
    // At least 1, also while the height is 0.
    const page = Math.max(1, Math.floor(this.scroller.clientHeight / ROW_HEIGHT) - 1);
    const next = cellAfterKey(event, start, { rows: rows.length, columns: columnCount, page });
    if (!next) return;
    // Only for keys that lead somewhere: the browser would scroll as well, while other keys keep
    // their usual effect.
    event.preventDefault();
    this.goTo(next);
  }

  private goToPoint(x: number, y: number): void {
    const { scroller } = this;
    const { left, top } = scroller.getBoundingClientRect();
    // Beyond the cells are the scroll bars.
    if (x - left >= scroller.clientWidth || y - top >= scroller.clientHeight) return;
    // A point before the scroller's edge counts as on it, which is how the focus handler's (0, 0)
    // finds the first cell in sight.
    const row = Math.floor((scroller.scrollTop + Math.max(0, y - top)) / ROW_HEIGHT);
    const column = Math.floor((scroller.scrollLeft + Math.max(0, x - left)) / COLUMN_WIDTH);
    // A small table leaves blank room beyond its last cell, where a press changes nothing.
    if (row < this.options.rows.length && column < this.options.columnCount) this.goTo({ row, column });
  }

  private goTo(place: CellPlace): void {
    // Any cell of a merge stands for its first one, the only one that has an element.
    const merge = mergeAt(this.merges, place);
    const { row, column } = merge ?? place;
    const { rowSpan = 1, columnSpan = 1 } = merge ?? {};
    // Has to happen before `current` changes: the old cell may stay drawn and would remain marked
    // as selected.
    const before = this.current && this.cells.get(`${this.current.row}:${this.current.column}`);
    before?.removeAttribute("id");
    before?.removeAttribute("aria-selected");
    this.current = { row, column };
    const { scroller } = this;
    // Scrolls no further than needed. Row 30 starts at 780; with 520 pixels of room and no scroll
    // yet, the result is 780 + 26 - 520 = 286. Something larger than the room shows its beginning.
    const reach = (from: number, size: number, at: number, room: number) =>
      from < at ? from : Math.max(at, from + Math.min(size, room) - room);
    scroller.scrollTo(
      reach(column * COLUMN_WIDTH, columnSpan * COLUMN_WIDTH, scroller.scrollLeft, scroller.clientWidth),
      reach(row * ROW_HEIGHT, rowSpan * ROW_HEIGHT, scroller.scrollTop, scroller.clientHeight),
    );
    // Forced, since the area may be the same while the new cell, if empty, has no element yet.
    this.draw(true);
    const cell = this.cells.get(`${row}:${column}`);
    if (!cell) return;
    // An id of its own for each cell: screen readers hear of the next one when the attribute changes.
    cell.id = `${this.cellId}-${row}-${column}`;
    cell.setAttribute("aria-selected", "true");
    scroller.setAttribute("aria-activedescendant", cell.id);
  }
}

/** Gives an element these children in this order, and leaves those alone that are in their place. */
function arrange(parent: HTMLElement, children: readonly HTMLElement[]): void {
  // `next` is the first child not yet settled. With a and c present and a and b wanted, a stays, b
  // goes in before c, and c is removed at the end.
  let next = parent.firstChild;
  for (const child of children) {
    if (child === next) next = child.nextSibling;
    else parent.insertBefore(child, next);
  }
  while (next) {
    const gone = next;
    // Read before the removal, after which the node has no sibling.
    next = next.nextSibling;
    gone.remove();
  }
}

/**
 * Also finds the merge for its own first cell. Ends are exclusive: row 1 with a span of 2 covers
 * rows 1 and 2.
 */
function mergeAt(merges: readonly GridMerge[], { row, column }: CellPlace): GridMerge | undefined {
  return merges.find(
    (merge) =>
      row >= merge.row &&
      row < merge.row + merge.rowSpan &&
      column >= merge.column &&
      column < merge.column + merge.columnSpan,
  );
}

/**
 * Both ends are included: 7 and 9 give 7, 8, 9, and a last below the first gives an empty list.
 */
const range = (first: number, last: number) =>
  Array.from({ length: Math.max(0, last - first + 1) }, (_, i) => first + i);

const headerCell = (text: string, style: string) => buildElement("span", { class: "table-grid-header", style, text });

function buildCell(text: string, row: number, column: number, merge?: GridMerge): HTMLElement {
  const { rowSpan = 1, columnSpan = 1 } = merge ?? {};
  const cell = document.createElement("div");
  cell.className = merge ? "table-grid-cell table-grid-cell--merged" : "table-grid-cell";
  // As text, so that markup in a table file is shown and not built.
  cell.textContent = text;
  cell.setAttribute("role", "gridcell");
  cell.setAttribute("aria-rowindex", String(row + 1));
  cell.setAttribute("aria-colindex", String(column + 1));
  if (rowSpan > 1) cell.setAttribute("aria-rowspan", String(rowSpan));
  if (columnSpan > 1) cell.setAttribute("aria-colspan", String(columnSpan));
  const { style } = cell;
  // Counted from the top of the table, not from the row element the cell is put into.
  style.top = `${row * ROW_HEIGHT}px`;
  style.left = `${column * COLUMN_WIDTH}px`;
  style.width = `${columnSpan * COLUMN_WIDTH}px`;
  style.height = `${rowSpan * ROW_HEIGHT}px`;
  return cell;
}

/** Gives a cell a tooltip once the pointer is on it, if its text doesn't fit. */
function tellCutText(target: EventTarget | null): void {
  if (!(target instanceof HTMLElement) || !target.classList.contains("table-grid-cell")) return;
  // Measuring needs layout, so it is done for the cell under the pointer rather than for each one
  // drawn.
  const isCut = target.scrollWidth > target.clientWidth || target.scrollHeight > target.clientHeight;
  if (isCut) target.dataset["tooltip"] = target.textContent ?? "";
}
