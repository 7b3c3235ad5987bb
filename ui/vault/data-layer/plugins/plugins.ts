import type { DataLayerInternals } from "../internals";
import type { PluginOperations } from "../operations/plugins";
import { livePluginOperations } from "./live-plugins";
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
    listReadablePluginNotes: (title) =>
      data.index.listFilesByTitle(title).flatMap(({ id }) => readableMeta(data, id) ?? []),
    getPluginNoteSnapshot: (key) => noteSnapshot(data, key),
    updatePluginPropertiesBatch: (...args) => updateProperties(data, ...args),
    applyPluginTextEdits: (...args) => editText(data, ...args),
    visitReadablePluginBacklinks: (...args) => visitBacklinks(data, ...args),
    visitReadablePluginMatches: (...args) => visitMatches(data, ...args),
  };
}
