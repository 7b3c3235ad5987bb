import { LEFTOVER_MINIMUM_AGE_MS, type SweepOptions, sweepUnfinishedWrites } from "../../../shared/fs/sweep";
import type { IVaultFs } from "../../../shared/fs/types";

/**
 * Clears what earlier runs left beside the vault's files, once for each opening. It waits until all of that is too
 * old to be a write of now. The answer calls it off when the vault closes before.
 */
export function scheduleLeftoverSweep(
  fs: Pick<IVaultFs, "list" | "stat" | "rename" | "delete">,
  isKeptElsewhere: NonNullable<SweepOptions["isKeptElsewhere"]> = async () => false,
): () => void {
  const timer = setTimeout(() => {
    // Listing can fail when the storage goes away; the next opening sweeps again.
    sweepUnfinishedWrites(fs, "", { minimumAgeMs: LEFTOVER_MINIMUM_AGE_MS, isKeptElsewhere }).catch(() => {});
  }, LEFTOVER_MINIMUM_AGE_MS);
  return () => clearTimeout(timer);
}
