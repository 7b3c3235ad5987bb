import type { FilterPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { renderActiveFilterBar } from "./filter-bar";
import { openFilterMenu } from "./filter-menu";

/** The filters of a view: their menu, the bar under the toolbar, and the presets that the views of a search share. */
export function createFilterPart(view: SearchView): FilterPart {
  /** Presets whose criteria the bar lists. They are forgotten with the view. */
  const expanded = new Set<string>();
  return {
    openFilterMenu: (event) => openFilterMenu(view, event),
    renderActiveFilters: (container, definition) => renderActiveFilterBar(view, container, definition, expanded),
  };
}
