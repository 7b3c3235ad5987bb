import { convertPlainBlockIds } from "../../note/structure/anchor-tokens";
import type { DataLayerInternals } from "./internals";
import { headingRenames, prepareCreateDisambiguation } from "./link-followups";
import { linkRewritePort } from "./link-rewrite-port";
import type { RenameOperations } from "./operations/renames";
import { renameCore } from "./rename-core";
import { resolveWikilink } from "./wikilink-resolution";

/** Renames notes, and keeps links on the notes they mean. */
export function renameOperations(data: DataLayerInternals): RenameOperations {
  return {
    _renameCore: (...args) => renameCore(data, ...args),
    _refactorDeps: (...args) => linkRewritePort(data, ...args),
    _resolveWikilinkNoteId: (...args) => resolveWikilink(data, ...args),
    _normalizeBlockIdsForWrite: (body) =>
      data.deps.settings?.get("wikilinks.normalizeBlockIds") === true ? convertPlainBlockIds(body) : body,
    _followHeadingRenames: headingRenames(data),
    _prepareCreateDisambiguation: (...args) => prepareCreateDisambiguation(data, ...args),
  };
}
