import { createInkGeometryCache, INK_GEOMETRY_CACHE_BYTES } from "../geometry/geometry-cache";

/** The shapes of strokes, for everything in the window that shows or selects ink. */
export const sharedGeometryCache = createInkGeometryCache({ maxBytes: INK_GEOMETRY_CACHE_BYTES });

/** What all pictures of ink in the window may take together. */
const PIXEL_BYTES = 32 * 1024 * 1024;
let reservedBytes = 0;

/** Reserves memory for a picture, and gives back what releases it, or null when there isn't enough left. */
export function reservePreviewBytes(bytes: number): (() => void) | null {
  if (!Number.isInteger(bytes) || bytes < 0 || reservedBytes + bytes > PIXEL_BYTES) return null;
  reservedBytes += bytes;
  let isHeld = true;
  return () => {
    if (isHeld) reservedBytes -= bytes;
    isHeld = false;
  };
}
