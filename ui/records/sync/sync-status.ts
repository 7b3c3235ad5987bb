import type { OutboxBlockedReason } from "./outbox";
import type { ShareRefusal } from "./share-refusals";

/** A file whose two versions could not be merged. */
export interface SyncConflictSummary {
  readonly path: string;
  readonly conflictId?: string;
  /** Where the report of the conflict lies. */
  readonly createdPath?: string;
  /** The other version is of somebody with whom the file is shared. */
  readonly isShared?: true;
  readonly reviewRequired?: boolean;
  /**
   * Only these values were changed on both sides, such as a note's property: names from the outside in. The file has those
   * of the others and goes on syncing, and the person is asked which ones they meant.
   */
  readonly values?: readonly (readonly string[])[];
  /** Both versions stand in the note's text, where the person chooses. The note goes on syncing. */
  readonly isInText?: true;
}

export interface SyncRewriteWarning {
  readonly revisionCount: number;
  readonly uniquePathCount: number;
  readonly uniqueSourceCount: number;
}

/** The problem of a change of others for which this device has no room. */
export const DISK_FULL = "disk-full";
/** Why a revision waits that somebody has to agree to first: guests of a shared folder have brought very much. */
export const MANY_GUEST_FILES = "many-guest-files";

/** How sync goes with a folder that the owner of the open vault shares. */
export type ShareHealth =
  | "online"
  | "syncing"
  | "offline"
  | "replacing-key"
  | "needs-password"
  | "paused"
  | "no-room"
  | "key-refused"
  /** Another folder lies in it that is shared, too. */
  | "around-another"
  /** Somebody who was invited has another key by now, which the owner has yet to confirm. */
  | "invitation-waits"
  | "folder-gone"
  | "error";

/** What a status of any kind may tell besides. */
interface SyncStatusDetails {
  readonly conflictCount?: number;
  readonly conflicts?: readonly SyncConflictSummary[];
  readonly recovery?: {
    readonly required: boolean;
    readonly running?: boolean;
    readonly reason?: string;
    readonly paths?: readonly string[];
  };
  readonly repair?: {
    readonly needed: boolean;
    readonly running: boolean;
    readonly reason?: string;
    readonly paths?: readonly string[];
    readonly lastError?: unknown;
  };
  /** Changes of others that can't be used here. The rest goes on without them. */
  readonly quarantinedRevisions?: readonly { readonly path: string; readonly problem: string }[];
  /** Files here that aren't sent, since other devices can't store their names. */
  readonly nonPortablePaths?: readonly string[];
  /** Files of others that this device can't store under their names. */
  readonly unrepresentablePaths?: readonly string[];
  /** Files of others that aren't here, since other files here have their names. */
  readonly takenNames?: readonly string[];
  /** Files here that aren't sent, since this device can't read them. */
  readonly unreadablePaths?: readonly string[];
  /** Files that don't go to the people with whom their folder is shared. */
  readonly withheldFiles?: readonly { readonly path: string; readonly reason: ShareRefusal }[];
  /** Somebody else shares the open folder: what doesn't go to the others there is nowhere else. */
  readonly isOthersFolder?: true;
  /** Files that were changed here, where nobody can change them for the others. */
  readonly changedHere?: readonly string[];
  /** Files that the server doesn't take. */
  readonly blockedUploads?: readonly { readonly path: string; readonly reason: OutboxBlockedReason }[];
  /** Long files that don't get to the server, however often they are sent. */
  readonly stuckUploads?: readonly string[];
  /** How many more files wait for room on the server, behind those. */
  readonly waitingForRoom?: number;
  /** Files that were changed here, and stay here until a change of another device can be used. */
  readonly heldBack?: readonly string[];
  /** How many files are gone here, and stay elsewhere until somebody decides. */
  readonly undecidedDeletions?: number;
  /** How many files were deleted elsewhere, and stay here until somebody decides. */
  readonly undecidedLeftovers?: number;
  /** This device has no room for what sync has to remember. Nothing goes on until there is some. */
  readonly isOutOfRoom?: true;
  readonly safetyCopyWarning?: { readonly count: number };
  readonly rewriteWarning?: SyncRewriteWarning;
  /** Of each share of the vault, by its id. */
  readonly shares?: Readonly<Record<string, ShareHealth>>;
}

export interface RemoteSyncProgress {
  readonly total: number;
  readonly completed: number;
  readonly remaining: number;
  readonly applied?: number;
  readonly skipped?: number;
  readonly conflicts?: number;
}

export interface LocalSyncProgress {
  readonly total: number;
  readonly completed: number;
  readonly remaining: number;
  readonly queued?: number;
  readonly inFlight?: number;
  readonly retrying?: number;
  readonly blocked?: number;
}

/** What sync does one after the other until it can take in and send changes. */
export type StartPhase =
  | "loading-key"
  | "loading-manifest"
  | "recovering-changes"
  | "restoring-queue"
  | "checking-local"
  | "preparing-uploads"
  | "connecting";

export interface StartProgress {
  readonly phase: StartPhase;
  readonly completed?: number;
  readonly total?: number;
}

export interface SyncStartup extends StartProgress {
  readonly startedAt: number;
}

/** The phase in which files are read to find out which of them have to leave. */
export const READING_PHASE = "reading-local";

/** What sync is doing now. Without an account it is "idle" for good. */
export type SyncStatus = SyncStatusDetails &
  (
    | { readonly kind: "idle"; readonly reason?: string }
    | { readonly kind: "initializing"; readonly startup?: SyncStartup }
    | { readonly kind: "scanning"; readonly scanned: number }
    | {
        readonly kind: "syncing";
        readonly pendingLocal: number;
        readonly pendingRemote: number;
        readonly progress?: {
          readonly phase: string;
          readonly remote?: RemoteSyncProgress;
          readonly local?: LocalSyncProgress;
        };
      }
    | { readonly kind: "online" }
    | { readonly kind: "offline"; readonly since: number }
    | {
        readonly kind: "storage-unavailable";
        readonly reason: string;
        readonly since: number;
        readonly pendingLocal: number;
      }
    | { readonly kind: "observer"; readonly ownerId: string; readonly ownerLabel: string }
    | {
        readonly kind: "error";
        readonly error: string;
        readonly errorCode?: string;
        readonly errorDetail?: unknown;
        readonly preimageRecovery?: unknown;
      }
  );

const BEHIND: readonly ShareHealth[] = ["offline", "replacing-key", "error"];

/**
 * Whether all is in sync but a folder that the owner shares, which has no line or no key just now. Nobody looks at its files
 * then, so that nothing else tells what waits there.
 */
export function hasShareBehind({ kind, shares = {} }: SyncStatus): boolean {
  return kind === "online" && Object.values(shares).some((health) => BEHIND.includes(health));
}

const told = globalThis as { __quimbelLastSyncStateDetail?: SyncStatus };

/** What sync of this window told last; null before it has told anything. */
export function lastSyncStatus(): SyncStatus | null {
  return told.__quimbelLastSyncStateDetail ?? null;
}

export function keepSyncStatus(status: SyncStatus): void {
  told.__quimbelLastSyncStateDetail = status;
}

/** Something that sync has to know can't be read, or can't be stored. */
export function notStarted(reason: string): SyncStatus {
  const error = `Sync doesn’t work on this device now. What you write stays here until it does. The reason: ${reason}`;
  return { kind: "error", error, errorCode: "startup-failed" };
}
