import { isMissingEntryError } from "../../../shared/fs/errors";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import type { EngineInternals } from "./internals";
import { WithheldError } from "./remote";
import { sealDeletion } from "./seal";
import type { Work } from "./work";

/** What becomes of a file for which an owner has these reasons: nobody new is to get it. */
const TAKEN_BACK: readonly ShareRefusal[] = ["private-note", "private-asset", "personal-inbox"];

/**
 * Takes a file off the server that its owner keeps to themselves by now. Else whoever is invited later would get it as it
 * was before.
 */
export function nextWithdrawal(engine: EngineInternals): Work | null {
  const { withheld, manifest, remote, incoming, missing, worklist } = engine;
  if (!remote.mayWithdraw) return null;
  for (const [file, reason] of withheld) {
    const entry = manifest.get(file);
    const isKept = TAKEN_BACK.includes(reason) && worklist.dirty.has(file) && !entry?.isWithdrawn;
    if (!entry || !isKept || entry.path === null || !isWithOthers(engine, entry)) continue;
    const isBusy = manifest.outgoing(file) !== undefined || missing.has(file);
    if (!isBusy && !incoming.concerns(entry.serverPath, file)) return () => withdraw(engine, entry);
  }
  return null;
}

async function withdraw(engine: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { file, path, serverPath, serverRevId } = entry;
  // Another file may have come to this number, or the owner has changed their mind.
  if (!TAKEN_BACK.includes((await refusalOf(engine, file, path!)) ?? "unreadable")) {
    engine.withheld.delete(file);
    return engine.lookNow([path!]);
  }
  await sealDeletion(engine, { entry, path: serverPath!, baseRevId: serverRevId!, withdrawn: true });
  engine.sendNow();
}

/** Why a file may not leave as it is now; null if it may, or isn't there. */
export async function refusalOf(
  { remote, vault }: EngineInternals,
  file: string,
  path: string,
): Promise<ShareRefusal | null> {
  try {
    await remote.sealContent({ file, path, bytes: await vault.fs.read(path) });
    return null;
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    if (error instanceof WithheldError) return error.code;
    throw error;
  }
}

/** Whether the server gives a file to whoever comes, as its owner had shared it. */
function isWithOthers({ manifest }: EngineInternals, { file, serverPath, serverRevId, conflict }: ManifestEntry) {
  if (serverPath === null || serverRevId === null || serverRevId === CARRIED_REVISION || conflict) return false;
  const head = manifest.head(file);
  return head?.file !== null || head.revId !== serverRevId;
}
