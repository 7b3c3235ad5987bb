import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { Slices } from "../../../shared/slices";
import { MOVE_WINDOW_MS, OWNER_SHARES_PATH } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { isNoteAt } from "../apply/note-identity";
import { isHiddenNote, isPublished } from "../apply/private-note";
import { removeSections } from "../conflicts/report-file";
import { presentRevision } from "../safety/manifest-entry";
import { acceptedContent } from "./accepted-content";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";
import { refusalOfPath } from "./remote-path";
import { sealDeletion } from "./seal";
import { settleForgotten } from "./unfinished-reports";
import type { Work } from "./work";

const STATS_AT_ONCE = 32;

/** The files that have left this engine for a shared folder, by their numbers. Some of them may still be on the server. */
export async function filesHandedOver(engine: EngineInternals): Promise<Set<string>> {
  const files = new Set<string>();
  const slices = new Slices();
  for (const entry of engine.manifest.entries()) {
    if (slices.due()) await slices.rest();
    if (isCarriedByShare(engine, entry)) files.add(entry.file);
  }
  return files;
}

/**
 * Finds out which of these files somebody has deleted since the last look. From now on, only their share looks there, and may bring
 * another one to the place of a file without an id.
 */
export async function missDeleted(
  { manifest, missing, now, lookLater, vault }: EngineInternals,
  files: readonly string[],
): Promise<void> {
  const gone: string[] = [];
  await runWithConcurrency(files, STATS_AT_ONCE, async (file) => {
    const { path = null, applying } = manifest.get(file) ?? {};
    if (path === null || applying || missing.has(file) || (await vault.fs.stat(path)) !== null) return;
    missing.set(file, now());
    gone.push(path);
  });
  if (gone.length > 0) lookLater(gone, MOVE_WINDOW_MS);
}

export function isCarriedByShare(engine: EngineInternals, { path, serverPath }: ManifestEntry): boolean {
  const place = path ?? serverPath;
  return place !== null && refusalOfPath(engine, place) === "moved-to-share";
}

/** Takes a file off the server once the share has all that this device knows of it. */
export function nextHandover(engine: EngineInternals): Work | null {
  const { handedOver, manifest, missing, resting, incoming, outbox, worklist } = engine;
  const { file: document = "" } = manifest.at(OWNER_SHARES_PATH) ?? {};
  // Other devices that haven't heard yet of a shared folder would take its files for new ones of the vault.
  if (worklist.dirty.has(document) && !manifest.outgoing(document)) return null;
  for (const file of handedOver.due()) {
    const entry = manifest.get(file);
    const isBusy =
      missing.has(file) ||
      resting.has(file) ||
      incoming.concerns(entry?.serverPath ?? null, file) ||
      outbox.mayHaveArrived(file) ||
      isLeaving(engine, file) ||
      isUndecided(engine, entry);
    if (!isBusy) return () => engine.guard(file, () => handOver(engine, file, entry));
  }
  return null;
}

/** The server is yet to answer. It may have something newer there. */
function isLeaving({ manifest }: EngineInternals, file: string): boolean {
  const outgoing = manifest.outgoing(file);
  return outgoing?.kind === "put" && outgoing.deleted;
}

/** Somebody is to choose, unless another device has dealt with the file since. */
function isUndecided({ setAside }: EngineInternals, entry: ManifestEntry | undefined): boolean {
  return entry?.conflict != null && (entry.serverPath === null || !setAside.has(entry.serverPath));
}

/** Whether another file has the id of a note that was deleted, which is all that the share has of it then. */
function hasCopyBeside(engine: EngineInternals, { file, noteId, path, serverPath }: ManifestEntry): boolean {
  const { manifest, remote } = engine;
  if (noteId === null || path !== null) return false;
  // Whatever went there has kept its number.
  const isOther = remote.placeInShare(serverPath!, null, file) === null;
  if (isOther && remote.placeInShare(serverPath!, noteId) != null) return true;
  return [...manifest.withNoteId(noteId)].some(
    (other) => other.file !== file && other.path !== null && remote.isInSharedFolder(other.path),
  );
}

/** Whether another file has the id of a note that was deleted, wherever that lies. */
function isOneOfSeveral(engine: EngineInternals, entry: ManifestEntry): boolean {
  const isOther = ({ file, path }: ManifestEntry) => file !== entry.file && path !== null;
  return hasCopyBeside(engine, entry) || [...engine.manifest.withNoteId(entry.noteId)].some(isOther);
}

/** Whether a shared folder only has a copy of a private note. What its owner publishes keeps its number there. */
async function hasCopyInShare(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { file, serverPath, serverRevId, noteId } = entry;
  if (noteId === null || engine.remote.placeInShare(serverPath!, null, file) !== null) return false;
  const there = await acceptedContent(engine, file, serverRevId);
  return there !== null && isHiddenNote(serverPath!, there);
}

