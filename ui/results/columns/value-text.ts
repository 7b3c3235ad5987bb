import type { PropertyDefinition } from "../../note/properties/definition";
import { formatViewDate } from "../../records/search/date-display";
import { displayText } from "../../search/formulas/values";
import { getSettings } from "../../vault/settings/settings";

/** What is shown in place of a value whose note is gone, or isn't shared. */
export const MISSING_VALUE_LABELS = { missing: "Missing file", unreadable: "Not shared" } as const;

export function plainText(value: unknown): string {
  return Array.isArray(value) ? value.map(displayText).join(", ") : displayText(value);
}

/** A value as its file has it, where a number may have more digits than one reads. */
export function writtenText(value: unknown): string {
  if (Array.isArray(value)) return value.map(writtenText).join(", ");
  return typeof value === "number" ? String(value) : displayText(value);
}

/** A date as the property's own format has it, else as the person reads dates. */
export function shownDate(
  value: unknown,
  { format, customFormat }: Pick<PropertyDefinition, "format" | "customFormat"> = {},
): string {
  return formatViewDate(value, getSettings().general, format || undefined, customFormat || undefined);
}
