import { messageOf } from "../../../shared/error-message";
import type { SecretStore } from "../../platform/secrets/secret-store";
import type { IStateStore } from "../../platform/state-store";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import { STATE_KEYS } from "../../records/sync/constants";
import type { SharedTrash } from "../../records/sync/shared-trash";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type {
  PersonalSyncBinding,
  SharedWorkspaceBinding,
  SyncBinding,
  SyncBindingErrorCode,
} from "../../records/sync/sync-binding";
import type { SharedWorkspaceState, SyncHandle, WorkspaceSyncStatus } from "../../records/sync/sync-handle";
import { notStarted, type SyncStatus } from "../../records/sync/sync-status";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { WorkspaceContext, WorkspacePolicy } from "../../vault/data-layer/workspace/workspace-context";
import type { VaultStorageConfig } from "../../vault/startup/storage-config";
import type { AccountApiClient } from "../account/account-client";
import { isAccountError } from "../account/account-error";
import { VAULT_KEY_ENTRY } from "../account/constants";
import type { SocketConnector } from "../account/socket-connector";
import { carryShareStateToGeneration } from "../share/carry-state";
import { RecipientSharingError } from "../share/recipient-sharing-error";
import { readSharedWorkspaceMetadata, saveSharedWorkspaceMetadata } from "../share/workspace-metadata";
import {
  markSyncBindingDisconnected,
  readSyncBinding,
  savePersonalSyncBinding,
  saveSyncBinding,
  setUnreadableBindingAside,
} from "./binding-file";
import { FolderRecords } from "./folder-records";
import { createLocalStateId, resolveLocalStateId } from "./local-state-ids";
import { isOver, type SharedStatus, sharedContext, sharedPolicy, sharedStatus } from "./shared-status";
import { readSyncMeta, type SyncMeta, writeSyncMeta } from "./sync-meta";
import type { CreateSyncRunner, JoinedWorkspace, SyncReview, SyncRunner, SyncRunnerOptions } from "./sync-runner";
import { decryptVaultSecret, encryptVaultSecret } from "./vault-secrets";
import { authorizeSharedWorkspace, isSaidByServer } from "./workspace-authorization";
import { writeHookOf } from "./write-hook";

/** One folder of this device, and all that its sync needs besides. */
export interface SyncControllerDeps {
  readonly storage: VaultStorageConfig;
  readonly data: VaultDataLayer;
  readonly state: SyncStateStore;
  readonly secrets: SecretStore;
  readonly session: AuthSessionStore;
  readonly client: AccountApiClient;
  readonly network: SocketConnector;
  /** Keeps what can be told of the vault without asking the server. */
  readonly device: IStateStore;
  /** The key under which this device knows the folder. */
  readonly folderKey: string;
  readonly createRunner: CreateSyncRunner;
  /** Whether another folder of this device syncs with the vault, such as the one that this one was copied from. */
  isUsedElsewhere(vaultId: string): Promise<boolean>;
  publishWorkspace(context: WorkspaceContext): void;
  /** Holds the keys that go to open notes, and writes what was typed. */
  holdInput(): Promise<{ resume(): Promise<void> }>;
}

const REASONS: Partial<Readonly<Record<SyncBindingErrorCode, string>>> = {
  "old-version": "old-binding",
  "future-version": "future-binding",
  "unsupported-kind": "unsupported-binding",
};

/** A key changes in seconds, unless its owner's device is switched off meanwhile. */
const SHARED_RETRY_MS = 1000;
const LONGEST_SHARED_RETRY_MS = 30_000;

const AT_REST = { kind: "idle", conflictCount: 0, conflicts: [] } as const satisfies SyncStatus;

interface RunnerInUse {
  readonly runner: SyncRunner;
  readonly vaultId: string;
  readonly localStateId: string;
  readonly stopListening: () => void;
}

/** What the workspace is while a folder's binding can't be used. */
export function unavailableWorkspace(code: SyncBindingErrorCode): WorkspaceContext {
  return { kind: "unavailable", reason: REASONS[code] ?? "malformed-binding" };
}

