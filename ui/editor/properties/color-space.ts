/*
 * Turns hex colours into hue, saturation and brightness, and back again. Input that cannot be read
 * as a colour counts as black. On the way back the hue is wrapped and the percentages are clamped,
 * so values past the ends still give a colour.
 */
import { hexOfChannels, normalizeHexColor } from "../../note/properties/color";

/** A colour by its hue in degrees, and its saturation and brightness in percent. */
export interface HsvColor {
  readonly h: number;
  readonly s: number;
  readonly v: number;
}

export function hexToHsv(value: unknown): HsvColor {
  const channels = channelsOf(normalizeHexColor(value) ?? "#000000").map((channel) => channel / 255);
  const [red, green, blue] = channels as [number, number, number];
  const max = Math.max(red, green, blue);
  const delta = max - Math.min(red, green, blue);
  let h = 0;
  if (delta > 0) {
    // With more blue than green the remainder is negative: #ff0080 gives about -30, which the
    // return below turns into 330.
    if (max === red) h = 60 * (((green - blue) / delta) % 6);
    else if (max === green) h = 60 * ((blue - red) / delta + 2);
    else h = 60 * ((red - green) / delta + 4);
  }
  return { h: h < 0 ? h + 360 : h, s: max === 0 ? 0 : (delta / max) * 100, v: max * 100 };
}

export function hsvToHex({ h, s, v }: HsvColor): string {
  // Wrapped twice because % keeps the sign: -30 becomes 330 and 360 becomes 0, so the sector index
  // stays within 0 to 5.
  const hue = ((h % 360) + 360) % 360;
  const value = clampPercent(v) / 100;
  const chroma = (value * clampPercent(s)) / 100;
  const x = chroma * (1 - Math.abs(((hue / 60) % 2) - 1));
  const sectors = [
    [chroma, x, 0],
    [x, chroma, 0],
    [0, chroma, x],
    [0, x, chroma],
    [x, 0, chroma],
    [chroma, 0, x],
  ];
  return hexOfChannels(sectors[Math.floor(hue / 60)]!.map((channel) => (channel + value - chroma) * 255));
}

export function clampPercent(value: number): number {
  return Math.max(0, Math.min(100, value));
}

function channelsOf(color: string): [number, number, number] {
  const number = Number.parseInt(color.slice(1), 16);
  return [number >> 16, (number >> 8) & 255, number & 255];
}
