import type { PlainObject } from "../../../../shared/json/values";
import { DAY_MS } from "../../../records/history/constants";
import type { DataLayerInternals } from "../internals";
import type { DocumentChange, RankedPlacements } from "../operations/views";
import { removeRecord } from "./placement-document";

type Update = (
  mutate: (document: PlainObject, placements: RankedPlacements) => Promise<DocumentChange<void>>,
) => Promise<void>;

/** Forgets the ranks of files that are gone, once a day and in the background. Gives when that was last begun. */
export function pruneRanks(data: DataLayerInternals, last: number | null, update: Update): number {
  const now = data.now();
  if (last !== null && now - last < DAY_MS) return last;
  const prune = async () => {
    const check = data.workspace.guard();
    // Until the vault was compared with the index, a note may only seem to be gone.
    await data._runDeferredScan();
    check();
    await update(async (document, { ranks }) => {
      let changed = false;
      for (const record of ranks) {
        const { target } = record;
        const isThere =
          target.kind === "note"
            ? data.index.getNoteMeta(target.id) !== null
            : (await data.fs.stat(target.path).catch(() => true)) !== null;
        check();
        if (isThere) continue;
        removeRecord(document, record);
        changed = true;
      }
      return { changed, value: undefined };
    });
  };
  prune().catch((error) => console.warn("The ranks of deleted files could not be cleared", error));
  return now;
}