export function createSyncController(deps: SyncControllerDeps, serverUrl: string): SyncController {
  return new SyncController(deps, serverUrl);
}

/** Decides what the open folder is to sync, and runs that. Its runner knows nothing of bindings and accounts. */
export class SyncController implements SyncHandle {
  private readonly statusListeners = new Set<(status: SyncStatus) => void>();
  private readonly workspaceListeners = new Set<(status: WorkspaceSyncStatus) => void>();
  private readonly stopFollowingAccount: () => void;
  private syncStatus: SyncStatus = { kind: "idle" };
  private workspace: WorkspaceSyncStatus = { kind: "personal" };
  private binding: SyncBinding | null = null;
  private meta: SyncMeta | null = null;
  private inUse: RunnerInUse | null = null;
  private starting: Promise<void> | null = null;
  /** Every stop ends the start that is under way. */
  private turn = 0;
  private isSuspended = false;
  private sharedRetry: ReturnType<typeof setTimeout> | undefined;
  private sharedRetryMs = SHARED_RETRY_MS;
  private heldInput: { resume(): Promise<void> } | null = null;
  private account: string | null = null;
  private followingAccount: Promise<void> = Promise.resolve();

  constructor(
    readonly deps: SyncControllerDeps,
    readonly serverUrl: string,
  ) {
    this.stopFollowingAccount = deps.session.onChange(() => {
      this.followingAccount = this.followingAccount
        .then(() => this.followAccount())
        .catch((error: unknown) => console.warn("[sync] account transition failed:", error));
    });
  }

  status(): SyncStatus {
    return this.syncStatus;
  }

  onStatusChange(listener: (status: SyncStatus) => void): () => void {
    this.statusListeners.add(listener);
    return () => this.statusListeners.delete(listener);
  }

  workspaceStatus(): WorkspaceSyncStatus {
    return this.workspace;
  }

  onWorkspaceStatusChange(listener: (status: WorkspaceSyncStatus) => void): () => void {
    this.workspaceListeners.add(listener);
    return () => this.workspaceListeners.delete(listener);
  }

  currentWorkspaceBinding(): SyncBinding | null {
    return this.binding;
  }

  currentVaultId(): string | null {
    return this.binding?.kind === "personal" && this.binding.active ? this.binding.vaultId : null;
  }

  /** Whether not all has come yet that the vault had when the folder was connected with it. */
  async isArriving(): Promise<boolean> {
    const { inUse, deps } = this;
    return inUse !== null && (await deps.state.get(inUse.localStateId, STATE_KEYS.meeting)) === true;
  }

  /** Whether the folder is one of a vault: it says so itself, or was in step with it before somebody disconnected it here. */
  async isFolderOf(vaultId: string): Promise<boolean> {
    const read = await readSyncBinding(this.deps.storage.fs);
    if (read.kind !== "binding" || read.binding.kind !== "personal" || read.binding.vaultId !== vaultId) return false;
    return read.binding.active || this.isOwnFolder(read.binding);
  }

  /** What the open folder syncs with: the same object for as long as that stays so, null while nothing does. */
  syncedFolder(): { readonly vaultId: string; readonly localStateId: string } | null {
    return this.inUse;
  }

  /** Known once the controller has started. */
  syncMeta(): SyncMeta | null {
    return this.meta;
  }

  /** What can be done about conflicts; null while the folder doesn't sync. */
  review(): SyncReview | null {
    return this.inUse?.runner.review ?? null;
  }

  /** What was deleted from shared folders; null while the folder doesn't sync. */
  sharedTrash(): SharedTrash | null {
    return this.inUse?.runner.trash ?? null;
  }

