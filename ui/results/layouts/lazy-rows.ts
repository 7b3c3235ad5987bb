import { buildElement } from "../../kit/build-element";
import type { ViewRow } from "../contract/columns";
import { nearby } from "../media/near-viewport";
import { BUILD_MARGIN, BUILD_SLICE_MS, ROWS_IN_PART } from "./constants";
import "./lazy-rows.css";

export interface LazyRowsOptions {
  /** Makes the element of a row, which has the row's id as `data-id`. */
  readonly build: (row: ViewRow) => HTMLElement;
  /** Stands for a row that nobody has come near to yet, and is about as high. Also with `data-id`. */
  readonly createPlace: (row: ViewRow) => HTMLElement;
  /** Changes whenever the element of a row has to be built anew. */
  readonly signature: (row: ViewRow) => string;
  /** Puts a new element in the place of the old one. */
  readonly replace: (old: HTMLElement, next: HTMLElement) => void;
  /** How many elements are laid out together. */
  readonly partSize?: number;
}

const PART = "quimbel-search-rows";
const NEAR = `${PART}--near`;

/**
 * The elements of a long list of rows. All rows have a place in the document, but only those near to what is in view
 * are built and laid out, so that thousands of them open and scroll like a few. They stand in parts of the container:
 * ask `elementsIn` for them.
 */
export class LazyRows {
  private readonly signatures = new WeakMap<Element, string>();
  private queue: HTMLElement[] = [];
  private frame = 0;
  private isMeasured = false;
  private rows: ReadonlyMap<string, ViewRow> = new Map();
  private readonly observer = new IntersectionObserver((entries) => this.looked(entries), nearby(BUILD_MARGIN));

  constructor(private readonly options: LazyRowsOptions) {}

  /** The rows that `append` and `update` are about. */
  setRows(rows: readonly ViewRow[]): void {
    this.rows = new Map(rows.map((row) => [row.id, row]));
  }

  /** Adds elements for rows, the first of them built at once. */
  append(container: HTMLElement, rows: readonly ViewRow[], builtAtOnce: number): void {
    const { createPlace, partSize = ROWS_IN_PART } = this.options;
    for (let start = 0; start < rows.length; start += partSize) {
      const members = rows.slice(start, start + partSize);
      const elements = members.map((row, index) => (start + index < builtAtOnce ? this.build(row) : createPlace(row)));
      const part = buildElement("div", { class: PART, role: "presentation" }, elements);
      part.style.setProperty("--row-count", String(members.length));
      part.classList.toggle(NEAR, start < builtAtOnce);
      container.append(part);
      // What fits into one part is shown as it is.
      if (rows.length > partSize || builtAtOnce < rows.length) this.observer.observe(part);
    }
  }

  isBuilt(element: Element): boolean {
    return this.signatures.has(element);
  }

  /** The element of a row with all that belongs to it, built now if need be. */
  built(element: HTMLElement): HTMLElement {
    const row = this.rows.get(element.dataset.id ?? "");
    if (!row || this.isBuilt(element)) return element;
    const next = this.build(row);
    element.replaceWith(next);
    return next;
  }

  /** Builds those elements of a container anew whose rows have changed. */
  update(container: Element): void {
    for (const element of elementsIn(container)) {
      const signature = this.signatures.get(element);
      const row = this.rows.get(element.dataset.id ?? "");
      if (signature === undefined || !row || signature === this.options.signature(row)) continue;
      this.options.replace(element, this.build(row));
    }
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
    this.observer.disconnect();
    this.queue = [];
  }

  private build(row: ViewRow): HTMLElement {
    const element = this.options.build(row);
    this.signatures.set(element, this.options.signature(row));
    return element;
  }

  private looked(entries: readonly IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      target.classList.toggle(NEAR, isIntersecting);
      if (!isIntersecting) continue;
      const places = ([...target.children] as HTMLElement[]).filter((element) => !this.isBuilt(element));
      // Whoever scrolls up comes from the other end.
      this.queue.push(...(boundingClientRect.top < 0 ? places.reverse() : places));
    }
    // At once, as far as there is time: an empty place is never seen in a calm scroll.
    if (this.frame === 0) this.work();
  }

  private work(): void {
    const end = performance.now() + BUILD_SLICE_MS;
    let at = 0;
    while (at < this.queue.length && performance.now() < end) {
      const place = this.queue[at++]!;
      // Somebody may have scrolled past it meanwhile. Then it waits for its next turn.
      if (place.parentElement?.classList.contains(NEAR)) this.measure(this.built(place).parentElement!);
    }
    this.queue = this.queue.slice(at);
    this.frame = this.queue.length > 0 ? requestAnimationFrame(() => this.work()) : 0;
  }

  /** The first part that is whole tells how high the others will be about, so that the scrollbar keeps its place. */
  private measure(part: HTMLElement): void {
    if (this.isMeasured || !part.nextElementSibling || !this.isBuilt(part.lastElementChild!)) return;
    this.isMeasured = true;
    requestAnimationFrame(() => {
      const list = part.parentElement;
      const height = part.offsetHeight / part.childElementCount;
      // A list that is drawn anew may know it already.
      if (height > 0 && !list?.style.getPropertyValue("--row-height")) {
        list?.style.setProperty("--row-height", `${height}px`);
      }
    });
  }
}

/** The elements of all rows in a container, in their order. */
export function elementsIn(container: Element): HTMLElement[] {
  return [...container.children].flatMap((part) => [...part.children] as HTMLElement[]);
}

/** Whether the elements of a container stand for exactly these rows, in this order. */
export function holdsRows(container: Element, rows: readonly ViewRow[]): boolean {
  const elements = elementsIn(container);
  return elements.length === rows.length && rows.every(({ id }, index) => elements[index]!.dataset.id === id);
}
