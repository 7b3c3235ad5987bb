import { resolveWikilinkTarget } from "../../../note/links/resolve-link-target";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { ensureBlockAnchor } from "../../../note/structure/ensure-block-anchor";
import { findBlockByAnchor } from "../../../note/structure/markdown-blocks";
import { pathOfBareFileKey } from "../../index/file-names";
import type { BareFileMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { isReadableBareFile } from "../lifecycle/feed";
import { applyStructuralBody, convertBlockIdsInVault, currentBody } from "../notes/structural-bodies";
import type { LinkOperations } from "../operations/links";
import { blockReferencePort } from "./block-references";
import { getLinkNeighborhood } from "./link-neighborhood";

/** Where links lead, and the parts of notes that they can name. */
export function linkOperations(data: DataLayerInternals): LinkOperations {
  const port = blockReferencePort(data);
  return {
    resolveTitle: (target, options) => data._resolveWikilinkNoteId(parseWikilinkTarget(target), options).noteId,
    isNoteTitle: (title) => data.index.lookupFile(title) !== null,
    resolveNoteIdForWikilink: (...args) => data._resolveWikilinkNoteId(...args),
    resolveAllForTitle(title) {
      const notes = data.index.listNotesByTitle(title).filter(({ id }) => data.getDerivedReadableMetaById(id));
      return notes.map(({ id, subdir }) => ({ id, subdir }));
    },
    resolveBare: (target) => findBareFile(data, target),
    resolveWikilinkTarget: (target, options) => resolveWikilinkTarget(port, target, options),
    async resolveBlock(noteId, blockId) {
      const body = await currentBody(data, noteId);
      return body === null ? null : findBlockByAnchor(body, blockId);
    },
    ensureBlockAnchor: (...args) => ensureBlockAnchor(port, ...args),
    getLinkNeighborhood: (...args) => getLinkNeighborhood(data, ...args),
    applyStructuralBody: (...args) => applyStructuralBody(data, ...args),
    normalizeObsidianBlockIdsInVault: () => convertBlockIdsInVault(data),
    _blockRefDeps: () => port,
  };
}

function findBareFile(data: DataLayerInternals, target: string): BareFileMeta | null {
  const key = data.index.lookupFile(target);
  const path = key === null || data.index.getNoteMeta(key) ? null : pathOfBareFileKey(key);
  const file = path === null ? null : data.index.getBareFile(path);
  return file && isReadableBareFile(data, file) ? file : null;
}