  start(): Promise<void> {
    if (this.starting) return this.starting;
    const turn = ++this.turn;
    const starting = this.startTurn(turn)
      .catch((error: unknown) => {
        // Otherwise it would look as if the folder weren't to sync at all.
        if (turn === this.turn) this.setStatus(notStarted(messageOf(error)));
        throw error;
      })
      .finally(() => {
        if (this.starting !== starting) return;
        this.starting = null;
        this.tellWorkspace();
      });
    this.starting = starting;
    return starting;
  }

  async stop(): Promise<void> {
    this.turn += 1;
    this.starting = null;
    clearTimeout(this.sharedRetry);
    this.detach();
    await this.inUse?.runner.stop();
  }

  /** Lets go of the folder for good: another one is opened in this window. Whatever it has on this device stays. */
  async dispose(): Promise<void> {
    this.turn += 1;
    this.stopFollowingAccount();
    clearTimeout(this.sharedRetry);
    await this.forgetRunner();
  }

  /** The folder goes on without sync. Its files stay, and so does its vault on the server. */
  async disconnect(): Promise<void> {
    const { storage, secrets, isUsedElsewhere } = this.deps;
    const meta = await this.readMeta();
    await this.forgetRunner().catch((error: unknown) => console.warn("[sync] the runner could not be stopped", error));
    const vaultId = this.currentVaultId() ?? meta?.vaultId;
    await setUnreadableBindingAside(storage.fs);
    this.binding = await markSyncBindingDisconnected(
      storage.fs,
      meta && { vaultId: meta.vaultId, serverUrl: meta.serverUrl, createdAt: new Date().toISOString() },
    );
    // Not everybody still knows the passphrase. Where nobody can tell, the key stays.
    if (vaultId && !(await isUsedElsewhere(vaultId).catch(() => true))) await secrets.delete(VAULT_KEY_ENTRY + vaultId);
    await this.remember(null);
    await this.setWorkspace({ kind: "personal" });
    this.setStatus(AT_REST);
  }

  async suspendForAppBackground(): Promise<void> {
    if (this.isSuspended) return;
    this.isSuspended = true;
    await Promise.allSettled([this.inUse?.runner.suspendForAppBackground()]);
  }

  async resumeFromAppBackground(): Promise<void> {
    if (!this.isSuspended) return;
    this.isSuspended = false;
    await Promise.allSettled([this.inUse?.runner.resumeFromAppBackground()]);
  }

  async flushLiveDocs(): Promise<void> {
    await this.inUse?.runner.flushLiveDocs();
  }

  /** Makes this window the one that may change the vault. */
  async claimVaultLock(): Promise<void> {
    await this.inUse?.runner.claimVaultLock();
  }

  async dismissRewriteWarning(): Promise<void> {
    await this.inUse?.runner.dismissRewriteWarning();
  }

  async retryQuarantinedRevision(path: string): Promise<void> {
    await this.inUse?.runner.retryQuarantinedRevision(path);
  }

  async dismissQuarantinedRevision(path: string): Promise<void> {
    await this.inUse?.runner.dismissQuarantinedRevision(path);
  }

  /** Tries again to send the files that the server didn't take. */
  async retryUploads(): Promise<void> {
    await this.inUse?.runner.retryUploads();
  }

  encryptVaultSecret(context: Uint8Array, plaintext: Uint8Array): Promise<Uint8Array> {
    return encryptVaultSecret(this.deps.secrets, this.currentVaultId(), context, plaintext);
  }

  decryptVaultSecret(context: Uint8Array, sealed: Uint8Array): Promise<Uint8Array> {
    return decryptVaultSecret(this.deps.secrets, this.currentVaultId(), context, sealed);
  }

