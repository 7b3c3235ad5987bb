/*
 * Lays out both sheets at the same width and sends every figure whose origin differs back to its
 * old coordinates with a single command. Without figures, or when none has moved, the edited sheet
 * itself is returned.
 */
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import { layoutInkSheet } from "../layout/layout-cache";

/** Leaves drawings where they were when an edit only gave the writing around them its structure. */
export function keepDrawings(before: InkSheet, after: InkSheet, wrapWidth: number): InkSheet {
  const { figures } = inkSheetOrder(after);
  if (before === after || figures.length === 0) return after;
  const [old, now] = [before, after].map((sheet) => layoutInkSheet(sheet, wrapWidth).origins);
  const moved = figures.flatMap(({ id }) => {
    const [was, is] = [old!.get(id), now!.get(id)!];
    // A figure with no earlier origin has no place to return to.
    return was && (was.x !== is.x || was.y !== is.y) ? [{ id, x: was.x, y: was.y }] : [];
  });
  if (moved.length === 0) return after;
  return applyInkCommands(after, { expected: after, actions: [{ kind: "placeFigures", figures: moved }], wrapWidth })
    .sheet;
}
