import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { mayBeSetBack } from "../../../shared/account/revision-names";
import type { IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { isNewer } from "../safety/manifest-entry";

/**
 * Whether somebody wrote a revision who knew what this device has accepted at its path. If nobody did, the server's records
 * were set back, or it gives out again what was replaced long ago: then the revision takes nothing away here.
 */
export async function comesAfter(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  accepted: string,
): Promise<boolean> {
  const { parentRevId, meta } = revision;
  const { movedFrom, onto } = meta;
  const isMoved = movedFrom !== undefined;
  // A move of an older version doesn't say what it replaced. The next one of a file that is known here is no old one.
  if (isMoved && onto === undefined && context.manifest.get(meta.file)?.serverRevId === parentRevId) return true;
  const replaced = onto === undefined ? parentRevId : onto;
  if (replaced === accepted) return true;
  if (replaced === null || !isNewer(replaced, accepted)) return false;
  if (!mayBeSetBack(accepted, replaced)) return true;
  const lineage = await context.lineageOf(revision);
  // Of very many, the server has forgotten the first.
  return lineage.length >= ACCOUNT_LIMITS.maxLineageAncestors - 1 || lineage.some(({ revId }) => revId === accepted);
}

/** Whether a server that was set back only has again what this device knows of a file. */
export function isSentAgain({ path, revId, bytes, meta }: IncomingRevision, entry: ManifestEntry): boolean {
  const { serverPath, serverRevId, baseHash, conflict } = entry;
  const isSame = bytes !== null && path === serverPath && meta.contentHash === baseHash && !conflict;
  return isSame && serverRevId !== null && mayBeSetBack(serverRevId, revId);
}
