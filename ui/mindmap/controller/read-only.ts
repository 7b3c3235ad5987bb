/*
 * Supplies all the writing operations of a map whose note can't be written. None of them touches
 * the state or the note: edits are refused with the reason "read-only", while closing steps and
 * questions get an answer that means "nothing there". Code that calls them can therefore run the
 * same way for both kinds of map.
 */
import type { MindmapBulkOperations, MindmapEditingOperations, MindmapNodeOperations } from "../contracts/controller";
import type { EditingSteps, NodeSteps } from "../contracts/internals";
import { commandResult } from "./commands";

type WritingOperations = MindmapEditingOperations &
  MindmapNodeOperations &
  MindmapBulkOperations &
  EditingSteps &
  NodeSteps;

/** A map that can be looked at and arranged, while its note is changed elsewhere. */
export function readOnlyOperations(): WritingOperations {
  const refuse = () => commandResult("failed", { reason: "read-only" });
  // The same refusal as a promise, for the operations whose result is awaited.
  const refuseLater = async () => refuse();
  const forbid = () => ({ ok: false, reason: "read-only" });
  return {
    beginLabelEdit: refuse,
    // Ending an edit is no failure here: beginning one is refused, so there is nothing to end.
    endLabelEdit: () => commandResult("noop", { reason: "not-editing" }),
    beginBlockEdit: refuse,
    createBlock: refuse,
    setBlockText: refuse,
    splitBlock: refuse,
    indentBlock: refuse,
    setBlockKind: refuse,
    makeHeading: refuse,
    removeEmptyBlock: refuse,
    endBlockEdit: () => commandResult("noop", { reason: "not-editing" }),
    move: refuseLater,
    create: refuseLater,
    canMove: forbid,
    moveBlock: refuse,
    deleteNode: refuseLater,
    makeText: refuse,
    setBranchColor: refuse,
    canBulkMove: forbid,
    bulkMove: refuse,
    bulkIndent: refuse,
    bulkConvert: refuse,
    bulkTurnInto: refuse,
    bulkFormat: refuse,
    bulkBranchColor: refuse,
    bulkSelectionText: () => null,
    bulkReplaceSelection: refuse,
    bulkDelete: refuseLater,
    endOpenSession: () => false,
    revalidateBlockEdit() {},
    // Drawing passes its blocks through here too, so they must come back as they are, not as an
    // empty list.
    withNewBlock: (blocks) => blocks,
    expandToHeading() {},
    revealTextLine: () => null,
  };
}
