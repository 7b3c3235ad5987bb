import { asPlainObject } from "../../shared/json/values";
import { drawingElementBounds } from "../../ui/records/drawing/element-geometry";

/** How far out of view a card begins to load, in pixels of the screen. */
const NEAR_MARGIN = 400;

/** Whether a card lies in view or close to it. While nobody knows what is in view, every card does. */
export function isDrawingCardNearViewport(element: unknown, appState: unknown): boolean {
  const { zoom, width, height, scrollX, scrollY } = asPlainObject(appState);
  const scale = asPlainObject(zoom)["value"];
  if (!isFiniteNumber(scale) || scale <= 0 || !isFiniteNumber(width) || !isFiniteNumber(height)) return true;
  const left = -(isFiniteNumber(scrollX) ? scrollX : 0);
  const top = -(isFiniteNumber(scrollY) ? scrollY : 0);
  const margin = NEAR_MARGIN / scale;
  const [minX, minY, maxX, maxY] = drawingElementBounds(element);
  return (
    maxX >= left - margin &&
    minX <= left + width / scale + margin &&
    maxY >= top - margin &&
    minY <= top + height / scale + margin
  );
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
