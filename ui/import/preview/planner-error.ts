/**
 * Lists the failures that end a whole preview and carries one of them in an error, whose message
 * is made from the code. A row that is merely refused gets a diagnostic instead.
 */
export type ImportPlannerErrorCode =
  | "invalid-routine-id"
  | "cancelled"
  | "routine-not-found"
  | "property-catalogue-invalid"
  | "source-result-invalid"
  | "identity-lookup-invalid"
  | "identity-date-context-changed"
  | "identity-lookup-cursor-loop"
  | "identity-lookup-incomplete"
  | "identity-date-context-missing"
  | "scope-evaluation-invalid"
  | "audit-capacity-result-invalid"
  | "row-classification-incomplete"
  | "preview-operation-limit";

/** Why there is no preview. Nothing has been written. */
export class ImportPlannerError extends Error {
  override readonly name = "ImportPlannerError";

  constructor(readonly code: ImportPlannerErrorCode) {
    super(`Tabular import planning failed: ${code}.`);
  }
}
