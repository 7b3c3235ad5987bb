import { messageOf } from "../../shared/error-message";
import { isMissingEntryError } from "../../shared/fs/errors";
import type { IVaultFs } from "../../shared/fs/types";
import { SYNC_BINDING_PATH } from "../records/sync/binding-path";
import type { SyncHandle, WorkspaceSyncStatus } from "../records/sync/sync-handle";
import { notStarted, type SyncStatus } from "../records/sync/sync-status";
import { Waits } from "./engine/waits";
import type { SyncController } from "./runner/sync-controller";
import { syncScreens, type WindowCalendars } from "./sync-screens-port";
import { publishSyncState } from "./sync-status";

/** What keeps sync from starting, such as a full disk, may be over by then. */
const START_AGAIN_MS = 30_000;

/** Whoever asks what a folder syncs with goes on without an answer after that. */
const LONGEST_START_MS = 10_000;

/** Far more than a binding has. */
const MAX_BINDING_BYTES = 64 * 1024;
const OWN_FOLDER = /"kind"\s*:\s*"personal"/;

/** Null for a folder that syncs with nothing. */
async function readBinding(fs: Pick<IVaultFs, "readBounded">): Promise<string | null> {
  try {
    return new TextDecoder().decode(await fs.readBounded(SYNC_BINDING_PATH, MAX_BINDING_BYTES));
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    // What it holds is told later.
    if (error instanceof RangeError) return "";
    throw error;
  }
}

/**
 * Sync of this window. What does the work is loaded once a folder or a person asks for it: a vault without an account
 * has none of it.
 */
export class WindowSync implements SyncHandle {
  private readonly statusListeners = new Set<(status: SyncStatus) => void>();
  private readonly workspaceListeners = new Set<(status: WorkspaceSyncStatus) => void>();
  private controller: SyncController | null = null;
  private calendars: WindowCalendars | null = null;
  private opening: Promise<SyncController> | null = null;
  private isBound: Promise<boolean> = Promise.resolve(false);
  private ownerKnown: Promise<unknown> = Promise.resolve();
  /** Why there is no controller, although the folder wants one. */
  private failure: SyncStatus | null = null;
  private startingAgain: ReturnType<typeof setTimeout> | undefined;
  /** For what the open folder syncs with, which is known some time after its notes. */
  private readonly waits = new Waits();
  private isToStart = false;

  constructor(private readonly loadEntry = () => syncScreens().loadSync()) {}

  /**
   * Looks whether a folder is bound to an account, before anybody works in it: one whose binding can't be read is only
   * to be looked at.
   */
  openFolder(fs: IVaultFs): void {
    const old = this.forget();
    const binding = readBinding(fs);
    const isBound = (async () => {
      await old;
      if ((await binding) === null) {
        this.tell({ kind: "idle" });
        return false;
      }
      await (await this.loadEntry()).publishFolderWorkspace(fs);
      return true;
    })();
    this.isBound = isBound;
    this.isToStart = true;
    isBound
      .then((bound) => !bound && isBound === this.isBound && this.hasStarted())
      .catch((error: unknown) => console.warn("[sync] the folder’s binding could not be read", error));
    const isOwn = binding.then((text) => text === null || OWN_FOLDER.test(text));
    this.ownerKnown = isOwn.then((own) => own || isBound).catch(() => {});
  }

  /**
   * Settles once it is known whose folder this is: what others share isn't theirs to set up who open it. Nobody waits for
   * more than a small file in a folder of their own.
   */
  async whenOwnerKnown(): Promise<void> {
    await this.ownerKnown;
  }

  /** The controller of the open folder, for whoever wants to change what it syncs with. */
  ensureController(): Promise<SyncController> {
    if (this.opening) return this.opening;
    const opening = this.openController(() => this.opening === opening);
    this.opening = opening;
    opening.catch(() => {
      if (this.opening === opening) this.opening = null;
    });
    return opening;
  }

  async start(): Promise<void> {
    const { isBound } = this;
    if (!this.controller && !(await isBound)) return;
    try {
      await (await this.ensureController()).start();
    } catch (error) {
      if (isBound === this.isBound) this.startAgain(error);
      throw error;
    } finally {
      if (isBound === this.isBound) this.hasStarted();
    }
    void this.calendars?.manager.start();
  }

