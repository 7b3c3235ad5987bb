/*
 * Holds the arithmetic for resizing free text, apart from any component. A drag begins with a
 * snapshot in which no value is missing, each step derives position, width and font size from it,
 * and the height is measured separately from the text. The minimum size of the node type bounds
 * widths and heights throughout.
 */
import { clamp } from "../../../shared/clamp";
import {
  ANNOTATION_NODE,
  DEFAULT_ANNOTATION_FONT_SIZE,
  MAX_ANNOTATION_FONT_SIZE,
  MIN_ANNOTATION_FONT_SIZE,
  minimumSizeForType,
} from "../../../ui/records/canvas/constants";

export const ANNOTATION_LINE_HEIGHT = 1.3;
/**
 * Added once to the whole height, not to each line.
 */
export const ANNOTATION_PADDING = 8;
const FALLBACK_WIDTH = 240;
const MINIMUM = minimumSizeForType(ANNOTATION_NODE);

/**
 * `resizeAnnotation` finds the side by searching these names for "left" and "top", so renaming one
 * changes the geometry.
 */
export type AnnotationControl = "top-left" | "top-right" | "bottom-left" | "bottom-right" | "left" | "right";

/** The props of free text. */
export interface AnnotationText {
  readonly text: string;
  readonly fontFamily: string;
  readonly fontSize: number;
}

/** Free text as it was when someone took one of its handles. */
export interface AnnotationResizeSnapshot {
  readonly control?: AnnotationControl;
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  readonly fontSize?: number;
}

export interface AnnotationResizeResult {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly fontSize: number;
  /** The lower edge that stays where it is while an upper corner moves. */
  readonly heightAnchor: number | null;
}

/**
 * Prefers what the drag reports, then the earlier snapshot, then a default; the font size skips
 * the first of these.
 */
export function startAnnotationResize(
  control: AnnotationControl,
  start: AnnotationResizeSnapshot,
  before: AnnotationResizeSnapshot,
): Required<AnnotationResizeSnapshot> {
  return {
    control,
    x: start.x ?? before.x ?? 0,
    y: start.y ?? before.y ?? 0,
    width: Math.max(MINIMUM.width, start.width ?? before.width ?? FALLBACK_WIDTH),
    height: Math.max(MINIMUM.height, start.height ?? before.height ?? MINIMUM.height),
    fontSize: before.fontSize ?? DEFAULT_ANNOTATION_FONT_SIZE,
  };
}

/** One step of the drag: the corners scale the text, the sides wrap it anew. */
export function resizeAnnotation(
  snapshot: AnnotationResizeSnapshot,
  control: AnnotationControl,
  proposed: { readonly width?: number },
): AnnotationResizeResult {
  const x = snapshot.x ?? 0;
  const y = snapshot.y ?? 0;
  const before = Math.max(MINIMUM.width, snapshot.width ?? FALLBACK_WIDTH);
  const height = Math.max(MINIMUM.height, snapshot.height ?? MINIMUM.height);
  const size = clampFontSize(snapshot.fontSize ?? DEFAULT_ANNOTATION_FONT_SIZE);
  const width = Math.max(MINIMUM.width, proposed.width ?? before);
  const isEdge = control === "left" || control === "right";
  // Moving a left handle must leave the right edge in place: with x 100 and width 240, a new width
  // of 300 gives x 40, and the edge stays at 340. A corner scales the font by the same ratio, so
  // 16 at width 240 becomes 24 at 360. Once the font reaches a limit, the width still follows the
  // pointer.
  return {
    x: control.includes("left") ? x + before - width : x,
    y,
    width,
    fontSize: isEdge ? size : clampFontSize((size * width) / before),
    heightAnchor: control.startsWith("top") ? y + height : null,
  };
}

/** The height that free text needs. */
export function measureAnnotationHeight(
  element: Pick<HTMLElement, "scrollHeight" | "offsetHeight"> | null,
  text: string,
  fontSize = DEFAULT_ANNOTATION_FONT_SIZE,
): number {
  // Zero means not laid out or no element, and falls through to an estimate: two lines at size 20
  // need 2 × 20 × 1.3 + 8 = 60.
  const measured = element?.scrollHeight || element?.offsetHeight || 0;
  const lines = text.split("\n").length;
  const needed = measured > 0 ? measured : lines * fontSize * ANNOTATION_LINE_HEIGHT + ANNOTATION_PADDING;
  return Math.max(MINIMUM.height, Math.ceil(needed));
}

function clampFontSize(size: number): number {
  return clamp(size, MIN_ANNOTATION_FONT_SIZE, MAX_ANNOTATION_FONT_SIZE);
}
