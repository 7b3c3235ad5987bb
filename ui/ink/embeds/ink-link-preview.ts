/*
 * Mounts a surface that can't be edited and moves its view so that one link is near the middle.
 * For each new sheet, the row of the link is found by laying the sheet out at the element's width.
 */
import type { InkSheet } from "../../records/ink/types";
import { layoutInkSheet } from "../layout/layout-cache";
import { inkLinkDecorations } from "../links/decorations";
import { inkPaper, pageScale, wrapWidthForView } from "../previews/page-geometry";
import { mountInkNoteSurface } from "../surface/note-surface";

export interface InkLinkPreviewOptions {
  readonly noteId: string;
  readonly linkId: string;
  readonly rows: number;
}

/** Shows the rows of a handwritten page around one of its links. */
export function mountInkLinkPreview(
  element: HTMLElement,
  { noteId, linkId, rows }: InkLinkPreviewOptions,
): { destroy(): void } {
  let shown: InkSheet | null = null;
  const surface = mountInkNoteSurface(element, noteId, {
    rows,
    editable: false,
    openLinksOnTap: false,
    onState({ sheet, rowCount }) {
      // A sheet already shown is skipped, so later reports don't pull the view back.
      if (!sheet || sheet === shown || rowCount === null) return;
      shown = sheet;
      const row = rowOfLink(sheet, linkId, element.clientWidth);
      // With 7 rows and the link in row 10, the view starts at row 7; it never starts above row 0.
      surface.setView({ firstRow: Math.max(0, row - Math.floor(rows / 2)), zoom: 1 });
    },
  });
  return surface;
}

function rowOfLink(sheet: InkSheet, linkId: string, width: number): number {
  const { page } = sheet;
  const layout = layoutInkSheet(sheet, wrapWidthForView(sheet, width, pageScale(page)));
  const [segment] = inkLinkDecorations(sheet, layout).find(({ id }) => id === linkId)?.segments ?? [];
  // Counted from the top of the paper, which needn't be at 0. A link that isn't found counts as
  // row 0.
  return segment ? Math.floor((segment.minY - inkPaper(layout, page).minY) / page.lineHeight) : 0;
}
