import { checkJsonBounds } from "../../../../shared/json/bounds";
import { cloneJson, isPlainObject } from "../../../../shared/json/values";
import { buildElement } from "../../../kit/build-element";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { PluginMethods, PluginSearchViewOptions } from "../../../records/plugin-api/method-types";
import { SEARCH_CONFIG_BOUNDS } from "../../../records/search/constants";
import { normalizeSearchConfig, type SearchConfig } from "../../../records/search/search-config";
import type { SearchViewHandle, SearchViewOptions } from "../../../results/contract/options";
import { SEARCH_LAYOUTS } from "../../../results/layouts";
import { createLiveQuerySession } from "../../../results/live-session";
import type { ActivationRequest } from "../../contracts/sessions";
import { pluginError } from "../errors";
import type { ServiceContext } from "../service-context";
import { followPluginLinks, mayNavigate } from "./links";
import { checkMount, refuseIf } from "./options";

const MEMBERS: readonly (keyof PluginSearchViewOptions)[] = [
  ...(["configuration", "query", "resultsReadOnly", "configurationReadOnly", "allowMutations", "allowCreate"] as const),
  ...(["configurationPersistence", "onConfigurationChange", "includeBare", "includeAssets", "pageSize"] as const),
];

/** Draws a search with its results, as pages have it. Private notes are never among them. */
export function createSearchViewMount(context: ServiceContext): PluginMethods["components.searchView.mount"] {
  const { activation, host } = context;
  return (container, options) => {
    checkMount(container, options, MEMBERS, "SearchView");
    checkSearchViewOptions(options);
    const config = readConfiguration(options, activation);
    const { includeBare = true, includeAssets = true, configurationReadOnly, allowCreate } = options;
    const mayWrite = activation.plugin.permissions.includes("notes.properties.write");
    const element = buildElement("div", {
      class: "quimbel-plugin-component quimbel-plugin-search-view",
      "data-quimbel-plugin-component": "search-view",
    });
    container.append(element);
    const stopFollowing = followPluginLinks(element, context);
    const open = (run: () => void) => {
      if (mayNavigate(context)) run();
    };
    const tellChange = (next: SearchConfig) => options.onConfigurationChange?.(cloneJson(next));
    const viewOptions: SearchViewOptions = {
      readOnly: options.resultsReadOnly || !options.allowMutations || !mayWrite,
      ...{ configurationReadOnly, queryReadOnly: configurationReadOnly, persistActiveView: !configurationReadOnly },
      allowCreate: allowCreate && activation.plugin.permissions.includes("notes.write"),
      ...{ allowCreateSavedView: false, allowDataExport: false },
      mutationPermissions: { rename: false, move: false, trash: false, reveal: false },
      openNote: (noteId, { newPane = false } = {}) => open(() => host.navigation.openNote(noteId, { newPane })),
      openAsset: (path, { newPane = false } = {}) => open(() => host.navigation.openAsset(path, { newPane })),
      openFileContextMenu: (event) => event.preventDefault(),
      openHoverFloat: () => undefined,
      rowSource: (session) =>
        createLiveQuerySession(
          { ...session, getPageOptions: () => ({ ...session.getPageOptions(), includeBare, includeAssets }) },
          null,
        ),
    };
    let isDestroyed = false;
    let view: SearchViewHandle | null = null;
    // Plug-ins start without the search view, which many of them never show.
    import("../../../results/mount").then(
      ({ mountSearchView }) => {
        if (!isDestroyed)
          view = mountSearchView(element, config, configurationReadOnly ? null : tellChange, null, viewOptions);
      },
      (error: unknown) => console.error("[plugins] the search view could not be loaded:", error),
    );
    return Object.freeze({
      destroy() {
        isDestroyed = true;
        stopFollowing();
        view?.destroy();
        element.remove();
      },
    });
  };
}

/** Native code passes what it likes, and what contradicts itself would show as something else than was meant. */
export function checkSearchViewOptions(options: PluginSearchViewOptions): void {
  const { resultsReadOnly, configurationReadOnly, allowMutations, allowCreate } = options;
  const { configurationPersistence, onConfigurationChange, includeBare = true, includeAssets = true } = options;
  const { pageSize = PLUGIN_LIMITS.searchPageDefaultItems } = options;
  const flags = { resultsReadOnly, configurationReadOnly, allowMutations, allowCreate, includeBare, includeAssets };
  for (const [name, flag] of Object.entries(flags)) {
    refuseIf(typeof flag !== "boolean", `SearchView ${name} must be a boolean.`);
  }
  const changes = allowMutations || allowCreate;
  refuseIf(resultsReadOnly && changes, "A read-only SearchView cannot enable mutation or creation.");
  refuseIf(allowCreate && !allowMutations, "SearchView creation requires mutations to be enabled.");
  const isExplicit = configurationPersistence === "callback" || configurationPersistence === "none";
  refuseIf(!isExplicit, "SearchView configuration persistence ownership must be explicit.");
  const isOwned = configurationPersistence === "callback";
  const ownsCallback = isOwned || onConfigurationChange !== undefined;
  refuseIf(
    configurationReadOnly && ownsCallback,
    "A configuration-read-only SearchView cannot own persistence callbacks.",
  );
  refuseIf(
    !configurationReadOnly && !(isOwned && typeof onConfigurationChange === "function"),
    "Editable SearchView configuration requires caller-owned callback persistence.",
  );
  const isSize = Number.isSafeInteger(pageSize) && pageSize >= 1 && pageSize <= PLUGIN_LIMITS.searchPageMaxItems;
  refuseIf(!isSize, `SearchView pageSize must be between 1 and ${PLUGIN_LIMITS.searchPageMaxItems}.`);
}

/** The plug-in's own presentations go by their short names in its configurations. */
function readConfiguration(
  { configuration, query }: PluginSearchViewOptions,
  { plugin, manifest }: ActivationRequest,
): SearchConfig {
  if (!isPlainObject(configuration) || !checkJsonBounds(configuration, SEARCH_CONFIG_BOUNDS).ok) {
    throw pluginError("invalid-input", "SearchView configuration must be an object.");
  }
  const config = normalizeSearchConfig({ ...configuration, ...(query !== undefined && { query }) });
  const own = manifest.contributes.searchPresentations ?? [];
  const views = config.views.map((view) => {
    if (SEARCH_LAYOUTS.some(({ type }) => type === view.type)) return view;
    if (own.some(({ id }) => id === view.type)) return { ...view, type: `${plugin.id}:${view.type}` };
    // People may have chosen that of another plug-in, which may be gone by now.
    if (view.type.includes(":")) return view;
    throw pluginError("invalid-input", `Search presentation "${view.type}" is not registered.`);
  });
  return { ...config, views };
}
