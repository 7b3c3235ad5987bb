import { isPlainObject } from "../../../shared/json/values";
import { recordFrom } from "./plain-data";

/** A colour as the application stores it, "#rrggbb" in lower case; null for anything but a hex colour. */
export function normalizeHexColor(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const color = value.trim().toLowerCase();
  if (/^#[0-9a-f]{6}$/.test(color)) return color;
  return /^#[0-9a-f]{3}$/.test(color) ? color.replace(/[0-9a-f]/g, "$&$&") : null;
}

const HEX = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i;
/** Names, and functions that hold nothing but numbers and words. */
const OTHER_COLOR = /^(?:[a-z]+|(?:rgba?|hsla?|hwb|lab|lch|oklab|oklch|color)\([\w\s.,%/+-]*\))$/i;

/**
 * A text of a vault's file, if the browser takes it for a colour; else null. Styles must get no other: in a background,
 * an address would be fetched, which tells whoever made the file that somebody looks at it.
 */
export function cssColorOf(value: unknown): string | null {
  const color = typeof value === "string" ? value.trim() : "";
  if (HEX.test(color)) return color;
  // The browser alone would also take variables, whose stand-ins can be anything.
  return OTHER_COLOR.test(color) && globalThis.CSS?.supports("color", color) !== false ? color : null;
}

/** A copy of what a registry's file holds, without a "color" or "bg" that is none. */
export function withoutFalseColors<T>(value: T): T {
  if (Array.isArray(value)) return value.map(withoutFalseColors) as T;
  if (!isPlainObject(value)) return value;
  const isSound = ([name, item]: [string, unknown]) =>
    typeof item !== "string" || (name !== "color" && name !== "bg") || cssColorOf(item) !== null;
  const entries = Object.entries(value).filter(isSound);
  return recordFrom(entries.map(([name, item]) => [name, withoutFalseColors(item)] as const)) as T;
}

/** "#rrggbb" of red, green and blue, each from 0 to 255. */
export function hexOfChannels(channels: readonly number[]): string {
  return `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, "0")).join("")}`;
}

/** Of red, green and blue, each from 0 to 1, as in WCAG 2. */
export function luminance(color: readonly [number, number, number]): number {
  const [red, green, blue] = color.map((channel) =>
    channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4,
  ) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** From 1 to 21, as in WCAG 2. */
export function contrastOf(first: number, second: number): number {
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05);
}
