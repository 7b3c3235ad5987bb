import { clamp } from "../../../shared/clamp";
import { inkMinimumWrapWidth } from "../layout/layout-cache";
import type { InkPage, InkSheet } from "../records/types";

/** The height of a ruled row at zoom 1, in layout pixels. */
export const INK_ROW_HEIGHT = 32;
const MIN_SCALE = 0.05;
const MAX_SCALE = 8;

/** Layout pixels for each unit of a sheet. */
export function pageScale(page: Pick<InkPage, "lineHeight">, zoom = 1): number {
  return clamp((INK_ROW_HEIGHT / page.lineHeight) * zoom, MIN_SCALE, MAX_SCALE);
}

/** Where writing wraps on a surface so many layout pixels wide. */
export function wrapWidthForView(sheet: InkSheet, width: number, scale: number): number {
  const wanted = width > 0 && scale > 0 ? width / scale : sheet.page.width;
  return Math.max(inkMinimumWrapWidth(sheet), Math.round(wanted * 100) / 100);
}
