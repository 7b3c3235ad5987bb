import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SyncRemote } from "./remote";

/**
 * Whether what changes here is for nobody else: while this device may only read, and from then on until it has seen
 * whatever was done while it wasn't running.
 */
export class ForNobody {
  /** As this device remembers it. */
  private isOpen = false;

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly remote: Pick<SyncRemote, "isForNobody">,
  ) {}

  get holds(): boolean {
    return this.isOpen || this.remote.isForNobody;
  }

  async load(): Promise<void> {
    this.isOpen = await hasUnseenChanges(this.state, this.scope);
    if (this.remote.isForNobody && !this.isOpen) await rememberUnseenChanges(this.state, this.scope);
    this.isOpen ||= this.remote.isForNobody;
  }

  /** All is seen, and this device may send. */
  async end(): Promise<void> {
    await this.state.write(this.scope, new Map([[STATE_KEYS.forNobody, undefined]]));
    this.isOpen = false;
  }
}

async function hasUnseenChanges(state: SyncStateStore, scope: string): Promise<boolean> {
  return (await state.get(scope, STATE_KEYS.forNobody)) === true;
}

/** Whatever differs here from what the others have by the next start stays here. `scope` is that of the folder's records. */
export function rememberUnseenChanges(state: SyncStateStore, scope: string): Promise<void> {
  return state.write(scope, new Map([[STATE_KEYS.forNobody, true]]));
}
