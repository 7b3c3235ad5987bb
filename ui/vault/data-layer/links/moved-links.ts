import type { ChangedFile } from "../../../note/links/link-maintenance";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { RenameOptions } from "../operations/renames";
import { type InterruptedLinks, keepLinkMeanings } from "./link-journal";
import { type RememberedLinks, rememberLinks, rewriteRemembered } from "./link-upkeep";

export interface LinkFollowUp {
  /**
   * Lets the links follow the notes that have changed by now, in one pass. Not to be called in a turn of any note. A
   * failure is only logged: the notes have changed.
   */
  rewrite(changeSet?: IndexChangeBatch): Promise<void>;
}

/** To be called before notes move. Null when no links have to follow. */
export async function prepareLinkMove(
  data: DataLayerInternals,
  notes: readonly NoteMeta[],
): Promise<LinkFollowUp | null> {
  const titles = notes.map(({ title }) => title);
  const links = notes.length === 0 ? null : await rememberLinks(data, notes, titles);
  if (!links || links.sourceIds.length === 0) return null;
  const forget = await keepLinkMeanings(data, notes, links);
  return {
    async rewrite(changeSet) {
      // What can't be written now gets another try at the next start.
      if (await followMove(data, notes, links, changeSet)) await forget();
    },
  };
}

/** To be called before a note gets another title. Null when no links have to follow. */
export async function prepareLinkRename(
  data: DataLayerInternals,
  note: NoteMeta,
  newTitle: string,
  options: RenameOptions,
): Promise<LinkFollowUp | null> {
  const links = await rememberLinks(data, [note], [newTitle]);
  if (!links || links.sourceIds.length === 0) return null;
  const forget = await keepLinkMeanings(data, [note], links, newTitle);
  return {
    async rewrite() {
      if (await followRename(data, note, newTitle, links, options)) await forget();
    },
  };
}

/** Goes on where a crash ended it. False when some notes could not be written. */
export async function followInterrupted(
  data: DataLayerInternals,
  { notes, links }: InterruptedLinks,
): Promise<boolean> {
  const [note] = notes;
  const title = note && data.index.getNoteMeta(note.id)?.title;
  if (notes.length === 1 && title !== undefined && title !== note!.title) {
    return followRename(data, note!, title, links);
  }
  return followMove(data, notes, links);
}

async function followMove(
  data: DataLayerInternals,
  notes: readonly ChangedFile[],
  links: RememberedLinks,
  changeSet?: IndexChangeBatch,
): Promise<boolean> {
  const files = notes.filter(({ id, subdir }) => (data.index.getNoteMeta(id)?.subdir ?? subdir) !== subdir);
  const moved = new Set(files.map(({ id }) => id));
  try {
    return await rewriteRemembered(
      data,
      links,
      {
        isTouched: (targetId, isQualified) => isQualified && moved.has(targetId),
        rewrite: (maintenance, port, options) => maintenance.rewriteLinksForChangedFiles(files, port, options),
      },
      changeSet,
    );
  } catch (error) {
    console.warn("batched move refactor failed; moves themselves succeeded", error);
    return false;
  }
}

async function followRename(
  data: DataLayerInternals,
  note: ChangedFile,
  newTitle: string,
  links: RememberedLinks,
  { progress, skipSources }: RenameOptions = {},
): Promise<boolean> {
  const sourceIds = links.sourceIds.filter((sourceId) => !skipSources?.has(sourceId));
  try {
    return await rewriteRemembered(
      data,
      { ...links, sourceIds },
      {
        isTouched: (targetId) => targetId === note.id,
        rewrite: (maintenance, port, options) =>
          maintenance.rewriteLinksForChangedFiles([note], port, options, newTitle),
        progress,
      },
    );
  } catch (error) {
    console.warn("rename refactor failed; rename itself succeeded", error);
    return false;
  }
}
