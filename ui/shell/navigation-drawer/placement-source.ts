/*
 * Keeps the latest placements and Saved Views read from the vault and joins them with the tree a
 * caller passes in. A change notice starts a short timer, the timer reads both lists, and the
 * results replace the stored ones, drop the joined items and call the owner back. The joined items
 * are built on demand and kept for one tree at a time.
 */
import type { FilePlacements } from "../../records/navigation/placements";
import { SAVED_VIEWS_PATH } from "../../records/search/constants";
import type { SavedViewRecord } from "../../records/search/saved-views";
import { PLACEMENTS_PATH } from "../../vault/data-layer/vault-files";
import { tellOfUnusableFile } from "../unusable-file-notice";
import { PlacedItems } from "./placed-items";
import type { PlacementVault } from "./placement-vault";
import type { VaultTree } from "./vault-tree";

/** Changes within this time are read once. */
const CHANGE_DELAY_MS = 50;

/** Follows what the vault files in the drawer, and places it in the tree of the moment. */
export class PlacementSource {
  private placements: FilePlacements = { collections: [], links: [], tops: [] };
  private savedViews: readonly SavedViewRecord[] = [];
  private placed: { readonly tree: VaultTree; readonly items: PlacedItems } | null = null;
  private generation = 0;
  private loaded = false;
  private timer: ReturnType<typeof setTimeout> | null = null;
  private readonly stopListening: readonly (() => void)[];

  constructor(
    private readonly vault: PlacementVault,
    private readonly onChange: () => void,
  ) {
    const changed = () => {
      // Only the first change of a burst sets the timer: changes at 0, 20 and 40 ms lead to one
      // read at about 50 ms.
      this.timer ??= setTimeout(() => void this.refresh(), CHANGE_DELAY_MS);
    };
    this.stopListening = [vault.onFilePlacementsChange(changed), vault.onSavedViewsChange(changed)];
    void this.refresh();
  }

  async refresh(): Promise<void> {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    const generation = ++this.generation;
    const reads = [this.vault.getFilePlacements(), this.vault.listSavedViews()] as const;
    // One failed read doesn't discard the other. The list that failed keeps its last good value,
    // or the empty one it started with.
    const [placements, savedViews] = await Promise.allSettled(reads);
    // A newer refresh or a disposal has raised the counter meanwhile; without this check a slow
    // older read could overwrite newer lists.
    if (generation !== this.generation) return;
    if (placements.status === "fulfilled") this.placements = placements.value;
    else {
      tellOfUnusableFile({
        path: PLACEMENTS_PATH,
        consequence: "Collections and shortcuts may be missing",
        error: placements.reason,
        retry: () => this.vault.getFilePlacements(),
      });
    }
    if (savedViews.status === "fulfilled") this.savedViews = savedViews.value;
    else {
      tellOfUnusableFile({
        path: SAVED_VIEWS_PATH,
        consequence: "Saved Views may be missing",
        error: savedViews.reason,
        retry: () => this.vault.listSavedViews(),
      });
    }
    this.placed = null;
    // Needs one refresh in which both reads succeed, and later failures don't take it back.
    this.loaded ||= placements.status === "fulfilled" && savedViews.status === "fulfilled";
    this.onChange();
  }

  in(tree: VaultTree): PlacedItems {
    if (this.placed?.tree !== tree) {
      this.placed = { tree, items: new PlacedItems(tree, this.placements, this.savedViews) };
    }
    return this.placed.items;
  }

  /** Until then, nothing can be said to be gone. */
  get isLoaded(): boolean {
    return this.loaded;
  }

  dispose(): void {
    // Makes a read that is still under way drop its result, so the owner isn't called after
    // disposal.
    this.generation++;
    if (this.timer !== null) clearTimeout(this.timer);
    for (const stop of this.stopListening) stop();
  }
}
