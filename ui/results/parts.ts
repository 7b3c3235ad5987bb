/*
 * Makes the parts of one search view, each from its own factory, and hands them back as a single
 * object with a joint dispose. The factories run one after the other with the same view, before
 * the combined object has been returned, so none of them can take it from here.
 */
import { createBulkPart } from "./bulk/bulk-part";
import { createEditingPart } from "./cells/editing-part";
import { createColumnPart } from "./columns/column-part";
import type { SearchViewParts, ViewPart } from "./contract/parts";
import type { SearchView } from "./contract/view";
import { createExportPart } from "./exports/export-part";
import { createFilterPart } from "./filters/filter-part";
import { createCardPart } from "./layouts/cards/card-part";
import { createManagementPart } from "./management";
import { createNewRowPart } from "./new-rows/new-row-part";
import { createSelectionPart } from "./selection/selection-part";
import { createMenuPart } from "./settings/view-menu";
import { createTablePart } from "./table/table-part";
import { createToolbarPart } from "./toolbar/toolbar-part";

/**
 * Mapping over the keys of SearchViewParts makes the compiler ask for a factory per part, with a
 * fitting result.
 */
type PartFactories = { readonly [Name in keyof SearchViewParts]: (view: SearchView) => SearchViewParts[Name] };

/** All families of operations. The first to be made is the first to be let go. */
const PARTS: PartFactories = {
  editing: createEditingPart,
  columns: createColumnPart,
  table: createTablePart,
  management: createManagementPart,
  filters: createFilterPart,
  toolbar: createToolbarPart,
  cards: createCardPart,
  selection: createSelectionPart,
  bulk: createBulkPart,
  menus: createMenuPart,
  newRows: createNewRowPart,
  exports: createExportPart,
};

export function createParts(view: SearchView): SearchViewParts & { dispose(): void } {
  const parts = Object.fromEntries(Object.entries(PARTS).map(([name, create]) => [name, create(view)]));
  return Object.assign(parts as unknown as SearchViewParts, {
    // Object.assign writes into parts itself, so this loop also meets the dispose function; having
    // no dispose of its own, it is passed over.
    dispose: () => {
      for (const part of Object.values(parts)) (part as ViewPart).dispose?.();
    },
  });
}
