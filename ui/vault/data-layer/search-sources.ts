import { extractLinkDestinations } from "../../note/links/link-destinations";
import { parseWikilinkTarget } from "../../note/links/wikilinks";
import { joinPath, notePath } from "../index/path-rules";
import type { DataLayerInternals } from "./internals";
import type { OutgoingLinkTargets, SearchSourceOperations } from "./operations/search-sources";

/** The vault as the search engine reads it. */
export function searchSourceOperations(data: DataLayerInternals): SearchSourceOperations {
  const { index } = data;
  return {
    listAssets: async () => index.listAssetMeta().filter(({ path }) => isReadablePath(data, path)),
    getSearchRevision(noteId) {
      const meta = index.getNoteMeta(noteId);
      if (!meta) return null;
      // The digest of the whole file: moving it changes nothing, and what an older version wrote is still good.
      const { hash, size, modifiedAt } = index.getSourceFingerprint(notePath(meta)) ?? {};
      return hash ?? `${modifiedAt ?? meta.lastModified}-${size ?? ""}`;
    },
    getFirstBodyImage: (noteId) => index.getFirstBodyImage(noteId),
    getSourceGeneration: () => index.getIndexRevision(),
    getOutgoingLinkTargets: (noteId) => outgoingLinkTargets(data, noteId),
    onIndexedDocuments: (hook) => index.addIndexedDocumentHook(hook),
    isOwnWrite: (noteId, modifiedAt) => data.ownWrites.get(noteId)?.lastModified === modifiedAt,
  };
}

async function outgoingLinkTargets(data: DataLayerInternals, noteId: string): Promise<OutgoingLinkTargets> {
  const { index } = data;
  const meta = data.getDerivedReadableMetaById(noteId);
  if (!meta) return { noteIds: [], paths: [] };
  const noteIds = new Set<string>();
  const paths = new Set<string>();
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
  for (const { targetId, raw } of index.links.getOutgoingLinks(noteId)) {
    const { target } = parseWikilinkTarget(raw);
    if (targetId !== null) noteIds.add(targetId);
    else if (target !== "" && !addFile(target)) addFile(`${target}.md`);
  }
  const note = meta.locked ? null : await data.get(noteId);
  for (const { destination, kind } of extractLinkDestinations(note?.content ?? "")) {
    if (kind === "wikilink" || kind === "wiki-image" || /^[a-z][a-z\d+.-]+:|^#/i.test(destination)) continue;
    const path = decoded(destination.replace(/[?#].*$/, "").replace(/^\.?\//, ""));
    if (path !== "" && !addFile(joinPath(meta.subdir, path))) addFile(path);
  }
  noteIds.delete(noteId);
  return {
    noteIds: [...noteIds].filter((id) => data.getDerivedReadableMetaById(id)),
    paths: [...paths].filter((path) => isReadablePath(data, path)),
  };
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

function isReadablePath(data: DataLayerInternals, path: string): boolean {
  try {
    data.workspace.policy.assertCanRead(path, "read");
    return true;
  } catch {
    return false;
  }
}
