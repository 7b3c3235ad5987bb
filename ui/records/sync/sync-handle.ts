import type { SharedWorkspaceBinding, SyncBindingErrorCode } from "./sync-binding";
import type { SyncStatus } from "./sync-status";

/** What the open folder is to sync. */
export type WorkspaceSyncStatus =
  /** The person's own, whether or not it syncs. */
  | { readonly kind: "personal" }
  /** Nobody can tell whose it is, so that it may only be read. */
  | { readonly kind: "binding-error"; readonly code: SyncBindingErrorCode }
  /** It belongs to another account than the one that is signed in. */
  | { readonly kind: "vault-account-mismatch"; readonly vaultId: string }
  /** Folders of somebody else. */
  | ({
      readonly kind: "shared-workspace";
      readonly state: SharedWorkspaceState;
      /** Whether the server has said so since the folder was opened. */
      readonly authorization: "remembered" | "online-confirmed";
    } & Pick<SharedWorkspaceBinding, "shareSpaceId" | "originVaultId" | "role" | "keyGeneration">);

/** How things stand with the folders of somebody else. */
export type SharedWorkspaceState =
  | "starting"
  | "running"
  | "inactive"
  | "offline"
  | "missing-key"
  /** This device never joined it in this folder. All that the folder says may be a stranger's words. */
  | "unknown-folder"
  | "revoked"
  | "signed-out"
  | "account-mismatch"
  | "rotation-pending"
  | "stale-generation"
  | "wrong-share-space"
  | "wrong-origin-vault"
  | "authorization-error"
  | "runner-error";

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
