/*
 * Serves the search engine with revisions, note bodies and link targets from the index and the
 * files. Revisions tell whether a file has to be read again, and bodies come straight from the
 * file or through the data layer, depending on workspace and note. Link targets are gathered from
 * the stored links and file references of a note, resolved to note ids or paths, and cut down to
 * what may be read only at the end. Long lists of links are worked through in slices, so that
 * other work gets its turn.
 */
import { nextTurn } from "../../../../shared/fs/next-turn";
import { joinPath } from "../../../../shared/fs/paths";
import { inSlices, Slices } from "../../../../shared/slices";
import { parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import { createIndexChangeBatch } from "../../index/change-batch";
import { isNoteId, notePath, pathOfFileKey } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import type { OutgoingLinkTargets, SearchSourceOperations } from "../operations/search-sources";
import { canRead } from "../workspace/workspace-policies";

/** The vault as the search engine reads it. */
export function searchSourceOperations(data: DataLayerInternals): SearchSourceOperations {
  const { index } = data;
  return {
    getSearchRevision(id) {
      const meta = index.getFile(id);
      if (!meta) return null;
      // The digest of the whole file: moving it changes nothing, and what an older version wrote is still good.
      const { hash, size, modifiedAt } = index.getSourceFingerprint(notePath(meta)) ?? {};
      // Without a digest, time and size stand in: 1700 and 42 give "1700-42". Without any
      // fingerprint it is the note's own time and a bare dash, "1700-".
      return hash ?? `${modifiedAt ?? meta.lastModified}-${size ?? ""}`;
    },
    readSearchRevisions: () => index.readFingerprints(),
    getFirstBodyImage: (noteId) => index.getFirstBodyImage(noteId),
    readNoteBody: (noteId, options) => readNoteBody(data, noteId, options?.backgroundIo ?? false),
    getSourceGeneration: () => index.getIndexRevision(),
    async getOutgoingLinkTargets(noteId) {
      // A window that opens with a note asks at once, to mark files. To show the note comes first.
      if (index.links.hasStoredLinks()) await data.deps.whenShown?.();
      await index.readLinks();
      // Who opens a note with a hundred thousand links sees it first.
      await nextTurn();
      return outgoingLinkTargets(data, noteId);
    },
    onIndexedDocuments: (hook) => index.addIndexedDocumentHook(hook),
    announceSearchIndex() {
      const batch = createIndexChangeBatch("search-index");
      batch.indexChanged = true;
      index.commitIndexChanges(batch);
    },
    isOwnWrite: (noteId, modifiedAt) => data.ownWrites.get(noteId)?.lastModified === modifiedAt,
  };
}

async function readNoteBody(data: DataLayerInternals, noteId: string, backgroundIo: boolean): Promise<string | null> {
  const meta = data.getFile(noteId);
  if (!meta || meta.locked) return null;
  const isBare = !isNoteId(meta.id);
  // An error of this path reaches the caller, while a failed direct read below becomes null.
  if (!data.workspace.isPersonal && !isBare) return (await data.get(noteId, { backgroundIo }))?.content ?? null;
  try {
    const bytes = await (backgroundIo ? data.backgroundFs : data.fs).read(notePath(meta));
    const { frontmatter, content } = parseNoteFile(bytes);
    // The index may lag behind the file, so id and lock are checked again in the header just read.
    // A bare file has no id to compare.
    return (isBare || frontmatter["id"] === meta.id) && !isLockedNoteHeader(frontmatter) ? content : null;
  } catch {
    return null;
  }
}

async function outgoingLinkTargets(data: DataLayerInternals, noteId: string): Promise<OutgoingLinkTargets> {
  const { index } = data;
  const meta = data.getFile(noteId);
  if (!meta) return { noteIds: [], paths: [] };
  const noteIds = new Set<string>();
  const paths = new Set<string>();
  // Tries a note first, then a bare file, then an asset. False means that nothing was found, and
  // the caller may try another path.
  const addFile = (path: string) => {
    const note = index.getNoteMetaByPath(path);
    if (note) noteIds.add(note.id);
    else if (index.getBareFile(path)) paths.add(path);
    else {
      const asset = index.lookupAssetPath(path);
      if (asset.state !== "found") return false;
      paths.add(asset.path);
    }
    return true;
  };
  const slices = new Slices();
  for (const { targetId, raw } of index.links.listOutgoingLinks(meta.id)) {
    if (slices.due()) await slices.rest();
    const { target } = parseWikilinkTarget(raw);
    // An id the index knows is a note. Otherwise the key may name a file, whose path is then
    // taken.
    const path = targetId === null || index.getNoteMeta(targetId) ? null : pathOfFileKey(targetId);
    if (path !== null) paths.add(path);
    else if (targetId !== null) noteIds.add(targetId);
    else if (target !== "" && !addFile(target)) addFile(`${target}.md`);
  }
  const references = await inSlices(index.links.fileReferenceSpecsInSteps(meta.id));
  for (const { destination, kind } of references?.links ?? []) {
    if (slices.due()) await slices.rest();
    const local = kind.startsWith("markdown") ? parseLocalLinkDestination(destination) : null;
    // A link from the vault's root is looked up only there. Others start at the note's folder: in
    // "A/Plan.md", "map.pdf" is tried as "A/map.pdf" and then as "map.pdf".
    if (local && (local.root || !addFile(joinPath(meta.subdir, local.path)))) addFile(local.path);
  }
  // A note that links to itself is not its own target.
  noteIds.delete(noteId);
  return {
    noteIds: [...noteIds].filter((id) => data.getDerivedReadableMetaById(id)),
    paths: [...paths].filter((path) => canRead(data.workspace.policy, path)),
  };
}
