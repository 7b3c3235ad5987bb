/**
 * Gives sessions an error whose `code` tells callers the reason without parsing the message.
 */
export type SearchSessionErrorCode = "session-destroyed" | "result-limit-exceeded" | "cursor-invalid";

export class SearchSessionError extends Error {
  override readonly name = "SearchSessionError";
  constructor(
    readonly code: SearchSessionErrorCode,
    message: string,
  ) {
    super(message);
  }
}
