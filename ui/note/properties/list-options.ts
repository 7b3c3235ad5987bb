import { isPlainObject } from "../../../shared/json/values";
import type { ColorPair, ListOption, PropertyDefinition } from "./definition";
import { propertyKindOf } from "./kinds";
import { hasSeparateColors, optionStyleMaps, resolveOptionColors, storedOptionsOf, textOf } from "./list-option";

const MAX_OPTION_VALUES = 500;
const MAX_OPTION_LENGTH = 200;

/** The choices of a property; empty for every kind that has none. */
export function listOptionsOf(definition: PropertyDefinition | null | undefined): ListOption[] {
  return definition && propertyKindOf(definition).hasOptions ? storedOptionsOf(definition) : [];
}

/** How one value of a list property looks, or null when the value is none of its choices. */
export function listOptionPresentation(
  definition: PropertyDefinition | null | undefined,
  value: unknown,
  theme: unknown = "dark",
): { readonly icon: string; readonly colors: ColorPair } | null {
  const text = textOf(value);
  const option = text === "" ? undefined : listOptionsOf(definition).find((candidate) => candidate.value === text);
  if (!option) return null;
  return {
    icon: typeof option.icon === "string" ? option.icon : "",
    colors: resolveOptionColors(option, theme, hasSeparateColors(definition)),
  };
}

/** The icons and colours of all choices, by value. */
export function listOptionStyleMaps(definition: PropertyDefinition | null | undefined, theme: unknown = "dark") {
  return optionStyleMaps(listOptionsOf(definition), theme, hasSeparateColors(definition));
}

/** The values that a writable list property offers to imports and audits, each once. */
export function listPropertyOptionValues(definition: PropertyDefinition | null | undefined): readonly string[] {
  const values = new Set<string>();
  for (const { value } of listOptionsOf(definition).slice(0, MAX_OPTION_VALUES)) {
    const text = value.trim().normalize("NFC");
    if (text !== "" && text.length <= MAX_OPTION_LENGTH) values.add(text);
  }
  return Object.freeze([...values]);
}

/** The widths of the property's table column, those that are usable. */
export function columnWidthSettings(definition: unknown): {
  readonly width?: number;
  readonly minWidth?: number;
  readonly maxWidth?: number;
} {
  if (!isPlainObject(definition)) return {};
  const widths: Record<string, number> = {};
  for (const [field, name] of [
    ["columnWidth", "width"],
    ["columnMinWidth", "minWidth"],
    ["columnMaxWidth", "maxWidth"],
  ] as const) {
    const pixels = pixelsOf(definition[field]);
    if (pixels !== null) widths[name] = pixels;
  }
  return widths;
}

/** A stored width in whole pixels, or null when it is none. */
export function pixelsOf(value: unknown): number | null {
  const pixels = typeof value === "number" || typeof value === "string" ? Number(value) : Number.NaN;
  return Number.isFinite(pixels) && pixels > 0 ? Math.round(pixels) : null;
}