  /** Binds the folder to a vault whose key is on this device, and syncs it. */
  async bindAndStart(vaultId: string, vaultName: string | null): Promise<void> {
    const { storage, state, session } = this.deps;
    const read = await readSyncBinding(storage.fs);
    const old = read.kind === "binding" && read.binding.kind === "personal" ? read.binding : null;
    const user = (await session.getSession())?.userId;
    // The records that a copied folder names belong to the one that it was copied from.
    const isCopy = old?.active && (await this.readMeta())?.vaultId !== old.vaultId;
    const isSame = !isCopy && old?.localStateId && old.vaultId === vaultId && old.serverUrl === this.serverUrl;
    const accountUserId = user ?? (isSame ? old.accountUserId : undefined);
    await this.stop();
    // First, since a binding that the device doesn't know asks for the passphrase.
    await this.remember({ vaultId, serverUrl: this.serverUrl, vaultName });
    const localStateId = isSame ? old.localStateId! : await createLocalStateId(state);
    // What lies in the folder now was never meant for those who have folders of the vault, too.
    await state.write(localStateId, new Map([[STATE_KEYS.meeting, true]]));
    await savePersonalSyncBinding(storage.fs, {
      vaultId,
      serverUrl: this.serverUrl,
      createdAt: isSame ? old.createdAt : new Date().toISOString(),
      localStateId,
      ...(accountUserId !== undefined && { accountUserId }),
    });
    await this.start();
  }

  /** Takes over a folder that was just made the place of what somebody shares. */
  async startSharedWorkspace(vaultName: string): Promise<void> {
    const read = await readSyncBinding(this.deps.storage.fs);
    if (read.kind !== "binding" || read.binding.kind !== "shared-workspace") {
      throw new Error("No managed workspace is active");
    }
    const { shareSpaceId, serverUrl } = read.binding;
    await this.stop();
    await this.remember({ vaultId: shareSpaceId, serverUrl, vaultName });
    await this.start();
  }

  /** Goes on with the share's next key, which this device has by now. Nothing that was written here is lost on the way. */
  async advanceSharedWorkspace(next: Pick<JoinedWorkspace, "binding" | "metadata">): Promise<void> {
    const { binding } = this;
    if (binding?.kind !== "shared-workspace") throw new Error("No managed workspace is active");
    const { fs } = this.deps.storage;
    await this.stop();
    try {
      await carryShareStateToGeneration(this.deps.state, binding, next.metadata);
      await saveSharedWorkspaceMetadata(fs, next.metadata);
      await saveSyncBinding(fs, next.binding);
    } finally {
      await this.start();
    }
  }

  /** The share's next key isn't to be had now. What may pass by itself is tried again. */
  waitForSharedKey(failure: unknown): void {
    const { binding } = this;
    const needsPerson = failure instanceof RecipientSharingError && failure.code !== "rotation-pending";
    if (!needsPerson && binding?.kind === "shared-workspace") this.startSharedLater(binding);
  }

  private async startTurn(turn: number): Promise<void> {
    const isCurrent = () => turn === this.turn;
    const { storage, session } = this.deps;
    const read = await readSyncBinding(storage.fs);
    if (!isCurrent()) return;
    if (read.kind === "error") return this.withoutRunner({ kind: "binding-error", code: read.code });
    this.binding = read.kind === "binding" ? read.binding : null;
    if (this.binding?.kind === "shared-workspace") return this.startShared(this.binding, isCurrent);
    if (!this.binding?.active) return this.withoutRunner({ kind: "personal" });
    const { binding } = this;
    const user = (await session.getSession().catch(() => null))?.userId ?? null;
    if (!isCurrent()) return;
    this.account = user;
    const { vaultId, serverUrl } = binding;
    if ((await this.readMeta())?.vaultId !== vaultId && (await this.isOwnFolder(binding))) {
      await this.remember({ vaultId, serverUrl, vaultName: null });
    }
    if (!isCurrent()) return;
    if (this.isAnothers(user)) return this.blockForAccount();
    await this.setWorkspace({ kind: "personal" });
    if (!isCurrent()) return;
    // A binding that came along with its folder, maybe from a stranger, must not get at the vault by itself.
    if (this.meta?.vaultId !== vaultId) {
      await this.forgetRunner();
      return this.setStatus({ ...AT_REST, reason: "missing-key" });
    }
    if (serverUrl !== this.serverUrl) {
      await this.forgetRunner();
      const other = this.serverUrl === "" ? "no account server is set" : `Quimbel is set to ${this.serverUrl}`;
      const error = `This folder syncs with a vault on ${serverUrl}, but ${other}.`;
      return this.setStatus({ kind: "error", error, errorCode: "other-server" });
    }
    const localStateId = await this.localStateIdOf(binding);
    if (!isCurrent()) return;
    await this.takeRunner({ vaultId, localStateId, workspace: null });
    if (!isCurrent()) return;
    if (user === null) return this.setStatus({ ...AT_REST, reason: "signed-out" });
    await this.runRunner(isCurrent);
  }

