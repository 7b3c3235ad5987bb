// The application's own import routines, for plug-ins whose tables come again and again. What they ask and write goes
// through ports that the plug-in gives. A live plug-in lacks the clock that this needs.

import { atOnce } from "../../../../shared/slices";
import { validateImportPreviewSteps } from "../../../../ui/import/apply/validate-preview";
import type { ImportPreviewV1 } from "../../../../ui/import/preview/contracts";

export { applyTableImportPreview } from "../../../../ui/import/apply/apply-preview";
export {
  ImportApplyCheckpointError,
  importApplyCheckpointKey,
  validateImportApplyCheckpoint,
} from "../../../../ui/import/apply/checkpoint";
export type * from "../../../../ui/import/apply/contracts";
export type * from "../../../../ui/import/preview/contracts";
export { planImportRoutinePreview as planTableImportPreview } from "../../../../ui/import/preview/plan-preview";
export { ImportPlannerError } from "../../../../ui/import/preview/planner-error";
export type * from "../../../../ui/import/routines/routine";
export { materialConfigurationSignature } from "../../../../ui/import/routines/signature";
export { validateImportRoutine } from "../../../../ui/import/routines/validate-routine";

/** Gives back a preview that can be applied. Throws for anything else, such as one that a file brought. */
export function validateImportPreview(value: unknown): ImportPreviewV1 {
  return atOnce(validateImportPreviewSteps(value));
}
