/*
 * Holds a request against the preview and returns either the operations to run or a short code
 * that says why not. The checks go from the accepted preview and the run id to the consent and
 * then the selection, and the first that fails gives the code. Callers tell the two answers apart
 * by their type, a list or a string.
 */
import type { ImportPreviewOperation, ImportPreviewV1 } from "../preview/contracts";
import { MAX_IMPORT_PREVIEW_OPERATIONS } from "../routines/limits";
import { isIdentifier } from "../routines/names";
import type { ImportApplyExecution, ImportApplyRequest } from "./contracts";

/** The operations that a request asks for, in the order of the preview, or why it can't be granted. */
export function selectImportOperations(
  request: ImportApplyRequest,
  preview: Pick<ImportPreviewV1, "token" | "operations">,
): readonly ImportPreviewOperation[] | string {
  if (request?.acceptedPreviewId !== preview.token.id) return "preview-token-not-accepted";
  if (!isIdentifier(request.runId)) return "invalid-run-id";
  const refusal = refusalOf(request.execution);
  if (refusal) return refusal;
  const { operationIds } = request;
  if (operationIds === undefined) return preview.operations;
  const isList = Array.isArray(operationIds) && operationIds.length <= MAX_IMPORT_PREVIEW_OPERATIONS;
  const wanted = new Set(isList ? operationIds : []);
  const selected = preview.operations.filter(({ operationId }) => wanted.has(operationId));
  // An unknown id or a repeated one makes the lengths differ: ["a", "a"] finds one operation for
  // two ids. An empty list selects nothing and is no refusal.
  return isList && selected.length === operationIds.length ? selected : "invalid-selection";
}

function refusalOf(execution: ImportApplyExecution | null | undefined): string | null {
  switch (execution?.mode) {
    case "manual":
      return execution.confirmed === true ? null : "preview-not-confirmed";
    case "automation":
      return isIdentifier(execution.approvalId) ? null : "invalid-automation-approval";
    default:
      return "invalid-execution-policy";
  }
}