  /** Folders of somebody else. What may be done in them the server says, if it can be asked. */
  private async startShared(bound: SharedWorkspaceBinding, isCurrent: () => boolean): Promise<void> {
    const { storage, state, secrets, session, client } = this.deps;
    const { shareSpaceId } = bound;
    this.account = (await session.getSession().catch(() => null))?.userId ?? null;
    // As with a vault, a binding that came along with its folder gets at nothing by itself.
    const isKnown = (await this.readMeta())?.vaultId === shareSpaceId;
    if (!isCurrent()) return;
    if (!bound.active || !isKnown) return this.withoutShared(bound, bound.active ? "unknown-folder" : "inactive");
    const ports = { fs: storage.fs, state, secrets, session, shares: client.shares };
    const { serverUrl } = this;
    const result = await authorizeSharedWorkspace(ports, { ...bound, serverUrl });
    if (!isCurrent()) return;
    // A server may have got another address. It is the same one if it knows this account in this very share.
    const isRightServer = bound.serverUrl === serverUrl || isSaidByServer(result);
    if (!isRightServer) return this.withoutShared(bound, "authorization-error");
    if (result.kind === "blocked") return this.withoutShared(bound, result.state);
    this.sharedRetryMs = SHARED_RETRY_MS;
    const { binding, metadata, authorization } = result;
    // The folders may be others by now, so that a runner is never used again.
    await this.forgetRunner();
    this.setStatus(AT_REST);
    await this.showShared(binding, sharedStatus(binding, "running", authorization), metadata);
    const onOutdated = () => this.startSharedLater(binding);
    const { localStateId } = binding;
    await this.takeRunner({ vaultId: shareSpaceId, localStateId, workspace: { binding, metadata, onOutdated } });
    if (isCurrent()) await this.runRunner(isCurrent);
  }

  /** The server lets nobody in now, or only with another key. It says why when it is asked. */
  private startSharedLater({ shareSpaceId }: SharedWorkspaceBinding): void {
    clearTimeout(this.sharedRetry);
    this.sharedRetry = setTimeout(() => {
      if (this.binding?.kind !== "shared-workspace" || this.binding.shareSpaceId !== shareSpaceId) return;
      this.start().catch((error: unknown) => console.warn("[sync]", error));
    }, this.sharedRetryMs);
    this.sharedRetryMs = Math.min(2 * this.sharedRetryMs, LONGEST_SHARED_RETRY_MS);
  }

  /** The folders can be looked at. */
  private async withoutShared(binding: SharedWorkspaceBinding, state: SharedWorkspaceState): Promise<void> {
    const { workspace } = this;
    // Somebody may be writing there. Their last letters are to be in the file, too, before it can only be read.
    if (workspace.kind === "shared-workspace" && workspace.state === "running" && isOver(state)) await this.holdNotes();
    await this.forgetRunner();
    const metadata = await readSharedWorkspaceMetadata(this.deps.storage.fs, binding);
    this.setStatus({ ...AT_REST, reason: state });
    await this.showShared(binding, sharedStatus(binding, state, "remembered"), metadata);
    // The owner's device is about to end it.
    if (state === "rotation-pending") this.startSharedLater(binding);
  }

