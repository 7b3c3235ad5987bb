import type { IndexChangeBatch } from "../index/changes";
import type { NoteMeta } from "../index/records";
import type { DataLayerInternals } from "./internals";
import { rememberLinks, rewriteRemembered } from "./link-upkeep";

export interface LinkMove {
  /**
   * Lets the links follow the notes that have moved by now, in one pass. Not to be called in a turn of any note. A
   * failure is only logged: the notes have moved.
   */
  rewrite(changeSet?: IndexChangeBatch): Promise<void>;
}

/** To be called before notes move. Null when no links have to follow. */
export async function prepareLinkMove(data: DataLayerInternals, notes: readonly NoteMeta[]): Promise<LinkMove | null> {
  const titles = notes.map(({ title }) => title);
  const remembered = notes.length === 0 ? null : await rememberLinks(data, notes, titles);
  if (!remembered || remembered.sourceIds.length === 0) return null;
  return {
    async rewrite(changeSet) {
      const moves = notes.flatMap(({ id, subdir }) => {
        const newSubdir = data.index.getNoteMeta(id)?.subdir ?? subdir;
        return newSubdir === subdir ? [] : [{ targetId: id, oldSubdir: subdir, newSubdir }];
      });
      const moved = new Set(moves.map(({ targetId }) => targetId));
      try {
        await rewriteRemembered(
          data,
          remembered,
          {
            isTouched: (targetId, isQualified) => isQualified && moved.has(targetId),
            rewrite: (maintenance, port, options) => maintenance.rewriteLinksForBatchMove(moves, port, options),
          },
          changeSet,
        );
      } catch (error) {
        console.warn("batched move refactor failed; moves themselves succeeded", error);
      }
    },
  };
}
