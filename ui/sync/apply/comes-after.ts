import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { clockOfRevision, SET_BACK_LIFT } from "../../../shared/account/revision-names";
import type { IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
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
  const replaced = isMoved && onto !== undefined ? onto : parentRevId;
  if (replaced === accepted) return true;
  if (replaced === null || !isNewer(replaced, accepted)) return false;
  if (clockOfRevision(replaced)! - clockOfRevision(accepted)! < SET_BACK_LIFT) return true;
  const lineage = await context.lineageOf(revision);
  // Of very many, the server has forgotten the first.
  return lineage.length >= ACCOUNT_LIMITS.maxLineageAncestors - 1 || lineage.some(({ revId }) => revId === accepted);
}
