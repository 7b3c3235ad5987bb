import type { ViewRow } from "../view/contract/columns";
import { nearby } from "../view/media/near-viewport";
import { BUILD_GROUP, BUILD_MARGIN, BUILD_SLICE_MS } from "./constants";

export interface LazyRowsOptions {
  /** Makes the element of a row, which has the row's id as `data-id`. */
  readonly build: (row: ViewRow) => HTMLElement;
  /** Stands for a row that nobody has come near to yet, and is about as high. Also with `data-id`. */
  readonly createPlace: (row: ViewRow) => HTMLElement;
  /** Changes whenever the element of a row has to be built anew. */
  readonly signature: (row: ViewRow) => string;
  /** Puts a new element in the place of the old one. */
  readonly replace: (old: HTMLElement, next: HTMLElement) => void;
}

/**
 * The elements of a long list of rows. All rows have a place in the document, but only those near to what is in view
 * are built, so that thousands of them open and scroll like a few.
 */
export class LazyRows {
  private readonly signatures = new WeakMap<Element, string>();
  /** Places by the first of their group, which is the one that is watched. */
  private readonly groups = new Map<Element, readonly HTMLElement[]>();
  private queue: HTMLElement[] = [];
  private frame = 0;
  private rows: ReadonlyMap<string, ViewRow> = new Map();
  private readonly observer = new IntersectionObserver((entries) => this.looked(entries), nearby(BUILD_MARGIN));

  constructor(private readonly options: LazyRowsOptions) {}

  /** The rows that `append` and `update` are about. */
  setRows(rows: readonly ViewRow[]): void {
    this.rows = new Map(rows.map((row) => [row.id, row]));
  }

  /** Adds elements for rows, the first of them built at once. */
  append(container: HTMLElement, rows: readonly ViewRow[], builtAtOnce: number): void {
    const { createPlace } = this.options;
    const elements = rows.map((row, index) => (index < builtAtOnce ? this.build(row) : createPlace(row)));
    container.append(...elements);
    for (let start = builtAtOnce; start < elements.length; start += BUILD_GROUP) {
      const group = elements.slice(start, start + BUILD_GROUP);
      this.groups.set(group[0]!, group);
      this.observer.observe(group[0]!);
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
  update(container: ParentNode): void {
    for (const element of [...container.children] as HTMLElement[]) {
      const signature = this.signatures.get(element);
      const row = this.rows.get(element.dataset.id ?? "");
      if (signature === undefined || !row || signature === this.options.signature(row)) continue;
      this.options.replace(element, this.build(row));
    }
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
    this.observer.disconnect();
    this.groups.clear();
    this.queue = [];
  }

  private build(row: ViewRow): HTMLElement {
    const element = this.options.build(row);
    this.signatures.set(element, this.options.signature(row));
    return element;
  }

  private looked(entries: readonly IntersectionObserverEntry[]): void {
    const near = entries.filter((entry) => entry.isIntersecting);
    if (near.length === 0) return;
    // What is in view comes before what is only close to it.
    const middle = window.innerHeight / 2;
    near.sort((a, b) => distance(a, middle) - distance(b, middle));
    for (const { target } of near) {
      this.observer.unobserve(target);
      this.queue.push(...(this.groups.get(target) ?? []));
      this.groups.delete(target);
    }
    // At once, as far as there is time: an empty place is never seen in a calm scroll.
    if (this.frame === 0) this.work();
  }

  private work(): void {
    const end = performance.now() + BUILD_SLICE_MS;
    let at = 0;
    while (at < this.queue.length && performance.now() < end) {
      const place = this.queue[at++]!;
      if (place.isConnected) this.built(place);
    }
    this.queue = this.queue.slice(at);
    this.frame = this.queue.length > 0 ? requestAnimationFrame(() => this.work()) : 0;
  }
}

function distance({ boundingClientRect: { top } }: IntersectionObserverEntry, middle: number): number {
  return Math.abs(top - middle);
}

/** Whether the elements of a container stand for exactly these rows, in this order. */
export function holdsRows(container: Element, rows: readonly ViewRow[]): boolean {
  let element = container.firstElementChild as HTMLElement | null;
  for (const { id } of rows) {
    if (element?.dataset.id !== id) return false;
    element = element.nextElementSibling as HTMLElement | null;
  }
  return element === null;
}
