import type { InkLink, InkSheet } from "../../records/ink/types";
import type { InkLayout } from "../contracts/layout";
import type { InkLinkDecoration, InkLinkSegment } from "../contracts/links";
import { uniteBounds } from "../geometry/bounds";
import { inkWritingBounds } from "../geometry/render-index";

/** How far below the writing the line of a link runs, in rows. */
const UNDERLINE_OFFSET = 0.12;

const known = new WeakMap<
  InkLayout,
  { readonly sheet: InkSheet; readonly decorations: readonly InkLinkDecoration[] }
>();

/** Where the links of a sheet are seen, in the order of their ids. Links without ink have no place. */
export function inkLinkDecorations(sheet: InkSheet, layout: InkLayout): readonly InkLinkDecoration[] {
  const remembered = known.get(layout);
  if (remembered?.sheet === sheet) return remembered.decorations;
  const decorated = new Set<string>();
  const decorations = Object.values(sheet.links ?? {})
    .sort((a, b) => (a.id < b.id ? -1 : 1))
    .flatMap((link) => decorate(sheet, layout, link, decorated) ?? []);
  known.set(layout, { sheet, decorations });
  return decorations;
}

function decorate(
  sheet: InkSheet,
  layout: InkLayout,
  { id, strokeIds, target }: InkLink,
  decorated: Set<string>,
): InkLinkDecoration | null {
  const ownerIds = [...new Set(strokeIds.map((strokeId) => sheet.placements[strokeId]!.owner.id))];
  // A word that several links share is marked for the first of them.
  const own = ownerIds.filter((ownerId) => layout.ownerBounds.has(ownerId) && !decorated.has(ownerId));
  if (own.length === 0) return null;
  const rows = new Map<string | number, InkLinkSegment>();
  for (const ownerId of own) {
    decorated.add(ownerId);
    const row = layout.items.get(ownerId)?.row;
    const segment = segmentOf(sheet, layout, ownerId, row);
    const before = row === undefined ? undefined : rows.get(row);
    rows.set(row ?? ownerId, before ? joinSegments(before, segment) : segment);
  }
  const segments = [...rows.values()].sort((a, b) => a.box.maxY - b.box.maxY || a.minX - b.minX);
  return Object.freeze({ id, target, ownerIds: own, segments });
}

function segmentOf(sheet: InkSheet, layout: InkLayout, ownerId: string, row: number | undefined): InkLinkSegment {
  // A highlight may reach beyond the word that is linked.
  const box = inkWritingBounds(layout.renderIndex, ownerId) ?? layout.ownerBounds.get(ownerId)!;
  const { minX, maxX, minY, maxY } = box;
  const offset = sheet.page.lineHeight * UNDERLINE_OFFSET;
  const line = row === undefined ? undefined : layout.rows[row];
  if (!line) return { minX, maxX, minY, y: maxY + offset, box };
  return { minX, maxX, minY: Math.min(line.top, minY), y: Math.max(line.baseline + offset, maxY), box };
}

function joinSegments(a: InkLinkSegment, b: InkLinkSegment): InkLinkSegment {
  return {
    minX: Math.min(a.minX, b.minX),
    maxX: Math.max(a.maxX, b.maxX),
    minY: Math.min(a.minY, b.minY),
    y: Math.max(a.y, b.y),
    box: uniteBounds(a.box, b.box),
  };
}
