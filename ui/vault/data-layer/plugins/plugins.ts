/*
 * Puts together the operations that plug-ins are offered, from the modules for notes, packages and
 * stored data, and binds them to one data layer. Those for live plug-ins are thin wrappers that
 * import their module when first called. Two maps of bundle contents are kept here instead, so
 * that incoming bundles can be noted and vouched for without loading it.
 */
import { sha256Hex } from "../../../../shared/json/digest";
import { LIVE_BUNDLE_FILE } from "../../../records/plugin-api/constants";
import type { DataLayerInternals } from "../internals";
import type { LivePluginOperations } from "../operations/live-plugins";
import type { PluginOperations } from "../operations/plugins";
import { LIVE_PLUGIN_INTENTS_PATH } from "../vault-files";
import { editText, noteSnapshot, readableMeta, updateProperties, visitBacklinks, visitMatches } from "./note-access";
import { pluginPackageOperations } from "./packages";
import { storedDataOperations } from "./stored-data";

/** What plug-ins reach of the vault, and where they lie in it. */
export function pluginOperations(data: DataLayerInternals): PluginOperations {
  return {
    ...pluginPackageOperations(data),
    ...storedDataOperations(data),
    ...livePluginOperations(data),
    readablePluginNoteMeta: (key) => readableMeta(data, key),
    // A note that may not be read gives an empty list, which flatMap drops.
    listReadablePluginNotes: (title) =>
      data.index.listFilesByTitle(title).flatMap(({ id }) => readableMeta(data, id) ?? []),
    getPluginNoteSnapshot: (key) => noteSnapshot(data, key),
    updatePluginPropertiesBatch: (...args) => updateProperties(data, ...args),
    applyPluginTextEdits: (...args) => editText(data, ...args),
    visitReadablePluginBacklinks: (...args) => visitBacklinks(data, ...args),
    visitReadablePluginMatches: (...args) => visitMatches(data, ...args),
  };
}

/** What reads and checks them is a large part of what plug-ins are made of. Most vaults hold none, and never load it. */
function livePluginOperations(
  data: DataLayerInternals,
): LivePluginOperations & Pick<PluginOperations, "_noteSyncedPlugin" | "vouchesForPlugin"> {
  /** By path, the last that came from elsewhere, and the last that was written here. */
  const [synced, written] = [new Map<string, Uint8Array>(), new Map<string, Uint8Array>()];
  // The bytes belong to the vault that was open, and must not vouch for a file at the same path in
  // the next. The maps are emptied, not replaced, because the store is given these very objects.
  data.workspace.onReset(() => {
    synced.clear();
    written.clear();
  });
  // The runtime keeps an imported module, so later calls don't load it again. The store is asked
  // for anew on every call, with the same two maps.
  const load = async () => (await import("./live-plugins")).livePluginStore(data, synced, written);
  return {
    readLivePlugin: async (...args) => (await load()).readLivePlugin(...args),
    readLivePluginRevision: async (...args) => (await load()).readLivePluginRevision(...args),
    listLivePluginRevisions: async (...args) => (await load()).listLivePluginRevisions(...args),
    createLivePlugin: async (...args) => (await load()).createLivePlugin(...args),
    updateLivePlugin: async (...args) => (await load()).updateLivePlugin(...args),
    restoreLivePlugin: async (...args) => (await load()).restoreLivePlugin(...args),
    keepLivePluginRevision: async (...args) => (await load()).keepLivePluginRevision(...args),
    rememberWorkingLivePlugin: async (...args) => (await load()).rememberWorkingLivePlugin(...args),
    cameLivePluginWithSync: async (...args) => (await load()).cameLivePluginWithSync(...args),
    // True if the content matches either the last synced or the last written bytes of that path. A
    // path in neither map is never vouched for.
    vouchesForPlugin: (path, contentHash) =>
      [synced, written].some((files) => files.has(path) && sha256Hex(files.get(path)!) === contentHash),
    _noteSyncedPlugin: (path, bytes) => {
      // The slash makes the whole file name count, not just its ending. The map holds the array
      // itself, not a copy, so the bytes must not be altered afterwards.
      if (path.endsWith(`/${LIVE_BUNDLE_FILE}`)) synced.set(path, bytes);
    },
    deleteLivePlugin: async (...args) => (await load()).deleteLivePlugin(...args),
    getLivePluginEnabledIntents: async () => (await load()).getLivePluginEnabledIntents(),
    setLivePluginEnabledIntent: async (...args) => (await load()).setLivePluginEnabledIntent(...args),
    // Goes straight to the index, so listening alone doesn't load the module.
    onLivePluginEnabledIntentChange: (listener) => data.index.subscribeVaultFile(LIVE_PLUGIN_INTENTS_PATH, listener),
  };
}
