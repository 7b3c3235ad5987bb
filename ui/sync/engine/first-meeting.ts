import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";

/**
 * Whether somebody has just connected a folder with files of its own, and not all has come yet that the server has. Until
 * then, two files of one name may never have been one.
 */
export class FirstMeeting {
  isOpen = false;

  constructor(
    private readonly state: SyncStateStore,
    /** Of the folder's records. */
    private readonly scope: string,
  ) {}

  async load(): Promise<void> {
    this.isOpen = (await this.state.get(this.scope, STATE_KEYS.meeting)) === true;
  }

  async end(): Promise<void> {
    if (!this.isOpen) return;
    await this.state.write(this.scope, new Map([[STATE_KEYS.meeting, undefined]]));
    this.isOpen = false;
  }
}