  private async showShared(
    binding: SharedWorkspaceBinding,
    status: SharedStatus,
    metadata: SharedWorkspaceMetadata | null,
  ): Promise<void> {
    this.binding = binding;
    await this.setWorkspace(status, metadata && sharedPolicy(binding, status, metadata));
  }

  private async readMeta(): Promise<SyncMeta | null> {
    const { device, folderKey } = this.deps;
    this.meta = await readSyncMeta(device, folderKey);
    return this.meta;
  }

  private async remember(meta: SyncMeta | null): Promise<void> {
    const { device, folderKey } = this.deps;
    await writeSyncMeta(device, folderKey, meta);
    this.meta = meta;
  }

  /** The device may know the folder under another key than before, as after a move. Its mark still tells. */
  private async isOwnFolder({ localStateId }: PersonalSyncBinding): Promise<boolean> {
    if (!localStateId) return false;
    const { storage, state } = this.deps;
    return new FolderRecords({ fs: storage.fs, state, localStateId, onStrangeFolder() {} }).haveMarked();
  }

  private async runRunner(isCurrent: () => boolean): Promise<void> {
    const { runner } = this.inUse!;
    if (this.isSuspended) await runner.suspendForAppBackground();
    await runner.start();
    if (!isCurrent()) return;
    this.deps.data.attachSyncClient(writeHookOf(runner));
    void this.learnFromAccount();
  }

  /** Bindings of earlier versions name no records: theirs begin now. */
  private async localStateIdOf(binding: PersonalSyncBinding): Promise<string> {
    const { state, storage } = this.deps;
    if (binding.localStateId)
      return (await resolveLocalStateId(state, binding.vaultId, binding.localStateId)).localStateId;
    const localStateId = await createLocalStateId(state);
    this.binding = await savePersonalSyncBinding(storage.fs, { ...binding, localStateId });
    return localStateId;
  }

  private async takeRunner({
    vaultId,
    localStateId,
    workspace,
  }: Pick<SyncRunnerOptions, "vaultId" | "localStateId" | "workspace">): Promise<void> {
    if (this.inUse?.vaultId === vaultId && this.inUse.localStateId === localStateId) return;
    await this.forgetRunner();
    const { createRunner, ...rest } = this.deps;
    const takeNewLocalStateId = () => this.takeNewLocalStateId();
    const folder = { vaultId, localStateId, workspace, takeNewLocalStateId };
    const runner = createRunner({ ...rest, ...folder, serverUrl: this.serverUrl });
    const stopListening = runner.onStatusChange((status) => this.setStatus(status));
    this.inUse = { runner, vaultId, localStateId, stopListening };
  }

  private async takeNewLocalStateId(): Promise<string> {
    const { binding, inUse } = this;
    if (!binding?.active || !inUse) throw new Error("The folder doesn’t sync any more.");
    const localStateId = await createLocalStateId(this.deps.state);
    this.binding = await saveSyncBinding(this.deps.storage.fs, { ...binding, localStateId });
    this.inUse = { ...inUse, localStateId };
    return localStateId;
  }

  private async forgetRunner(): Promise<void> {
    const { inUse } = this;
    this.inUse = null;
    this.detach();
    inUse?.stopListening();
    await inUse?.runner.stop();
  }

  private async withoutRunner(workspace: WorkspaceSyncStatus): Promise<void> {
    if (workspace.kind === "binding-error") this.binding = null;
    await this.forgetRunner();
    await this.remember(null);
    await this.setWorkspace(workspace);
    this.setStatus(AT_REST);
  }

  private detach(): void {
    try {
      this.deps.data.attachSyncClient(null);
    } catch {
      // The data layer may have ended before.
    }
  }

  /** Only of a folder that this device knows: nobody has to sign out because of what a stranger wrote. */
  private isAnothers(user: string | null): boolean {
    const { binding, meta } = this;
    if (binding?.kind !== "personal" || !binding.active || meta?.vaultId !== binding.vaultId) return false;
    return user !== null && binding.accountUserId !== undefined && binding.accountUserId !== user;
  }

