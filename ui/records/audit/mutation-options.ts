import { checkJsonBounds } from "../../../shared/json/bounds";
import { isPlainObject } from "../../../shared/json/values";
import { isAuditablePropertyKey } from "../../note/properties/property-keys";
import { PLUGIN_LIMITS } from "../plugin-api/limits";
import { overRecordLimit } from "./audit-error";
import { PROPERTY_AUDIT_LIMITS } from "./limits";

/** Who made a change, and why: what the data layer turns into an event. */
export interface AuditedPropertyMetadata {
  readonly eventId: string;
  readonly actor: string;
  readonly origin: string;
  readonly policyId?: string;
  readonly policyIds?: readonly string[];
  readonly routineId?: string;
  readonly routineLabel?: string;
  readonly runId?: string;
  readonly runLabel?: string;
  readonly rowReference?: string;
  readonly sourceLabel?: string;
}

/**
 * Whether programs may write a property through its key. The keys that say what and where a note is have
 * operations of their own.
 */
export function isWritablePropertyKey(key: string): boolean {
  return isAuditablePropertyKey(key) && !RESERVED_KEYS.has(key);
}

/**
 * Checks a request to change properties and record some of the changes. A change to undefined removes the
 * property. Throws a `TypeError` for a malformed request, and a `PropertyAuditError` for one that is too large.
 */
export function assertAuditedMutationOptions(changes: unknown, options: unknown, admitsType = false): void {
  if (!isPlainObject(changes) || !isPlainObject(options) || !hasSoundOptions(options)) {
    throw new TypeError("Audited property mutation options are invalid.");
  }
  const keys = Object.keys(changes);
  if (keys.length > PROPERTY_AUDIT_LIMITS.events.maxPerMutation) {
    overRecordLimit("One audited mutation contains too many property changes.", "events.maxPerMutation");
  }
  for (const key of keys) {
    if (key === "type" ? !admitsType : !isWritablePropertyKey(key)) {
      throw new TypeError("Audited property mutation contains a reserved or invalid property.");
    }
    if (changes[key] !== undefined && !checkJsonBounds(changes[key], VALUE_BOUNDS).ok) {
      throw new TypeError("Audited property mutation contains a non-JSON/YAML-safe value.");
    }
  }
  for (const [key, metadata] of Object.entries(options["auditedProperties"] as object)) {
    const known = isPlainObject(metadata) && Object.keys(metadata).every((field) => METADATA_FIELDS.includes(field));
    if (!known || !Object.hasOwn(changes, key)) {
      throw new TypeError("The audited subset must name only submitted property changes.");
    }
  }
}

const RESERVED_KEYS: ReadonlySet<string> = new Set([
  "id",
  "type",
  "title",
  "created",
  "updated",
  "private",
  "filename",
  "subdir",
  "locked",
  "lockedKey",
  "lockedAssets",
  "drawingFile",
  "inkFile",
]);
/** The same as for values that plug-ins send. */
const VALUE_BOUNDS = { maxBytes: PLUGIN_LIMITS.serializedMessageBytes, maxDepth: PLUGIN_LIMITS.viewStateDepth };
const METADATA_FIELDS = [
  "eventId",
  "actor",
  "origin",
  "policyId",
  "policyIds",
  "routineId",
  "routineLabel",
  "runId",
  "runLabel",
  "rowReference",
  "sourceLabel",
];

function hasSoundOptions(options: Readonly<Record<string, unknown>>): boolean {
  const { expectedPropertiesRevision, propertiesRevision, auditedProperties, changeOrigin, changeRunId } = options;
  return (
    isText(expectedPropertiesRevision, 256) &&
    expectedPropertiesRevision !== "" &&
    typeof propertiesRevision === "function" &&
    isPlainObject(auditedProperties) &&
    (changeOrigin === undefined || isText(changeOrigin, 192)) &&
    (changeRunId === undefined || (isText(changeRunId, 128) && /^[A-Za-z0-9][A-Za-z0-9._:-]*$/.test(changeRunId)))
  );
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length <= maxLength;
}
