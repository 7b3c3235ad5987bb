import { clamp } from "../../../shared/clamp";
import { isPlainObject } from "../../../shared/json/values";
import { INK_LIMITS } from "../ink/constants";

/** Which part of a handwritten page a card shows. What is left out is at its default. */
export interface InkCardPresentation {
  readonly firstRow?: number;
  readonly zoom?: number;
}

export const INK_CARD_ZOOM = Object.freeze({ least: 0.5, most: 4, step: 1.25 });

/** Null for the top of the page in its whole width, and for anything that isn't a view of a page. */
export function normalizeInkCardPresentation(value: unknown): InkCardPresentation | null {
  if (!isPlainObject(value) || Object.keys(value).some((key) => key !== "firstRow" && key !== "zoom")) return null;
  const { firstRow = 0, zoom = 1 } = value;
  const isSound =
    typeof firstRow === "number" &&
    Number.isSafeInteger(firstRow) &&
    firstRow >= 0 &&
    firstRow < INK_LIMITS.rows &&
    typeof zoom === "number" &&
    zoom >= INK_CARD_ZOOM.least &&
    zoom <= INK_CARD_ZOOM.most;
  if (!isSound || (firstRow === 0 && zoom === 1)) return null;
  return Object.freeze({ ...(firstRow !== 0 && { firstRow }), ...(zoom !== 1 && { zoom }) });
}

/** The nearest view that a card can have. */
export function clampInkCardPresentation(view: Required<InkCardPresentation>): InkCardPresentation | null {
  const zoom = Math.round(clamp(view.zoom, INK_CARD_ZOOM.least, INK_CARD_ZOOM.most) * 100) / 100;
  return normalizeInkCardPresentation({ firstRow: clamp(Math.round(view.firstRow), 0, INK_LIMITS.rows - 1), zoom });
}
