/*
 * Builds the dropdown from which saved filters are applied or managed and new criteria are added.
 * The presets, the filter state and the quick search are read once, when it opens, while edits
 * work on the definition as it is when the choice is carried out. Each item closes the dropdown
 * before it acts. Managing a preset is the exception: it opens a second menu on top and closes the
 * dropdown only once something is chosen there.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { openMenu } from "../../kit/menu";
import type { FilterPreset } from "../../records/search/search-config";
import type { SearchView } from "../contract/view";
import { anchorOf, dropdownHeading, dropdownItem, dropdownSeparator, openDropdown } from "../menus/dropdown";
import { buildQuickSearchQuery, combineQueryWithExpression } from "../query-text";
import { openComparisonEditor } from "./comparison-editor";
import { countCriteria, filterStateOf } from "./criteria";
import { openExpressionDialog } from "./expression";
import { openPresetEditor } from "./preset-editor";
import { applyFilterPreset, clearFilters, deleteFilterPreset } from "./presets";
import "./filters.css";

/** The menu behind the Filter button: saved filters, and the ways to add a criterion. */
export function openFilterMenu(view: SearchView, event: Event): void {
  // Also used after the dropdown is gone: the comparison editor opens here, as the pressed item
  // can no longer hold it.
  const anchor = anchorOf(event);
  const { filterPresets } = view.config;
  const { active, quickSearch } = view;
  const state = filterStateOf(active, filterPresets);
  openDropdown(view, { anchor, label: "Filter" }, (menu) => {
    /** The menu is gone and the focus back before anything else opens. */
    const add = (text: string, act: () => unknown) =>
      dropdownItem({
        text,
        class: "quimbel-search-dropdown-add",
        onClick: () => {
          menu.close();
          void act();
        },
      });
    const buildPreset = (preset: FilterPreset) => {
      // Comparing the objects themselves is enough, because the state found its preset in this
      // same array.
      const isActive = state.preset === preset;
      const select = dropdownItem(
        {
          text: "",
          class: "quimbel-search-preset-menu-select",
          // Has no test for the active preset, so a modified one can be chosen again.
          onClick: () => {
            menu.close();
            void applyFilterPreset(view, preset.id);
          },
        },
        buildElement("span", { class: "quimbel-search-preset-menu-check" }, isActive && createIcon("check", 14)),
        buildElement("span", {
          class: "quimbel-search-preset-menu-name",
          text: isActive && state.isModified ? `${preset.name} · Modified` : preset.name,
        }),
        buildElement("span", { class: "quimbel-search-preset-menu-count", text: String(countCriteria(preset)) }),
      );
      const more = buildElement(
        "button",
        {
          type: "button",
          class: "kit-icon-button quimbel-search-preset-menu-more",
          "aria-label": `Manage ${preset.name}`,
          // Leaves the dropdown open and hands over the means to close it. `more` can be named
          // inside its own handler because a press comes only after it has been assigned.
          onClick: () => openPresetActions(view, preset, more, menu.close),
        },
        createIcon("more", 14),
      );
      // Two buttons side by side, since HTML allows no button within a button.
      return buildElement("div", { class: "quimbel-search-preset-menu-row" }, select, more);
    };
    return [
      dropdownHeading("Saved filters"),
      filterPresets.length > 0
        ? filterPresets.map(buildPreset)
        : buildElement("p", { class: "quimbel-search-dropdown-empty", text: "No saved filters" }),
      dropdownSeparator(),
      add("+ Add field comparison", () =>
        openComparisonEditor(view, {
          anchor,
          // Added to the end of the filter as it stands on applying, so changes made while the
          // editor was open are kept.
          onApply: (comparison) =>
            view.editActiveView((definition) => ({ ...definition, filter: [...definition.filter, comparison] })),
        }),
      ),
      add(active.filterQuery.trim() === "" ? "+ Add search expression" : "Edit search expression…", () =>
        openExpressionDialog(view),
      ),
      quickSearch !== "" &&
        add(`Save “${quickSearch}” as search expression`, () => {
          // The text was read when the menu opened, so emptying the quick search next does not
          // lose it.
          const sought = buildQuickSearchQuery(quickSearch);
          view.setQuickSearch("");
          // The present expression is handed over together with the new text, so it is not simply
          // overwritten.
          view.editActiveView((definition) => ({
            ...definition,
            filterQuery: combineQueryWithExpression(definition.filterQuery, sought),
          }));
        }),
      dropdownSeparator(),
      dropdownItem({
        text: "Clear filters",
        disabled: state.count === 0,
        // Whether this can be pressed follows the count from the time of opening.
        onClick: () => {
          menu.close();
          clearFilters(view);
        },
      }),
    ];
  });
}

function openPresetActions(view: SearchView, preset: FilterPreset, anchor: HTMLElement, closeMenu: () => void): void {
  // Returns a handler, so nothing runs while the entries are being built. The dropdown below
  // closes first, then the action starts.
  const choose = (act: () => unknown) => () => {
    closeMenu();
    void act();
  };
  // Hangs on a button inside the dropdown, which is why the dropdown has to stay until an entry is
  // chosen.
  openMenu({
    anchor,
    label: `Manage ${preset.name}`,
    align: "end",
    entries: [
      { label: "Edit…", icon: "edit", onSelect: choose(() => openPresetEditor(view, preset.id)) },
      { label: "Delete", icon: "delete", danger: true, onSelect: choose(() => deleteFilterPreset(view, preset.id)) },
    ],
  });
}
