/*
 * Answers a plug-in's network requests by building one session from its service context and
 * passing it to the network along with each request.
 */
import { isPluginController } from "../../../records/plugin-api/methods";
import type { PluginService, ServiceContext } from "../service-context";
import type { NetworkSession } from "./network-controller";

export const networkService: PluginService = (context) => {
  const { activation, network } = context;
  const session = networkSessionOf(context);
  // Only a controller's activation follows the settings, and the subscription belongs to its
  // scope.
  if (isPluginController(activation.caller)) activation.scope.subscribe(() => network.followSettings(session));
  return { "network.request": (request) => network.request(session, request) };
};

/** A running plug-in as the network and its approvals know it. */
export function networkSessionOf({ activation, vault, storage, secrets }: ServiceContext): NetworkSession {
  const { plugin, manifest } = activation;
  return {
    ...{ plugin, manifest, vaultIdentity: vault.identity, settings: storage.settings },
    // The plug-in's id is bound here, so the network passes just a key.
    withSecret: (key, work) => secrets.withSecret(plugin.id, key, work),
  };
}
