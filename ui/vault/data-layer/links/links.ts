import { splitPath } from "../../../../shared/fs/paths";
import { resolveWikilinkTarget } from "../../../note/links/resolve-link-target";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { ensureBlockAnchor } from "../../../note/structure/ensure-block-anchor";
import { findBlockByAnchor } from "../../../note/structure/markdown-blocks";
import { noteTitleKey } from "../../../note/title-key";
import { baseNameOf, notePath } from "../../index/path-rules";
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
    isNoteTitle: (title) => data.index.lookupNoteIdByTitle(title) !== null,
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

/** The editor asks for each link to a missing note whenever it draws one, and a vault may hold thousands of files. */
const titleKeys = new WeakMap<BareFileMeta, readonly string[]>();

function titleKeysOf(file: BareFileMeta): readonly string[] {
  let keys = titleKeys.get(file);
  if (!keys) {
    keys = [noteTitleKey(baseNameOf(file.filename)), noteTitleKey(file.title ?? "")];
    titleKeys.set(file, keys);
  }
  return keys;
}

/** By its name, and by the end of its folder where the target has one. The one nearest to the vault's root counts. */
function findBareFile(data: DataLayerInternals, target: string): BareFileMeta | null {
  const { subdir, filename } = splitPath(noteTitleKey(target));
  const name = baseNameOf(filename);
  if (name === "") return null;
  const found = data.index.listBareFiles().filter((file) => {
    if (!titleKeysOf(file).includes(name) || !isReadableBareFile(data, file)) return false;
    const folder = noteTitleKey(file.subdir);
    return subdir === "" || folder === subdir || folder.endsWith(`/${subdir}`);
  });
  const depth = (file: BareFileMeta) => notePath(file).split("/").length;
  return found.sort((a, b) => depth(a) - depth(b))[0] ?? null;
}
