/*
 * Turns the stored filter of a view into a strip of chips with the buttons that act on them. One
 * state, worked out from the definition and the presets, decides whether there is a bar at all,
 * what heads it and which actions it offers. The elements keep nothing themselves: their handlers
 * edit the active view or call the preset functions. Which presets are unfolded is held in a set
 * that the caller owns, so it outlives each bar that is drawn.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { SearchViewDefinition } from "../../records/search/search-config";
import type { SearchView } from "../contract/view";
import { createComparisonChip, createExpressionChip } from "./chips";
import { openComparisonEditor } from "./comparison-editor";
import { criteriaOf, type FilterState, filterStateOf, withChangedComparison } from "./criteria";
import { openExpressionDialog } from "./expression";
import { filterFields } from "./filter-fields";
import { openPresetEditor } from "./preset-editor";
import { clearFilters, revertToPreset, saveFilterPreset, updateFilterPreset } from "./presets";
import "./filters.css";

/** Shows what narrows the view, under the toolbar. `expanded` holds the presets whose criteria are listed. */
export function renderActiveFilterBar(
  view: SearchView,
  container: HTMLElement,
  definition: SearchViewDefinition,
  expanded: Set<string>,
): void {
  // What is drawn comes from the definition handed in, while the handlers change the view's active
  // one, so both have to be the same view.
  const state = filterStateOf(definition, view.config.filterPresets);
  const { preset, isModified, count } = state;
  // A linked preset keeps the bar in place even with no criteria left. Someone who removed the
  // last chip of a preset still finds "Revert" here.
  if (count === 0 && !preset) return;
  // The id stays in the set, so the list is still unfolded after the change is reverted.
  if (preset && isModified) expanded.add(preset.id);
  const isListed = !preset || isModified || expanded.has(preset.id);

  const top = buildElement("div", { class: "quimbel-search-active-filter-top" });
  if (preset) {
    const summary = buildElement(
      "button",
      {
        type: "button",
        class: "quimbel-search-active-filter-summary",
        "aria-expanded": String(isListed),
        "data-search-control": "filter-summary",
        // Only the set changes here, and the render reads it again. While the filter is modified,
        // that render puts the id back, so the list stays open.
        onClick: () => {
          if (expanded.has(preset.id)) expanded.delete(preset.id);
          else expanded.add(preset.id);
          view.render();
        },
      },
      createIcon(isListed ? "chevron-down" : "chevron-right", 14),
      buildElement("span", { text: preset.name }),
      buildElement("span", {
        class: "quimbel-search-active-filter-count",
        text: countOf(count, "criterion", "criteria"),
      }),
    );
    top.append(
      summary,
      ...(isModified ? [buildElement("span", { class: "quimbel-search-active-filter-state", text: "Modified" })] : []),
    );
  } else {
    top.append(buildElement("span", { class: "quimbel-search-active-filter-label", text: "Current filter" }));
  }
  // Outside editing there are no actions, and the same flag makes the chips read-only.
  if (view.isEditing) top.append(buildActions(view, definition, state));

  container.append(
    buildElement(
      "div",
      {
        class: `quimbel-search-active-filter${isModified ? " quimbel-search-active-filter--modified" : ""}`,
        role: "group",
        "aria-label": "Active filter",
      },
      top,
      isListed && count > 0 && buildChips(view, definition),
    ),
  );
}

/**
 * Picks one of three sets of buttons. With a preset of two comparisons, removing one leaves a
 * count of 1 and "Update preset" can be pressed. Removing both gives 0, which disables it and
 * "Save as new", while "Revert" and "Clear" stay usable.
 */
function buildActions(view: SearchView, definition: SearchViewDefinition, state: FilterState): HTMLElement {
  const { preset, isModified, count } = state;
  const action = (text: string, onClick: () => unknown, { primary = false, disabled = false } = {}) =>
    buildElement("button", {
      type: "button",
      class: [
        "kit-button kit-button--quiet kit-button--small quimbel-search-filter-action",
        primary && "quimbel-search-filter-action--primary",
      ]
        .filter(Boolean)
        .join(" "),
      disabled,
      text,
      onClick: () => void onClick(),
    });
  // One element serves all three lists below, which works because just one of them is built.
  const clear = action("Clear", () => clearFilters(view));
  const save = (text: string, options: { primary?: boolean; disabled?: boolean }) =>
    action(text, () => saveFilterPreset(view), options);
  const actions = !preset
    ? [save("Save filter", { primary: true }), clear]
    : isModified
      ? [
          action(
            "Update preset",
            () => updateFilterPreset(view, preset.id, { name: preset.name, ...criteriaOf(definition) }),
            { primary: true, disabled: count === 0 },
          ),
          save("Save as new", { disabled: count === 0 }),
          action("Revert", () => revertToPreset(view)),
          clear,
        ]
      : [action("Edit", () => openPresetEditor(view, preset.id)), clear];
  return buildElement("span", { class: "quimbel-search-active-filter-actions" }, actions);
}

function buildChips(view: SearchView, { filter, filterQuery }: SearchViewDefinition): HTMLElement {
  // Keyed once for all chips. A comparison whose property has no field passes undefined and still
  // gets its chip.
  const fields = new Map(filterFields(view).map((field) => [field.key, field]));
  const isReadOnly = !view.isEditing;
  const chips = filter.map((comparison, index) =>
    createComparisonChip(comparison, fields.get(comparison.property), {
      isReadOnly,
      onEdit: (anchor) =>
        openComparisonEditor(view, {
          anchor,
          comparison,
          // The filter may have changed while the editor was open, so the comparison is sought by
          // its content in the filter as it is now, not by the index it was drawn at.
          onApply: (changed) =>
            view.editActiveView((active) => ({
              ...active,
              filter: withChangedComparison(active.filter, comparison, changed),
            })),
        }),
      // Goes by position, so that of two equal comparisons just the pressed one leaves: index 1
      // taken from [A, A, B] gives [A, B].
      onRemove: () =>
        view.editActiveView((active) => ({ ...active, filter: active.filter.filter((_, at) => at !== index) })),
    }),
  );
  // The same trimmed test that the count uses, so the number in the summary agrees with the number
  // of chips.
  if (filterQuery.trim() !== "") {
    chips.push(
      createExpressionChip(filterQuery, {
        isReadOnly,
        onEdit: () => void openExpressionDialog(view),
        onRemove: () => view.editActiveView((active) => ({ ...active, filterQuery: "" })),
      }),
    );
  }
  return buildElement("div", { class: "quimbel-search-chip-row quimbel-search-chip-row--filter-details" }, chips);
}
