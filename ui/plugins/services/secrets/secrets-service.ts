import { isPluginController } from "../../../records/plugin-api/methods";
import type { PluginService } from "../service-context";

/** What a plug-in may know of its secrets: whether they are set, and where they lie. */
export const secretsService: PluginService = ({ activation, secrets }) => {
  const { plugin, manifest, scope, caller } = activation;
  if (isPluginController(caller)) {
    // An update on trial declares nothing yet.
    scope.subscribe(() => {
      secrets.declare(plugin.id, manifest.contributes.settings);
      return () => undefined;
    });
  }
  return {
    "secrets.has": async (key) => (await secrets.inspect(plugin.id, key)).present,
    "secrets.getStorageState": async () => secrets.getStorageState(),
    "secrets.subscribe": (listener) => ({ dispose: secrets.subscribe(() => listener(null)) }),
  };
};
