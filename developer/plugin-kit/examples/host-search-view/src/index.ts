/*
 * Registers a command and a panel that shows the host's own search component with a fixed,
 * read-only configuration. When the host creates the view, createPanel gets a fill callback, which
 * mounts the search into the place it is given.
 */
import type { NativePluginApiV1 } from "@quimbel/plugin-api";
import { createPanel } from "./panel";

const NAME = "Quimbel Example Host Search View";

const VIEW = { id: "panel", title: `${NAME} panel`, icon: "sparkles" };
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };

/** All notes in a table that can only be read. */
const SEARCH = {
  query: "",
  configuration: {
    views: [{ id: "notes", name: "Notes", type: "table", columns: [{ key: "title" }, { key: "updated" }] }],
  },
  resultsReadOnly: true,
  configurationReadOnly: true,
  allowCreate: false,
  allowMutations: false,
  configurationPersistence: "none",
  includeBare: false,
  includeAssets: false,
  pageSize: 100,
} as const;

export function activate(api: NativePluginApiV1): void {
  if (api.runtime !== "native") throw new Error(`${NAME} requires the declared native runtime.`);
  api.commands.register(REFRESH, async () => {});
  api.views.register({
    ...VIEW,
    create: (context, container) =>
      createPanel(api, {
        ...{ title: VIEW.title, className: "quimbel-example-host-search-view-panel", context, container },
        // Returns the cleanup for what it has mounted. Whoever changes this must keep the two
        // paired, or the search component would outlive its place.
        fill(place) {
          const search = api.components.searchView!.mount(place, SEARCH);
          return () => search.destroy();
        },
      }),
  });
}

export default Object.freeze({ activate });
