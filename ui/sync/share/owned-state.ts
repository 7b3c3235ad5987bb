import { wasSetBack } from "../../../shared/account/share-records";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SyncStateStore } from "../../records/sync/state-store";
import { isManifestEntry } from "../safety/manifest-entry";
import { carryRoot, nothingOf } from "./carry-state";
import { ShareCursor } from "./share-cursor";
import { stageShareState } from "./stage-state";

const GENERATION = "generation";
const STAGING = "staging";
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

  /**
   * Has all files of the share go out from here under its next key, whose SHA-256 tells it from another one of that number.
   * Where that was cut short it goes on: to records that begin anew, what went out before would be somebody else's, and
   * meet what was changed or deleted here since.
   */
  async beginStaging(
    present: number,
    next: number,
    key: string,
    roots: readonly string[],
    isWithheld: (root: string, path: string) => boolean,
  ): Promise<void> {
    const { state } = this;
    const [from, to] = [this.scopeOf(present), this.scopeOf(next)];
    // Earlier versions of the application didn't note the key.
    if ([key, true].includes((await state.get(to, STAGING)) as string | true)) return;
    for (const root of roots) {
      await stageShareState(state, `${from}:${root}`, `${to}:${root}`, (path) => isWithheld(root, path));
    }
    await state.write(to, new Map([[STAGING, key]]));
  }

  /** All files of the share have gone out from here under a key: what is known of them holds. */
  markStaged(keyGeneration: number): Promise<void> {
    return this.state.write(this.scopeOf(keyGeneration), new Map([[STAGED, true]]));
  }

  /** The files of one of its folders that were here, as far as this device knows. */
  async *listFiles(root: string): AsyncGenerator<ManifestEntry, void, void> {
    for await (const [, entry] of this.state.entries(await this.scopeOfRoot(root), STATE_KEYS.file)) {
      if (isManifestEntry(entry) && entry.path !== null) yield entry;
    }
  }

  /** Where these lay in the folder. */
  async pathsIn(root: string): Promise<readonly string[]> {
    const paths: string[] = [];
    for await (const { path } of this.listFiles(root)) paths.push(path!);
    return paths;
  }

  /** The owner is asked whether all that a folder had here is to be deleted for everybody. */
  async leaveUndecided(root: string): Promise<void> {
    const files: string[] = [];
    for await (const { file } of this.listFiles(root)) files.push(file);
    await this.state.write(await this.scopeOfRoot(root), new Map([[STATE_KEYS.undecidedDeletions, files]]));
  }

  /** The folder is one that was never here: whatever others have of it comes anew. */
  async forget(root: string): Promise<void> {
    const { state } = this;
    const scope = await this.scopeOfRoot(root);
    await state.write(scope, await nothingOf(state, scope));
    await new ShareCursor(state, await this.lastScope(), []).forget();
  }

  private async lastScope(): Promise<string> {
    const last = await this.state.get(this.share, GENERATION);
    return this.scopeOf(typeof last === "number" ? last : 0);
  }

  private async scopeOfRoot(root: string): Promise<string> {
    return `${await this.lastScope()}:${root}`;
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
    // A server that was set back has a former key again: what was known under that is as old.
    const isFormer = typeof last === "number" && keyGeneration < last;
    if (isFormer) await new ShareCursor(state, scope, []).forget();
    if (typeof last === "number" && (isFormer || (await state.get(scope, STAGED)) !== true)) {
      const isSetBack = wasSetBack(last, keyGeneration);
      for (const root of roots) await carryRoot(state, `${this.scopeOf(last)}:${root}`, `${scope}:${root}`, isSetBack);
    }
    await state.write(share, new Map([[GENERATION, keyGeneration]]));
    // Another key may get this number once a server was set back.
    await state.write(scope, new Map([[STAGED, undefined]]));
  }
}
