import type { SyncStatus } from "./records/sync-status";

/** What the open folder is to sync. */
export type WorkspaceSyncStatus = { readonly kind: "personal" };

/** The one object through which the rest of the interface drives sync. */
export interface SyncHandle {
  start(): Promise<void>;
  stop(): Promise<void>;
  suspendForAppBackground(): Promise<void>;
  resumeFromAppBackground(): Promise<void>;
  flushLiveDocs(): Promise<void>;
  status(): SyncStatus;
  workspaceStatus(): WorkspaceSyncStatus;
  /** The account's vault that this folder is synced with, if any. */
  currentVaultId(): string | null;
  onStatusChange(listener: (status: SyncStatus) => void): () => void;
  /** Seals a secret with the vault's key. It opens only with the same context. */
  encryptVaultSecret(context: Uint8Array, plaintext: Uint8Array): Promise<Uint8Array>;
  decryptVaultSecret(context: Uint8Array, sealed: Uint8Array): Promise<Uint8Array>;
}

const nothing = async () => {};
const noVault = async () => {
  throw new Error("No synced vault is active");
};

/** Sync of a vault that belongs to no account: everything stays in the person's own folder. */
const localSync: SyncHandle = Object.freeze<SyncHandle>({
  start: nothing,
  stop: nothing,
  suspendForAppBackground: nothing,
  resumeFromAppBackground: nothing,
  flushLiveDocs: nothing,
  status: () => ({ kind: "idle" }),
  workspaceStatus: () => ({ kind: "personal" }),
  currentVaultId: () => null,
  onStatusChange: () => () => {},
  encryptVaultSecret: noVault,
  decryptVaultSecret: noVault,
});

export function getGlobalSyncHandle(): SyncHandle {
  return localSync;
}