  async stop(): Promise<void> {
    clearTimeout(this.startingAgain);
    await this.calendars?.manager.stop();
    await this.controller?.stop();
  }

  async suspendForAppBackground(): Promise<void> {
    await this.calendars?.manager.stop();
    await this.controller?.suspendForAppBackground();
  }

  async resumeFromAppBackground(): Promise<void> {
    await this.controller?.resumeFromAppBackground();
    void this.calendars?.manager.start();
  }

  async flushLiveDocs(): Promise<void> {
    await this.controller?.flushLiveDocs();
  }

  /** Makes this window the one that may change the vault. */
  async claimVaultLock(): Promise<void> {
    await this.controller?.claimVaultLock();
  }

  /** Somebody has read that devices keep undoing each other's changes. */
  async dismissRewriteWarning(): Promise<void> {
    await this.controller?.dismissRewriteWarning();
  }

  status(): SyncStatus {
    return this.controller?.status() ?? this.failure ?? { kind: "idle" };
  }

  onStatusChange(listener: (status: SyncStatus) => void): () => void {
    this.statusListeners.add(listener);
    return () => this.statusListeners.delete(listener);
  }

  workspaceStatus(): WorkspaceSyncStatus {
    return this.controller?.workspaceStatus() ?? { kind: "personal" };
  }

  onWorkspaceStatusChange(listener: (status: WorkspaceSyncStatus) => void): () => void {
    this.workspaceListeners.add(listener);
    return () => this.workspaceListeners.delete(listener);
  }

  currentVaultId(): string | null {
    return this.controller?.currentVaultId() ?? null;
  }

  /** What the open folder syncs with. Null for one that only says so, but is new to this device. */
  syncedFolder(): ReturnType<SyncController["syncedFolder"]> {
    return this.controller?.syncedFolder() ?? null;
  }

  /** The same for whoever asks right after a start, which shows the notes first. */
  async whenSynced(): Promise<ReturnType<SyncController["syncedFolder"]>> {
    await this.waits.until(() => !this.isToStart || this.syncedFolder() !== null, LONGEST_START_MS);
    return this.syncedFolder();
  }

  async encryptVaultSecret(context: Uint8Array, plaintext: Uint8Array): Promise<Uint8Array> {
    return this.synced().encryptVaultSecret(context, plaintext);
  }

  async decryptVaultSecret(context: Uint8Array, sealed: Uint8Array): Promise<Uint8Array> {
    return this.synced().decryptVaultSecret(context, sealed);
  }

  /** Everything begins anew, as with another account server. */
  async restart(): Promise<void> {
    await this.forget();
    await this.start();
  }

  private startAgain(error: unknown): void {
    if (!this.controller) {
      this.failure = notStarted(messageOf(error));
      this.tell(this.failure);
    }
    clearTimeout(this.startingAgain);
    this.startingAgain = setTimeout(() => {
      this.start().catch((failure: unknown) => console.warn("[sync] it could not start yet", failure));
    }, START_AGAIN_MS);
  }

  private hasStarted(): void {
    this.isToStart = false;
    this.waits.changed();
  }

  private tell(status: SyncStatus): void {
    this.waits.changed();
    publishSyncState(status);
    for (const listener of [...this.statusListeners]) listener(status);
  }

  private synced(): SyncController {
    if (!this.controller) throw new Error("No synced vault is active");
    return this.controller;
  }

  private async openController(isCurrent: () => boolean): Promise<SyncController> {
    const { openFolderController, openWindowCalendars } = await this.loadEntry();
    const controller = await openFolderController();
    if (!isCurrent()) {
      await controller.dispose();
      throw new Error("Another folder was opened meanwhile.");
    }
    this.controller = controller;
    this.calendars = openWindowCalendars(controller);
    controller.onStatusChange((status) => this.tell(status));
    controller.onWorkspaceStatusChange((status) => {
      for (const listener of [...this.workspaceListeners]) listener(status);
    });
    return controller;
  }

  /** What the folder has on this device stays: it may be opened again. */
  private async forget(): Promise<void> {
    const { controller, calendars } = this;
    clearTimeout(this.startingAgain);
    this.failure = null;
    this.controller = null;
    this.calendars = null;
    this.opening = null;
    await calendars?.dispose();
    await controller?.dispose();
  }
}

const windowSync = new WindowSync();

export function getGlobalSyncHandle(): WindowSync {
  return windowSync;
}
