/*
 * Shows notes in a popover at the anchor, one reference display for each item. The displays are
 * made before the popover opens and live as long as it does.
 */
import { createReferenceDisplay } from "../../editor/properties/reference-display";
import { buildElement } from "../../kit/build-element";
import type { DerivedItem } from "../../search/relations/spec";
import type { SearchView } from "../contract/view";

/** Lists the notes that a rollup was worked out from. */
export function showRelatedNotesPopover(
  view: SearchView,
  anchor: HTMLElement,
  items: readonly DerivedItem[],
  count: number,
): void {
  const { onHoverWikilink } = view.options;
  const displays = items.map(({ id }) =>
    createReferenceDisplay({ vault: view.data, value: id, ...(onHoverWikilink && { onHoverWikilink }) }),
  );
  // With 10 items and a count of 12, a last line says "and 2 more"; with equal numbers there is
  // none.
  const popover = view.openMenu(
    {
      anchor,
      label: "Related notes",
      role: "dialog",
      class: "quimbel-search-ctx-menu quimbel-search-derived-popover",
      // Displays are destroyed here, as nothing else in this function ends them.
      onClose: () => {
        for (const { destroy } of displays) destroy();
      },
    },
    ...displays.map(({ el }) => buildElement("div", { class: "quimbel-search-derived-list-item" }, el)),
    ...(count > items.length
      ? [buildElement("div", { class: "quimbel-search-ctx-hint", text: `and ${count - items.length} more` })]
      : []),
  );
  popover.element.focus();
}
