import { dateOfDayKey } from "../../../shared/day-keys";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { isChecked, readYesNo } from "../../note/yes-no";
import { habitScheduleSummary } from "../../records/routines/habit-schedule-text";
import { formatViewDate } from "../../records/search/date-display";
import { isEventTime } from "../../vault/index/event-time";
import { getSettings } from "../../vault/settings/settings";
import { formatTagListText } from "../kit/tag-list";
import { textOf } from "./controls/control";
import { formatDateTime } from "./date-times";
import { optionLabel } from "./option-label";
import { imageValuePath } from "./reference-candidates";
import { imageDisplayName } from "./reference-display";
import { summarizeRepeatRule } from "./repeat-rule";

/** A value as text, as rows that can't be edited and notes that name it show it. */
export function formatPropertyDisplayValue(
  field: PropertyFieldSpec,
  value: unknown,
  { resolveReferenceTitle }: { readonly resolveReferenceTitle?: (value: string) => string | null | undefined } = {},
): string {
  const text = textOf(value);
  switch (field.type) {
    case "reference":
      return text && (resolveReferenceTitle?.(text) || text);
    case "image":
      return text && imageDisplayName(imageValuePath(text));
    case "tags":
      return Array.isArray(value) ? formatTagListText(value.map(textOf)) : text;
    case "select":
    case "list-select":
      return optionLabel(text, field.optionLabels);
    case "checkbox":
      return String(isChecked(value));
    case "list":
      return Array.isArray(value) ? value.map(textOf).join("\n") : text;
    case "formatted-date":
      return formatFieldDate(field, value) || "No date";
    case "datetime":
      return formatDateTime(value, getSettings().general);
    case "calculated":
      return field.calculatedResult?.display ?? "";
    case "repeat":
      return summarizeRepeatRule(value);
    case "habit-schedule":
      return habitScheduleSummary(value);
    default:
      return text;
  }
}

/** A day in the format of its property, or else that of the settings. */
export function formatFieldDate({ dateFormat, dateCustomFormat }: PropertyFieldSpec, value: unknown): string {
  return formatViewDate(value, getSettings().general, dateFormat, dateCustomFormat);
}

/**
 * A typed number as it is stored; text that is no number gives NaN. Nothing is rounded: the decimals of a property
 * are the steps in which it is turned up and down, and what somebody typed in full they meant.
 */
export function parseNumberText(text: string): number | "" {
  const typed = text.trim().replace(",", ".");
  return typed === "" ? "" : Number(typed);
}

/** Says what is wrong with a value for its property, or null. An empty value is always fine. */
export function validateFieldValue(field: PropertyFieldSpec, value: unknown): string | null {
  if (value === null || value === undefined || value === "") return null;
  switch (field.type) {
    case "number": {
      const number = typeof value === "string" ? Number(value) : value;
      if (typeof number !== "number" || !Number.isFinite(number)) return "Enter a number.";
      if (field.min !== undefined && number < field.min) return `Enter ${field.min} or more.`;
      if (field.max !== undefined && number > field.max) return `Enter ${field.max} or less.`;
      return null;
    }
    case "date":
    case "formatted-date":
      return typeof value === "string" && dateOfDayKey(value.slice(0, 10)) ? null : "Enter a date as YYYY-MM-DD.";
    case "datetime":
      return isEventTime(value) ? null : "Enter a date and time.";
    case "checkbox":
      return readYesNo(value) === null ? "Choose true or false." : null;
    case "tags":
    case "list":
      return Array.isArray(value) && value.every((item) => typeof item !== "object") ? null : "Enter a list.";
    case "text":
    case "wikitext":
    case "select":
    case "list-select":
    case "reference":
    case "image":
      return typeof value === "object" ? "Enter a text." : null;
    default:
      return null;
  }
}
