/*
 * Connects a search view with what can be done to many of its rows at once: the selection bar, the
 * dialog that edits properties, type changes, deletion and the row menus. The bar is the only
 * state held here; the selection and the rows are read from the view at the moment of each action.
 * `renderSelectionBar` has to run before `syncSelectionBar` shows anything, as syncing does
 * nothing without a bar.
 */
import { messageOf } from "../../../shared/error-message";
import { createPropertySelectionBar, showBulkPropertyDialog } from "../../editor/pane/property-selection-bar";
import { TOAST_FAILURE_MS } from "../constants";
import type { BulkPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { bulkEditableFields } from "./editable-fields";
import { deleteRows, rowsOf } from "./file-actions";
import { applyBulkPropertyUpdate } from "./property-update";
import { hasRowActions, offerFileContextMenu, openRowContextMenu } from "./row-menu";
import { runBulkTypeChange } from "./set-type";
import { countFiles } from "./words";

export function createBulkPart(view: SearchView): BulkPart {
  let bar: ReturnType<typeof createPropertySelectionBar> | null = null;
  const selectedIds = () => view.parts.selection?.selectedIds ?? new Set<string>();

  const selectAll = async () => {
    // The id is kept from before the wait, to tell afterwards whether the same view is still
    // active.
    const { id } = view.active;
    try {
      const rows = await view.loadAllRows();
      // Nobody has selected anything in the view that is shown instead by now.
      if (!view.isDestroyed && view.active.id === id) view.parts.selection?.setSelection(rows.map(({ id }) => id));
    } catch (error) {
      view.showToast(`Could not select all: ${messageOf(error)}`, TOAST_FAILURE_MS);
    }
  };
  const editAll = async () => {
    const rows = rowsOf(view, selectedIds());
    if (rows.length === 0) return;
    await showBulkPropertyDialog({
      vault: view.data,
      rows: rows as unknown as Parameters<typeof showBulkPropertyDialog>[0]["rows"],
      properties: bulkEditableFields(view, rows),
      heading: `Edit ${countFiles(rows.length)}`,
      // Applies to the rows that were selected when the dialog opened, whatever happens to the
      // selection meanwhile.
      onApply: (...given) => applyBulkPropertyUpdate(view, rows, ...given),
    });
  };

  return {
    offerFileContextMenu: (event, row) => offerFileContextMenu(view, event, row),
    openRowContextMenu: (at, row) => openRowContextMenu(view, at, row),
    hasRowActions: () => hasRowActions(view),
    renderSelectionBar(container) {
      // Drawing again replaces the bar, so the old one has to go first or two would stand in the
      // page.
      bar?.destroy();
      // Permissions are read while drawing: a later change reaches the buttons with the next call.
      const { can } = view;
      bar = createPropertySelectionBar({
        onSelectAll: selectAll,
        onBulkEdit: editAll,
        onSetType: can.editValues ? () => runBulkTypeChange(view) : null,
        onDelete: can.trash ? () => deleteRows(view, selectedIds()) : null,
        onClear: () => view.parts.selection?.clear(),
      });
      bar.el.classList.add("quimbel-search-selection-bar");
      container.append(bar.el);
      // A new bar has no counts yet. The call goes through `this`, so `renderSelectionBar` must be
      // called as a method of the part.
      this.syncSelectionBar();
    },
    syncSelectionBar() {
      const selected = selectedIds().size;
      // The result may not be there yet, or count fewer than the rows already loaded: no result
      // and 40 rows give 40.
      const total = Math.max(view.result?.total ?? 0, view.rows.length);
      // While people are selecting, the bar stays even with nothing picked.
      const visible = selected > 0 || view.parts.selection?.isSelecting === true;
      bar?.update({ selected, total, visible });
    },
    dispose: () => bar?.destroy(),
  };
}
