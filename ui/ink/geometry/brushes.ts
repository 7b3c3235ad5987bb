import { clamp } from "../../../shared/clamp";
import { InkFormatError } from "../../records/ink/errors";
import type { InkStyle } from "../../records/ink/types";
import type { InkBrush } from "../contracts/geometry";

/** What this version can draw and write. Files hold these names. */
export const INK_BRUSHES = {
  pen: { id: "pen", version: 1, base: "pen" },
  highlighter: { id: "highlighter", version: 1, base: "highlighter" },
} as const satisfies Readonly<Record<string, InkStyle["brush"]>>;

export function resolveInkBrush({ id, version, base }: InkStyle["brush"]): InkBrush {
  const known = INK_BRUSHES[base];
  return { id: base, editable: id === known.id && version === known.version };
}

/** A pen held lower than the first draws broader the lower it is held, and as broad as it can at the second. */
export const LOW_PEN = Math.PI / 4;
const FLAT_PEN = Math.PI / 12;

/** How far the ink reaches from the middle of a stroke: never more than half the width of its style. */
export function inkRadius(brush: InkBrush, width: number, pressure: number, altitude = Math.PI / 2): number {
  if (!(width > 0 && width < Number.POSITIVE_INFINITY)) {
    throw new InkFormatError("invalid-geometry", "Invalid ink width");
  }
  if (brush.id === "highlighter") return width / 2;
  // A hand changes its pressure most where it is light.
  const pressed = 0.4 + 0.6 * Math.sqrt(clamp(pressure, 0, 1));
  const flat = clamp((LOW_PEN - altitude) / (LOW_PEN - FLAT_PEN), 0, 1);
  return (width / 2) * (pressed + (1 - pressed) * flat);
}
