/** Why a call failed, as `{code, message}` in its answer, with the answer's status. */
export const CALL_FAILURES = {
  bad_request: 400,
  email_invalid: 400,
  login_failed: 401,
  /** Refresh the session once, and repeat the call. */
  session_invalid: 401,
  forbidden: 403,
  email_unverified: 403,
  invitee_mismatch: 403,
  waitlist_pending: 403,
  /** It doesn't exist, or belongs to somebody else. */
  not_found: 404,
  email_in_use: 409,
  membership_conflict: 409,
  state_changed: 409,
  /** The same account has it already, with the same key: as good as done. */
  vault_exists: 409,
  vault_is_shared: 409,
  limit_reached: 409,
  /** The provider of calendars wants the person to sign in there again. */
  reauthorization_required: 409,
  gone: 410,
  invite_expired: 410,
  invite_revoked: 410,
  membership_ended: 410,
  /** `Retry-After` says when to come back, in seconds. */
  rate_limited: 429,
  /** The provider of calendars doesn't answer as it should. */
  provider_unavailable: 424,
  server_error: 500,
  /** The server's own disk. */
  storage_full: 507,
} as const;

export type CallFailureCode = keyof typeof CALL_FAILURES;

export interface CallFailure {
  readonly code: string;
  readonly message: string;
}

/** The reasons with which the server closes a socket. */
export type SocketCloseReason =
  | "session_invalid"
  | "waitlist_pending"
  /** The vault is gone, or never was this account's. */
  | "not_found"
  /** The vault's key isn't the one that the vault was made with. */
  | "forbidden"
  | "membership_ended"
  /** The shared folder has a new key. The next socket speaks with it. */
  | "key_changed"
  /** A frame that no client of ours sends. */
  | "bad_request"
  /** Nobody subscribed in time. */
  | "idle"
  /** News waited longer than the line could take them. Catching up brings them. */
  | "too_slow"
  | "rate_limited"
  | "server_error"
  | "server_stopping";

/** What a put is refused with. Everything else that goes wrong with one is a conflict. */
export const PUT_ERROR_CODES = ["storageFull", "blobMissing"] as const;
export type PutErrorCode = (typeof PUT_ERROR_CODES)[number];

/** What a request for a blob is refused with, in the order of the requests. */
export const BLOB_ERROR_CODES = [
  "blobUnavailable",
  "blobTooLarge",
  "blobForbidden",
  "badRequest",
  "blobLimitExceeded",
  /** The revision is no longer the newest of its file. */
  "staleHead",
] as const;
export type BlobErrorCode = (typeof BLOB_ERROR_CODES)[number];
