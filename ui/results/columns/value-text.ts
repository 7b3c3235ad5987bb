import { toInputDateTime } from "../../editor/properties/date-times";
import type { PropertyDefinition } from "../../note/properties/definition";
import { formatViewDate } from "../../records/search/date-display";
import { displayText } from "../../search/formulas/values";
import { getSettings } from "../../vault/settings/settings";

/** What is shown in place of a value whose note is gone, or isn't shared. */
export const MISSING_VALUE_LABELS = { missing: "Missing file", unreadable: "Not shared" } as const;

export function plainText(value: unknown): string {
  return Array.isArray(value) ? value.map(displayText).join(", ") : displayText(value);
}

/**
 * A date as the property's own format has it, else as the person reads dates. A moment has the day that it has here: in
 * the evening or the morning, that of UTC is another one.
 */
export function shownDate(
  value: unknown,
  { type, format, customFormat }: Pick<PropertyDefinition, "type" | "format" | "customFormat"> = {},
): string {
  const { general } = getSettings();
  const shown = (type === "datetime" && toInputDateTime(value)) || value;
  return formatViewDate(shown, general, format || undefined, customFormat || undefined);
}
