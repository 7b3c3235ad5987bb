/*
 * Builds the link operations of the data layer around one shared `data`, mostly by binding it to
 * functions that do the work. Two conversions are worked out here: from a file to the text that
 * links to it, and from a Markdown destination to a target in wikilink form. The first proves each
 * candidate by resolving it again, so what it returns leads back to the same file when it is made.
 * Wikilink targets and block anchors go through one port, with locked notes read in their own way.
 */
import { decodeReadable } from "../../../../shared/decode-readable";
import { joinPath } from "../../../../shared/fs/paths";
import { parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { resolveWikilinkTarget } from "../../../note/links/resolve-link-target";
import { extractWikilinks, parseWikilinkTarget } from "../../../note/links/wikilinks";
import { ensureBlockAnchor } from "../../../note/structure/ensure-block-anchor";
import { findBlockByAnchor } from "../../../note/structure/markdown-blocks";
import { resolveLinkPath } from "../../index/file-names";
import { baseNameOf } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { applyStructuralBody, convertBlockIdsInVault } from "../notes/structural-bodies";
import type { LinkOperations } from "../operations/links";
import { blockReferencePort } from "./block-references";
import { carryBlocks, carryText, textForNew, textForNote } from "./carry-text";
import { getLinkNeighborhood } from "./link-neighborhood";
import { readReference, referenceTo } from "./references";
import { keepPartsApart } from "./same-parts";
import { SeenNamesakes } from "./seen-namesakes";
import { listUnresolvedLinks, mendUnresolvedLinks } from "./unresolved";
import { isLinkName, resolveLinkedFile } from "./wikilink-resolution";
import { WordGuards } from "./word-guards";

/** Where links lead, and the parts of notes that they can name. */
export function linkOperations(data: DataLayerInternals): LinkOperations {
  const port = blockReferencePort(data);
  const guards = new WordGuards(data);
  const namesakes = new SeenNamesakes(data);
  /** Of a locked note, its name is known without its text, and its parts are while it is open. */
  const readBody = async (noteId: string) => {
    // A file that `getFile` doesn't find takes this path too, so the port decides what its body
    // is.
    if (!data.getFile(noteId)?.locked) return port.readBody(noteId);
    // Empty text, not null: null stays the answer for a note that the editor can't get.
    if (data.getLockerStatus().state !== "unlocked") return "";
    return (await data.getForEditor(noteId))?.content ?? null;
  };
  return {
    resolveTitle: (target, options) => data.resolveNoteIdForWikilink(parseWikilinkTarget(target), options).noteId,
    isLinkName: (name) => isLinkName(data.index, name),
    resolveNoteIdForWikilink(target, options) {
      // `stable` is passed on beside the key, while `resolveTitle` above drops it.
      const { key, stable } = resolveLinkedFile(data, target, options);
      return { noteId: key, stable };
    },
    resolveAllForTitle(title) {
      // The index can list files that `getFile` doesn't return. Those are left out, so the result
      // may be empty even for a title that the index has.
      const files = data.index.listFilesByTitle(title).filter(({ id }) => data.getFile(id));
      return files.map(({ id, subdir }) => ({ id, subdir }));
    },
    getLinkText: (fileKey) => linkTextOf(data, fileKey),
    readReference: (value, sourceKey) => readReference(data, value, sourceKey),
    referenceTo: (name) => referenceTo(data, name),
    markdownLinkTarget: (destination, options) => markdownLinkTarget(data, destination, options?.sourceNoteId),
    // `readBody` has to stand after the spread, or the port's own would replace it and locked
    // notes would lose their special reading.
    resolveWikilinkTarget: (target, options) => resolveWikilinkTarget({ ...port, readBody }, target, options),
    async resolveBlock(noteId, blockId) {
      const body = await data.readText(noteId);
      // Null means either that there is no text to read or whatever the search gives for an
      // unknown block. Callers can't tell the two apart by a null.
      return body === null ? null : findBlockByAnchor(body, blockId);
    },
    ensureBlockAnchor: (...args) => ensureBlockAnchor(port, ...args),
    keepPartsApart: (...args) => keepPartsApart(data, ...args),
    listUnresolvedLinks: () => listUnresolvedLinks(data),
    mendUnresolvedLinks: (...args) => mendUnresolvedLinks(data, ...args),
    getLinkNeighborhood: (...args) => getLinkNeighborhood(data, ...args),
    carryText: (...args) => carryText(data, ...args),
    carryBlocks: (...args) => carryBlocks(data, ...args),
    guardLost: guards.lost,
    _meantBy: namesakes.meantBy,
    _staysOnDevice: guards.staysOnDevice,
    textForNote: (...args) => textForNote(data, ...args),
    textForNew: (...args) => textForNew(data, ...args),
    applyStructuralBody: (...args) => applyStructuralBody(data, ...args),
    normalizeObsidianBlockIdsInVault: () => convertBlockIdsInVault(data),
    _blockRefDeps: () => port,
  };
}

/**
 * Tries names from the plainest to the most exact, each with and without folders, and takes the
 * first that resolves to this file. Null when the file isn't in the index or no candidate leads to
 * it.
 */
function linkTextOf(data: DataLayerInternals, fileKey: string): string | null {
  const file = data.index.getFile(fileKey);
  if (!file) return null;
  const folders = file.subdir.split("/").filter((name) => name !== "");
  const { title, filename = "" } = file;
  // Grows from the nearest folder outwards: "a/b" gives "b/" and then "a/b/". A file at the top
  // has none, which leaves the bare name as its one candidate.
  const paths = folders.map((_, index) => `${folders.slice(-index - 1).join("/")}/`);
  // A title alone may lead to the right one of two namesakes today, and to the other once a third comes.
  const hasNamesake = data.index.listNotesByTitle(title).length > 1;
  const names = [title, baseNameOf(filename), filename];
  // Other programs take what stands before a slash for a folder.
  if (title.includes("/")) names.push(names.shift()!);
  // The text must survive being written as a link. A name with "|" would be read as a target with
  // an alias, and one with brackets might end early, so the parsed link has to be the whole text
  // again.
  const leadsToFile = (text: string) => {
    const [link, ...others] = extractWikilinks(`[[${text}]]`);
    if (!link || others.length > 0 || link.raw !== text || link.alias !== undefined) return false;
    // No source note is given here, so the check doesn't depend on where the link will be written.
    return resolveLinkedFile(data, link).key === fileKey;
  };
  for (const [at, name] of names.entries()) {
    // Applies to whichever name is first, which isn't the title if that has a slash. With a
    // namesake, "Plan" in "a/b" is tried as "b/Plan", "a/b/Plan", "Plan"; without one, as "Plan",
    // "b/Plan", "a/b/Plan".
    const qualifiers = at === 0 && hasNamesake ? [...paths, ""] : ["", ...paths];
    const text = qualifiers.map((qualifier) => qualifier + name).find(leadsToFile);
    if (text !== undefined) return text;
  }
  return null;
}

/**
 * Turns a destination into a path from the top of the vault: one that resolves to "Plan.md" in
 * folder "a", with "#goals" behind it, becomes "/a/Plan.md#goals". Null when it names no indexed
 * file.
 */
function markdownLinkTarget(data: DataLayerInternals, destination: string, sourceNoteId = ""): string | null {
  const hash = destination.indexOf("#");
  const heading = hash < 0 ? "" : decodeReadable(destination.slice(hash + 1));
  // A bare fragment stays relative to the note it stands in, so no file is looked up and the
  // caller has to know the source.
  if (hash === 0) return heading === "" ? null : `#${heading}`;
  // The ending must be followed by "?", "#" or nothing: "Plan.md?x" passes, "Plan.md.txt" doesn't.
  const link = /\.(?:md|markdown)(?:[?#]|$)/i.test(destination) ? parseLocalLinkDestination(destination) : null;
  const key = link && resolveLinkPath(data.index, sourceNoteId, link);
  const file = key === null ? null : data.index.getFile(key);
  if (!file) return null;
  // An empty heading adds nothing, so "Plan.md#" loses its "#".
  return `/${joinPath(file.subdir, file.filename ?? "")}${heading && `#${heading}`}`;
}
