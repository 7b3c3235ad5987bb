import type { IVaultFs } from "../../shared/fs/types";
import { Slot } from "../../shared/slot";
import type { SharedWorkspaceSummary } from "../records/sync/shared-workspace";
import type { WorkspaceSyncStatus } from "../records/sync/sync-handle";
import type { SyncController } from "./runner/sync-controller";

/** What imports events of other calendars into the folder that a controller syncs. */
export interface WindowCalendars {
  readonly manager: { start(): Promise<void>; stop(): Promise<void> };
  dispose(): Promise<void>;
}

/** The account of this device, and what syncs the open folder. */
export interface SyncEntry {
  /** Makes the folder that is being opened one to look at, if nobody can tell whose it is. */
  publishFolderWorkspace(fs: IVaultFs): Promise<void>;
  openFolderController(): Promise<SyncController>;
  openWindowCalendars(controller: SyncController): WindowCalendars;
  /** Tells from now on what others offer to share with the account of this device. */
  followOffers(): void;
}

export interface SharingEntry {
  /** Shows what others share with the account of this device. */
  showSharedWithMe(): void;
  /** Shows who has a folder, and lets others in. */
  shareFolder(folder: string): Promise<void>;
}

export interface OpenShareEntry {
  /** Whose folder the window shows, and how things stand with it; null where nobody can tell. */
  describeOpenShare(
    status: Extract<WorkspaceSyncStatus, { readonly kind: "shared-workspace" }>,
    isOffline: boolean,
  ): Promise<SharedWorkspaceSummary | null>;
}

/** What of sync lies above the window's frame. Each part is loaded by the first who needs it. */
export interface SyncScreens {
  loadSync(): Promise<SyncEntry>;
  loadSharing(): Promise<SharingEntry>;
  loadOpenShare(): Promise<OpenShareEntry>;
}

const provided = new Slot<SyncScreens>();

/** To be called before a vault opens. */
export function provideSyncScreens(screens: SyncScreens): void {
  provided.put(screens);
}

export function syncScreens(): SyncScreens {
  if (!provided.current) throw new Error("This window has no sync.");
  return provided.current;
}
