/*
 * Fills the sync tab with the sync section and, if running plugins offer a secrets service, a part
 * for those secrets below the same panel's setup. Both are destroyed together with the tab.
 */
import { runningPlugins } from "../../ui/plugins/window-plugins";
import { getGlobalSyncHandle } from "../../ui/sync/sync-handle";
import type { SettingsTabContent } from "./tab";

export const syncTab: SettingsTabContent = {
  failure: { title: "Sync is not available", text: "Ensure the app is loaded correctly and try again." },
  async mount(panel, { data }) {
    // Thrown before anything is loaded or drawn, so the panel stays untouched without a vault.
    if (!data) throw new Error("Open a vault first. Then you can sync it here.");
    const [{ mountSyncSection }, { openSyncSettings }] = await Promise.all([
      import("../../ui/sync-screens/sync-section"),
      import("../../ui/sync-screens/sync-entry"),
    ]);
    const sync = mountSyncSection(panel, {
      openAccount: openSyncSettings,
      // Fetches the handle at the time of the change rather than keeping one from mounting.
      serverChanged: () => getGlobalSyncHandle().restart(),
    });
    const secrets = await mountPluginSecrets(panel);
    return {
      destroy() {
        secrets?.destroy();
        sync.destroy();
      },
    };
  },
};

async function mountPluginSecrets(panel: HTMLElement): Promise<{ destroy(): void } | null> {
  // The empty object lets the destructuring give undefined when no plugins run; null then tells
  // the tab that there is nothing to destroy.
  const { secrets } = runningPlugins()?.controller.services ?? {};
  if (!secrets) return null;
  const { mountPluginSecretSync } = await import("../../ui/plugins/settings/secret-sync");
  return mountPluginSecretSync(panel, secrets);
}
