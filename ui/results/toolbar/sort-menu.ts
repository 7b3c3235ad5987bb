import Sortable from "sortablejs";
import { announce } from "../../kit/announce";
import { buildElement } from "../../kit/build-element";
import { createSelect } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import type { SearchSort } from "../../records/search/search-config";
import type { SearchView } from "../contract/view";
import { byColumnNames } from "../fields/column-names";
import { type Dropdown, dropdownHeading, dropdownItem, openDropdown } from "../menus/dropdown";

/** Sorts the shown view by one or more fields. The results follow at once, the toolbar when the menu closes. */
export function openSortMenu(view: SearchView, event: Event): void {
  let sortable: Sortable | null = null;
  let hasChanged = false;
  const change = (menu: Dropdown, edit: (sort: readonly SearchSort[]) => readonly SearchSort[]) => {
    hasChanged = true;
    view.editActiveView((active) => ({ ...active, sort: edit(active.sort) }), { skipRender: true });
    menu.redraw();
  };

  openDropdown(
    view,
    {
      anchor: event.currentTarget as HTMLElement,
      label: "Sort by",
      class: "quimbel-search-dropdown--sort",
      onClose: () => {
        sortable?.destroy();
        if (hasChanged && !view.isDestroyed) view.render();
      },
    },
    (menu) => {
      sortable?.destroy();
      sortable = null;
      const { sort, type, group } = view.active;
      const fields = byColumnNames(view, view.parts.columns.sortChoices());
      const isManual = sort.length === 0;
      const list = buildElement(
        "div",
        { class: "quimbel-search-sort-list" },
        sort.map((level, index) => buildLevel(level, index, fields, (edit) => change(menu, edit))),
      );
      if (sort.length > 1) {
        sortable = Sortable.create(list, {
          animation: 150,
          handle: ".quimbel-search-sort-handle",
          draggable: ".quimbel-search-sort-row",
          ghostClass: "quimbel-search-sort-row--dragging",
          onEnd: ({ oldIndex = 0, newIndex = 0 }) => {
            if (oldIndex !== newIndex) change(menu, (levels) => moved(levels, oldIndex, newIndex));
          },
        });
      }
      const unused = fields.find(({ key }) => !sort.some((level) => level.key === key));
      const canOrderByHand = type === "list" && (!group?.["key"] || view.options.manualRanks !== undefined);
      return [
        dropdownHeading("Sort by"),
        canOrderByHand &&
          dropdownItem({
            text: "Manual order",
            class: "quimbel-search-sort-manual",
            active: isManual,
            attributes: { title: "Drag rows by their handles to put them in your own order" },
            onClick: () => !isManual && change(menu, () => []),
          }),
        list,
        unused &&
          dropdownItem({
            text: "+ Add sort level",
            class: "quimbel-search-dropdown-add",
            attributes: { "data-focus-key": "add" },
            onClick: () => change(menu, (levels) => [...levels, { key: unused.key, dir: "asc" }]),
          }),
      ];
    },
  );
}

function buildLevel(
  level: SearchSort,
  index: number,
  fields: readonly { readonly key: string; readonly label: string }[],
  change: (edit: (levels: readonly SearchSort[]) => readonly SearchSort[]) => void,
): HTMLElement {
  const replace = (next: SearchSort) => change((levels) => levels.with(index, next));
  const isAscending = level.dir === "asc";
  const label = fields.find(({ key }) => key === level.key)?.label ?? level.key.replace(/^custom:/, "");
  const select = createSelect({
    choices: [
      // No row may have a value for it just now.
      ...(fields.some(({ key }) => key === level.key) ? [] : [{ key: level.key, label }]),
      ...fields,
    ].map((field) => [field.key, field.label]),
    value: level.key,
    label: `Sort field ${index + 1}`,
    onChoose: (key) => replace({ ...level, key }),
    attributes: { class: "kit-input quimbel-search-dropdown-select", "data-focus-key": `field-${index}` },
  });
  return buildElement(
    "div",
    { class: "quimbel-search-sort-row", "data-sort-idx": index },
    buildElement(
      "button",
      {
        type: "button",
        class: "quimbel-search-sort-handle",
        title: "Drag to reorder",
        "aria-label": `Reorder ${label}`,
        "data-focus-key": `handle-${index}`,
        onKeydown: (event) => {
          // Alone, the arrows go through the menu.
          const step = event.altKey ? (event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0) : 0;
          if (step === 0) return;
          event.preventDefault();
          (event.currentTarget as HTMLElement).dataset["focusKey"] = `handle-${index + step}`;
          change((levels) => {
            if (!levels[index + step]) return levels;
            announce(`${label}: ${index + step + 1} of ${levels.length}`);
            return moved(levels, index, index + step);
          });
        },
      },
      createIcon("drag", 14),
    ),
    select,
    buildElement(
      "button",
      {
        type: "button",
        class: "kit-icon-button quimbel-search-sort-dir",
        title: isAscending ? "Ascending" : "Descending",
        "aria-label": `${label}: ${isAscending ? "ascending" : "descending"}`,
        "data-focus-key": `direction-${index}`,
        onClick: () => replace({ ...level, dir: isAscending ? "desc" : "asc" }),
      },
      createIcon(isAscending ? "arrow-up" : "arrow-down", 14),
    ),
    buildElement(
      "button",
      {
        type: "button",
        class: "kit-icon-button quimbel-search-sort-remove",
        "aria-label": `Remove ${label}`,
        "data-focus-key": `remove-${index}`,
        onClick: () => change((levels) => levels.filter((_, at) => at !== index)),
      },
      createIcon("close", 14),
    ),
  );
}

function moved<Item>(items: readonly Item[], from: number, to: number): Item[] {
  const rest = items.filter((_, index) => index !== from);
  return [...rest.slice(0, to), items[from]!, ...rest.slice(to)];
}
