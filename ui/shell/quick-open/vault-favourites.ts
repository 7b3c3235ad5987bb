/*
 * Keeps the favourites in memory so that they can be asked for without waiting. They are read once
 * at the start and again whenever their file changes, and listeners are told after each reading.
 * Until the first one ends, the list is empty.
 */
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { FAVOURITES_PATH } from "../../vault/data-layer/vault-files";
import type { QuickOpenFavourite, QuickOpenFavourites } from "./vault-entries";

/** The favourites of a vault as they were last read. */
export function followVaultFavourites(
  vault: Pick<VaultDataLayer, "getFavourites" | "onVaultFileChange">,
): QuickOpenFavourites & { dispose(): void } {
  let items: readonly QuickOpenFavourite[] = [];
  const listeners = new Set<() => void>();
  const read = async () => {
    try {
      // When this fails, the earlier items stay and no listener is called.
      ({ items } = await vault.getFavourites());
      for (const listener of listeners) listener();
    } catch (error) {
      console.warn("[shell] the favourites could not be read:", error);
    }
  };
  const dispose = vault.onVaultFileChange(FAVOURITES_PATH, () => void read());
  void read();
  return {
    getFavourites: () => ({ items }),
    onFavouritesChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose,
  };
}
