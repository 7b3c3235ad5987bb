import { hasOwn, isPlainObject } from "../json/values";
import { CALENDAR_CONTRACT_VERSION } from "./constants";
import { canonicalCalendarIdentityComponent, isCalendarEventKey, isCalendarProvider } from "./identity";
import { normalizeCalendarInstant } from "./instants";
import { hasAtMostChars, normalizeCalendarText, normalizeCalendarUrl } from "./text";

/** Says whether a value from outside has the right form. Never throws. */
export type Check = (value: unknown) => boolean;

/**
 * A record that has each of the listed members in its right form, and no others. `holds` is for what members must
 * have to do with each other.
 */
export function recordOf<T>(
  members: { readonly [Name in keyof T]-?: Check },
  { optional = [], holds }: { readonly optional?: readonly (keyof T)[]; readonly holds?: (record: T) => boolean } = {},
): (value: unknown) => value is T {
  const names = Object.keys(members) as (keyof T & string)[];
  return (value): value is T => {
    try {
      return (
        isPlainObject(value) &&
        Reflect.ownKeys(value).every((name) => typeof name === "string" && hasOwn(members, name)) &&
        names.every((name) => (hasOwn(value, name) ? members[name](value[name]) : optional.includes(name))) &&
        (holds?.(value as T) ?? true)
      );
    } catch {
      return false;
    }
  };
}

export function listOf(check: Check, most: number): Check {
  return (value) => Array.isArray(value) && value.length <= most && Array.from(value).every(check);
}

export function oneOf(values: readonly unknown[]): Check {
  return (value) => values.includes(value);
}

export function orNull(check: Check): Check {
  return (value) => value === null || check(value);
}

export interface TextRule {
  readonly required?: boolean;
  readonly multiline?: boolean;
}

/** A text that is already as `normalizeCalendarText` would make it. */
export function plainText(maxChars: number, { required = false, multiline = false }: TextRule = {}): Check {
  return (value) =>
    typeof value === "string" &&
    (value !== "" || !required) &&
    hasAtMostChars(value, maxChars) &&
    normalizeCalendarText(value, { maxChars, multiline }) === value;
}

/** A text of any content. */
export function shortText(maxChars: number, { required = false } = {}): Check {
  return (value) => typeof value === "string" && (value !== "" || !required) && hasAtMostChars(value, maxChars);
}

export function integer(least: number, most: number = Number.MAX_SAFE_INTEGER): Check {
  return (value) => Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;
}

export const isBoolean: Check = (value) => typeof value === "boolean";
export const isContractVersion: Check = (value) => value === CALENDAR_CONTRACT_VERSION;
/** A number of things, or a position in the feed before anything was in it. */
export const isCount = integer(0);
export const isFeedVersion = integer(1);
export const isEventKey: Check = isCalendarEventKey;
export const isProvider: Check = isCalendarProvider;
export const isInstant: Check = (value) => typeof value === "string" && normalizeCalendarInstant(value) === value;
export const isLink: Check = (value) => typeof value === "string" && normalizeCalendarUrl(value) === value;

export const isIdentityComponent: Check = (value) => {
  try {
    return canonicalCalendarIdentityComponent(value) === value;
  } catch {
    return false;
  }
};

export function isAscending(texts: readonly string[]): boolean {
  return texts.every((text, index) => index === 0 || texts[index - 1]! < text);
}
