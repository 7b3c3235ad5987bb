import type { SyncStateStore } from "../records/state-store";
import { carryRoot } from "./carry-state";

const GENERATION = "generation";
const STAGED = "staged";

/**
 * What this device knows of a folder that the owner shares, under each of the share's keys. It belongs to one copy of the
 * vault: in one that was restored, whatever came after the backup would count as deleted.
 */
export class OwnedShareRecords {
  private readonly share: string;

  constructor(
    private readonly state: SyncStateStore,
    localStateId: string,
    shareSpaceId: string,
  ) {
    this.share = `owned-share:${localStateId}:${shareSpaceId}`;
  }

  /** What the names of a generation's records begin with. */
  scopeOf(keyGeneration: number): string {
    return `${this.share}:${keyGeneration}`;
  }

  /** All files of the share have gone out from here under a key: what is known of them holds. */
  markStaged(keyGeneration: number): Promise<void> {
    return this.state.write(this.scopeOf(keyGeneration), new Map([[STAGED, true]]));
  }

  /**
   * Takes what is known along to the share's present key, if another device of the owner has made that. Files that were
   * deleted or moved meanwhile would come back otherwise, as if they were new.
   */
  async takeUp(keyGeneration: number, roots: readonly string[]): Promise<void> {
    const { state, share } = this;
    const last = await state.get(share, GENERATION);
    if (last === keyGeneration) return;
    const scope = this.scopeOf(keyGeneration);
    if (typeof last === "number" && (await state.get(scope, STAGED)) !== true) {
      for (const root of roots) await carryRoot(state, `${this.scopeOf(last)}:${root}`, `${scope}:${root}`);
    }
    await state.write(share, new Map([[GENERATION, keyGeneration]]));
  }
}
