import { asPlainObject, type PlainObject } from "../../../shared/json/values";
import { isUncheckedPicture } from "../../../shared/pictures/harmless-picture";
import { cssColorOf } from "../../note/properties/color";
import type { DrawingScene } from "./scene";

/** Where a shape would be filled with more lines than these, nobody could tell them from a plain colour. */
const MOST_FILL_LINES = 10_000;

/**
 * What the drawing component gets of a scene. It would fetch whatever a colour or a picture names, and run the pages that
 * a drawing holds: whoever made it would hear that somebody looks at it. The file keeps all of that. Pictures that have
 * to be looked at first come from `checkedPictures`. It would draw each line of a hatched shape, however many. And beside
 * an element whose place among the others it can't read, nothing could be drawn.
 */
export function shownScene({
  elements,
  appState,
  files,
}: DrawingScene): Pick<DrawingScene, "elements" | "appState" | "files"> {
  return {
    elements: elements
      .filter((element) => asPlainObject(element)["type"] !== "iframe")
      .map(withColorsOnly)
      .map(withFewLines)
      .map(withPlace),
    appState: withColorsOnly(appState) as PlainObject,
    files: Object.fromEntries(Object.entries(files).filter(([, file]) => isPicture(asPlainObject(file)["dataURL"]))),
  };
}

function isPicture(address: unknown): boolean {
  return typeof address === "string" && /^data:image\//i.test(address) && !isUncheckedPicture(address);
}

/** Elements stay the same objects, by which the component's side knows them again. */
function withColorsOnly(value: unknown): unknown {
  const isFalse = ([name, color]: [string, unknown]) => name.endsWith("Color") && cssColorOf(color) === null;
  const entries = Object.entries(asPlainObject(value));
  return entries.some(isFalse) ? Object.fromEntries(entries.filter((entry) => !isFalse(entry))) : value;
}

function withFewLines(element: unknown): unknown {
  const { fillStyle, strokeWidth, points, width, height } = asPlainObject(element);
  if (fillStyle === "solid" || fillStyle === undefined) return element;
  const corners = Array.isArray(points) ? points.flat() : [width, height];
  const reach = corners.reduce((most: number, length) => Math.max(most, Math.abs(Number(length)) || 0), 0);
  // The component leaves four times the pen's width between two lines.
  const lines = (2 * reach) / (4 * Math.max(Number(strokeWidth) || 0, 0.025));
  return lines > MOST_FILL_LINES ? { ...asPlainObject(element), fillStyle: "solid" } : element;
}

/** Without a place of its own, an element gets one from where it stands in the list. */
function withPlace(element: unknown): unknown {
  const { index, ...others } = asPlainObject(element);
  return index === undefined || index === null || isPlace(index) ? element : others;
}

/** A place is a number, whose first letter tells how many digits it has, and perhaps a fraction. */
function isPlace(index: unknown): boolean {
  if (typeof index !== "string" || !/^[A-Za-z][0-9A-Za-z]+$/.test(index)) return false;
  const head = index.charCodeAt(0);
  const length = 2 + (head >= 97 ? head - 97 : 90 - head);
  return index.length === length || (index.length > length && !index.endsWith("0"));
}
