import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { isCanonicalPluginId } from "../plugin-api/text-rules";

/** For which live plug-ins the person said whether all of their devices are to run them. */
export type LiveEnabledIntents = ReadonlyMap<string, boolean>;

const SCHEMA_VERSION = 1;
const MAX_PLUGINS = 256;

/** Null for a document that says something else, or more, than this version understands. An empty one names none. */
export function parseLiveEnabledIntentState(document: PlainObject): LiveEnabledIntents | null {
  if (Object.keys(document).length === 0) return new Map();
  const { schemaVersion, plugins, ...others } = document;
  if (schemaVersion !== SCHEMA_VERSION || !isPlainObject(plugins) || Object.keys(others).length > 0) return null;
  const entries = Object.entries(plugins).map(([pluginId, entry]) => {
    const { enabledIntent, ...more } = isPlainObject(entry) ? entry : {};
    const isEntry = isCanonicalPluginId(pluginId) && Object.keys(more).length === 0;
    return isEntry && typeof enabledIntent === "boolean" ? ([pluginId, enabledIntent] as const) : null;
  });
  const valid = entries.filter((entry) => entry !== null);
  return valid.length === entries.length && valid.length <= MAX_PLUGINS ? new Map(valid) : null;
}

/** Writes them into the document in which they are kept. */
export function writeLiveEnabledIntents(document: Record<string, unknown>, intents: LiveEnabledIntents): void {
  const entries = [...intents].map(([pluginId, enabledIntent]) => [pluginId, { enabledIntent }]);
  Object.assign(document, { schemaVersion: SCHEMA_VERSION, plugins: Object.fromEntries(entries) });
}
