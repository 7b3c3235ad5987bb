import { buildElement } from "../../kit/build-element";

export interface VirtualRow {
  /** Stays the same for as long as the row means the same thing. */
  readonly key: string;
  /** Rows of one shape can take over each other's elements. */
  readonly shape: string;
}

/** Rows that need not exist before somebody asks for them. An array will do, too. */
export interface RowList<Row> {
  readonly length: number;
  /** The same row each time. */
  at(index: number): Row | undefined;
  /** Tells a row's key without making the row. */
  keyAt?(index: number): string;
}

export interface VirtualRowsOptions<Row extends VirtualRow> {
  /** Scrolls, and holds the rows. */
  readonly container: HTMLElement;
  createRow(row: Row): HTMLElement;
  /** Brings an element up to date. It may hold the focus, and what somebody types. */
  updateRow(element: HTMLElement, row: Row, previous: Row): void;
}

interface Drawn<Row> {
  readonly element: HTMLElement;
  row: Row;
}

/** Rows drawn beyond both edges, so that scrolling never shows a gap. */
const MARGIN = 12;
const ORDERED_AFTER_MS = 150;
/** Most lists are asked for a key or two that aren't in view. Looking through them takes less than noting all keys. */
const SEARCHES_WITHOUT_INDEX = 8;
/** Where nothing is laid out, as in tests. */
const FALLBACK = { rowHeight: 26, height: 800 };

/**
 * A list of rows of one height, of which only those in view are in the document. The row with the focus stays there
 * wherever one scrolls, and is never moved: what somebody types in it is safe.
 */
