/*
 * Implements the session engine by handing each task to the command, settlement and merge
 * functions, and keeps no state of its own. Live and recovered runs take the same path: a context
 * is built from sheet and width, the run yields settlements, and these become a new sheet with its
 * change.
 */
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkRunState, InkSettlement } from "../contracts/run";
import { mergeInkSheets } from "../merge/merge-sheets";
import { applyInkSettlements } from "../settlement/apply-settlements";
import { buildSettlementContext } from "../settlement/context";
import { planInkStroke } from "../settlement/plan-stroke";
import { inkRunWrapWidth, restoreInkRun, runProjection, settleInkRun, toInkRunRecord } from "../settlement/runs";
import type { InkSessionEngine, InkSettledRun } from "./engine";

/** How handwriting behaves in an editing session. */
export const INK_ENGINE: InkSessionEngine = {
  apply: (sheet, actions, wrapWidth) => applyInkCommands(sheet, { expected: sheet, actions, wrapWidth }),
  planStroke: (sheet, state, stroke, wrapWidth) => planInkStroke({ ...stroke, sheet, state, wrapWidth }),
  settle(sheet, run, reason, { wrapWidth, allocateId }) {
    const context = buildSettlementContext(sheet, wrapWidth);
    const { state, settlements } = settleInkRun(context, run, reason);
    // The page stays as the person wrote it, whatever the settled word means for the flow.
    const { origins } = runProjection(context, run);
    // The expected places come from the run as it was before settling, in the same context and so
    // at the same width.
    return applySettled(sheet, state, settlements, allocateId, { wrapWidth, expected: origins });
  },
  recordRun: toInkRunRecord,
  restoreRun(sheet, record, allocateId) {
    // A recovery has no pane to ask for a width, so it comes from the record and the page.
    const wrapWidth = inkRunWrapWidth(record, sheet.page);
    const { state, settlements } = restoreInkRun(buildSettlementContext(sheet, wrapWidth), record);
    return applySettled(sheet, state, settlements, allocateId, { wrapWidth });
  },
  checkRun(sheet, record) {
    // Called only for its throw; the result is dropped.
    restoreInkRun(buildSettlementContext(sheet), record);
  },
  merge(base, ours, theirs) {
    const result = mergeInkSheets(base, ours, theirs);
    return result.status === "clean" ? { status: "merged", sheet: result.sheet } : result;
  },
};

function applySettled(
  sheet: InkSheet,
  state: InkRunState,
  settlements: readonly InkSettlement[],
  allocateId: () => string,
  options: Parameters<typeof applyInkSettlements>[3],
): InkSettledRun {
  // With nothing to settle, the same sheet object goes back and no id is allocated. The null
  // change keeps the session from recording an undo step, while the new state still replaces the
  // run.
  if (settlements.length === 0) return { sheet, change: null, state };
  const settled = applyInkSettlements(sheet, settlements, allocateId, options);
  return { sheet: settled.sheet, change: settled.change, state };
}
