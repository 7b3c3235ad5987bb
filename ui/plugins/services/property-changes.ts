import { checkJsonBounds } from "../../../shared/json/bounds";
import { cloneJson } from "../../../shared/json/values";
import { isApplicationOwnedKey, isAuditablePropertyKey } from "../../note/properties/property-keys";
import type { FrontmatterValue } from "../../note/text/records";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { pluginError } from "./errors";

/** A note has these from the application, and gets others only by its operations: a new title also renames links. */
const RESERVED_KEYS: ReadonlySet<string> = new Set([
  ...["id", "title", "type", "created", "updated"],
  ...["drawingFile", "inkFile", "locked", "lockedAssets", "lockedKey"],
]);
const VALUE_BOUNDS = { maxBytes: PLUGIN_LIMITS.serializedMessageBytes, maxDepth: PLUGIN_LIMITS.viewStateDepth };

/** Properties as the data layer takes them. A value of null removes a property. */
export function readPropertyChanges(
  changes: Readonly<Record<string, JsonValue>>,
): Readonly<Record<string, FrontmatterValue | undefined>> {
  const entries = Object.entries(changes).map(([key, value]) => {
    if (!isAuditablePropertyKey(key) || isApplicationOwnedKey(key) || RESERVED_KEYS.has(key)) {
      throw pluginError("invalid-input", `Plugins can't change the property “${key.slice(0, 100)}”.`);
    }
    if (value === null) return [key, undefined] as const;
    if (!checkJsonBounds(value, VALUE_BOUNDS).ok) {
      throw pluginError("invalid-input", "A property value is not bounded JSON.");
    }
    return [key, cloneJson(value) as FrontmatterValue] as const;
  });
  return Object.fromEntries(entries);
}
