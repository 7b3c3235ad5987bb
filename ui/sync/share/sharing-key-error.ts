export type SharingKeyErrorCode =
  | "invalid-input"
  | "invalid-bundle"
  /** The password doesn't open the sharing key. */
  | "unlock-failed"
  | "invalid-public-key"
  /** A key was wrapped for another share, person or generation. */
  | "context-mismatch"
  | "invalid-envelope"
  /** A key was wrapped for another version of this person's key. */
  | "recipient-key-mismatch"
  | "unwrap-failed"
  | "key-handle-closed"
  /** A generation that the owner of the share didn't sign. */
  | "invalid-signature";

export class SharingKeyError extends Error {
  override readonly name = "SharingKeyError";

  constructor(
    readonly code: SharingKeyErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}
