import { normalizeHexColor } from "../../note/properties/color";

/** The hues of the light theme: a file knows no themes, and is read on white. */
const ON_WHITE: Readonly<Record<string, string>> = {
  "--hue-red": "#a8372a",
  "--hue-orange": "#98501a",
  "--hue-yellow": "#7c5c09",
  "--hue-green": "#2f6b44",
  "--hue-blue": "#2a5a86",
  "--color-text-muted": "#686158",
};

/** A colour as "#rrggbb", in which spreadsheets have them; undefined for what is none. */
export function printedColor(color: string | undefined): string | undefined {
  if (!color) return undefined;
  const hue = /^var\((--[\w-]+)\)$/.exec(color)?.[1];
  if (hue) return ON_WHITE[hue];
  const hex = normalizeHexColor(color);
  if (hex) return hex;
  const pen = document.createElement("canvas").getContext("2d");
  if (!pen) return undefined;
  // It keeps what it had where it can't read the new one.
  pen.fillStyle = "#000000";
  pen.fillStyle = color;
  return normalizeHexColor(pen.fillStyle) ?? undefined;
}
