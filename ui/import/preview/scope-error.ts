export type ImportScopeErrorCode =
  | "invalid-input"
  | "invalid-query"
  | "query-requires-content"
  | "personal-workspace-required"
  | "lookup-stale"
  | "cursor-invalid"
  | "result-too-large"
  | "cancelled";

/** Why notes can't be looked up for an import. */
export class ImportScopeError extends Error {
  override readonly name = "ImportScopeError";

  constructor(
    readonly code: ImportScopeErrorCode,
    message: string,
    /** What is wrong with the query, and where. */
    readonly diagnostics: readonly { readonly message: string }[] = [],
  ) {
    super(message);
  }
}
