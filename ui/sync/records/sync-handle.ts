import type { SyncBindingErrorCode } from "./sync-binding";
import type { SyncStatus } from "./sync-status";

/** What the open folder is to sync. */
export type WorkspaceSyncStatus =
  /** The person's own, whether or not it syncs. */
  | { readonly kind: "personal" }
  /** Nobody can tell whose it is, so that it may only be read. */
  | { readonly kind: "binding-error"; readonly code: SyncBindingErrorCode }
  /** It belongs to another account than the one that is signed in. */
  | { readonly kind: "vault-account-mismatch"; readonly vaultId: string };

/** Sync as the rest of the interface needs it, whether or not there is an account. */
export interface SyncHandle {
  /** Reads what the open folder is to sync, and goes on with it. */
  start(): Promise<void>;
  /** Rests until the next start. */
  stop(): Promise<void>;
  suspendForAppBackground(): Promise<void>;
  resumeFromAppBackground(): Promise<void>;
  flushLiveDocs(): Promise<void>;
  status(): SyncStatus;
  onStatusChange(listener: (status: SyncStatus) => void): () => void;
  workspaceStatus(): WorkspaceSyncStatus;
  onWorkspaceStatusChange(listener: (status: WorkspaceSyncStatus) => void): () => void;
  /** The account's vault that this folder is synced with, if any. */
  currentVaultId(): string | null;
  /** Seals a secret with the vault's key. It opens only with the same context. */
  encryptVaultSecret(context: Uint8Array, plaintext: Uint8Array): Promise<Uint8Array>;
  decryptVaultSecret(context: Uint8Array, sealed: Uint8Array): Promise<Uint8Array>;
}
