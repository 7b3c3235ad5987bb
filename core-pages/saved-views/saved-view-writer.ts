import type { SavedViewError, SavedViewInput, SavedViewRecord } from "../../ui/records/search/saved-views";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

type Patch = Partial<Pick<SavedViewInput, "name" | "config" | "defaultPresentationId">>;

/** What came of a change. */
export type SaveOutcome =
  | { readonly status: "saved"; readonly record: SavedViewRecord }
  /** Somebody else has changed the Saved View; `current` is what it is now. */
  | { readonly status: "stale"; readonly current: SavedViewRecord }
  | { readonly status: "gone" }
  | { readonly status: "failed"; readonly error: unknown };

/**
 * Writes the changes of one Saved View, one after the other. Each is based on what the last one left, so that quick
 * changes never take each other for those of another device.
 */
export class SavedViewWriter {
  private tail: Promise<unknown> = Promise.resolve();
  private waiting = 0;

  constructor(
    private readonly data: Pick<VaultDataLayer, "updateSavedView" | "getSavedView">,
    /** The record as this page knows it. */
    public held: SavedViewRecord,
  ) {}

  get isBusy(): boolean {
    return this.waiting > 0;
  }

  save(patch: Patch): Promise<SaveOutcome> {
    this.waiting += 1;
    const run = async () => {
      try {
        return await this.write(patch);
      } finally {
        this.waiting -= 1;
      }
    };
    const outcome = this.tail.then(run, run);
    this.tail = outcome;
    return outcome;
  }

  private async write(patch: Patch): Promise<SaveOutcome> {
    const { id, revision } = this.held;
    try {
      this.held = await this.data.updateSavedView(id, revision, patch);
      return { status: "saved", record: this.held };
    } catch (error) {
      const { code, current } = error as Partial<SavedViewError>;
      if (code !== "saved-view-not-found" && code !== "saved-view-stale") return { status: "failed", error };
      return current ? { status: "stale", current } : this.lookAgain(id);
    }
  }

  /** What can't be read can't be found by a write either, but is still there. */
  private async lookAgain(id: string): Promise<SaveOutcome> {
    try {
      const current = await this.data.getSavedView(id);
      return current ? { status: "stale", current } : { status: "gone" };
    } catch (error) {
      return { status: "failed", error };
    }
  }
}
