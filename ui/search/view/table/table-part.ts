/*
 * Draws search results as a table and gives other code access to the table that a view currently
 * shows. Rendering records the table under its view; updates and the part's requests look it up
 * there, and get null, false or no effect when there is none.
 */
import type { ResultLayout } from "../contract/layouts";
import type { TablePart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { createRowOpenButton } from "./open-button";
import { ResultsTable } from "./results-table";

const tables = new WeakMap<SearchView, ResultsTable>();

export const tableLayout: ResultLayout<SearchView> = {
  render(container, _rows, _definition, view) {
    const table = new ResultsTable(view, container);
    tables.set(view, table);
    return {
      dispose() {
        table.dispose();
        // If the view has been rendered anew before the old table is disposed of, the entry
        // belongs to the newer table and must stay.
        if (tables.get(view) === table) tables.delete(view);
      },
    };
  },
  update: (_container, _rows, _definition, view) => tables.get(view)?.update() ?? false,
  captureScroll(container) {
    const scroller = scrollerIn(container);
    return scroller && { left: scroller.scrollLeft, top: scroller.scrollTop };
  },
  restoreScroll: (container, place) => scrollerIn(container)?.scrollTo(place as ScrollToOptions),
};

function scrollerIn(container: HTMLElement): HTMLElement | null {
  return container.querySelector<HTMLElement>(".quimbel-search-table-scroll");
}

/** What others ask of the table that a view shows. Nothing is there while it shows another layout. */
export function createTablePart(view: SearchView): TablePart {
  // Looked up on each call, so a part can be created before its table and keeps working after a
  // redraw.
  const shown = () => tables.get(view);
  return {
    createOpenButton: (row, options) => createRowOpenButton(view, row, options),
    cellOf: (id, key) => shown()?.cellOf(id, key) ?? null,
    redrawCell: (id, key) => shown()?.redrawCell(id, key),
    reveal: (id) => void shown()?.reveal(id),
  };
}
