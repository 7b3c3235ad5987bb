/*
 * Connects the separately loaded search view to a note's editor. loadLiveSearch fetches the view
 * and returns a function that mounts it, with options read from the editor state at that moment.
 * Changes of the configuration come back through `store`, unless the block's setup is read-only.
 */
import type { EditorState } from "@codemirror/state";
import { normalizeSearchConfig, type SearchConfig, serializeSearchConfig } from "../../../records/search/search-config";
import type { LiveSearchOptions, MountedView } from "../../kit/preview/ports";
import { previewServices } from "../../kit/preview/services";
import { editorSourceNoteId, editorVault } from "../../kit/state-values";
import { blockInteraction, isSearchSetupReadOnly } from "../stored-blocks/interaction-options";

/** Shows a live search inside a note. `store` gets each configuration that the person changes. */
export type MountLiveSearch = (
  element: HTMLElement,
  config: unknown,
  state: EditorState,
  store: (config: SearchConfig) => void,
) => MountedView | null;

/** The search view, loaded when the first note shows one. */
export async function loadLiveSearch(): Promise<MountLiveSearch> {
  const load = previewServices().loadSearchView;
  // As the function is async, callers get this as a rejected promise.
  if (!load) throw new Error("Live results can't be shown here.");
  const { mountSearchView } = await load();
  return (element, config, state, store) => {
    const isFixed = isSearchSetupReadOnly(state.facet(blockInteraction));
    // With a fixed setup the view gets null in place of a callback, so no change can reach
    // `store`.
    const change = isFixed ? null : (next: SearchConfig) => store(normalizeSearchConfig(next));
    return mountSearchView(element, config, change, serializeSearchConfig(config), liveSearchOptions(state));
  };
}

function liveSearchOptions(state: EditorState): LiveSearchOptions {
  const interaction = state.facet(blockInteraction);
  const { resultsReadOnly, onSearchConfigurationEditingChange: onEditing } = interaction;
  const noteId = state.facet(editorSourceNoteId);
  const isFixed = isSearchSetupReadOnly(interaction);
  // Importing needs a setup that can be changed, results that can be written and a personal
  // workspace. Without a vault the comparison is false, so it isn't offered.
  const mayImport = !isFixed && !resultsReadOnly && state.facet(editorVault)?.workspaceContext.kind === "personal";
  // Spreading a condition leaves the key out altogether when it doesn't hold, rather than passing
  // it as undefined.
  return {
    ...(noteId && { noteId }),
    includePrivate: true,
    readOnly: resultsReadOnly,
    configurationReadOnly: isFixed,
    configurationEditToggle: !isFixed && interaction.searchConfigurationEditToggle,
    ...(onEditing && { onConfigurationEditingChange: onEditing }),
    allowCreate: interaction.allowCreate,
    allowCreateSavedView: !isFixed,
    allowDataExport: true,
    rowHandlePlacement: interaction.rowHandlePlacement,
    importRoutineSourceKind: "search-view",
    importRoutineProvenanceLabel: "Search widget",
    ...(mayImport && { actions: { importRoutine: openImportRoutines } }),
  };
}

/**
 * Goes out as a window event, so nothing comes back: if nobody listens, nothing happens.
 */
function openImportRoutines(searchViewSeed: object): void {
  const detail = { pageId: "settings", params: { section: "import-routines", searchViewSeed } };
  window.dispatchEvent(new CustomEvent("quimbel:navigate", { detail }));
}
