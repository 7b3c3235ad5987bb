/*
 * Binds the functions for renames, link resolution and stored searches to one data layer, so that
 * callers get them as a single object of operations. Most members only pass their arguments on;
 * the normalizing of block ids also depends on a setting.
 */
import { convertPlainBlockIds } from "../../../note/structure/anchor-tokens";
import type { DataLayerInternals } from "../internals";
import { headingRenames, prepareCreateDisambiguation } from "../links/link-followups";
import { linkRewritePort } from "../links/link-rewrite-port";
import { resolveLinkedFile, resolveWikilink } from "../links/wikilink-resolution";
import type { RenameOperations } from "../operations/renames";
import { renameCore } from "./rename-core";
import { StoredSearches } from "./stored-searches";

/** Renames notes, and keeps links on the notes they mean. */
export function renameOperations(data: DataLayerInternals): RenameOperations {
  // One instance serves both search operations, since it holds the queue that keeps renames in
  // order and the memory of files without searches.
  const searches = new StoredSearches(data);
  return {
    renameInSearches: (...args) => searches.rename(...args),
    listSearchQueries: () => searches.queries(),
    _renameCore: (...args) => renameCore(data, ...args),
    _refactorDeps: (...args) => linkRewritePort(data, ...args),
    _resolveWikilinkNoteId: (...args) => resolveWikilink(data, ...args),
    _resolveLinkedFile: (sourceNoteId, target) =>
      resolveLinkedFile(data, target, { sourceNoteId, targetSpec: target }).key,
    _normalizeBlockIdsForWrite(body, saved) {
      if (data.deps.settings?.get("wikilinks.normalizeBlockIds") !== true) return body;
      // The saved text goes along as a set of lines, split at either line ending: "a\r\nb" gives
      // "a" and "b" without a stray carriage return. With no saved text it is undefined, not an
      // empty set.
      return convertPlainBlockIds(body, saved === undefined ? undefined : new Set(saved.split(/\r?\n/)));
    },
    _followHeadingRenames: headingRenames(data),
    _prepareCreateDisambiguation: (...args) => prepareCreateDisambiguation(data, ...args),
  };
}
