/*
 * Sums up a set of selected strokes for whoever shows or edits the selection. The sheet tells
 * which words and figures own the strokes, its order puts these in sequence, and the layout, if
 * there is one, gives the bounds. Results are frozen, and the lookup of entries by id is kept for
 * each render index.
 */
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import type { InkSelectionSummary } from "../contracts/edit-controller";
import type { InkBounds, InkRenderEntry, InkRenderIndex } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { uniteBounds } from "../geometry/bounds";
import { resolveInkBrush } from "../geometry/brushes";

const NOTHING: readonly never[] = Object.freeze([]);
export const EMPTY_INK_SELECTION: InkSelectionSummary = Object.freeze({
  strokeIds: NOTHING,
  bounds: null,
  wordIds: NOTHING,
  figureIds: NOTHING,
  wholeWordIds: NOTHING,
  wholeFigureIds: NOTHING,
  editable: false,
});

/** What selected strokes amount to: the words and drawings that they belong to, and where they are. */
export function summarizeInkSelection(
  sheet: InkSheet,
  layout: InkLayout | null,
  strokeIds: readonly string[],
): InkSelectionSummary {
  // Ids that are no longer placed on the sheet drop out here, as do duplicates, so the lookups
  // below can rely on a placement.
  const selected = new Set(strokeIds.filter((id) => Object.hasOwn(sheet.placements, id)));
  if (selected.size === 0) return EMPTY_INK_SELECTION;
  const entries = layout && entriesById(layout.renderIndex);
  let bounds: InkBounds | null = null;
  let editable = true;
  const owners = new Set<string>();
  for (const id of selected) {
    const { owner, styleId } = sheet.placements[id]!;
    owners.add(owner.id);
    // A single stroke with a brush that can't be edited makes the whole selection not editable.
    editable &&= resolveInkBrush(sheet.styles[styleId]!.brush).editable;
    const entry = entries?.get(id);
    if (entry) bounds = uniteBounds(bounds, entry.bounds);
  }

  const order = inkSheetOrder(sheet);
  const isWhole = (id: string) => order.placements(id).every((placement) => selected.has(placement.id));
  // A figure has no item and adds only undefined, which matches no paragraph. Going through the
  // paragraphs gives the words in the order of the sheet, not in that of the selection.
  const paragraphIds = new Set([...owners].map((id) => sheet.items[id]?.paragraphId));
  const wordIds = order.paragraphs
    .filter(({ id }) => paragraphIds.has(id))
    .flatMap(({ id }) => order.items(id))
    .filter(({ id }) => owners.has(id))
    .map(({ id }) => id);
  const figureIds = order.figures.filter(({ id }) => owners.has(id)).map(({ id }) => id);
  return Object.freeze({
    strokeIds: Object.freeze([...selected]),
    bounds,
    wordIds: Object.freeze(wordIds),
    figureIds: Object.freeze(figureIds),
    wholeWordIds: Object.freeze(wordIds.filter(isWhole)),
    wholeFigureIds: Object.freeze(figureIds.filter(isWhole)),
    editable,
  });
}

/**
 * An entry goes when its index does. An index must not change once it was asked for here, since
 * its map isn't built again.
 */
const byId = new WeakMap<InkRenderIndex, ReadonlyMap<string, InkRenderEntry>>();

/** Where each stroke of a layout lies. */
export function entriesById(index: InkRenderIndex): ReadonlyMap<string, InkRenderEntry> {
  let entries = byId.get(index);
  if (!entries) {
    entries = new Map(index.entries.map((entry) => [entry.id, entry]));
    byId.set(index, entries);
  }
  return entries;
}
