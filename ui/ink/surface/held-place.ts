import type { InkLayout } from "../contracts/layout";

/** A place on a page that stays with its words when the rows wrap anew. */
export interface HeldPlace {
  readonly itemId: string;
  /** How far the place lies below the top of the item's row, in sheet units. */
  readonly below: number;
}

/** The place at a height of the page, or null at its beginning, which stays the beginning. */
export function holdPlace({ rows }: InkLayout, y: number): HeldPlace | null {
  if (y <= 0) return null;
  const written = rows.filter(({ itemIds }) => itemIds.length > 0);
  const row = written.findLast(({ top }) => top <= y) ?? written[0];
  return row ? { itemId: row.itemIds[0]!, below: y - row.top } : null;
}

/** The height of a held place in another layout, or null when its item is gone. */
export function heightOfPlace({ items }: InkLayout, { itemId, below }: HeldPlace): number | null {
  const item = items.get(itemId);
  return item ? item.bounds.minY + below : null;
}
