import type { InkRenderRequest } from "../contracts/renderer";

const MAX_LENGTH = 4096;
const MAX_SCALE = 3;

/** The part in view, in device pixels. */
export interface RenderArea {
  readonly width: number;
  readonly height: number;
  /** Device pixels for each layout pixel. */
  readonly scale: number;
  /** Where the sheet begins. Whole pixels, so that what is drawn once stays sharp when it moves. */
  readonly x: number;
  readonly y: number;
}

/** Null when the picture can't be made: it has no size, or is larger than any window. */
export function renderAreaOf({
  width,
  height,
  dpr = 1,
  transform,
}: Pick<InkRenderRequest, "width" | "height" | "dpr" | "transform">): RenderArea | null {
  const isLength = (length: number) => length > 0 && length <= MAX_LENGTH;
  const isPlaced = [dpr, transform.scale, transform.x, transform.y].every(Number.isFinite);
  if (!isLength(width) || !isLength(height) || !isPlaced || dpr <= 0) return null;
  const scale = Math.min(MAX_SCALE, dpr);
  return {
    width: Math.ceil(width * scale),
    height: Math.ceil(height * scale),
    scale,
    x: Math.round(transform.x * scale),
    y: Math.round(transform.y * scale),
  };
}