async function handOver(engine: EngineInternals, file: string, entry: ManifestEntry | undefined): Promise<void> {
  const { handedOver, isShared, lookLater, manifest, missing, now, outbox, setAside, vault, remote } = engine;
  if (!entry || !isCarriedByShare(engine, entry)) {
    handedOver.delete(file);
    return;
  }
  const { path, serverPath, serverRevId, noteId, baseHash } = entry;
  const place = path ?? serverPath;
  const isTaken = place !== null && (await vault.fs.stat(place)) !== null;
  // Another note may have its name by now.
  const isHere = isTaken && (await isNoteAt(vault.fs, place, entry.noteId)) && !(await isReplacedThere(engine, entry));
  // What the share has there may be another file, whose place this one has taken since it looked. Nobody asks a share
  // that isn't open: it would have the vault look at its files again.
  const isUnseenThere = () => path !== null && isHere && noteId !== null && remote.placeInShare(path, noteId) === null;
  // Where something else has its name here, this device has never put it there.
  const isOnlyThere = () => entry.staysAt === null && !remote.isInShare(place!, entry);
  // Nor has the share all of it yet, whatever else it has in its place.
  const isComing = () => remote.underwayInShare(file) === "news";
  const isCarried = () => remote.isHandedOver(place!, isTaken) && !isUnseenThere() && !isOnlyThere() && !isComing();
  if (place !== null && serverRevId !== null && !isCarried()) {
    // Until then, only this engine knows what was agreed on.
    handedOver.wait(file);
    return;
  }
  const isOnServer = serverPath !== null && serverRevId !== null;
  // One that can't have its name here is still with the others, and one that was moved is in the share.
  const isNotInShare =
    isOnServer &&
    entry.staysAt === undefined &&
    (hasCopyBeside(engine, entry) ||
      !remote.isInShare(serverPath, { noteId, baseHash, moved: entry }) ||
      (await hasCopyInShare(engine, entry)));
  const isGone = isNotInShare && !isHere;
  if (isGone && path !== null) {
    // Somebody may have moved it out of the folder just now. The next looks find it, or that it is nowhere.
    missing.set(file, now());
    lookLater([path], MOVE_WINDOW_MS);
    return;
  }
  if (!isOnServer || setAside.hasOther(serverPath, serverRevId)) {
    // The server has nothing of this device there, unless what a full one had refused has just left once more.
    if (!(await outbox.withdraw([file]))) return;
    const files = new Map([[file, null]]);
    await settleForgotten(engine, files);
    await manifest.write({ files });
    handedOver.delete(file);
    return;
  }
  const there = await acceptedContent(engine, file, serverRevId);
  // Others would take it for one that its owner has published. It may lie on their devices alone, where this one has no room.
  const isHidden = there !== null && isHiddenNote(serverPath, there);
  const isPrivate = isHidden || entry.mark === "secret";
  const isShown = isHidden && !isGone && (await isPublishedHere(engine, entry, there));
  // Another file may have the name of one that somebody deleted here.
  const isDeletedHere = isGone || (!isShown && path === null && isNotInShare);
  if (isPrivate && !isDeletedHere && !isShown) {
    handedOver.wait(file);
    // Nobody hears what was chosen for it. Whoever has chosen needs the report no more.
    if (entry.settles) await removeSections(engine, entry.settles.report, entry.settles.sections);
    return;
  }
  // Its owner may have stopped sharing the folder just now. Then it stays with the vault.
  if (!isCarriedByShare(engine, entry)) return;
  // Nothing is lost with a copy while another file has its id. Nor do others bring back what only its owner had.
  const isAllowed = () => isPrivate || isOneOfSeveral(engine, entry) || engine.deletions.allowsUnasked();
  // The others are to look for it in the share only if it lay there before.
  const isDeleted = isDeletedHere ? isAllowed() : !isShared(serverPath);
  const deletion = { entry, path: serverPath, baseRevId: presentRevision(entry)! };
  await sealDeletion(engine, isDeleted ? deletion : { ...deletion, moved: "share" });
  engine.sendNow();
}

/** Whether a file that everybody has lies in the place of a private one, as after the two were exchanged. */
async function isReplacedThere({ vault }: EngineInternals, { path, mark, inode, contentHash }: ManifestEntry) {
  if (mark !== "secret" || path === null || inode === undefined) return false;
  const there = await lookAtFile(vault.fs, path);
  return there != null && there.inode !== inode && there.contentHash !== contentHash;
}

/** Another note may have the name here by now. */
async function isPublishedHere({ vault }: EngineInternals, { path, serverPath }: ManifestEntry, there: Uint8Array) {
  const place = path ?? serverPath!;
  const bytes = await readOrNull(vault.fs, place);
  return bytes !== null && !isHiddenNote(place, bytes) && isPublished(serverPath!, there, bytes);
}
