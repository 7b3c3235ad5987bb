import type { DataLayerInternals } from "../internals";

/**
 * Tells notes that are gone from those that another program has written just now. Of either, the vault knows nothing but an id
 * on a canvas, until it has been searched.
 */
export class UnseenNotes {
  /** The ids that somebody has asked about, and whether the vault was searched since then. */
  private readonly asked = new Map<string, boolean>();

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => this.asked.clear());
  }

  /** Whether there may be a note with an id that the index doesn't know. Whoever is told so asks again. */
  readonly mayBeThere = (noteId: string): boolean => {
    const { data, asked } = this;
    const isSearched = asked.get(noteId);
    if (isSearched === undefined) {
      asked.set(noteId, false);
      data.discoverExternalChanges().then(
        () => asked.set(noteId, true),
        () => asked.delete(noteId),
      );
    }
    return isSearched !== true;
  };
}