export class VirtualRows<Row extends VirtualRow> {
  private rows: RowList<Row> = [];
  /** Of the rows that were drawn or looked for; of all, once many were. */
  private readonly indexes = new Map<string, number>();
  private searches = 0;
  private readonly drawn = new Map<string, Drawn<Row>>();
  private readonly canvas = buildElement("div", { class: "virtual-rows", role: "presentation" });
  /** As high as a row is by the style sheet, which the user's font size changes. */
  private readonly ruler = buildElement("div", { class: "virtual-rows-ruler", "aria-hidden": "true" });
  private readonly resized: ResizeObserver | null;
  private rowHeight = FALLBACK.rowHeight;
  private ordering: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: VirtualRowsOptions<Row>) {
    const { container } = options;
    container.append(this.ruler, this.canvas);
    container.addEventListener("scroll", this.scrolled, { passive: true });
    this.resized = typeof ResizeObserver === "undefined" ? null : new ResizeObserver(() => this.measure());
    this.resized?.observe(container);
    this.resized?.observe(this.ruler);
    this.measure();
  }

  get length(): number {
    return this.rows.length;
  }

  setRows(rows: RowList<Row>): void {
    this.rows = rows;
    this.indexes.clear();
    this.searches = 0;
    this.layOut();
  }

  /** Brings the rows in view up to date with what they don't hold themselves. */
  redraw(): void {
    for (const { element, row } of this.drawn.values()) this.options.updateRow(element, row, row);
  }

  at(index: number): Row | undefined {
    return index < 0 ? undefined : this.rows.at(index);
  }

  /** -1 when no row has the key. */
  indexOf(key: string): number {
    const { rows, indexes } = this;
    if (!indexes.has(key) && this.searches <= SEARCHES_WITHOUT_INDEX) {
      const notesAll = ++this.searches > SEARCHES_WITHOUT_INDEX;
      for (let index = 0; index < rows.length; index += 1) {
        const other = rows.keyAt?.(index) ?? rows.at(index)!.key;
        if (notesAll || other === key) indexes.set(other, index);
      }
    }
    return indexes.get(key) ?? -1;
  }

  /** The rows between two of the keys, both included, in their order. */
  between(from: string, to: string): readonly Row[] {
    const [a, b] = [this.indexOf(from), this.indexOf(to)];
    return a < 0 || b < 0 ? [] : this.slice(Math.min(a, b), Math.max(a, b) + 1);
  }

  /** The keys of at most so many rows that follow the one at an index. */
  keysBelow(index: number, count: number): readonly string[] {
    return this.slice(index + 1, index + 1 + count).map(({ key }) => key);
  }

  /** The rows that a stretch of the canvas touches, in pixels from its top. */
  within(top: number, bottom: number): readonly Row[] {
    const first = Math.max(0, Math.floor(Math.min(top, bottom) / this.rowHeight));
    return this.slice(first, Math.floor(Math.max(top, bottom) / this.rowHeight) + 1);
  }

  /** The element of a row in view. */
  elementOf(key: string): HTMLElement | null {
    return this.drawn.get(key)?.element ?? null;
  }

  /** Scrolls no further than it takes to see the row, and gives its element. */
  reveal(key: string): HTMLElement | null {
    const index = this.indexOf(key);
    if (index < 0) return null;
    const { container } = this.options;
    const top = index * this.rowHeight + this.canvas.offsetTop;
    const height = container.clientHeight || FALLBACK.height;
    if (top < container.scrollTop) container.scrollTop = top;
    else if (top + this.rowHeight > container.scrollTop + height) container.scrollTop = top + this.rowHeight - height;
    this.draw();
    this.putInOrder();
    return this.elementOf(key);
  }

  dispose(): void {
    this.resized?.disconnect();
    clearTimeout(this.ordering);
    this.options.container.removeEventListener("scroll", this.scrolled);
    this.ruler.remove();
    this.canvas.remove();
  }

  private slice(from: number, to: number): Row[] {
    const length = Math.max(0, Math.min(to, this.rows.length) - from);
    return Array.from({ length }, (_, at) => this.rows.at(from + at)!);
  }

  private measure(): void {
    this.rowHeight = this.ruler.getBoundingClientRect().height || FALLBACK.rowHeight;
    this.layOut();
  }

  private layOut(): void {
    this.canvas.style.height = `${this.rows.length * this.rowHeight}px`;
    this.draw();
    this.putInOrder();
  }

  /** Where an element stands in the document matters to screen readers alone, and moving it takes longest of all. */
  private readonly scrolled = (): void => {
    this.draw();
    clearTimeout(this.ordering);
    this.ordering = setTimeout(() => this.putInOrder(), ORDERED_AFTER_MS);
  };

  private putInOrder(): void {
    clearTimeout(this.ordering);
    const elements = [...this.drawn]
      .sort(([a], [b]) => this.indexOf(a) - this.indexOf(b))
      .map(([, { element }]) => element);
    const held = this.heldKey();
    orderChildren(this.canvas, elements, held === null ? null : this.elementOf(held));
  }

  private draw(): void {
    const { container } = this.options;
    const top = container.scrollTop - this.canvas.offsetTop;
    const first = Math.max(0, Math.floor(top / this.rowHeight) - MARGIN);
    const last = Math.ceil((top + (container.clientHeight || FALLBACK.height)) / this.rowHeight) + MARGIN;
    const shown = this.slice(first, last).map((row, at) => [first + at, row] as const);
    for (const [index, { key }] of shown) this.indexes.set(key, index);
    const held = this.heldKey();
    const heldAt = held === null ? -1 : this.indexOf(held);
    if (heldAt >= 0 && (heldAt < first || heldAt >= last)) {
      shown.splice(heldAt < first ? 0 : shown.length, 0, [heldAt, this.rows.at(heldAt)!]);
    }

    const wanted = new Set(shown.map(([, { key }]) => key));
    const spare: Drawn<Row>[] = [];
    for (const [key, drawn] of this.drawn) {
      if (wanted.has(key)) continue;
      this.drawn.delete(key);
      if (key !== held) spare.push(drawn);
      else {
        // An input that loses the focus by this hasn't been left by the user.
        drawn.element.dataset.gone = "true";
        drawn.element.remove();
      }
    }
    for (const [index, row] of shown) {
      const element = this.elementFor(row, spare);
      element.style.top = `${index * this.rowHeight}px`;
      if (!element.isConnected) this.canvas.append(element);
    }
    for (const { element } of spare) element.remove();
  }

  private heldKey(): string | null {
    const { activeElement } = document;
    if (!activeElement || !this.canvas.contains(activeElement)) return null;
    for (const [key, { element }] of this.drawn) if (element.contains(activeElement)) return key;
    return null;
  }

  private elementFor(row: Row, spare: Drawn<Row>[]): HTMLElement {
    let drawn = this.drawn.get(row.key);
    if (!drawn) {
      // Filling an element again takes a fraction of the time that building one does.
      const at = spare.findIndex((other) => other.row.shape === row.shape);
      if (at >= 0) [drawn] = spare.splice(at, 1);
    }
    if (drawn) {
      if (drawn.row !== row) this.options.updateRow(drawn.element, row, drawn.row);
      drawn.row = row;
      this.drawn.set(row.key, drawn);
      return drawn.element;
    }
    const element = this.options.createRow(row);
    this.drawn.set(row.key, { element, row });
    return element;
  }
}

/** Puts children in order around one that stays where it is: an element that is moved loses the focus. */
function orderChildren(parent: HTMLElement, elements: readonly HTMLElement[], still: HTMLElement | null): void {
  let next = parent.firstElementChild;
  for (const element of elements) {
    if (element === still) {
      while (next && next !== still) {
        const passed: Element = next;
        next = next.nextElementSibling;
        parent.append(passed);
      }
    }
    if (element === next) next = next.nextElementSibling;
    else parent.insertBefore(element, next);
  }
}
