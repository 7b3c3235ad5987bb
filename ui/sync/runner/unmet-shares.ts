import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";
import { rememberForNobody } from "../engine/for-nobody";
import type { OwnedShareRecords } from "../share/owned-state";

const KEY = "unmet-shares";

/**
 * The shared folders that a vault had when somebody connected this folder with it, until this device has opened them. What
 * lay in them here before goes to nobody else by itself.
 */
export class UnmetShares {
  constructor(
    private readonly state: SyncStateStore,
    private readonly localStateId: string,
  ) {}

  /** Whether nobody knows yet which there are. */
  async areComing(): Promise<boolean> {
    return (await this.state.get(this.localStateId, STATE_KEYS.meeting)) === true;
  }

  /** To be called before anything leaves. */
  remember(shareSpaceIds: readonly string[]): Promise<void> {
    return this.write(shareSpaceIds);
  }

  /** Before the folders of a share are opened whose present key is known. */
  async meet(shareSpaceId: string, records: OwnedShareRecords, keyGeneration: number, roots: readonly string[]) {
    const unmet = await this.read();
    if (!unmet.includes(shareSpaceId)) return;
    const scope = records.scopeOf(keyGeneration);
    for (const root of roots) await rememberForNobody(this.state, `${scope}:${root}`, "new-files");
    await this.write(unmet.filter((id) => id !== shareSpaceId));
  }

  private async read(): Promise<readonly string[]> {
    const known = await this.state.get(this.localStateId, KEY);
    return Array.isArray(known) ? known : [];
  }

  private write(unmet: readonly string[]): Promise<void> {
    return this.state.write(this.localStateId, new Map([[KEY, unmet.length > 0 ? unmet : undefined]]));
  }
}