  /** Somebody else is signed in. What is typed now would be theirs to see. */
  private async blockForAccount(): Promise<void> {
    const vaultId = this.currentVaultId();
    if (vaultId === null || this.workspace.kind === "vault-account-mismatch") return;
    await this.holdNotes();
    await this.forgetRunner();
    this.setStatus(AT_REST);
    await this.setWorkspace({ kind: "vault-account-mismatch", vaultId });
  }

  /** Until it is known what may be done with them. What was typed is on the disk then. */
  private async holdNotes(): Promise<void> {
    this.heldInput ??= await this.deps.holdInput().catch((error: unknown) => {
      console.warn("[sync] the notes could not be held", error);
      return null;
    });
  }

  private async followAccount(): Promise<void> {
    const user = (await this.deps.session.getSession().catch(() => null))?.userId ?? null;
    if (user === this.account) return;
    this.account = user;
    if (this.binding?.kind === "shared-workspace") {
      await this.stop();
      return this.start();
    }
    if (this.isAnothers(user)) return this.blockForAccount();
    if (this.currentVaultId() === null) return;
    await this.stop();
    if (user !== null) return this.start();
    await this.setWorkspace({ kind: "personal" });
    this.setStatus({ ...AT_REST, reason: "signed-out" });
  }

  /** Asks whose vault it is, and how it is called by now. Without an answer all stays as it was. */
  async learnFromAccount(): Promise<void> {
    try {
      await this.askForVault();
    } catch (error) {
      if (!isAccountError(error, "AccountTransportError"))
        console.warn("[sync] the vault could not be asked for", error);
    }
  }

  private async askForVault(): Promise<void> {
    const { session, client, storage } = this.deps;
    const { binding, account, meta } = this;
    if (binding?.kind !== "personal" || !meta) return;
    const vaults = await session.withSession((token) => client.listVaults(token));
    const vault = vaults.find(({ vaultId }) => vaultId === binding.vaultId);
    if (!vault || this.binding !== binding || this.account !== account || account === null) return;
    if (binding.accountUserId && vault.name === meta.vaultName) return;
    await this.remember({ ...meta, vaultName: vault.name });
    if (!binding.accountUserId) {
      this.binding = await savePersonalSyncBinding(storage.fs, { ...binding, accountUserId: account });
    }
    this.tellWorkspace();
  }

  private setStatus(status: SyncStatus): void {
    const isOther = editedIn(status) !== editedIn(this.syncStatus);
    this.syncStatus = status;
    if (isOther) this.publish();
    for (const listener of [...this.statusListeners]) listener(status);
  }

  private async setWorkspace(workspace: WorkspaceSyncStatus, policy: WorkspacePolicy | null = null): Promise<void> {
    this.workspace = workspace;
    this.publish();
    if (policy) this.deps.data.setWorkspacePolicy(policy);
    if (workspace.kind !== "vault-account-mismatch") {
      const { heldInput } = this;
      this.heldInput = null;
      await heldInput?.resume();
    }
    this.tellWorkspace();
  }

  /** Says what may be done with the files: another window may have them to itself. */
  private publish(): void {
    const { workspace, syncStatus, deps } = this;
    const owner = editedIn(syncStatus);
    if (this.binding?.kind === "shared-workspace" && workspace.kind === "shared-workspace") {
      deps.publishWorkspace(sharedContext(this.binding, workspace, owner));
      return;
    }
    deps.publishWorkspace(
      workspace.kind === "binding-error"
        ? unavailableWorkspace(workspace.code)
        : { kind: "personal", ...(owner !== undefined && { editedIn: owner }) },
    );
  }

  private tellWorkspace(): void {
    for (const listener of [...this.workspaceListeners]) listener(this.workspace);
  }
}

/** Names the window that has the vault to itself, if it is another one. */
function editedIn(status: SyncStatus): string | undefined {
  return status.kind === "observer" ? status.ownerLabel.trim() || "another window" : undefined;
}
