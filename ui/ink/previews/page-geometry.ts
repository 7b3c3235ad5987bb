import { clamp } from "../../../shared/clamp";
import type { InkPage, InkSheet } from "../../records/ink/types";
import type { InkBounds } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { inkMinimumWrapWidth } from "../layout/layout-cache";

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

/** Ink that reaches so far beyond its rows still belongs there, in line heights. */
const OVERHANG = 0.25;

type InkPaperPage = Pick<InkPage, "lineHeight" | "marginLeft" | "marginRight">;

/** All of a sheet that people have to get to, in sheet units: its rows, and the drawings beside, below or above them. */
export function inkPaper({ bounds, wrapWidth, height }: InkLayout, page: InkPaperPage): InkBounds {
  const least = OVERHANG * page.lineHeight;
  return {
    minX: bounds.minX < -least ? bounds.minX - page.marginLeft : 0,
    minY: bounds.minY < -least ? bounds.minY : 0,
    maxX: bounds.maxX > wrapWidth + least ? bounds.maxX + page.marginRight : wrapWidth,
    maxY: bounds.maxY > height + least ? bounds.maxY : height,
  };
}

/** How many ruled rows high that is. */
export function inkPaperRows(layout: InkLayout, page: InkPaperPage): number {
  const { minY, maxY } = inkPaper(layout, page);
  return Math.ceil((maxY - minY) / page.lineHeight);
}
