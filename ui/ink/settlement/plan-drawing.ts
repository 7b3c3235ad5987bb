import type { InkBounds, InkPoint } from "../contracts/geometry";
import { boundsMeet, growBounds } from "../geometry/bounds";
import { inkSheetOrder } from "../records/sheet-order";
import type { InkFigure } from "../records/types";
import type { InkSettlementContext, InkSettlementWord } from "./context";
import type { InkIdAllocator } from "./indentation";
import { keysBefore } from "./new-word";
import { rowAnchor } from "./stroke-targets";
import type { InkTrajectorySnapshot } from "./trajectory";

/** How near a stroke must be to a drawing to belong to it, in line heights. */
const DRAWING_REACH = 0.3;

/** The drawing that a stroke belongs to: the latest near it, or a new one that moves with the line where it stands. */
export function planDrawnStroke(
  context: InkSettlementContext,
  { bounds, medianRow, lineHeight }: InkTrajectorySnapshot,
  allocateId: InkIdAllocator,
): { readonly id: string; readonly origin: InkPoint; readonly figure?: InkFigure } {
  const { layout, sheet } = context;
  const { figures } = inkSheetOrder(sheet);
  const reach = growBounds(bounds, DRAWING_REACH * lineHeight);
  const near = figures.findLast(({ id }) => {
    const ink = layout.ownerBounds.get(id);
    return ink && boundsMeet(ink, reach);
  });
  if (near) return { id: near.id, origin: layout.origins.get(near.id)! };

  const id = allocateId("drawing");
  const origin = { x: bounds.minX, y: bounds.minY };
  const target = rowAnchor(context, medianRow);
  const { x, y } = layout.origins.get(target.id)!;
  const orderKey = keysBefore(figures, null, 1)?.[0] ?? "z";
  const anchor = { kind: "flow", target, dx: origin.x - x, dy: origin.y - y } as const;
  return { id, origin, figure: { id, orderKey, anchor } };
}

/** The word that a highlight covers most, which takes it along. */
export function planHighlight(context: InkSettlementContext, bounds: InkBounds): InkSettlementWord | null {
  const { layout, page } = context;
  const rowAt = (y: number) => Math.max(0, Math.floor(y / page.lineHeight));
  let best: InkSettlementWord | null = null;
  let most = 0;
  for (let row = rowAt(bounds.minY); row <= rowAt(bounds.maxY) && row < layout.rows.length; row++) {
    for (const id of layout.rows[row]!.itemIds) {
      const candidate = context.word(id);
      if (!candidate) continue;
      const { minX, minY, maxX, maxY } = candidate.bounds;
      const width = Math.min(maxX, bounds.maxX) - Math.max(minX, bounds.minX);
      const height = Math.min(maxY, bounds.maxY) - Math.max(minY, bounds.minY);
      if (width < 0 || height < 0 || (best && width <= most)) continue;
      best = candidate;
      most = width;
    }
  }
  return best;
}
