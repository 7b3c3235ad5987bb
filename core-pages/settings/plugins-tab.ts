/*
 * Mounts the plug-in settings and connects them with the rest of the application. The controller
 * and the section's code are loaded together, and the section is then given only the actions that
 * this build and platform can carry out. Page parameters are turned into a place, a plug-in and
 * perhaps a part of its settings, both on mount and on later navigation.
 */
import { showConfirmDialog } from "../../ui/kit/dialogs";
import { showFileInSystemBrowser, systemFileBrowserAvailable } from "../../ui/note-actions/file-reveal";
import { getDesktopAppInfo } from "../../ui/platform/desktop/desktop-platform";
import type { PluginPlace } from "../../ui/plugins/settings/tab-view";
import { openPlugins } from "../../ui/plugins/window-plugins";
import type { PageParams } from "../../ui/records/workspace/layout";
import { newConversationId } from "../../ui/shell/page-navigation";
import { reloadWindow } from "../../ui/shell/reload-window";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { SettingsTabContent } from "./tab";

/** The plug-ins of the open vault. All of their code is loaded with this tab, not with the page. */
export const pluginsTab: SettingsTabContent = {
  failure: { title: "Plugins unavailable", text: "Leave Settings and try again." },
  async mount(panel, { ctx, data, hasPage }, params) {
    const [{ controller }, { PluginSettingsSection }] = await Promise.all([
      openPlugins(),
      import("../../ui/plugins/settings/plugins-tab"),
    ]);
    const section = new PluginSettingsSection(
      panel,
      {
        controller,
        data,
        showConfirmDialog,
        reloadWindow: () => void reloadWindow(),
        appBuild: getDesktopAppInfo()?.version,
        ...(data && systemFileBrowserAvailable() && { openFolder: () => openFolder(data) }),
        ...(hasPage("ai") && {
          // Each request gets a new conversation id, so the draft doesn't land in a conversation
          // that is already going on.
          askAssistant: (draft: string) => ctx.navigate("ai", { draft, conversationId: newConversationId() }),
        }),
        ...(hasPage("help") && { openManual: () => ctx.navigate("help", { chapter: "plugins" }) }),
      },
      placeOf(params),
    );
    return {
      // Parameters with a plug-in open its details, those that name just the “plugins” section
      // close them, and others change nothing.
      navigate(next) {
        const place = placeOf(next);
        if (place) section.showDetails(place.pluginId, place.settingsAt);
        // As by Back. Whoever only returns to the tab finds it as they left it.
        else if (next["section"] === "plugins") section.showDetails(null);
      },
      destroy: () => section.destroy(),
    };
  },
};

/**
 * A section counts only together with its plug-in: without a `pluginId` in text form the result is
 * null, whatever `pluginSectionId` holds.
 */
function placeOf({ pluginId, pluginSectionId }: PageParams): PluginPlace | null {
  const settingsAt = typeof pluginSectionId === "string" ? pluginSectionId : "";
  return typeof pluginId === "string" ? { pluginId, settingsAt } : null;
}

/** File managers hide the folder, so that nobody finds it by themselves. */
async function openFolder(data: VaultDataLayer): Promise<void> {
  // If no folder comes back, nothing is opened.
  const folder = await data.preparePersonalPluginFolder();
  if (folder) await showFileInSystemBrowser(folder);
}
