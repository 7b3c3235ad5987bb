import type { IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { isLeftHere, isNumberOfPath } from "../apply/apply-by-file";
import { freePathBeside } from "../apply/free-path";
import { isOtherFile, wasSharedAt } from "../apply/note-identity";
import { keepsItsName } from "../apply/secrecy";
import { knowsWhose } from "./file-marks";
import type { WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { stepAside } from "./step-aside";
import { isBehindShare, whatWasAgreedBefore } from "./vault-or-share";
import type { Work } from "./work";

/** So often this device asks whose a new file is, before it leaves both as they are for now. */
const MAX_TRIES = 4;
/** By then, sync knows of a note that another program has written together with a picture. */
const NOTICED_MS = 2_000;

/** A revision that brings a file to a name under which this device has one that nobody else knows. */
interface Namesake {
  readonly item: WaitingRevision;
  readonly own: ManifestEntry;
}

/**
 * Gives this device's own pictures and the like other names where the server has others of these names. That comes first:
 * what is written here still means them, and once it is joined with the words of others, nobody can tell.
 */
export function nextGivingWay(engine: EngineInternals): Work | null {
  const { outbox, missing, resting } = engine;
  const isFree = ({ item, own }: Namesake) =>
    !outbox.mayHaveArrived(own.file) &&
    !missing.has(own.file) &&
    !resting.has(item.received.revId) &&
    // What the share is yet to bring may be what both have in common.
    !isBehindShare(engine, item);
  const namesake = findNamesakes(engine).find(isFree);
  return namesake ? () => giveWay(engine, namesake) : null;
}

/** Whether texts that were written here may still mean files that are about to get other names. */
export function areNamesOpen(engine: EngineInternals): boolean {
  return findNamesakes(engine).length > 0;
}

function findNamesakes({ addressing, incoming, manifest, worklist }: EngineInternals): readonly Namesake[] {
  if (worklist.dirty.size === 0) return [];
  return incoming.revisions().flatMap((item) => {
    const { received, meta, isCompared } = item;
    if (isCompared || !meta || received.deleted) return [];
    const kind = syncedFileKind(received.path);
    // Links to notes lead by their titles.
    if (kind !== "opaque" && (kind !== "text" || item.opened?.kind !== "opened")) return [];
    const own = manifest.at(received.path);
    const known = manifest.get(meta.file);
    // In a shared folder, new files of one name have one number by chance.
    const isByChance = addressing === "by-file" && isNumberOfPath(meta.file, received.path);
    if (known && (known !== own || !isByChance)) return [];
    const isUnknownThere = own?.serverRevId === null && own.serverPath === null && !own.conflict && !own.applying;
    return isUnknownThere && own.contentHash !== meta.contentHash ? [{ item, own }] : [];
  });
}

async function giveWay(engine: EngineInternals, { item, own }: Namesake): Promise<void> {
  const { received, meta, opened } = item;
  const { path, revId, parentRevId } = received;
  // The note that shows it may have been written at the same moment, and has to follow.
  const isJustMade = (own.changedAt ?? own.mtime) > engine.now() - NOTICED_MS;
  if (isJustMade && engine.resting.add(revId).failures === 1) return;
  // Two pictures are told apart without a look into them, and a long one may still be on its way.
  const bytes = opened?.kind === "opened" ? opened.revision.bytes : new Uint8Array();
  const revision = { path, revId, parentRevId, meta: meta!, bytes };
  const isSame = await isWithheldHere(engine, item, own, revision);
  if (isSame === null && engine.resting.add(revId).failures < MAX_TRIES) return;
  const isOther = !isSame && !(await wasShared(engine, revision)) && (await isOtherFile(engine, own, revision));
  // It may have come with the vault just now, and be private.
  const isKnown = !isOther || (await knowsWhose(engine, own.path!));
  if (!isKnown && engine.resting.add(revId).failures < MAX_TRIES) return;
  item.isCompared = true;
  if (!isOther || !isKnown || (await keepsItsName(engine, own)) || !(await engine.outbox.withdraw([own.file]))) return;
  await stepAside(engine, { entry: own, to: freePathBeside(engine.manifest, path) });
}

/**
 * Whether the vault has brought the file here that its owner's other device shares now: what it held before, such as half of a
 * video, couldn't leave. Null while nobody can tell.
 */
async function isWithheldHere(
  engine: EngineInternals,
  { received }: WaitingRevision,
  own: ManifestEntry,
  revision: IncomingRevision,
): Promise<boolean | null> {
  const { remote, options } = engine;
  if (!options.before || !isLeftHere(engine, own) || !remote.mayWithdraw || !remote.isByOwner(received)) return false;
  const agreed = await whatWasAgreedBefore(engine, revision, true);
  if (agreed === "later" || agreed?.theirs === "unknown") return null;
  return agreed !== null;
}

/** Whether both are what a folder had there while it was shared, or nobody can tell before its share is open. */
async function wasShared(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const agreed = engine.remote.hasShares ? await whatWasAgreedBefore(engine, revision, false) : null;
  return agreed === "later" || wasSharedAt(revision.path, agreed);
}
