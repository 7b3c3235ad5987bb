/*
 * Holds in memory which files of the open vault stand at the top and which have a rank, and offers
 * both to the notes list as two small stores. `open` picks the vault to follow, and each change
 * that vault reports makes `refresh` read both sets again and call the listeners. A move goes the
 * other way: it works out new ranks and writes them to the vault, while the maps here wait for the
 * next `refresh`. Rows, ids and stored targets meet through `targetKey`, so they compare as equal
 * strings.
 */
import type { PlacementTarget } from "../../../records/navigation/placements";
import type { ViewRow } from "../../../results/contract/columns";
import type { ManualRanksStore, TopFilesStore } from "../../../results/contract/options";
import type { FileRank, RankedPlacements } from "../../../vault/data-layer/operations/views";
import { targetKey } from "../../../vault/data-layer/settings/placement-document";
import { pathOfFileKey } from "../../../vault/index/path-rules";
import { ranksBetween } from "./ranks";

export interface RankedVault {
  getFilePlacements(): Promise<RankedPlacements>;
  onFilePlacementsChange(listener: () => void): () => void;
  setFileRanks(entries: readonly FileRank[]): Promise<number>;
}

/** The places that people have given files, as the notes list shows them: at the top, or in an order of their own. */
export class ListPlacements {
  private tops: ReadonlySet<string> = new Set();
  private ranks: ReadonlyMap<string, string> = new Map();
  private vault: RankedVault | null = null;
  private readonly listeners = new Set<() => void>();
  private stopFollowing = () => {};

  /** Follows another vault, or none. */
  open(vault: RankedVault | null): void {
    this.stopFollowing();
    this.vault = vault;
    // The places of the vault before are dropped at once, so none of them shows while the new
    // vault is still being read.
    this.tops = new Set();
    this.ranks = new Map();
    this.stopFollowing = vault?.onFilePlacementsChange(() => void this.refresh()) ?? (() => {});
    void this.refresh();
  }

  readonly topFiles: TopFilesStore = {
    isAtTop: (row) => this.tops.has(keyOfRow(row)),
    subscribe: (listener) => this.subscribe(listener),
  };

  readonly manualRanks: ManualRanksStore = {
    rankOf: (row) => this.ranks.get(keyOfRow(row)) ?? null,
    subscribe: (listener) => this.subscribe(listener),
    move: (movingIds, orderedIds, index) => this.move(movingIds, orderedIds, index),
  };

  private subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private async refresh(): Promise<void> {
    const { vault } = this;
    if (!vault) return;
    try {
      const { tops, ranks } = await vault.getFilePlacements();
      // Another vault may have been opened during the wait, and a late answer must not overwrite
      // its places.
      if (vault !== this.vault) return;
      this.tops = new Set(tops.map(({ target }) => targetKey(target)));
      this.ranks = new Map(ranks.map(({ target, rank }) => [targetKey(target), rank]));
      // The loop runs over a copy, so a listener may subscribe or unsubscribe while it is called.
      for (const listener of [...this.listeners]) listener();
    } catch (error) {
      console.error("[notes-list] Failed to read the places of files:", error);
    }
  }

  private async move(movingIds: readonly string[], orderedIds: readonly string[], index: number): Promise<void> {
    // `index` counts among the files that stay. With a, b, c, d and b moved to index 2, the others
    // are a, c, d and the result is a, c, b, d.
    const others = orderedIds.filter((id) => !movingIds.includes(id));
    const next = [...others.slice(0, index), ...movingIds, ...others.slice(index)];
    await this.vault?.setFileRanks(this.ranksFor(next, new Set(movingIds)));
  }

  /** New ranks for the moved files. Files above them that have none get one too, or they would come after. */
  private ranksFor(order: readonly string[], moved: ReadonlySet<string>): FileRank[] {
    const entries: FileRank[] = [];
    // Nothing below the last moved file is written.
    const last = order.findLastIndex((id) => moved.has(id));
    let before = "";
    for (let at = 0; at <= last; ) {
      // A moved file's old rank doesn't count. Another file keeps its rank if that sorts after
      // `before`.
      const known = moved.has(order[at]!) ? undefined : this.ranks.get(keyOfId(order[at]!));
      if (known !== undefined && known > before) {
        before = known;
        at += 1;
        continue;
      }
      // All that stand together without a usable rank are spread over the room there is.
      let end = at + 1;
      const rankAt = (place: number) => {
        const id = order[place];
        const rank = id === undefined || moved.has(id) ? undefined : this.ranks.get(keyOfId(id));
        return rank !== undefined && rank > before ? rank : undefined;
      };
      while (end <= last && rankAt(end) === undefined) end += 1;
      // When a ranked "b", x moved and c ranked "d" stand in this order, x gets one rank between
      // "b" and "d". Without a usable rank at `end`, the room is open upwards.
      const ranks = ranksBetween(before, rankAt(end) ?? null, end - at);
      for (const [offset, rank] of ranks.entries()) entries.push({ target: targetOf(order[at + offset]!), rank });
      before = ranks.at(-1) ?? before;
      at = end;
    }
    return entries;
  }
}

/** The target that a row's id names. */
function targetOf(id: string): PlacementTarget {
  const path = pathOfFileKey(id) ?? /^asset:(.+)$/s.exec(id)?.[1];
  return path === undefined ? { kind: "note", id } : { kind: "file", path };
}

function keyOfId(id: string): string {
  return targetKey(targetOf(id));
}

function keyOfRow({ id }: ViewRow): string {
  return keyOfId(id);
}
