import type { SyncHandle } from "../records/sync/sync-handle";
import type { SyncStatus } from "../records/sync/sync-status";

/** How far the sync of the open folder has come, for work that would do harm with old data. */
export interface SyncReadiness {
  /** Whether it is known with what the folder syncs. A folder without an account is known, too. */
  readonly known: boolean;
  readonly syncConfigured: boolean;
  /** Whether everything that other devices had sent before has arrived. */
  readonly initialCatchUpComplete: boolean;
  readonly online: boolean;
}

const ONLINE: readonly SyncStatus["kind"][] = ["online", "syncing"];

export class SyncReadinessSource {
  private isKnown = false;
  private hasCaughtUp = false;
  private turn = 0;

  constructor(
    private readonly sync: Pick<SyncHandle, "start" | "status" | "onStatusChange" | "currentVaultId">,
    private readonly changed: () => void,
  ) {
    sync.onStatusChange(({ kind }) => {
      this.hasCaughtUp ||= kind === "online";
      changed();
    });
  }

  /** To be called whenever another folder is open. */
  async folderOpened(): Promise<void> {
    this.turn += 1;
    const { turn } = this;
    this.isKnown = false;
    this.hasCaughtUp = false;
    // What keeps it from starting is told where sync is set up.
    await this.sync.start().catch(() => undefined);
    if (turn !== this.turn) return;
    this.isKnown = true;
    this.hasCaughtUp ||= this.sync.status().kind === "online";
    this.changed();
  }

  get(): SyncReadiness {
    const { kind } = this.sync.status();
    return {
      known: this.isKnown,
      // What can't start may not know its vault yet.
      syncConfigured: this.sync.currentVaultId() !== null || kind === "error",
      initialCatchUpComplete: this.hasCaughtUp,
      online: ONLINE.includes(kind),
    };
  }
}
