import { paintedColor } from "../../kit/painted-color";
import { hexOfChannels } from "../../note/properties/color";
import type { InkTheme } from "../contracts/geometry";

/** The colours that a stroke can name. "ink" is whatever text is written in. */
const PALETTE: Readonly<Record<string, string>> = {
  red: "#c0392b",
  blue: "#2874a6",
  green: "#27804e",
  orange: "#be6900",
  purple: "#8053b2",
  highlight: "#ffdf00",
  "highlight-pink": "#ff6fae",
  "highlight-green": "#3ddc84",
  "highlight-blue": "#4db6ff",
  "highlight-orange": "#ff9f1a",
};

/** A stroke's colour for style sheets, where "ink" follows the theme by itself. */
export function swatchColor(key: string): string {
  return PALETTE[key] ?? "var(--color-text)";
}

let last: InkTheme | null = null;

/** The colours of paper and ink where an element stands. Gives the same object as long as they are the same. */
export function resolveInkTheme(element: Element): InkTheme {
  const style = getComputedStyle(element);
  const ink = hexColor(style.getPropertyValue("--color-text"), "#111111");
  const background = hexColor(style.getPropertyValue("--color-surface"), "#ffffff");
  if (last?.ink !== ink || last.background !== background) {
    last = Object.freeze({ background, ink, palette: Object.freeze({ ink, ...PALETTE }) });
  }
  return last;
}

const known = new Map<string, string>();

/** Any colour of a style sheet as "#rrggbb". What can't be read is the fallback. */
function hexColor(text: string, fallback: string): string {
  const color = text.trim();
  if (!color) return fallback;
  const key = `${color} ${fallback}`;
  let hex = known.get(key);
  if (hex === undefined) {
    const painted = paintedColor(color, fallback);
    hex = painted ? hexOfChannels(painted) : fallback;
    known.set(key, hex);
  }
  return hex;
}
