import { buildElement } from "../../kit/build-element";
import type { ViewRow } from "../contract/columns";

/** What a window draws its rows with. */
export interface RowPainter {
  create(row: ViewRow): HTMLTableRowElement;
  /** Brings an element up to date, and touches no more than has changed. */
  refresh(element: HTMLTableRowElement, row: ViewRow): void;
  release(element: HTMLTableRowElement): void;
  /** The row that has to stay in the document, wherever one scrolls: somebody writes in it. */
  heldId(): string | null;
}

export interface DrawOptions {
  readonly rowHeight: number;
  /** Rows that are drawn already may have changed. */
  readonly refresh: boolean;
  /** How many rows may be drawn beyond each edge. None at first, so that what is in view is seen at once. */
  readonly most: number;
}

/** Shorter lists are drawn whole, unless they are farther than this from what is in view. */
export const DRAWN_WHOLE = 80;
/** Rows drawn beyond both edges. */
const MARGIN = 12;

/**
 * The rows of one table body, of which only those near to what is in view are in the document. Empty rows as high as
 * those that are left out keep their place.
 */
export class RowWindow {
  private rows: readonly ViewRow[] = [];
  private readonly drawn = new Map<string, HTMLTableRowElement>();
  private first = 0;
  private last = 0;
  /** The rows are drawn as they are now. */
  private isCurrent = false;

  constructor(
    readonly body: HTMLTableSectionElement,
    private readonly painter: RowPainter,
    /** Rows at the top of the body that aren't of the list, such as the name of a group. */
    private readonly leading: readonly HTMLTableRowElement[] = [],
  ) {
    body.replaceChildren(...leading);
  }

  get length(): number {
    return this.rows.length;
  }

  setRows(rows: readonly ViewRow[]): void {
    this.rows = rows;
    this.isCurrent = false;
  }

  elementOf(id: string): HTMLTableRowElement | null {
    return this.drawn.get(id) ?? null;
  }

  idAt(index: number): string | undefined {
    return this.rows[index]?.id;
  }

  indexOf(id: string): number {
    return this.rows.findIndex((row) => row.id === id);
  }

  /** Draws what stands between two heights, counted from the first row of the list. */
  draw(top: number, bottom: number, { rowHeight, refresh, most }: DrawOptions): void {
    const { rows, drawn, painter } = this;
    const margin = Math.min(most, rows.length <= DRAWN_WHOLE ? DRAWN_WHOLE : MARGIN);
    const first = Math.min(rows.length, Math.max(0, Math.floor(top / rowHeight) - margin));
    const last = Math.min(rows.length, Math.max(0, Math.ceil(bottom / rowHeight) + margin));
    // A few rows at each step, and none where only pixels were scrolled.
    if (!refresh && this.isCurrent && first === this.first && last === this.last) return;
    Object.assign(this, { first, last, isCurrent: true });
    const wanted = new Set<string>();
    for (let at = first; at < last; at++) wanted.add(rows[at]!.id);
    const held = painter.heldId();
    const heldAt = held !== null && drawn.has(held) && !wanted.has(held) ? this.indexOf(held) : -1;
    if (held !== null && heldAt >= 0) wanted.add(held);
    for (const [id, element] of drawn) {
      if (wanted.has(id)) continue;
      drawn.delete(id);
      painter.release(element);
      element.remove();
    }
    const content: HTMLTableRowElement[] = [...this.leading];
    let next = 0;
    const put = (at: number) => {
      if (at > next) content.push(spacer((at - next) * rowHeight));
      const row = rows[at]!;
      let element = drawn.get(row.id);
      if (!element) {
        element = painter.create(row);
        drawn.set(row.id, element);
      } else if (refresh) {
        painter.refresh(element, row);
      }
      content.push(element);
      next = at + 1;
    };
    if (heldAt >= 0 && heldAt < first) put(heldAt);
    for (let at = first; at < last; at++) put(at);
    if (heldAt >= last) put(heldAt);
    if (next < rows.length) content.push(spacer((rows.length - next) * rowHeight));
    arrange(this.body, content, held === null ? null : (drawn.get(held) ?? null));
  }

  release(): void {
    for (const element of this.drawn.values()) this.painter.release(element);
    this.drawn.clear();
  }

  elements(): Iterable<[string, HTMLTableRowElement]> {
    return this.drawn;
  }
}

function spacer(height: number): HTMLTableRowElement {
  const row = buildElement("tr", { class: "quimbel-search-row-spacer", "aria-hidden": "true" });
  row.style.height = `${height}px`;
  return row;
}

/** Gives a body these children in this order. An element that is moved loses the focus, so one of them never is. */
function arrange(body: HTMLElement, content: readonly HTMLElement[], still: HTMLElement | null): void {
  const wanted = new Set<Element>(content);
  for (const child of [...body.children]) if (!wanted.has(child)) child.remove();
  const stillAt = still?.parentElement === body ? content.indexOf(still) : -1;
  let before: Element | null = stillAt < 0 ? null : still;
  // Backwards from the element that stays, then the rest behind it.
  for (let at = stillAt - 1; at >= 0; at--) {
    const element = content[at]!;
    if (element.nextElementSibling !== before || element.parentElement !== body) body.insertBefore(element, before);
    before = element;
  }
  let previous: Element | null = stillAt < 0 ? null : still;
  for (let at = stillAt + 1; at < content.length; at++) {
    const element = content[at]!;
    const place: Element | null = previous ? previous.nextElementSibling : body.firstElementChild;
    if (element !== place) body.insertBefore(element, place);
    previous = element;
  }
}
