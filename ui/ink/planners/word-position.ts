import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand } from "../contracts/command";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import { layoutInkSheet } from "../layout/layout-cache";
import { middleOf } from "../selection/hit-tests";
import { alignWordsToWriting } from "../settlement/align-words";

export interface InkWordMove {
  readonly wordIds: readonly string[];
  /** The word that was held, and where its middle shall be. */
  readonly anchorId: string;
  readonly x: number;
}

/**
 * What puts moved words exactly where they were dropped on their row, and their new neighbours back to where they
 * were, as far as gaps can do that. Nothing if it can't be done: the words stay where the move has put them.
 */
export function planWordPositionRestore(
  sheet: InkSheet,
  layout: InkLayout,
  actions: readonly InkCommand[],
  { wordIds, anchorId, x }: InkWordMove,
  allocateId?: () => string,
): readonly InkCommand[] {
  const anchor = layout.ownerBounds.get(anchorId);
  if (!allocateId || !anchor) return [];
  const { wrapWidth } = layout;
  try {
    const leftmost = Math.min(...wordIds.map((id) => layout.items.get(id)!.bounds.minX));
    const shift = Math.max(x - middleOf(anchor).x, sheet.page.marginLeft - leftmost);
    const moved = new Set(wordIds);
    const result = applyInkCommands(sheet, { expected: sheet, actions, wrapWidth }).sheet;
    const after = layoutInkSheet(result, wrapWidth);
    const expected = new Map<string, InkPoint>();
    for (const [id, item] of after.items) {
      const before = layout.items.get(id);
      if (!before || result.items[id]?.kind !== "word") continue;
      // What had to go to another row has no old place there.
      if (moved.has(id)) expected.set(id, { x: before.origin.x + shift, y: item.origin.y });
      else if (before.origin.y === item.origin.y) expected.set(id, before.origin);
    }
    return alignWordsToWriting(result, expected, { wrapWidth, allocateId }).actions;
  } catch {
    return [];
  }
}
