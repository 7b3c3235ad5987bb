import { isPlainObject } from "../../../shared/json/values";
import type { ColorPair, ListOption, PropertyDefinition, Theme } from "./definition";
import { emptyRecord } from "./plain-data";

const MAX_OPTION_VALUES = 500;
const MAX_OPTION_LENGTH = 200;
const NO_COLORS: ColorPair = Object.freeze({});

/** One choice of a list property as a record; files may hold the bare value. */
export function normalizeListOption(option: unknown): ListOption {
  if (!isPlainObject(option)) return { value: textOf(option) };
  const { label, ...others } = option;
  return { ...others, ...(typeof label === "string" && { label }), value: textOf(option["value"]) };
}

/** The choices of a list property; empty for every other one. */
export function listOptionsOf(definition: PropertyDefinition | null | undefined): ListOption[] {
  return definition?.type === "list" && Array.isArray(definition.options)
    ? definition.options.map(normalizeListOption)
    : [];
}

/** The colours of a choice in a theme. With `separate`, the theme's own colours come before the common ones. */
export function resolveOptionColors(option: unknown, theme: unknown = "dark", separate = false): ColorPair {
  if (option === null || option === undefined) return NO_COLORS;
  const { color, bg, colors } = normalizeListOption(option);
  const themed = separate ? colors?.[themeOf(theme)] : undefined;
  const pair = { color: themed?.color || color, bg: themed?.bg || bg };
  return { ...(pair.color ? { color: pair.color } : {}), ...(pair.bg ? { bg: pair.bg } : {}) };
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
export function listOptionStyleMaps(
  definition: PropertyDefinition | null | undefined,
  theme: unknown = "dark",
): { readonly optionIcons: Record<string, string>; readonly optionColors: Record<string, ColorPair> } {
  const optionIcons = emptyRecord<string>();
  const optionColors = emptyRecord<ColorPair>();
  for (const option of listOptionsOf(definition)) {
    if (option.value === "") continue;
    if (typeof option.icon === "string" && option.icon !== "") optionIcons[option.value] = option.icon;
    const colors = resolveOptionColors(option, theme, hasSeparateColors(definition));
    if (hasColors(colors)) optionColors[option.value] = colors;
  }
  return { optionIcons, optionColors };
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

export function hasColors(colors: ColorPair | null | undefined): colors is ColorPair {
  return Boolean(colors && (colors.color || colors.bg));
}

export function hasSeparateColors(definition: PropertyDefinition | null | undefined): boolean {
  return definition?.optionColorMode === "separate";
}

function themeOf(theme: unknown): Theme {
  return theme === "light" ? "light" : "dark";
}

function textOf(value: unknown): string {
  return value === null || value === undefined ? "" : String(value);
}
