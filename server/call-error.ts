import { CALL_FAILURES, type CallFailureCode } from "../shared/account/codes";

/** Ends a call with one of the failures that clients know. */
export class CallError extends Error {
  override readonly name = "CallError";

  constructor(
    readonly code: CallFailureCode,
    message: string,
    /** When it is worth another try. */
    readonly retryAfterMs?: number,
  ) {
    super(message);
  }

  get status(): number {
    return CALL_FAILURES[this.code];
  }
}
