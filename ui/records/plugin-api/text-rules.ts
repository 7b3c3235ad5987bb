import { SHA256_DIGEST_PATTERN } from "./constants";
import { PLUGIN_LIMITS } from "./limits";

/** The name of a setting, and of a property in the configuration of a block or an editor extension. */
export const CONFIG_KEY_PATTERN = "^[A-Za-z][A-Za-z0-9._-]*$";
/** Text that menus, tabs and dialogs show on one line. */
export const SINGLE_LINE_PATTERN = "^[^\\u0000-\\u001f\\u007f]+$";

export const PLUGIN_ID_PATTERN = "^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$";
/** The name of anything that one manifest declares. */
export const LOCAL_ID_PATTERN = "^[a-z][a-z0-9-]*$";

const PLUGIN_ID = new RegExp(PLUGIN_ID_PATTERN);
const LOCAL_ID = new RegExp(LOCAL_ID_PATTERN);
const CONFIG_KEY = new RegExp(CONFIG_KEY_PATTERN);
const SINGLE_LINE = new RegExp(SINGLE_LINE_PATTERN);
const DIGEST = new RegExp(SHA256_DIGEST_PATTERN);
const ERROR_CODE = /^[A-Za-z][A-Za-z0-9._-]*$/;

export function isCanonicalPluginId(value: unknown): value is string {
  return isBoundedProse(value, PLUGIN_LIMITS.pluginIdCharacters) && PLUGIN_ID.test(value);
}

/** Whether a value can name a contribution, an icon, a section, a connection or a note type inside one manifest. */
export function isLocalId(value: unknown): value is string {
  return isBoundedProse(value, PLUGIN_LIMITS.localIdCharacters) && LOCAL_ID.test(value);
}

export function isSettingKey(value: unknown): value is string {
  return isBoundedProse(value, PLUGIN_LIMITS.identityCharacters) && CONFIG_KEY.test(value);
}

export function isSha256Revision(value: unknown): value is string {
  return typeof value === "string" && DIGEST.test(value);
}

/** Whether a value is text for one line: not empty, without control characters, and within the limit. */
export function isBoundedText(value: unknown, maxCharacters: number): value is string {
  return isBoundedProse(value, maxCharacters) && SINGLE_LINE.test(value);
}

/** Whether a value can be the title of anything that a manifest declares. */
export function isDisplayTitle(value: unknown): value is string {
  return isBoundedText(value, PLUGIN_LIMITS.displayNameCharacters);
}

/**
 * The relaxed form, for descriptions and for what people may choose from: any text within the limit. Code points
 * count, as in JSON Schema, so that tools which check a manifest by its schema come to the same answer.
 */
export function isBoundedProse(value: unknown, maxCharacters: number): value is string {
  if (typeof value !== "string" || value.length > 2 * maxCharacters) return false;
  return value.length <= maxCharacters || characterCount(value) <= maxCharacters;
}

/** How long a text is by the rule of every limit in characters. */
export function characterCount(text: string): number {
  return [...text].length;
}

export function canonicalPluginId(value: unknown): string | null {
  const id = typeof value === "string" ? value.normalize("NFC").toLowerCase() : null;
  return isCanonicalPluginId(id) ? id : null;
}

/** The local identifier that a value stands for. Anything else stays as it is, so that validation refuses it. */
export function canonicalLocalId(value: unknown): unknown {
  const id = typeof value === "string" ? value.normalize("NFC").toLowerCase() : null;
  return isLocalId(id) ? id : value;
}

/** As `canonicalLocalId`, but a setting key keeps its letter case. */
export function canonicalSettingKey(value: unknown): unknown {
  const key = typeof value === "string" ? value.normalize("NFC") : null;
  return isSettingKey(key) ? key : value;
}

/** Who wrote something: a person, a device or a tool, by the name under which it is known. */
export function canonicalAuthorId(value: unknown): string | null {
  const id = typeof value === "string" ? value.normalize("NFC").trim() : null;
  return isBoundedText(id, PLUGIN_LIMITS.identityCharacters) ? id : null;
}

/** Whether a value is a time in the one form that sorts as text: UTC with milliseconds. */
export function isTimeText(value: unknown): value is string {
  if (typeof value !== "string" || value.length !== 24) return false;
  const time = Date.parse(value);
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
}

/** Whether a value can name a kind of failure. */
export function isErrorCode(value: unknown): value is string {
  return isBoundedProse(value, PLUGIN_LIMITS.boundedErrorCodeCharacters) && ERROR_CODE.test(value);
}

/** The shape in which plug-in services tell a plug-in what went wrong. */
export interface BoundedErrorRecord {
  readonly code: string;
  readonly message: string;
  readonly retryable: boolean;
}

export function isBoundedErrorRecord(value: unknown): value is BoundedErrorRecord {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  try {
    if (Reflect.ownKeys(value).length !== 3) return false;
    if (!["code", "message", "retryable"].every((name) => Object.hasOwn(value, name))) return false;
    const { code, message, retryable } = value as Record<string, unknown>;
    return (
      isErrorCode(code) &&
      isBoundedProse(message, PLUGIN_LIMITS.boundedErrorMessageCharacters) &&
      !/[\u0000-\u001f\u007f]/.test(message) &&
      typeof retryable === "boolean"
    );
  } catch {
    return false; // an accessor of the plug-in that throws
  }
}
