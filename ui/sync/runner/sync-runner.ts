import type { SecretStore } from "../../platform/secrets/secret-store";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import type { ConflictReview } from "../../records/sync/conflict-review";
import type { SharedTrash } from "../../records/sync/shared-trash";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { SyncStatus } from "../../records/sync/sync-status";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { SyncWriteHook } from "../../vault/data-layer/writing/sync-write-hook";
import type { VaultStorageConfig } from "../../vault/startup/storage-config";
import type { AccountApiClient } from "../account/account-client";
import type { SocketConnector } from "../account/socket-connector";

/** Folders of somebody else, as they lie in a folder of this device. */
export interface JoinedWorkspace {
  readonly binding: SharedWorkspaceBinding;
  readonly metadata: SharedWorkspaceMetadata;
  /** The share has a new key, or this account is no longer in it. */
  onOutdated(): void;
}

export interface SyncRunnerOptions {
  /** Of the vault, or of the share of which the folder holds a copy. */
  readonly vaultId: string;
  /** What the folder has of somebody else. Null for a vault of the account. */
  readonly workspace: JoinedWorkspace | null;
  /** The scope of the records that this device keeps of the folder. */
  readonly localStateId: string;
  /** For a folder whose records turned out to be another one's. */
  takeNewLocalStateId(): Promise<string>;
  readonly serverUrl: string;
  readonly storage: VaultStorageConfig;
  readonly data: VaultDataLayer;
  readonly state: SyncStateStore;
  /** Holds the vault's key, under `VAULT_KEY_ENTRY` and its id. */
  readonly secrets: SecretStore;
  readonly session: AuthSessionStore;
  readonly client: AccountApiClient;
  readonly network: SocketConnector;
}

/**
 * Syncs the folder of this window with one vault of the account, or with a share. The controller makes one for a binding, starts and
 * stops it as often as it likes, and stops it for good before it makes another one.
 */
export interface SyncRunner {
  /** Resolves once it runs. Without the vault's key it only says so: "idle", for the reason "missing-key". */
  start(): Promise<void>;
  /** Everything typed is on the disk afterwards. It needs no data layer, which may be gone by then. */
  stop(): Promise<void>;
  status(): SyncStatus;
  onStatusChange(listener: (status: SyncStatus) => void): () => void;
  /** Saves and sends what was typed, as `flushLiveDocs` does, and lets go of the line. */
  suspendForAppBackground(): Promise<void>;
  resumeFromAppBackground(): Promise<void>;
  /** Writes what was typed into open notes, and waits until it was taken up. */
  flushLiveDocs(): Promise<void>;
  /** Takes the vault over from the window that has it. */
  claimVaultLock(): Promise<void>;
  dismissRewriteWarning(): Promise<void>;
  /** Tries a change of another device again that couldn't be used here. */
  retryQuarantinedRevision(path: string): Promise<void>;
  /** Says no more of it. */
  dismissQuarantinedRevision(path: string): Promise<void>;
  /** Tries again to send what the server didn't take. */
  retryUploads(): Promise<void>;
  /** What the data layer tells of its own writes while this runner runs. Null for one that syncs no files. */
  readonly writes: RunnerWrites | null;
  /** Null while there is nothing that could be looked into. */
  readonly review: SyncReview | null;
  /** What was deleted from shared folders. Null while nobody can say. */
  readonly trash: SharedTrash | null;
}

/** The rest of the hook tells of conflicts, which the status knows. */
export type RunnerWrites = Pick<
  SyncWriteHook,
  "beginLocalWrite" | "commitLocalWrite" | "abortLocalWrite" | "takeIgnoreRules"
>;

/** What people do about conflicts. */
export interface SyncReview {
  /** Versions that nobody would look through are told by their size, but for the incoming one with `isWhole`. */
  inspectConflict(path: string, conflictId: string, isWhole?: boolean): Promise<ConflictReview>;
  resolveConflict(request: ConflictResolutionRequest): Promise<ConflictResolutionResult>;
  /** Puts the others' version back where somebody may only read, and keeps theirs beside the shared folder. */
  backToShared?(path: string): Promise<void>;
  /** Lets the others of a shared folder see a file that only private notes show. */
  reveal(path: string): Promise<void>;
}

export type CreateSyncRunner = (options: SyncRunnerOptions) => SyncRunner;
