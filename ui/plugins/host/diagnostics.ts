import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { PluginContributionError, type PluginHostDiagnostic, PluginHostError } from "../contracts/errors";

/** What is said of a failure whose own words are the plug-in's, and may hold anything. */
const MESSAGES: Readonly<Record<string, string>> = {
  activation: "Plugin activation failed.",
  "activation-timeout": "Plugin activation exceeded the 10-second limit.",
  teardown: "Plugin teardown failed.",
  "teardown-timeout": "Plugin teardown exceeded the 5-second limit; host cleanup continued.",
  preview: "Plugin update preview failed.",
};

/** An error may be its own cause. */
const MAX_CAUSES = 8;

export function isHostError(error: unknown): error is PluginHostError | PluginContributionError {
  return error instanceof PluginHostError || error instanceof PluginContributionError;
}

/** What the host refused a plug-in, whose own error may name it as its cause. Null for a fault of the plug-in. */
export function refusalOf(error: unknown): PluginHostError | PluginContributionError | null {
  let cause = error;
  for (let step = 0; step < MAX_CAUSES; step += 1) {
    if (isHostError(cause)) return cause;
    if (!(cause instanceof Error)) return null;
    ({ cause } = cause);
  }
  return null;
}

/** Describes a failure in the host's words. */
export function describeFailure(pluginId: string, error: unknown, phase: string): PluginHostDiagnostic {
  const { pluginIdCharacters, boundedErrorCodeCharacters, boundedErrorMessageCharacters } = PLUGIN_LIMITS;
  const known = isHostError(error) ? error : null;
  const message = known?.message ?? MESSAGES[phase] ?? "The plugin host rejected this operation.";
  return Object.freeze({
    pluginId: pluginId.slice(0, pluginIdCharacters),
    code: (known?.code || `plugin.${phase}`).slice(0, boundedErrorCodeCharacters),
    message: message.slice(0, boundedErrorMessageCharacters),
    phase: phase.slice(0, boundedErrorCodeCharacters),
  });
}
