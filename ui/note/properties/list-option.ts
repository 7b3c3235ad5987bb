import { isPlainObject } from "../../../shared/json/values";
import type { ColorPair, ListOption, PropertyDefinition, Theme } from "./definition";
import { emptyRecord } from "./plain-data";

const NO_COLORS: ColorPair = Object.freeze({});

/** One choice of a list property as a record; files may hold the bare value. */
export function normalizeListOption(option: unknown): ListOption {
  if (!isPlainObject(option)) return { value: textOf(option) };
  const { label, ...others } = option;
  return { ...others, ...(typeof label === "string" && { label }), value: textOf(option["value"]) };
}

/** The choices that a definition lists, whatever its kind makes of them. */
export function storedOptionsOf({ options }: PropertyDefinition): ListOption[] {
  return Array.isArray(options) ? options.map(normalizeListOption) : [];
}

/** The colours of a choice in a theme. With `separate`, the theme's own colours come before the common ones. */
export function resolveOptionColors(option: unknown, theme: unknown = "dark", separate = false): ColorPair {
  if (option === null || option === undefined) return NO_COLORS;
  const { color, bg, colors } = normalizeListOption(option);
  const themed = separate ? colors?.[themeOf(theme)] : undefined;
  const pair = { color: themed?.color || color, bg: themed?.bg || bg };
  return { ...(pair.color ? { color: pair.color } : {}), ...(pair.bg ? { bg: pair.bg } : {}) };
}

/** The icons and colours of choices, by value. */
export function optionStyleMaps(
  options: readonly ListOption[],
  theme: unknown,
  separate: boolean,
): { readonly optionIcons: Record<string, string>; readonly optionColors: Record<string, ColorPair> } {
  const optionIcons = emptyRecord<string>();
  const optionColors = emptyRecord<ColorPair>();
  for (const option of options) {
    if (option.value === "") continue;
    if (typeof option.icon === "string" && option.icon !== "") optionIcons[option.value] = option.icon;
    const colors = resolveOptionColors(option, theme, separate);
    if (hasColors(colors)) optionColors[option.value] = colors;
  }
  return { optionIcons, optionColors };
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

export function textOf(value: unknown): string {
  return value === null || value === undefined ? "" : String(value);
}
