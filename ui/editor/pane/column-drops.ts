import { failureReason } from "./columns-failure";
import type { ColumnsDrop, ColumnsMoveOutcome, PaneColumnsController } from "./contracts";

interface DropDetail extends ColumnsDrop {
  /** The note that the text comes from. */
  readonly noteId?: string;
  /** Takes the text out of another note once it has arrived here. */
  readonly deleteSource?: () => unknown;
}

/** Moves text that the editor's drag brings into a column, or out of one. */
export function handleColumnsDrop(
  event: Event,
  noteId: string,
  columns: PaneColumnsController | null,
  onFailure: (reason: string) => void,
): void {
  const detail = (event as CustomEvent<DropDetail | null>).detail;
  if (!detail || !columns) return;
  const isForeign = detail.noteId !== undefined && detail.noteId !== noteId;
  // Text that stays where it was would stand in both notes. Others may know what to do with it.
  if (isForeign && typeof detail.deleteSource !== "function") return;
  event.preventDefault();
  const result = move(columns, isForeign ? { ...detail, sourceKind: "foreign" } : detail);
  if (!result.ok) onFailure(failureReason(result));
  else if (isForeign) detail.deleteSource?.();
}

function move(columns: PaneColumnsController, drop: ColumnsDrop): ColumnsMoveOutcome {
  const invalid = { ok: false, status: "invalid-target" };
  if (drop.targetBoundary) return columns.moveTextToParent?.(drop) ?? invalid;
  if (drop.targetColumnId) return columns.moveTextIntoColumn?.(drop) ?? invalid;
  const leavesColumn = drop.sourceKind === "column" && drop.targetInsertAt !== undefined;
  return (leavesColumn && columns.moveColumnTextToParent?.(drop)) || invalid;
}
