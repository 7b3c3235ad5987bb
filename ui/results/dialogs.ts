/*
 * Binds the dialogs that a search view can ask for to the data it was created with, so a caller
 * passes only its own request. Wherever a dialog needs the vault or the folder tree, it gets that
 * from `data`. The entries of `own` are spread last, so a host replaces single dialogs and keeps
 * the rest.
 */
import { showBulkTypeDialog } from "../editor/pane/property-selection-bar";
import { type RepeatCompletion, showRecurrenceDialog } from "../editor/properties/repeat-dialog";
import { showConfirmDialog, showPromptDialog } from "../kit/dialogs";
import { confirmFileDeletion } from "../note-actions/file-delete-confirmation";
import { showFolderPickerDialog } from "../note-actions/places/placement-picker";
import { showSearchQueryDialog } from "../search/inputs/search-query-dialog";
import { decideTypeChange } from "./bulk/decide-type-change";
import { showNewTypeDialog } from "./bulk/new-type-dialog";
import type { SearchViewDialogs } from "./contract/dialogs";
import type { SearchViewData } from "./contract/options";

/** The application's own dialogs, and in their place those of the host. */
export function createViewDialogs(data: SearchViewData, own: Partial<SearchViewDialogs> = {}): SearchViewDialogs {
  return {
    prompt: (options) => showPromptDialog(options),
    confirm: (options) => showConfirmDialog(options),
    // Set after the spread, so the request cannot put another vault in its place.
    query: (options) => showSearchQueryDialog({ ...options, vault: () => data }),
    recurrence: ({ history, ...request }) =>
      showRecurrenceDialog({ ...request, history: history as readonly RepeatCompletion[] }),
    chooseNoteType: (request) => showBulkTypeDialog(request),
    decideTypeChange,
    createNoteType: (request) => showNewTypeDialog(request),
    // The tree is fetched when the picker calls for it, not when the dialogs are created.
    pickFolder: (request) => showFolderPickerDialog({ ...request, getFolderTree: () => data.listFolderTree() }),
    confirmDeletion: (rows) => confirmFileDeletion(data, rows),
    ...own,
  };
}
