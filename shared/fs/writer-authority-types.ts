/** Where a vault's writer authority stands. "revoked" and "release-failed" are final. */
export type VaultWriterState =
  "idle" | "unavailable" | "acquiring" | "owned" | "busy" | "revoking" | "revoked" | "release-failed";

/** Lets guarded writes run only while this process is the vault's single writer. */
export interface VaultWriterAuthority {
  state(): VaultWriterState;
  /** Hears every change of state; the answer removes the listener. */
  subscribe(listener: (state: VaultWriterState) => void): () => void;
  /** True once the grant is owned; false when another writer holds the vault or the authority has ended. */
  acquire(): Promise<boolean>;
  /**
   * Runs an operation while the grant is owned, and never releases it under a running one. The operation
   * calls `assertCurrent` between its own steps, so that it stops soon after a revocation begins.
   */
  run<T>(operation: (assertCurrent: () => void) => Promise<T> | T): Promise<T>;
  /** Throws `VaultWriterUnavailableError` unless the grant is owned. */
  assertCurrent(): void;
  /** Lets another writer have the vault, after every admitted operation has settled. `acquire` may get it back. */
  letGo(): Promise<void>;
  /** Ends the authority for good, after every admitted operation has settled. */
  revoke(): Promise<void>;
}

export class VaultWriterUnavailableError extends Error {
  override readonly name = "VaultWriterUnavailableError";

  constructor(readonly state: VaultWriterState) {
    super(`Exclusive vault writer is ${state}`);
  }
}
