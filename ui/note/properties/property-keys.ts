import { isPlainObject } from "../../../shared/json/values";
import { ownKeyOf } from "../text/own-keys";
import {
  APPLICATION_OWNED_KEYS,
  BUILTIN_CONFIGS_KEY,
  BUILTIN_PROPERTY_FIELDS,
  CALENDAR_MANAGED_KEYS,
  isBuiltinProperty,
} from "../types/builtins";

const MAX_KEY_LENGTH = 200;
const MAX_AUDITED_KEY_LENGTH = 128;
const MAX_AUDITED_KEY_BYTES = 512;

/** Why a custom property can't have this key or definition, as a sentence for people; null when it can. */
export function validatePropertyDefinition(key: unknown, definition?: unknown): string | null {
  if (typeof key !== "string" || key.trim() === "") return "A property needs a name.";
  if (key !== key.trim()) return "A property name can't begin or end with a space.";
  if (key.length > MAX_KEY_LENGTH) return `A property name can have at most ${MAX_KEY_LENGTH} characters.`;
  if (/[\u0000-\u001f\u007f]/.test(key)) return "A property name can't contain a line break.";
  if (/^(?:#|- |---)/.test(key)) return "A property name can't begin with “#” or “-”.";
  // "Private" hides a note as "private" does.
  const own = ownKeyOf(key);
  if (isBuiltinProperty(own)) return `“${BUILTIN_PROPERTY_FIELDS[own]?.label ?? key}” is a built-in property.`;
  if (isApplicationOwnedKey(key)) return `“${key}” is kept by Quimbel.`;
  if (definition !== undefined && !isPlainObject(definition)) {
    return `The settings of the property “${key}” are damaged.`;
  }
  return null;
}

/** Under this name, whoever writes a note hands over its text. Headers of other programs may hold it; it stays as it is. */
export const NOTE_TEXT_KEY = "content";

/** Words that ask for something else in a query, however they are written. */
const QUERY_WORDS: ReadonlySet<string> = new Set([
  "folder",
  "path",
  "tag",
  "mention",
  "has",
  "occurs",
  "linkedfrom",
  "where",
  "sort",
]);

/** The same for a property that is still to be made, or renamed. */
export function validateNewPropertyKey(key: string): string | null {
  if (QUERY_WORDS.has(key.toLowerCase()))
    return `No search could ask for “${key}”, which means something else there. Choose another name for the property.`;
  if (key === NOTE_TEXT_KEY) return `“${key}” stands for the text of a note. Choose another name for the property.`;
  return validatePropertyDefinition(key);
}

/** The same for a property that imports are to fill. */
export function validateImportedPropertyKey(key: string): string | null {
  if (isSecretLikePropertyKey(key))
    return `“${key}” sounds like a secret, and no import fills those. Choose another name.`;
  return validateNewPropertyKey(key);
}

export function isCustomPropertyKey(key: string): boolean {
  return validatePropertyDefinition(key) === null;
}

/** Keys by which features keep their own state in a note's header. */
export function isApplicationOwnedKey(key: string): boolean {
  return (
    key === BUILTIN_CONFIGS_KEY ||
    APPLICATION_OWNED_KEYS.has(key) ||
    (CALENDAR_MANAGED_KEYS.has(key) && !isBuiltinProperty(key))
  );
}

/** Whether the name of a property says that it holds a secret. Imports and audits never touch it. */
export function isSecretLikePropertyKey(key: string): boolean {
  return /(?:^|[-_.])(?:api[-_]?key|credential|password|secret|token)(?:$|[-_.])/i.test(hyphenated(key));
}

/** Whether calendars keep their books under this key. A column called "Provider" is anybody's. */
export function isInternalPropertyKey(key: string): boolean {
  return /^(?:calendar|provider)/.test(key) && CALENDAR_MANAGED_KEYS.has(key);
}

/** Whether a key can stand in the property catalogue and in an audit. */
export function isAuditablePropertyKey(key: string): boolean {
  return (
    key !== "" &&
    key === key.trim() &&
    key === key.normalize("NFC") &&
    key.length <= MAX_AUDITED_KEY_LENGTH &&
    new TextEncoder().encode(key).length <= MAX_AUDITED_KEY_BYTES &&
    !/\p{Cc}/u.test(key) &&
    !["__proto__", "constructor", "prototype"].includes(key)
  );
}

function hyphenated(key: string): string {
  return key.replace(/([a-z0-9])([A-Z])/g, "$1-$2").replace(/([A-Z])([A-Z][a-z])/g, "$1-$2");
}
