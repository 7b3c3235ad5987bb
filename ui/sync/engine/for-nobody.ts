import { STATE_KEYS } from "../../records/sync/constants";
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

/**
 * Whether what changes here is for nobody else: while this device may only read, and from then on until it has seen
 * whatever was done before it was told, or while it wasn't running.
 */
export class ForNobody {
  /** As this device remembers it. */
  private isOpen = false;
  private isLookedAt = false;
  /** What this device's storage didn't give then. */
  private unread = new Set<string>();

  constructor(private readonly ports: ForNobodyPorts) {}

  get holds(): boolean {
    return this.isOpen || this.ports.remote.isForNobody;
  }

  /** The same for what lies at a path. */
  holdsAt(path: string): boolean {
    return this.holds || this.unread.has(path);
  }

  /** What is done there from now on counts like everything else. */
  seen(path: string): void {
    if (!this.holds) this.unread.delete(path);
  }

  async load(): Promise<void> {
    const { state, scope, remote } = this.ports;
    this.isOpen ||= (await state.get(scope, STATE_KEYS.forNobody)) === true;
    if (remote.isForNobody) await this.begin();
  }

  /** From now on this device may only read. */
  async begin(): Promise<void> {
    const { state, scope } = this.ports;
    const wasOpen = this.isOpen;
    this.isOpen = true;
    this.isLookedAt = false;
    if (!wasOpen) await rememberUnseenChanges(state, scope);
  }

  /** This device may send, and has seen all that it was told of, but for these files. */
  async end(unread: Iterable<string>): Promise<void> {
    const { state, scope, lookAtAll } = this.ports;
    if (!this.isLookedAt) {
      this.isLookedAt = true;
      return lookAtAll();
    }
    this.unread = new Set(unread);
    // First, since it may begin again while that is stored.
    this.isOpen = false;
    // Nobody waits for what can't be read. It may be seen only after the next start.
    if (this.unread.size === 0) await state.write(scope, new Map([[STATE_KEYS.forNobody, undefined]]));
  }
}

/** Whatever differs here from what the others have by the next start stays here. `scope` is that of the folder's records. */
export function rememberUnseenChanges(state: SyncStateStore, scope: string): Promise<void> {
  return state.write(scope, new Map([[STATE_KEYS.forNobody, true]]));
}
