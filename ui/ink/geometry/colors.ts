/*
 * Reads CSS colours into channels from 0 to 1, writes them back as hexadecimal, and converts
 * between RGB and HSL. Reading and writing clamp their values, while the two conversions expect
 * values already in range.
 */
import { hexOfChannels } from "../../note/properties/color";

/** Red, green and blue, each from 0 to 1. */
export type Rgb = readonly [number, number, number];
/** Hue, saturation and lightness, each from 0 to 1. */
export type Hsl = readonly [number, number, number];

/** Reads a CSS colour in hexadecimal, `rgb()` or `hsl()` form; null for anything else. Transparency is ignored. */
export function parseColor(text: string): Rgb | null {
  const color = text.trim().toLowerCase();
  if (/^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/.test(color)) {
    // Short forms have each digit doubled, so #f80 becomes ff8800. Digits after the sixth are
    // transparency and aren't read.
    const digits = color.length < 7 ? color.slice(1).replace(/./g, "$&$&") : color.slice(1);
    return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16) / 255) as unknown as Rgb;
  }
  const [, name, body] = /^(rgb|hsl)a?\(([^()]*)\)$/.exec(color) ?? [];
  const parts = body?.split(/[\s,/]+/).filter(Boolean) ?? [];
  if (parts.length < 3 || parts.length > 4 || !parts.every((part) => /^-?[\d.]+(%|deg)?$/.test(part))) return null;
  const numbers = parts.map((part) => Number.parseFloat(part));
  // The pattern lets a lone "." through, which parses to NaN.
  if (!numbers.every(Number.isFinite)) return null;
  if (name === "hsl") {
    // The hue wraps around instead of being clamped: -30 degrees becomes 330.
    return hslToRgb([(((numbers[0]! % 360) + 360) % 360) / 360, clamp(numbers[1]! / 100), clamp(numbers[2]! / 100)]);
  }
  const channel = (at: number) => clamp(numbers[at]! / (parts[at]!.endsWith("%") ? 100 : 255));
  return [channel(0), channel(1), channel(2)];
}

export function formatColor(color: Rgb): string {
  return hexOfChannels(color.map((channel) => clamp(channel) * 255));
}

export function rgbToHsl([red, green, blue]: Rgb): Hsl {
  const max = Math.max(red, green, blue);
  const min = Math.min(red, green, blue);
  const range = max - min;
  const lightness = (max + min) / 2;
  // Greys have no hue, and going on would divide by zero.
  if (range === 0) return [0, 0, lightness];
  const saturation = range / (1 - Math.abs(2 * lightness - 1));
  let sector: number;
  // Adding 6 keeps the sector from being negative: red 1, green 0 and blue 0.5 give -0.5, which
  // becomes 5.5.
  if (max === red) sector = ((green - blue) / range + 6) % 6;
  else if (max === green) sector = (blue - red) / range + 2;
  else sector = (red - green) / range + 4;
  return [sector / 6, saturation, lightness];
}

export function hslToRgb([hue, saturation, lightness]: Hsl): Rgb {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number) => {
    const position = (offset + hue * 12) % 12;
    return lightness - reach * Math.max(-1, Math.min(position - 3, 9 - position, 1));
  };
  // For hue 0, saturation 1 and lightness 0.5, the positions are 0, 8 and 4, which give 1, 0 and
  // 0: pure red.
  return [channel(0), channel(8), channel(4)];
}

function clamp(value: number): number {
  return Math.min(1, Math.max(0, value));
}
