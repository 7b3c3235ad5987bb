/*
 * Opens the import routines page inside the Settings panel. The page module is loaded on mount,
 * and later navigation that reaches this tab is passed on to the page through a local set of
 * listeners.
 */
import { CORE_PAGES } from "../../ui/records/workspace/core-pages";
import type { PageParams } from "../../ui/records/workspace/layout";
import { loadCorePageModule } from "../../ui/shell/workspace-renderer/page-loader";
import type { SettingsTabContent } from "./tab";

/** The page of the import routines, inside this one. */
export const importRoutinesTab: SettingsTabContent = {
  failure: {
    title: "Import routines unavailable",
    text: "The routine workspace could not be opened safely. Leave Settings and try again.",
  },
  async mount(panel, { ctx }, params) {
    const { mount } = await loadCorePageModule(CORE_PAGES.find(({ id }) => id === "import-routines")!);
    const listeners = new Set<(params: PageParams) => void>();
    const mounted = await mount(panel, {
      ...ctx,
      initialParams: params,
      settingsSection: true,
      // Stands after `...ctx` so that it wins over the context's own `onNavigate`: the page hears
      // just what this tab forwards.
      onNavigate(listener) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    });
    return {
      navigate(next) {
        for (const listener of listeners) listener(next);
      },
      destroy: () => mounted?.destroy?.(),
    };
  },
};
