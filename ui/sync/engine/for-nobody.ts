import { WriteQueues } from "../../../shared/write-queues";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SyncRemote } from "./remote";

export interface ForNobodyPorts {
  readonly state: SyncStateStore;
  /** Of the folder's records. */
  readonly scope: string;
  readonly remote: Pick<SyncRemote, "isForNobody">;
  /** Has the whole folder looked at. */
  lookAtAll(): Promise<void>;
}

/** Whatever changes, or only files that the others don't have, and what is gone. */
type Extent = "all" | "new-files";

/**
 * What is for nobody else that changes here: all of it while this device may only read, and from then on until it has seen
 * whatever was done before it was told, or while it wasn't running.
 */
export class ForNobody {
  private open: Extent | null = null;
  /** What the next start finds. */
  private stored: Extent | null = null;
  private readonly writes = new WriteQueues();
  private isLookedAt = false;
  /** What this device's storage didn't give then. */
  private unread = new Set<string>();

  constructor(private readonly ports: ForNobodyPorts) {}

  /** Whether there is anything like that now. */
  get holds(): boolean {
    return this.extent !== null;
  }

  private get extent(): Extent | null {
    return this.ports.remote.isForNobody ? "all" : this.open;
  }

  /** Whether a change at a path is for nobody else. What the owner's other devices have there is no new file. */
  covers(
    path: string,
    entry: Pick<ManifestEntry, "serverRevId" | "path" | "isOwn"> | undefined,
    isKnownElsewhere = false,
  ): boolean {
    if (this.extent === "all" || this.unread.has(path)) return true;
    const isSeen = entry?.path != null && !entry.isOwn;
    return this.holds && entry?.serverRevId == null && !isSeen && !isKnownElsewhere;
  }

  /** Whether it concerns nobody else that a file is gone. */
  coversLoss(path: string | null): boolean {
    return this.holds || (path !== null && this.unread.has(path));
  }

  /** What is done there from now on counts like everything else. */
  seen(path: string | null): void {
    if (!this.holds && path !== null) this.unread.delete(path);
  }

  /** Sync has moved a file away, which may still have to be read. */
  follow(from: string, to: string): void {
    if (this.unread.delete(from)) this.unread.add(to);
  }

  async load(): Promise<void> {
    const { state, scope, remote } = this.ports;
    const known = await state.get(scope, STATE_KEYS.forNobody);
    if (known === "all" || known === "new-files") {
      this.stored = known;
      this.open ??= known;
    }
    if (remote.isForNobody) await this.begin();
  }

  /** From now on this device may only read. */
  async begin(): Promise<void> {
    this.open = "all";
    this.isLookedAt = false;
    if (this.isToBeStored) await this.store();
  }

  /** This device may send, and has seen all that it was told of, but for these files. */
  async end(unread: Iterable<string>): Promise<void> {
    const { lookAtAll } = this.ports;
    if (!this.isLookedAt) {
      this.isLookedAt = true;
      try {
        return await lookAtAll();
      } catch (error) {
        this.isLookedAt = false;
        throw error;
      }
    }
    this.unread = new Set(unread);
    // First, since it may begin again while that is stored.
    this.open = null;
    if (this.isToBeStored) await this.store();
  }

  /** Whether the next start would take what was for nobody for own changes, or the other way round. */
  get isToBeStored(): boolean {
    return this.stored !== this.lasting;
  }

  /** Nobody waits for what can't be read. It may be seen only after the next start. */
  private get lasting(): Extent | null {
    return this.open ?? (this.unread.size > 0 ? this.stored : null);
  }

  /** Again, if the storage fails. What held before must not be written after what holds now. */
  store(): Promise<void> {
    return this.writes.run(STATE_KEYS.forNobody, async () => {
      if (this.isToBeStored) await this.storeNow();
    });
  }

  private async storeNow(): Promise<void> {
    const { state, scope } = this.ports;
    const { lasting } = this;
    await state.write(scope, new Map([[STATE_KEYS.forNobody, lasting ?? undefined]]));
    this.stored = lasting;
  }
}

/** Whatever differs here by the next start stays here, as far as `extent` says. `scope` is that of the folder's records. */
export function rememberForNobody(state: SyncStateStore, scope: string, extent: Extent): Promise<void> {
  return state.write(scope, new Map([[STATE_KEYS.forNobody, extent]]));
}
