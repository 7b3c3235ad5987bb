/*
 * Lets a person save, apply, change, revert and delete named filter presets of a search view.
 * Presets live in view.config and change through applyConfigPatch, while applying, reverting and
 * clearing go through editActiveView. Which preset the view is linked to, and whether its criteria
 * have moved away from it, comes from filterStateOf. Whatever waits for a dialog looks at the view
 * again afterwards, because the config may have changed or the view may be destroyed by then.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import type { FilterPreset, SearchViewDefinition } from "../../records/search/search-config";
import type { SearchView } from "../contract/view";
import {
  addPreset,
  applyPreset,
  criteriaOf,
  type FilterCriteria,
  filterStateOf,
  presetNameProblem,
  removePreset,
  updatePreset,
} from "./criteria";

/** Keeps the criteria of the shown view under a name that the person chooses. True when that was done. */
export async function saveFilterPreset(view: SearchView, afterSave?: (preset: FilterPreset) => void): Promise<boolean> {
  // Without criteria there is nothing to name, so no dialog opens.
  if (filterStateOf(view.active, view.config.filterPresets).count === 0) return false;
  const name = await view.dialogs.prompt({
    heading: "Save filter",
    message: "Name this combination of field comparisons and search expression.",
    placeholder: "Filter name",
    confirmText: "Save",
    validate: (text) => presetNameProblem(text, view.config.filterPresets),
  });
  if (name === null || view.isDestroyed) return false;
  // The criteria are read after the prompt, so the preset holds what the view filters by once the
  // name is confirmed.
  const preset: FilterPreset = { id: crypto.randomUUID(), name: name.trim(), ...criteriaOf(view.active) };
  view.applyConfigPatch(addPreset(view.config, view.active.id, preset));
  afterSave?.(preset);
  return true;
}

/** Filters the shown view by a preset. What would be lost by that is offered to be saved first. */
export async function applyFilterPreset(view: SearchView, presetId: string): Promise<void> {
  const find = () => view.config.filterPresets.find(({ id }) => id === presetId);
  const chosen = find();
  if (!chosen) return;
  const { preset, isModified, count } = filterStateOf(view.active, view.config.filterPresets);
  // The comparison is by identity, so both sides must be the same object out of
  // view.config.filterPresets.
  if (preset === chosen && !isModified) return;
  // Criteria are at risk in two cases: they differ from the linked preset, or they have no preset
  // at all. A modified preset may have a count of 0, and then the dialog still asks but its save
  // button is disabled.
  if (isModified || (!preset && count > 0)) {
    const answer = await askReplaceFilter(chosen.name, count > 0);
    // Giving up the naming prompt also gives up applying, so the current criteria stay as they
    // are.
    if (answer === null || (answer === "save" && !(await saveFilterPreset(view)))) return;
  }
  // Looked up again, since the preset may have been edited or deleted during the dialogs, and
  // saving has itself patched the config.
  const current = find();
  if (current && !view.isDestroyed) view.editActiveView((active) => applyPreset(active, current));
}

export function updateFilterPreset(
  view: SearchView,
  presetId: string,
  changes: Partial<FilterCriteria> & { readonly name?: string },
): void {
  const before = view.config.filterPresets.find(({ id }) => id === presetId);
  if (!before) return;
  const preset: FilterPreset = {
    id: presetId,
    name: (changes.name ?? before.name).trim(),
    query: (changes.query ?? "").trim(),
    filters: changes.filters ?? [],
  };
  const change = updatePreset(view.config, preset);
  if (change) view.applyConfigPatch(change);
}

export async function deleteFilterPreset(view: SearchView, presetId: string): Promise<void> {
  const preset = view.config.filterPresets.find(({ id }) => id === presetId);
  if (!preset) return;
  const isConfirmed = await view.dialogs.confirm({
    heading: "Delete saved filter",
    message: `Delete "${preset.name}"? Views using it will keep their current criteria as an unnamed filter.`,
    confirmText: "Delete",
    cancelText: "Cancel",
    danger: true,
  });
  // The patch is made from the config as it is after the confirmation, so edits made in the
  // meantime aren't undone.
  if (isConfirmed && !view.isDestroyed) view.applyConfigPatch(removePreset(view.config, presetId));
}

/** Puts the criteria of its preset back into the shown view. */
export function revertToPreset(view: SearchView): void {
  const { preset } = filterStateOf(view.active, view.config.filterPresets);
  if (preset) view.editActiveView((active) => applyPreset(active, preset));
}

/** Takes all criteria away, and with them the link to a preset. */
export function clearFilters(view: SearchView): void {
  view.editActiveView(
    (active): SearchViewDefinition => ({ ...active, filter: [], filterQuery: "", activeFilterPresetId: null }),
  );
}

/** What to do with criteria that have no name before others take their place. Null when nothing should happen. */
export function askReplaceFilter(presetName: string, canSave: boolean): Promise<"replace" | "save" | null> {
  // A promise settles once, so the first answer counts. Null comes from onCancel alone, which is
  // why the Cancel button goes through the shell and not through answer.
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "quimbel-filter-replace", onCancel: () => resolve(null) });
    const answer = (value: "replace" | "save") => {
      shell.close();
      resolve(value);
    };
    const cancel = createButton({ label: "Cancel", onClick: () => shell.cancel() });
    shell.card.classList.add("quimbel-search-preset-dialog", "quimbel-search-preset-dialog--small");
    shell.titleEl.textContent = "Replace current filter?";
    shell.body.append(
      buildElement("p", {
        class: "quimbel-dialog-message",
        text: `The current criteria have unsaved changes. Save them before applying “${presetName}”?`,
      }),
    );
    shell.footer.append(
      cancel,
      createButton({ label: "Replace", onClick: () => answer("replace") }),
      createButton({ label: "Save as new", kind: "primary", disabled: !canSave, onClick: () => answer("save") }),
    );
    // Pressing Enter straight away then hits Cancel and not a button that replaces criteria.
    cancel.focus();
  });
}
