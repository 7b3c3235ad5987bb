/*
 * Lists the links that lead nowhere and rewrites them by rules that map a link's text to a file.
 * Both ways read the links into the index first and see the vault through `portsOf`, which decides
 * what counts as found. Mending runs within a link turn and gathers its work in one index batch
 * and one history session. Links that would tell others a private name are held back and reported,
 * together with a way to run the same rules again without that guard.
 */
import { assetOpenRoute } from "../../../../shared/asset-viewer-registry/built-in";
import { assetExtension } from "../../../../shared/asset-viewer-registry/extensions";
import { LINK_CLEANUP_ORIGIN } from "../../../note/links/source-rewrites";
import {
  applyUnresolvedLinkCleanup,
  type LinkCleanupRule,
  listUnresolvedLinkGroups,
  type UnresolvedLinkGroup,
  type UnresolvedLinkPorts,
} from "../../../note/links/unresolved-links";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { MendedLinks } from "../operations/links";
import { tellOfKeptLinks } from "../workspace/kept-links";
import { PrivateNames } from "../workspace/private-names";
import { continueChange } from "../writing/replaced-texts";
import { inLinkTurn } from "./link-turns";
import { linkMaintenancePorts, rewriteAll } from "./link-upkeep";
import { guardedPort } from "./private-links";

/**
 * Files should be known before links are judged, or a link to a file not yet scanned would be
 * listed as leading nowhere.
 */
export async function listUnresolvedLinks(data: DataLayerInternals): Promise<readonly UnresolvedLinkGroup[]> {
  await data._runDeferredScan();
  await data.index.readLinks();
  return listUnresolvedLinkGroups(portsOf(data));
}

export function mendUnresolvedLinks(
  data: DataLayerInternals,
  rules: readonly LinkCleanupRule[],
  partOf?: IndexChangeBatch,
  tellsOthers = false,
): Promise<MendedLinks> {
  return inLinkTurn(data, async () => {
    await data.index.readLinks();
    const batch = createIndexChangeBatch(LINK_CLEANUP_ORIGIN);
    // Ties this batch to the change that it belongs to, where the caller is in the middle of one.
    if (partOf) continueChange(partOf, batch, data.now());
    const plainPort = data._refactorDeps(LINK_CLEANUP_ORIGIN, batch);
    const names = await PrivateNames.of(data);
    const fileOf = (key: FileKey) => data.index.getFile(key);
    const kept = new Set<FileKey>();
    const onKept = (source: FileKey) => kept.add(source);
    // The guard calls `onKept` for each source with a link that it holds back. With `tellsOthers`
    // set nothing is guarded, so `kept` stays empty.
    const port = tellsOthers ? plainPort : guardedPort(plainPort, { names, port: plainPort, fileOf, onKept });
    const ports = portsOf(data);
    // A file without an id may have got one since somebody chose it.
    const present = rules.map(({ raw, targetId }) => ({ raw, targetId: data.index.currentKeyOf(targetId) }));
    const sessionId = ports.createSessionId();
    // Just the sources of the groups are needed here, so the search for similar titles is replaced
    // by one that finds nothing.
    const groups = await listUnresolvedLinkGroups(ports, { fuzzyMatch: () => [] });
    let changedNotes = 0;
    try {
      // A note with several dead links is in several groups, but should be rewritten once.
      const sources = [...new Set(groups.flatMap(({ sourceIds }) => sourceIds))];
      const isComplete = await rewriteAll(data, port, sources, async (sourceIds, watched) => {
        // Every portion uses the same session id, so the history takes all of them as one session.
        // The counter adds up over the portions.
        const result = await applyUnresolvedLinkCleanup(ports, present, watched, { sessionId, sourceIds });
        changedNotes += result.sourcesRewritten;
      });
      tellOfKeptLinks(data, kept, () => mendUnresolvedLinks(data, rules, undefined, true));
      return { changedNotes, isComplete };
    } finally {
      // Also done after a failure, because some notes may have been rewritten by then and the
      // index has to learn of them.
      data.history.endHistorySession(sessionId);
      await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
  });
}

function portsOf(data: DataLayerInternals): UnresolvedLinkPorts {
  const ports = linkMaintenancePorts(data);
  return {
    ...ports,
    notes: {
      ...ports.notes,
      // The links must lead to this file, also when another one has its title.
      getNoteMeta(fileKey) {
        const file = data.index.getFile(fileKey);
        const title = file && data.getLinkText(fileKey);
        return file && title ? { ...file, title } : null;
      },
      listIndexedNotes: () => data.listFiles(),
      // A picture or a document that is missing can't be replaced by a note.
      lookupNoteIdByTitle: (target) => data.index.lookupFile(target) ?? (isFileName(data, target) ? target : null),
    },
  };
}

/**
 * Tells whether a target names a file other than a note. Such a target is then returned as its own
 * id and thus counts as found. A missing "photo.png" is left out this way if a viewer opens its
 * type, while "Plan" has no extension and stays unresolved. With an extension that no viewer
 * opens, the file has to be there.
 */
function isFileName(data: DataLayerInternals, target: string): boolean {
  const extension = assetExtension(target);
  if (extension === "" || extension === "md") return false;
  return assetOpenRoute(target) !== null || data.resolveAssetSync(target).state !== "missing";
}
