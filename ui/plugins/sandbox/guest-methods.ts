/*
 * Makes the part of a plug-in's method table that depends on the caller and on the running
 * session: who the plug-in is, whether its scope has ended, and how commands and jobs report their
 * end. The session is passed as a function, because the table is built before the session exists.
 * It is therefore asked for inside each method, when a call comes in.
 */
import { PLUGIN_HOST_API_VERSION } from "../../records/plugin-api/constants";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import type { ActivationRequest } from "../contracts/sessions";
import type { SandboxBrokerSession } from "./session";

/** What only code behind a port asks for: who it is, whether it still runs, and to say that something has ended. */
export function guestMethods(
  { plugin, scope, manifest, caller }: ActivationRequest,
  session: () => SandboxBrokerSession,
): Partial<PluginMethods> {
  // The caller "page-controller" counts as the controller and "page-view" does not. In a view both
  // register features are false, even if the manifest declares commands or jobs.
  const isController = caller.endsWith("controller");
  // Commands and jobs share this one function, so the session tells them apart by the invocation
  // id alone.
  const complete = async (invocationId: string, isOk: boolean, problem?: string) =>
    session().complete(invocationId, isOk, problem);
  return {
    "context.get": async () => ({
      ...{ version: PLUGIN_HOST_API_VERSION, negotiatedVersion: PLUGIN_HOST_API_VERSION },
      runtime: plugin.runtime === "live-sandboxed" ? "live-sandboxed" : "sandboxed-page",
      role: { kind: isController ? "controller" : "view" },
      plugin: {
        ...{ id: plugin.id, name: plugin.name, version: plugin.version },
        ...{ digest: plugin.digest, permissions: plugin.permissions },
      },
      workspaceContext: { kind: "personal", scopeId: scope.scopeId },
      features: {
        "sandbox.rpc": true,
        "commands.register": isController && manifest.contributes.commands !== undefined,
        "jobs.register": isController && manifest.contributes.jobs !== undefined,
      },
    }),
    "lifecycle.getState": async () => ({ aborted: scope.aborted }),
    "lifecycle.subscribe": (listener) => {
      // The listener hears "activate" during the subscription itself, so it has to be ready before
      // it is handed over.
      listener({ type: "activate" });
      return scope.onDispose(() => listener({ type: "deactivate" }));
    },
    "commands.complete": complete,
    "jobs.complete": complete,
    "jobs.checkpointGet": async (invocationId) => session().checkpointOf(invocationId).get(),
    "jobs.checkpointSet": async (invocationId, value) => session().checkpointOf(invocationId).set(value),
    "jobs.checkpointDelete": async (invocationId) => session().checkpointOf(invocationId).delete(),
  };
}
