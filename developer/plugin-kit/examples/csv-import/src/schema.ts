import { PROPERTY_AUDIT_LIMITS } from "@quimbel/plugin-sdk/tables";

// Which names may stand for columns and for properties that an import changes.

const MAX_CHARACTERS = 128;
const INVISIBLE = /[\u0000-\u001f\u007f-\u009f\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff]/;
const MARKUP = /[:#{}[\],&*?|>!%@`'"]/;
const SECRET = /(?:^|[-_.])(?:api[-_]?key|credential|password|secret|token)(?:$|[-_.])/i;
/** Calendars keep their books under such names. */
const RESERVED = /^(?:calendar|provider)[A-Z]/;
/** The application keeps these itself. */
const PROTECTED: readonly string[] = [
  ...["id", "title", "created", "updated", "private", "tags", "filename", "subdir", "drawingFile"],
];

function isCanonical(name: unknown): name is string {
  return (
    typeof name === "string" &&
    name !== "" &&
    name === name.trim().normalize("NFC") &&
    [...name].length <= MAX_CHARACTERS &&
    !INVISIBLE.test(name)
  );
}

export function isCsvHeaderIdentifier(name: unknown): name is string {
  return isCanonical(name) && !name.includes("=");
}

export function isReadablePropertyIdentifier(name: unknown): name is string {
  return isCanonical(name) && !MARKUP.test(name) && !isSecret(name) && !RESERVED.test(name);
}

export function isMutablePropertyIdentifier(name: unknown): name is string {
  return isReadablePropertyIdentifier(name) && !PROTECTED.includes(name) && fitsHistory(name);
}

export function sameIdentifier(a: string, b: string): boolean {
  return folded(a) === folded(b);
}

/** The application writes no property whose history it couldn't keep. */
function fitsHistory(name: string): boolean {
  const { maxCodeUnits, maxBytes } = PROPERTY_AUDIT_LIMITS.property;
  return name.length <= maxCodeUnits && new TextEncoder().encode(name).length <= maxBytes;
}

const folded = (name: string) => name.toLocaleLowerCase("en-US");

/** "apiKey" counts by its parts, as "api-key" does. */
const isSecret = (name: string) => SECRET.test(name.replace(/([a-z0-9])([A-Z])/g, "$1-$2"));
