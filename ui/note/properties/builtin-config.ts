/*
 * Reduces untyped display settings to those that a built-in property supports. The capabilities of
 * the key decide which blocks run, and each block copies only values that pass its own check, so a
 * key without capabilities yields an empty object. Whatever fails is left out without an error.
 */
import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { DATE_DISPLAY_FORMATS } from "../types/builtins";
import { builtinPropertyCapabilities, conditionOperatorsFor } from "./capabilities";
import { normalizeHexColor } from "./color";
import { normalizeConditionalRules } from "./conditional-formatting";
import type { BuiltinPropertyConfig, ColorPair } from "./definition";
import { pixelsOf } from "./list-options";
import { emptyRecord } from "./plain-data";

/** What of the given display settings a built-in property accepts. */
export function normalizeBuiltinPropertyConfig(key: string, input: unknown): BuiltinPropertyConfig {
  const given = asPlainObject(input);
  const { table, dateFormat, optionColors, optionValues, conditionalType } = builtinPropertyCapabilities(key);
  const config: Record<string, unknown> = {};
  if (table) {
    for (const field of ["columnWidth", "columnMinWidth", "columnMaxWidth"]) {
      const width = pixelsOf(given[field]);
      if (width !== null) config[field] = width;
    }
  }
  const { format, customFormat } = given;
  if (dateFormat && typeof format === "string" && DATE_DISPLAY_FORMATS.includes(format)) {
    config["format"] = format;
    // A blank custom format is dropped, yet "custom" itself stays as the format.
    if (format === "custom" && typeof customFormat === "string" && customFormat.trim() !== "") {
      config["customFormat"] = customFormat.trim();
    }
  }
  if (optionColors) {
    const colors = emptyRecord<ColorPair>();
    for (const [value, pair] of Object.entries(asPlainObject(given["optionColors"]))) {
      // Where the capabilities list no values, as for "priority", any value may have colours;
      // "mealStatus" takes only its own statuses.
      if (!isPlainObject(pair) || (optionValues && !optionValues.includes(value))) continue;
      const color = normalizeHexColor(pair["color"]);
      const bg = normalizeHexColor(pair["bg"]);
      // One valid colour of the pair is enough.
      if (color || bg) colors[value] = { ...(color ? { color } : {}), ...(bg ? { bg } : {}) };
    }
    if (Object.keys(colors).length > 0) config["optionColors"] = colors;
  }
  if (conditionalType) {
    // The family is passed as if it were a property type, so its name must also be a type that
    // leads back to it.
    const operators = conditionOperatorsFor({ type: conditionalType }).map((operator) => operator.value);
    // A rule with "gt" stays for "rating", which compares numbers, but is dropped for "title",
    // which compares text.
    const rules = normalizeConditionalRules(asPlainObject(given["conditionalFormatting"])["rules"]).filter((rule) =>
      operators.includes(rule.operator),
    );
    if (rules.length > 0) config["conditionalFormatting"] = { rules };
  }
  return config;
}
