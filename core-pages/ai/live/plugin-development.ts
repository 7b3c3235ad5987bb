import type { LivePluginHost } from "../../../ui/ai/assistant/plugin-development";
import { openPlugins } from "../../../ui/plugins/window-plugins";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { assertWorkspaceScopeCurrent } from "../../../ui/vault/data-layer/workspace-scope";
import { LiveCustomizationError } from "./input";
import { LiveCustomizationService } from "./service";

/** The plug-ins of this window, whose code is loaded once the assistant needs it. */
const host: LivePluginHost = {
  check: async (...args) => (await openPlugins()).live.check(...args),
  preview: async (content, signal) => (await openPlugins()).live.preview(content, signal),
  activate: async (bundle) => (await openPlugins()).live.activate(bundle),
  readOther: async (pluginId) => (await openPlugins()).live.readOther(pluginId),
  diagnosticsOf: async (pluginId) => (await openPlugins()).live.diagnosticsOf(pluginId),
};

/** How the assistant makes small tools in a vault, for as long as that one is open. */
export function createPluginDevelopment(vault: VaultDataLayer): LiveCustomizationService {
  return new LiveCustomizationService({
    ...{ store: vault, host },
    assertActive() {
      try {
        assertWorkspaceScopeCurrent({ dataLayer: vault });
        if (vault.workspacePolicy.kind === "personal") return;
      } catch {
        // Another vault is open.
      }
      const message = "Live customization tools are available only in the captured personal vault.";
      throw new LiveCustomizationError("workspace.plugins-unavailable", message);
    },
  });
}
