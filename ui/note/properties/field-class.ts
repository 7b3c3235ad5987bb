import { CALENDAR_MANAGED_KEYS, HABIT_DIALOG_KEYS, isBuiltinProperty } from "../types/builtins";
import { fieldKindOf } from "./field-kinds";
import type { PropertyFieldSpec } from "./field-spec";
import { isApplicationOwnedKey } from "./property-keys";

/** What may be done with a property of one note. Only addressable ones are ever written. */
export const PropertyFieldClass = {
  ADDRESSABLE: "addressable",
  TITLE: "title",
  HIDDEN: "hidden",
  POLICY_MANAGED: "policy-managed",
  CALCULATED: "calculated",
  UNSUPPORTED: "unsupported",
  APPLICATION_OWNED: "application-owned",
  READ_ONLY: "read-only",
  UNKNOWN: "unknown",
} as const;
export type PropertyFieldClass = (typeof PropertyFieldClass)[keyof typeof PropertyFieldClass];

export function classifyPropertyField(
  field: PropertyFieldSpec,
  type: string,
  frontmatter: Readonly<Record<string, unknown>>,
  readOnly = false,
): PropertyFieldClass {
  const { key } = field;
  if (key === "title") return PropertyFieldClass.TITLE;
  if (field.hidden) return PropertyFieldClass.HIDDEN;
  const isSupported = isSupportedPropertyKey(key, type);
  if (isSupported && isPolicyManagedKey(key, frontmatter, type)) return PropertyFieldClass.POLICY_MANAGED;
  if (fieldKindOf(field).isComputed) return PropertyFieldClass.CALCULATED;
  if (!isSupported) return PropertyFieldClass.UNSUPPORTED;
  if (isApplicationOwnedKey(key)) return PropertyFieldClass.APPLICATION_OWNED;
  return field.readOnly || readOnly ? PropertyFieldClass.READ_ONLY : PropertyFieldClass.ADDRESSABLE;
}

/** Whether the calendar service writes this property of the note, and would undo a person's change. */
export function isPolicyManagedKey(
  key: string,
  frontmatter: Readonly<Record<string, unknown>>,
  type: unknown = frontmatter["type"],
): boolean {
  return type === "event" && isOutsideValue(key, frontmatter);
}

/** Whether this property may say what somebody outside has written, also in a note that has taken in an event. */
export function isOutsideValue(key: string, frontmatter: Readonly<Record<string, unknown>>): boolean {
  return CALENDAR_MANAGED_KEYS.has(key) && isOutsideEvent(frontmatter);
}

/**
 * Whether the calendar service writes the note. Anybody can send an invitation, so that what it says loads nothing from
 * the web: its sender would learn that somebody has looked.
 */
export function isOutsideEvent(frontmatter: Readonly<Record<string, unknown>>): boolean {
  return Object.hasOwn(frontmatter, "calendarManaged") && frontmatter["calendarManaged"] === true;
}

/** Keys with a meaning of their own, which a custom property can't take. */
export function isReservedPropertyKey(key: string): boolean {
  return isBuiltinProperty(key) || isApplicationOwnedKey(key);
}

/** Habits set some properties in one dialog, so those can't be written one by one. */
function isSupportedPropertyKey(key: string, type: string): boolean {
  return type !== "habit" || !HABIT_DIALOG_KEYS.has(key);
}
