import { isPlainObject } from "../../../shared/json/values";

/** What callers tell failures apart by. Codes say more, as the server gave them. */
export type AccountErrorName =
  | "AccountBadRequestError"
  | "AccountAuthError"
  | "AccountForbiddenError"
  | "AccountNotFoundError"
  | "AccountConflictError"
  | "AccountGoneError"
  | "AccountRateLimitError"
  | "AccountServerError"
  /** There was no answer. */
  | "AccountTransportError"
  /** What answered isn't an account server, or speaks as another version does. */
  | "AccountAnswerError"
  /** Any other status. */
  | "AccountHttpError";

export interface AccountErrorDetails {
  /** Of the answer; null without one. */
  readonly status?: number | null;
  readonly retryAfterMs?: number;
  readonly cause?: unknown;
}

/** A call to the account server that failed, with a sentence for the person who waits for it. */
export class AccountError extends Error {
  readonly status: number | null;
  /** When another try is worth it. */
  readonly retryAfterMs: number | null;

  constructor(
    override readonly name: AccountErrorName,
    readonly code: string,
    message: string = MESSAGES[code] ?? MESSAGES["unknown"]!,
    { status = null, retryAfterMs, cause }: AccountErrorDetails = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.status = status;
    this.retryAfterMs = retryAfterMs ?? null;
  }
}

export function isAccountError(error: unknown, name: AccountErrorName, code?: string): error is AccountError {
  return error instanceof AccountError && error.name === name && (code === undefined || error.code === code);
}

const NAMES: Readonly<Record<number, AccountErrorName>> = {
  400: "AccountBadRequestError",
  401: "AccountAuthError",
  403: "AccountForbiddenError",
  404: "AccountNotFoundError",
  409: "AccountConflictError",
  410: "AccountGoneError",
  429: "AccountRateLimitError",
};

const MESSAGES: Readonly<Record<string, string>> = {
  unknown: "Something went wrong. Please try again.",
  no_server: "No account server is set. Give its address under Settings → Sync.",
  unreachable: "The account server can’t be reached. Check your connection and try again.",
  timeout: "The account server takes too long to answer. Please try again.",
  invalid_answer:
    "The account server speaks another version of Quimbel, or there is none at its address. Update Quimbel, or ask whoever runs the server.",
  server_error: "The account server has a problem just now. Please try again in a few minutes.",
  storage_full: "The account server has no room left. Whoever runs it has to make some.",
  no_session: "Please sign in again.",
  session_invalid: "Please sign in again.",
  session_superseded: "Somebody signed in in another window. Please try again.",
  login_failed: "The address or the password is wrong.",
  email_in_use: "An account already exists for this email. Sign in?",
  other_address: "This link is for the account of another address.",
  email_invalid: "Email address doesn’t look right.",
  waitlist_pending: "This account still waits to be let in.",
};

/** Makes an error of the answer to a failed call. */
export function errorOfAnswer(status: number, body: string, retryAfter: string | null): AccountError {
  const { code, message } = readFailure(body);
  if (status === 429) {
    const seconds = Number(retryAfter);
    const retryAfterMs = (Number.isFinite(seconds) && seconds > 0 ? seconds : 60) * 1000;
    return new AccountError("AccountRateLimitError", "rate_limited", rateLimitText(retryAfterMs), {
      status,
      retryAfterMs,
    });
  }
  if (status >= 500) {
    return new AccountError("AccountServerError", status === 507 ? "storage_full" : "server_error", undefined, {
      status,
    });
  }
  // A failure without a code comes from something else at this address.
  if (code === null) return new AccountError("AccountAnswerError", "invalid_answer", undefined, { status });
  return new AccountError(NAMES[status] ?? "AccountHttpError", code, MESSAGES[code] ?? message, { status });
}

function readFailure(body: string): { readonly code: string | null; readonly message?: string } {
  try {
    const failure: unknown = JSON.parse(body);
    if (!isPlainObject(failure) || typeof failure["code"] !== "string") return { code: null };
    const { code, message } = failure;
    return { code: code as string, ...(typeof message === "string" && message !== "" && { message }) };
  } catch {
    return { code: null };
  }
}

/** The same words wherever somebody has to wait. */
export function rateLimitText(retryAfterMs: number): string {
  const minutes = Math.ceil(retryAfterMs / 60_000);
  return `Too many tries. Please wait ${minutes <= 1 ? "a minute" : `${minutes} minutes`} and try again.`;
}
