/*
 * Plugs the results table into the view as a layout, and lets other parts reach the table a view
 * shows. `render` records each new table under its view and its container; updates and the table
 * part look it up by view, scroll restoring by container. `captureScroll` and `restoreScroll`
 * carry scroll offsets and the focused cell from one table to the next.
 */
import type { ResultLayout } from "../contract/layouts";
import type { TablePart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { createRowOpenButton } from "./open-button";
import { ResultsTable } from "./results-table";

/**
 * Both maps are weak, so an entry doesn't keep a discarded view or container alive.
 */
const tables = new WeakMap<SearchView, ResultsTable>();
const tablesIn = new WeakMap<HTMLElement, ResultsTable>();

const ROW = ".quimbel-search-data-row";
const CELL = "td[data-col-key]";

export const tableLayout: ResultLayout<SearchView> = {
  render(container, _rows, _definition, view) {
    const table = new ResultsTable(view, container);
    tables.set(view, table);
    tablesIn.set(container, table);
    return {
      dispose() {
        table.dispose();
        // Another table may have been rendered for this view before this one is disposed; its
        // entry has to stay.
        if (tables.get(view) === table) tables.delete(view);
      },
    };
  },
  // False when the view has no table here to bring up to date.
  update: (_container, _rows, _definition, view) => tables.get(view)?.update() ?? false,
  captureScroll(container) {
    const scroller = scrollerIn(container);
    if (!scroller) return null;
    const { activeElement } = document;
    // Focus may sit on something inside a cell; the cell around it is what gets remembered.
    const cell = container.contains(activeElement) ? activeElement?.closest<HTMLElement>(CELL) : null;
    const row = cell?.closest<HTMLElement>(ROW);
    const focused =
      cell && row ? { group: groupOf(row), id: row.dataset["id"] ?? "", key: cell.dataset["colKey"] ?? "" } : null;
    return { left: scroller.scrollLeft, top: scroller.scrollTop, focused } satisfies TablePlace;
  },
  restoreScroll(container, state) {
    const place = state as TablePlace | null;
    if (!place) return;
    // A new table is at its start. To ask it to go there would have it laid out at once.
    if (place.left > 0 || place.top > 0) tablesIn.get(container)?.scrollTo(place);
    // Focus is given back only while nothing else holds it, so a field the user has moved to keeps
    // the keyboard.
    if (!place.focused || document.activeElement !== document.body) return;
    const { group, id, key } = place.focused;
    // Ids and keys can hold quotes or other characters that would break the selector, hence the
    // escaping.
    const selector = `${ROW}[data-id="${CSS.escape(id)}"] [data-col-key="${CSS.escape(key)}"]`;
    const cells = [...container.querySelectorAll<HTMLElement>(selector)];
    // The same row can be drawn in several groups: the cell in the remembered group comes first,
    // then the first match. Focusing must not scroll, or it would undo the position just restored.
    (cells.find((cell) => groupOf(cell) === group) ?? cells[0])?.focus({ preventScroll: true });
  },
};

/** How far a table was scrolled, and the cell that had the keyboard. */
interface TablePlace {
  readonly left: number;
  readonly top: number;
  readonly focused: { readonly group: string | undefined; readonly id: string; readonly key: string } | null;
}

/** A row may stand in several. */
function groupOf(element: HTMLElement): string | undefined {
  return element.closest<HTMLElement>("tbody")?.dataset["groupKey"];
}

function scrollerIn(container: HTMLElement): HTMLElement | null {
  return container.querySelector<HTMLElement>(".quimbel-search-table-scroll");
}

/** What others ask of the table that a view shows. Nothing is there while it shows another layout. */
export function createTablePart(view: SearchView): TablePart {
  const shown = () => tables.get(view);
  return {
    createOpenButton: (row, options) => createRowOpenButton(view, row, options),
    cellOf: (id, key) => shown()?.cellOf(id, key) ?? null,
    redrawCell: (id, key) => shown()?.redrawCell(id, key),
    positionOf: (element) => shown()?.positionOf(element) ?? -1,
    cellAt: (position, key) => shown()?.cellAt(position, key) ?? null,
  };
}
