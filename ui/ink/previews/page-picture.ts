/*
 * Draws one version of a page to a canvas, with marks behind the strokes that another version
 * lacks. The sheet is laid out for the wanted width, a window of limited height is chosen in sheet
 * units, and a transform then maps that window to canvas pixels. Background and marks go first,
 * and the ink follows in parts with pauses between them, so the promise resolves only when the
 * whole picture is done.
 */
import { Slices } from "../../../shared/slices";
import { buildElement } from "../../kit/build-element";
import type { InkSheet } from "../../records/ink/types";
import type { InkPaintItem } from "../contracts/geometry";
import { growBounds } from "../geometry/bounds";
import { inkPaintList } from "../geometry/render-index";
import { layoutInkSheet } from "../layout/layout-cache";
import { paintInk } from "../renderers/ink-renderer";
import { sharedGeometryCache } from "../renderers/pixel-memory";
import { resolveInkTheme } from "../toolbar/theme";
import { inkPaper, pageScale, wrapWidthForView } from "./page-geometry";

/** In layout pixels. Whoever needs more of a page opens it. */
const MAX_HEIGHT = 2000;
const ITEMS_AT_ONCE = 100;
const MARK_OPACITY = 0.35;

export interface ComparedPage {
  readonly picture: HTMLCanvasElement;
  /** How many strokes the other version lacks. */
  readonly ownStrokes: number;
}

/**
 * A still picture of a version of a page, so many layout pixels wide. The strokes that the other version lacks are
 * marked, and a long page begins shortly above the first of them.
 */
export async function drawComparedPage(sheet: InkSheet, other: InkSheet | null, width: number): Promise<ComparedPage> {
  const { page } = sheet;
  const scale = pageScale(page);
  const layout = layoutInkSheet(sheet, wrapWidthForView(sheet, width, scale));
  const paper = inkPaper(layout, page);
  // Strokes are compared by id alone, so one that changed under the same id isn't marked. Without
  // another version nothing is marked and the count is 0.
  const own = layout.renderIndex.entries.filter(({ stroke }) => other && !Object.hasOwn(other.strokes, stroke.id));
  const height = Math.min(MAX_HEIGHT, (paper.maxY - paper.minY) * scale);
  const firstY = own.reduce((least, { bounds }) => Math.min(least, bounds.minY), paper.maxY);
  const last = paper.maxY - height / scale;
  // With line height 1, scale 32 and paper from 0 to 100, the window is 62.5 high and can start at
  // 37.5 at the latest. A first mark at 20 starts it at 18, one at 90 at 37.5.
  const top = Math.max(paper.minY, Math.min(last, firstY - 2 * page.lineHeight));
  const view = { ...paper, minY: top, maxY: top + height / scale };

  const theme = resolveInkTheme(document.documentElement);
  const pixels = Math.min(2, window.devicePixelRatio);
  // Drawings beside the rows can make the paper wider than the wrap width, so the scale shrinks to
  // fit: 320 pixels for 12.5 units give 25.6 instead of 32.
  const factor = Math.min(scale, width / (paper.maxX - paper.minX)) * pixels;
  const picture = buildElement("canvas", { class: "ink-page-picture", role: "img" });
  picture.width = Math.ceil(width * pixels);
  picture.height = Math.max(1, Math.ceil((view.maxY - view.minY) * factor));
  const context = picture.getContext("2d")!;
  context.fillStyle = theme.background;
  context.fillRect(0, 0, picture.width, picture.height);
  context.setTransform(factor, 0, 0, factor, -view.minX * factor, -view.minY * factor);
  context.globalAlpha = MARK_OPACITY;
  context.fillStyle = theme.palette["highlight"]!;
  // All marks form one path that is filled once; filled singly, translucent marks would grow
  // darker where they overlap.
  context.beginPath();
  for (const { bounds } of own) {
    const { minX, minY, maxX, maxY } = growBounds(bounds, 2 / scale);
    context.rect(minX, minY, maxX - minX, maxY - minY);
  }
  context.fill();
  const slices = new Slices();
  const items = inkPaintList(layout.renderIndex, { viewport: view, theme, cache: sharedGeometryCache });
  for (const part of partsOf(items)) {
    paintInk(context, part, factor);
    if (slices.due()) await slices.rest();
  }
  return { picture, ownStrokes: own.length };
}

/** Strokes that are filled as one shape stay together. */
function* partsOf(items: readonly InkPaintItem[]): Generator<readonly InkPaintItem[]> {
  for (let from = 0; from < items.length; ) {
    let to = Math.min(items.length, from + ITEMS_AT_ONCE);
    // If items 98 to 104 share a group, the first part runs on to 105 items instead of ending at
    // 100.
    while (to < items.length && items[to]!.maskGroup === items[to - 1]!.maskGroup) to += 1;
    yield items.slice(from, to);
    from = to;
  }
}
