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
let pixel: CanvasRenderingContext2D | null = null;

/** Any colour of a style sheet as "#rrggbb". What can't be read is the fallback. */
function hexColor(text: string, fallback: string): string {
  const color = text.trim();
  if (!color) return fallback;
  const key = `${color} ${fallback}`;
  let hex = known.get(key);
  if (hex === undefined) {
    hex = paintedColor(color, fallback);
    known.set(key, hex);
  }
  return hex;
}

function paintedColor(color: string, fallback: string): string {
  pixel ??= Object.assign(document.createElement("canvas"), { width: 1, height: 1 }).getContext("2d", {
    willReadFrequently: true,
  });
  if (!pixel) return fallback;
  pixel.fillStyle = fallback;
  pixel.fillStyle = color;
  pixel.fillRect(0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = pixel.getImageData(0, 0, 1, 1).data;
  return hexOfChannels([red, green, blue]);
}
