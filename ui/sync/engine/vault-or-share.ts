import { folderOf, isMarkdownPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import type { AgreedBefore, IncomingRevision, RevisionAncestor, SharedVersion } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { checkNoteAdmission } from "../../vault/fs/admission";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { deletionOf } from "../apply/apply-revision";
import { placeBesideNote } from "../apply/beside-notes";
import { isFromBefore } from "../apply/decide";
import { freePathHere } from "../apply/free-path";
import {
  areOtherNotes,
  cameFromShare,
  hasAllOf,
  hasNoteAt,
  hasTakenIn,
  isFromShare,
  isNoteAt,
  noteIdIn,
  sinceDeletion,
} from "../apply/note-identity";
import { hideHere, isHiddenNote, isPublished, showHere } from "../apply/private-note";
import { canBeMarked, isSecretHere, isTakenBack } from "../apply/secrecy";
import { isNewer, mayBeOneFile } from "../safety/manifest-entry";
import { isAfter, pathDigest } from "../safety/payload";
import { acceptedContent, contentInShare } from "./accepted-content";
import { isCarriedByShare } from "./handover";
import type { WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { hasLeftShare } from "./left-share";
import { hasGoneToShare, lookAtFile, notesInShares } from "./observe";
import { isUnfit } from "./own-versions";
import { placeOfSame } from "./place-of-same";
import { type FileHistory, NO_HISTORY } from "./remote";
import { isEarlier, versionNamed } from "./shared-versions";

// Whether the vault or a shared folder in it has a file that comes, and what one knows of it from the other.

/**
 * Another device of the owner has made a note private that a shared folder has here, maybe under another name. Its file
 * says so before anything else is decided. "later" until the share has seen that, and leaves the note to the vault; "wait"
 * while nobody can tell where it lies. A note that the vault has here under another number takes the one that comes.
 */
export async function hideAsOwnerDid(
  engine: EngineInternals,
  revision: IncomingRevision,
): Promise<"done" | "wait" | "later"> {
  const { incoming, manifest, vault, remote, outbox } = engine;
  const { path, bytes, meta } = revision;
  if (bytes === null) await showAsOwnerDid(engine, revision);
  if (!remote.hasShares || bytes === null) return "done";
  const isPrivate = isHidden(revision);
  const noteId = noteIdIn(path, bytes);
  const known = manifest.get(meta.file);
  if (known?.path != null && !isCarriedByShare(engine, known)) return "done";
  const copy = isPrivate || !known ? await copyInShare(engine, revision) : null;
  const meant = isPrivate ? copy : null;
  // One whose conflict is about a file of the server isn't left: the server has it, too. Nor is one that has just got the number
  // of another copy, which is still to be taken in.
  const isLeft = (entry: ManifestEntry) =>
    entry.serverRevId === null &&
    entry.path !== null &&
    (meant === null || entry.path === meant) &&
    !entry.conflict &&
    !isCarriedByShare(engine, entry) &&
    !incoming.concerns(null, entry.file);
  const isNew = !known && !isStillInShare(engine, path, copy);
  const left = isNew ? [...manifest.withNoteId(noteId)].find(isLeft) : undefined;
  const isLeftOne = left && (isPrivate || (await isMovedHere(engine, path, left)));
  if (isLeftOne && !(await isOtherCopy(engine, revision, left))) {
    if (!(await outbox.withdraw([left.file]))) return "wait";
    const files = new Map([[left.file, null] as const, [meta.file, { ...left, file: meta.file }] as const]);
    // Of several copies that come at the same time, one alone takes it.
    await manifest.write(() => (manifest.get(left.file) ? { files } : {}));
    return "done";
  }
  if (!isPrivate || (await staysPublished(engine, revision))) return "done";
  // One that was never in a share isn't the file that a share has under its name, nor a copy of it there with its id.
  const isOther = !known && (noteId === null || remote.placeInShare(path, null, meta.file) === null);
  if (isOther && !(await wasInShare(engine, revision))) return "done";
  // Without an id, only its number tells that somebody has moved it there.
  const inShare = meant ?? placeOfSame(remote, { file: meta.file, noteId }, path);
  const place = known?.path ?? inShare ?? (noteId === null ? null : await vault.placeOf(noteId));
  if (place === null) return inShare === undefined ? "later" : "done";
  if (engine.isShared(place)) {
    const here = await readOrNull(vault.fs, place);
    const idHere = meant && here ? noteIdIn(place, here) : noteId;
    if (!(await hideHere(engine, place, idHere))) return "wait";
    if (here && !isHiddenNote(place, here)) engine.departed.hiddenHere.set(meta.file, { path: place, noteId: idHere });
    remote.holdBack(place);
    return "later";
  }
  if (manifest.at(place) || !engine.isSyncedHere(place)) return "done";
  engine.lookNow([place]);
  return "wait";
}

/** The owner has published a note again before this device had more of its private time than that. */
async function showAsOwnerDid(engine: EngineInternals, { meta }: IncomingRevision): Promise<void> {
  const { departed, manifest } = engine;
  const hidden = departed.hiddenHere.get(meta.file);
  departed.hiddenHere.delete(meta.file);
  const isKnown = manifest.get(meta.file)?.serverRevId != null;
  if (hidden && meta.moved && !isKnown) await showHere(engine, hidden.path, hidden.noteId);
}

/**
 * Where a shared folder has the very note that comes to the vault. Of several copies, its number tells which one is meant. So it
 * does of one that has moved there, and got its id elsewhere.
 */
async function copyInShare(
  { remote, vault }: EngineInternals,
  { path, bytes, meta }: IncomingRevision,
): Promise<string | null> {
  const noteId = bytes && noteIdIn(path, bytes);
  const place = noteId === null ? null : remote.placeInShare(path, null, meta.file);
  return place != null && (await isNoteAt(vault.fs, place, noteId)) ? place : null;
}

/**
 * Whether the very note that comes to the vault still lies in a shared folder here, where `copyInShare` has found it. One with
 * its id outside is a copy of it, and may lack what was written in the folder since.
 */
function isStillInShare(engine: EngineInternals, path: string, copy: string | null): boolean {
  return copy !== null && copy !== path && engine.isShared(copy);
}

async function wasInShare(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const lineage = await engine.lineageOf(revision);
  return isFromShare(revision, lineage) || cameFromShare(lineage);
}

/**
 * Whether this device has published a file that the owner's other one has changed before it knew. Whoever changes it there
 * says nothing of who may see it, since it was private already.
 */
export async function staysPublished(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { manifest, remote } = engine;
  const { file, createdAt } = revision.meta;
  // The share was faster than the vault, which still tells of a moment in which the note was private.
  if (isHidden(revision) && remote.wasPublishedSince(file, createdAt)) return true;
  const known = manifest.get(file);
  if (!known || known.conflict || !(isHidden(revision) || isMarked(revision))) return false;
  // Its folder's share may not have taken it yet.
  if (isMarked(revision)) return known.mark === "shared" && followsAgreed(engine, revision, known);
  // It may have moved into the folder as well.
  const place = known.path ?? (known.noteId === null ? null : remote.placeInShare(revision.path, known.noteId));
  if (place == null || !isCarriedByShare(engine, { ...known, path: place })) return false;
  const before = await acceptedContent(engine, known.file, known.serverRevId);
  if (!before || !isHiddenNote(revision.path, before)) return false;
  if (!(await followsAgreed(engine, revision, known))) return false;
  const here = await readOrNull(engine.vault.fs, place);
  return here !== null && !isHiddenNote(place, here) && isPublished(place, before, here);
}

/** Whether a file that is no note comes as one that only its owner may see. */
function isMarked({ path, bytes, meta }: IncomingRevision): boolean {
  return bytes !== null && meta.secret === true && canBeMarked(path);
}

/**
 * Whether nobody can have published a private file, and made it private anew, since this device agreed on it. Outside a shared
 * folder, no deletion tells of that, but nobody has if there was no other text in between, as with a note that was moved there
 * and then changed.
 */
async function followsAgreed(
  engine: EngineInternals,
  revision: IncomingRevision,
  { serverRevId, baseHash }: ManifestEntry,
): Promise<boolean> {
  // One that comes late was taken in along with what followed it.
  const isKnown = serverRevId !== null && !isNewer(revision.revId, serverRevId);
  if (isKnown || revision.parentRevId === serverRevId) return true;
  const versions = sinceDeletion(await engine.lineageOf(revision));
  const last = versions.findIndex(({ revId }) => revId === serverRevId);
  const between = versions.slice(0, last).map(({ contentHash }) => contentHash);
  const isSame = (hash: string | null) => hash === baseHash || hash === revision.meta.contentHash;
  return last >= 0 && (engine.isShared(revision.path) || between.every(isSame));
}

/**
 * Whether somebody has moved a note here that a shared folder had at a path until now, before the vault knew of it. Once that
 * folder is shared no longer, they may have made it private as well.
 */
async function isMovedHere(
  { manifest, vault, remote }: EngineInternals,
  from: string,
  { path, noteId }: ManifestEntry,
): Promise<boolean> {
  const other = manifest.at(from);
  const isStillThere = other ? other.noteId === noteId : (await vault.fs.stat(from)) !== null;
  if (isStillThere || remote.isInSharedFolder(from)) return false;
  const bytes = await readOrNull(vault.fs, path!);
  return bytes !== null && (remote.isGivenBack(from) || !isHiddenNote(path!, bytes));
}

/**
 * Whether the note that comes and one with its id, which somebody has moved out of a shared folder here, were two copies there:
 * the folder's share knows both numbers.
 */
async function isOtherCopy(
  { remote }: EngineInternals,
  { meta: { file, contentHash } }: IncomingRevision,
  left: ManifestEntry,
): Promise<boolean> {
  if ((await remote.sharedContent(null, left.file)) === null) return false;
  // The share may have yet to take in the one that comes.
  return (await remote.sharedContent(null, file)) !== null || remote.isOutdatedInShare(file, contentHash) !== undefined;
}

/**
 * A share carries its folder, but for private notes and other files that aren't for all, such as a canvas that shows a
 * note from outside. Those come with the vault, unless something else has the name. So does the deletion of a file that
 * is still as the vault had it.
 */
export async function isShareToTell(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { path, bytes, meta } = revision;
  if (bytes === null) return !(await isOfVault(engine, revision));
  const known = engine.manifest.get(meta.file);
  if (known && (hasLeftShare(engine, known) || (await staysPublished(engine, revision)))) return false;
  // What the vault has here, such as a copy of a private note, the share doesn't take here either. But it may have brought a
  // note already that has just moved into the folder.
  if (known?.path != null) return isCarriedByShare(engine, known) || isInItsPlace(engine, revision, known);
  if (known && isDeletedHere(revision, known)) return false;
  if (await isDeletedPrivate(engine, revision)) return false;
  const isNote = isMarkdownPath(path);
  const isForAll = isNote
    ? checkNoteAdmission(bytes).ok && !(await isCopy(engine, revision))
    : !meta.secret && !(await engine.remote.isRefusedInShare(path, bytes));
  // One that was deleted here isn't the file that has its name by now.
  return isForAll || (await engine.vault.fs.stat(path)) !== null;
}

/** Whether somebody has copied a private note, or one that a shared folder has. No share takes the copy. */
async function isCopy(engine: EngineInternals, { path, bytes, meta }: IncomingRevision): Promise<boolean> {
  const noteId = noteIdIn(path, bytes!);
  if (await isPrivateElsewhere(engine, meta.file, path, noteId)) return true;
  const place = noteId === null ? null : engine.remote.placeInShare(path, noteId);
  // The one with its id may lie outside, for all devices of the owner.
  const isOutside = ({ path: other }: ManifestEntry) => other !== null && other !== path && !engine.isShared(other);
  const isElsewhere = place != null ? place !== path : [...engine.manifest.withNoteId(noteId)].some(isOutside);
  return isElsewhere && engine.remote.isRefusedInShare(path, bytes!);
}

/**
 * Whether the server still has what was deleted here before the folder's share could take it, or has it again since its records
 * were set back. Set aside, it would keep the deletion from leaving.
 */
function isDeletedHere(revision: IncomingRevision, known: ManifestEntry): boolean {
  const isBack = known.mustSend === true && revision.isAnswer === true && isFromBefore(revision, known);
  return known.path === null && (known.serverRevId === revision.revId || isBack);
}

/** Whether a note in a shared folder is a copy of a private one of its owner, which lies elsewhere. No share takes it then. */
export async function isPrivateElsewhere(
  { manifest, missing, vault }: EngineInternals,
  file: string,
  path: string,
  noteId: string | null,
): Promise<boolean> {
  for (const entry of new Set([manifest.get(file), ...manifest.withNoteId(noteId)])) {
    // One that isn't where it was has been moved here.
    if (entry?.path == null || entry.path === path || missing.has(entry.file)) continue;
    const bytes = await readOrNull(vault.fs, entry.path);
    if (bytes && isHiddenNote(entry.path, bytes) && !areOtherNotes(noteIdIn(entry.path, bytes), noteId)) return true;
  }
  return false;
}

/**
 * Whether a note comes to the name of a private one in a shared folder, which doesn't carry that alone. The one that comes is
 * the folder's, which has it here under another name, or brings it. One that the folder has no more is the vault's.
 */
export async function isBesidePrivate(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { manifest, remote, isShared } = engine;
  const { path, bytes, meta } = revision;
  if (bytes === null || isShared(path) || !remote.isInSharedFolder(path) || manifest.get(meta.file)) return false;
  const noteId = noteIdIn(path, bytes);
  const place = remote.placeInShare(path, null, meta.file);
  // Where the private one has just moved on, the folder still has this one under its other name.
  const isBeside = areOtherNotes(manifest.at(path)?.noteId ?? null, noteId) || (place != null && place !== path);
  if (!isBeside || !checkNoteAdmission(bytes).ok || (await isPrivateElsewhere(engine, meta.file, path, noteId)))
    return false;
  return place !== null || !(await wasInShare(engine, revision));
}

/** Whether a shared folder has this very note where it comes, and it is still for all. */
async function isInItsPlace(
  engine: EngineInternals,
  revision: IncomingRevision,
  known: ManifestEntry,
): Promise<boolean> {
  const { path, bytes } = revision;
  const noteId = bytes && noteIdIn(path, bytes);
  if (noteId === null || isHidden(revision)) return false;
  const place = engine.remote.placeInShare(path, noteId);
  if (place !== undefined) return place === path;
  // Its share may have brought the note before it can tell, maybe even before the vault did, or under another name.
  return (
    (await hasNoteAt(engine.vault.fs, path, noteId)) ||
    hasGoneToShare(engine, known, notesInShares(engine, folderOf(path)))
  );
}

export function isHidden({ path, bytes }: IncomingRevision): boolean {
  return bytes !== null && isHiddenNote(path, bytes);
}

/**
 * Another device of the owner has moved a file into a shared folder. Here it follows with all that was written meanwhile.
 * Nobody else gets at what lies outside. `at` is where it lies in the folder then.
 */
export async function bringHere(
  engine: EngineInternals,
  received: WaitingRevision["received"],
  { path, bytes, revId, meta: { file } }: IncomingRevision,
): Promise<{ readonly at: string } | "later" | null> {
  const { manifest, remote, options } = engine;
  if (bytes === null || manifest.get(file) || !remote.isByOwner(received)) return null;
  // Where something else had its name, that gives way to it, and takes the next free one as on other devices.
  const isTaken = manifest.at(path) !== undefined;
  if (isTaken && !options.before?.isLeftOutside(file, path)) return null;
  if (hasLeftFirst(engine, file)) return null;
  const at = isTaken ? await freePathHere(engine, await freePathHere(engine, path)) : path;
  const isBrought = await options.before?.bring(file, at, noteIdIn(path, bytes), revId);
  return isBrought === "later" ? "later" : isBrought ? { at } : null;
}

/**
 * Whether this device has moved a file out of a shared folder before it took in that the folder has it. Whoever moves it
 * back later does so after the folder has heard of that.
 */
function hasLeftFirst({ departed, manifest }: EngineInternals, file: string): boolean {
  return departed.givenToShare.has(file) && !manifest.head(file);
}

/**
 * Whether the folder's share still brings what others did to the file. The vault has it again since then, and whoever took
 * both the other way round would have old words come back.
 */
export function isBehindShare(
  { manifest, remote, shareWaits }: EngineInternals,
  { received, opened }: Pick<WaitingRevision, "received" | "opened">,
): boolean {
  const { path, revId } = received;
  if (!remote.isChangingInShare(path)) return false;
  // The vault has had it all the time, and the share waits to hear what became of it.
  const known = opened?.kind === "opened" ? manifest.get(opened.revision.meta.file) : undefined;
  if (known?.serverPath != null) return false;
  // One that isn't open yet waits for the vault.
  return remote.placeInShare(path, null) !== undefined && shareWaits.holds(revId, path);
}

/**
 * Whether a note that comes to the vault isn't where a shared folder has it here. Somebody has just moved it, and the next
 * look finds it.
 */
export async function isLeavingShare(
  { manifest, remote, vault }: EngineInternals,
  { path, bytes, meta: { file } }: IncomingRevision,
): Promise<boolean> {
  const noteId = remote.hasShares && bytes && !manifest.get(file) ? noteIdIn(path, bytes) : null;
  const place = noteId === null ? null : remote.placeInShare(path, noteId);
  return place != null && !(await hasNoteAt(vault.fs, place, noteId));
}

/** Whether another device has published a note of which the vault says so here in a moment, whatever name it has by now. */
export async function isBeingPublished(
  engine: EngineInternals,
  { path, meta }: IncomingRevision,
  agreed: AgreedBefore | null,
): Promise<boolean> {
  const wasPrivate = agreed?.theirs === "later" && agreed.bytes !== null && isHiddenNote(path, agreed.bytes);
  return wasPrivate && isSecretHere(engine, engine.manifest.get(meta.file)?.path ?? path);
}

/** Whether a note comes that its owner keeps private, and that isn't here as such. */
export async function isPrivateAway(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { before } = engine.options;
  if (!before) return isDeletedPrivate(engine, revision);
  const noteId = revision.bytes && noteIdIn(revision.path, revision.bytes);
  return noteId !== null && before.isPrivateAway(noteId);
}

/**
 * Whether the owner has made a note private in a shared folder here, and deleted it before their other devices could know. What
 * these have of it doesn't say so, but the folder's share knows.
 */
async function isDeletedPrivate(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { manifest, remote, vault, isShared } = engine;
  const { path, bytes, meta } = revision;
  if (bytes === null || !isMarkdownPath(path) || !checkNoteAdmission(bytes).ok || manifest.get(meta.file)) return false;
  if (!remote.isInSharedFolder(path)) return false;
  const place = remote.placeInShare(path, null, meta.file);
  if (!isShared(path)) return place === path;
  // The share has forgotten where it was, and would never bring what comes.
  const isTakenBack = meta.secret === true || remote.isTakenBackInShare(path, meta.file);
  return place === null && isTakenBack && (await vault.fs.stat(path)) === null;
}

/**
 * Nobody asks for a file that is the same here, or that this engine knows. "later" while the folder's share isn't open, and
 * nobody can tell.
 */
export async function whatWasAgreedBefore(
  engine: EngineInternals,
  revision: IncomingRevision,
  isOwn: boolean,
): Promise<AgreedBefore | "later" | null> {
  const { manifest, options, remote } = engine;
  const { path, bytes, meta, revId } = revision;
  const { file, contentHash } = meta;
  const { serverRevId = null, serverPath = null } = manifest.get(file) ?? {};
  // Somebody has moved it out of the folder, and the server has it at both places.
  const isTwice = remote.hasShares && bytes !== null && serverRevId !== null && serverPath !== path;
  const lineage = isTwice ? await engine.lineageOf(revision).catch(() => []) : [];
  const hasLeft = isTwice && (isNewer(serverRevId, revId) || isFromShare(revision, lineage));
  if (isTwice) {
    const [known, twin] = [manifest.get(file)!, manifest.at(path)];
    // What its share has brought to its new place joins it as soon as that is open.
    const isBrought = twin?.serverRevId === null && known.noteId !== null && twin.noteId === known.noteId;
    if (isBrought && !known.conflict && remote.placeInShare(path, null) === undefined) return "later";
    if (!hasLeft) return agreedAtOtherPlace(engine, revision, known, lineage);
  }
  // Once its owner had taken it back, or it held what others don't get, the vault alone went on with it.
  const isUnsent = isOwn && isUnfit(engine, file);
  const isBack = serverRevId !== null && (isUnsent || isTakenBack(engine, manifest.get(file)!));
  const isNew = bytes !== null && (serverRevId === null || hasLeft || isBack);
  if (manifest.at(path)?.contentHash === contentHash) return null;
  if (!isNew && options.before) return agreedSinceShared(engine, revision);
  if (!isNew) {
    const last = remote.isGivenBack(path) ? await agreedAtLast(engine, revision) : null;
    const agreed = last ?? (await agreedWhileShared(engine, revision, bytes && noteIdIn(path, bytes)));
    return agreed ?? agreedSinceJoined(engine, revision);
  }
  if (!options.before) {
    const agreed = await agreedInShareOrSince(engine, revision, noteIdIn(path, bytes));
    return agreed ?? agreedBeforeShared(engine, revision);
  }
  if (await isOfOtherCopy(engine, revision)) return null;
  const known = await options.before.agreedOn(file, path, contentHash, isOwn);
  const agreed = (known?.theirs === "unknown" && (await agreedOnLeftOut(engine, revision, isOwn))) || known;
  // The vault knows no more than what has its name.
  if (agreed?.place === undefined && (await hasNameOfPrivate(engine, revision))) return null;
  // Once the folder is shared no longer, the vault alone tells where its notes lie.
  const isHere = agreed?.isGone === false && (remote.isReadOnly || hasLeftFirst(engine, file));
  if (!agreed?.isGone && !isHere) return agreed;
  // The vault may know it from its new place alone when this is tried again.
  if (agreed.place === path) engine.departed.givenToShare.add(file);
  // Another file of the folder may hold the same.
  const isGone = !manifest.hasLike(noteIdIn(path, bytes), contentHash, (entry) => mayBeOneFile(entry, agreed));
  return { ...agreed, isGone, ...(hasLeftFirst(engine, file) && { place: path }) };
}

/**
 * The same of a text that this device has left out, since the next one was here as well. The vault may have gone on with it, and
 * so did whoever wrote the one that comes.
 */
async function agreedOnLeftOut(
  { departed, manifest, options }: EngineInternals,
  { path, revId, meta: { file } }: IncomingRevision,
  isOwn: boolean,
): Promise<AgreedBefore | null> {
  // Whoever brings it there after it had gone has gone on with nothing of what came before.
  const last = manifest.get(file)?.serverRevId ?? manifest.head(file)?.revId ?? null;
  const leftOut = departed.hashesBetween(file, last, revId);
  for (const bytes of leftOut.length > 0 ? departed.lastCome(file) : []) {
    const contentHash = await hashOf(bytes);
    const agreed = leftOut.includes(contentHash)
      ? await options.before!.agreedOn(file, path, contentHash, isOwn)
      : null;
    if (agreed?.theirs === "earlier") return { ...agreed, contentHash, bytes, theirs: "later", mayBeBack: undefined };
  }
  return null;
}

/** Whether a note of others, or what stands beside it, has the name of a private one here, and is another one. */
async function hasNameOfPrivate(engine: EngineInternals, { path, bytes }: IncomingRevision): Promise<boolean> {
  if (placeBesideNote(engine, path) !== null) return true;
  const isOther = bytes !== null && areOtherNotes(engine.manifest.at(path)?.noteId ?? null, noteIdIn(path, bytes));
  return isOther && isSecretHere(engine, path);
}

/**
 * The same of a note that has come out of a shared folder before that has brought it here. What the vault had of it until it
 * went there is older than both.
 */
function agreedBeforeShared({ departed }: EngineInternals, { revId, meta }: IncomingRevision): AgreedBefore | null {
  const { entry, bytes } = departed.brought.get(meta.file) ?? {};
  if (!bytes || entry?.baseHash == null || entry.serverRevId === null || !isNewer(revId, entry.serverRevId))
    return null;
  return { contentHash: entry.baseHash, bytes, place: entry.path, theirs: "later" };
}

/**
 * The same of a file that a folder brings once more under its next key, although it is shared no longer. By then, the vault
 * may have brought all of that from the same device, and somebody has gone on with it here.
 */
async function agreedSinceShared(
  { manifest, options, remote }: EngineInternals,
  { path, bytes, meta: { file, contentHash } }: IncomingRevision,
): Promise<AgreedBefore | null> {
  const entry = manifest.get(file);
  if (!remote.isReadOnly || bytes === null || entry?.path == null || entry.conflict) return null;
  const isOnceMore = entry.serverRevId === CARRIED_REVISION && entry.path === path;
  // Or the vault has it elsewhere from another device, before the folder could bring it here.
  const isAhead = entry.path !== path && entry.contentHash !== entry.baseHash;
  if (!isOnceMore && !isAhead) return null;
  const isKnown = await options.before!.hasFromShare(file, entry.path, contentHash);
  return isKnown ? { contentHash, bytes: null, place: path, isGone: false, theirs: "earlier" } : null;
}

/**
 * What a shared folder took from this device at last, if somebody has changed that here since. The folder takes nothing more,
 * and the vault had the file already as it was before both: without this, what comes from the folder would seem to be newer.
 */
async function agreedAtLast(engine: EngineInternals, revision: IncomingRevision): Promise<AgreedBefore | null> {
  const { manifest, remote } = engine;
  const { path, bytes, meta, parentRevId } = revision;
  const entry = bytes === null ? undefined : manifest.get(meta.file);
  const isUnsent = entry?.path === path && entry.lastUploadedAt === null && entry.contentHash === entry.baseHash;
  if (!isUnsent || entry.conflict || parentRevId !== entry.serverRevId) return null;
  const shared = await remote.sharedContent(path, meta.file);
  const contentHash = shared && (await hashOf(shared));
  if (contentHash === null || contentHash === entry.contentHash) return null;
  if (contentHash !== meta.contentHash && !hasAllOf(revision, shared!)) return null;
  const [first] = await engine.lineageOf(revision);
  const isFirst = first?.revId === entry.serverRevId && first.parentRevId === null && first.after !== undefined;
  return isFirst && !isAfter(first, contentHash) ? { contentHash, bytes: shared, theirs: "later" } : null;
}

/**
 * The same of a note that has taken up here what a shared folder had of it, out of which somebody has moved it. Another device has
 * done so, too, and what both took tells what the other one has gone on with.
 */
async function agreedSinceJoined(engine: EngineInternals, revision: IncomingRevision): Promise<AgreedBefore | null> {
  const { departed, manifest, vault } = engine;
  const { path, bytes, meta } = revision;
  const versions = departed.joinedVersions(meta.file);
  const entry = manifest.get(meta.file);
  if (bytes === null || versions.length === 0 || entry?.path == null || entry.conflict) return null;
  const here = await readOrNull(vault.fs, entry.path);
  if (here === null || (await hashOf(here)) === entry.baseHash) return null;
  const { contentHash } = meta;
  if (isEarlier(versions, meta)) return { contentHash, bytes: null, place: path, isGone: false, theirs: "earlier" };
  const last = versionNamed(versions, meta.inShare ?? [], null);
  if (!last?.bytes) return null;
  return (await isInVaultsVersion(engine, revision, last)) ? null : { ...last, theirs: "later" };
}

/**
 * Whether the vault's last version of a note has all that a shared folder had, and maybe more, such as that it is private. Both
 * devices began with that, too.
 */
async function isInVaultsVersion(
  engine: EngineInternals,
  { path, meta: { file } }: IncomingRevision,
  { bytes }: SharedVersion,
): Promise<boolean> {
  const serverRevId = engine.manifest.get(file)?.serverRevId ?? null;
  return bytes !== null && hasAllOf({ path, bytes: await acceptedContent(engine, file, serverRevId) }, bytes);
}

/**
 * Whether this device has a note twice, and what the vault knows is about the one at this path. The other one, which has the
 * note's number in the share, never held that: words that it lacks would seem to be removed.
 */
async function isOfOtherCopy(
  { manifest, vault }: EngineInternals,
  { path, bytes, meta }: IncomingRevision,
): Promise<boolean> {
  const { path: here = null, contentHash = null } = manifest.get(meta.file) ?? {};
  if (here === null || here === path || contentHash === meta.contentHash) return false;
  const noteId = noteIdIn(path, bytes!);
  return (await hasNoteAt(vault.fs, path, noteId)) && hasNoteAt(vault.fs, here, noteId);
}

/**
 * The same of a file that the server had at two places, since somebody had moved it out of a shared folder. Whoever takes
 * away the one that this device knows has joined its words with those at the other one.
 */
async function agreedAtOtherPlace(
  engine: EngineInternals,
  revision: IncomingRevision,
  entry: ManifestEntry,
  lineage: readonly RevisionAncestor[],
): Promise<AgreedBefore | null> {
  const { remote } = engine;
  const { file, serverPath, serverRevId, baseHash } = entry;
  if (!cameFromShare(lineage) || serverPath === null || lineage.some(({ revId }) => revId === serverRevId)) return null;
  const shared = lastSharedByBoth(engine, revision, entry, lineage);
  if (shared) return { ...shared, theirs: "later" };
  const head = await remote.askForHead(serverPath).catch(() => null);
  if (!head?.deleted || head.parentRevId !== serverRevId) return null;
  const deletion = await remote.openMeta(head).catch(() => null);
  const isJoined = deletion?.moved === undefined && deletion?.movedTo === pathDigest(revision.path);
  const bytes = isJoined ? await acceptedContent(engine, file, serverRevId) : null;
  return bytes && { contentHash: baseHash!, bytes, theirs: "later" };
}

/**
 * What the folder had last on both devices, if this one has gone on with just that. Each has moved the note elsewhere,
 * and neither knows the other's revisions.
 */
function lastSharedByBoth(
  { departed }: EngineInternals,
  { meta }: IncomingRevision,
  { file, contentHash, baseHash }: ManifestEntry,
  lineage: readonly RevisionAncestor[],
): SharedVersion | null {
  const names = [meta, ...sinceDeletion(lineage)].flatMap(({ inShare = [] }) => inShare);
  const last = versionNamed(departed.shared.of(file), names, null);
  const isBegunWith = last?.contentHash === contentHash || last?.contentHash === baseHash;
  return last?.bytes && isBegunWith ? last : null;
}

/**
 * The same of a file that the vault brings anew, since its owner shares the folder no longer. Its share may have ended on
 * another device before this one has taken in what the vault has, or may not know which version is the newer one.
 */
async function agreedInShareOrSince(
  engine: EngineInternals,
  revision: IncomingRevision,
  noteId: string | null,
): Promise<AgreedBefore | "later" | null> {
  const agreed = await agreedInShare(engine, revision, noteId);
  const isOpen = agreed === null || (agreed !== "later" && agreed.theirs === "unknown");
  return (isOpen && (await agreedWhileShared(engine, revision, noteId))) || agreed;
}

/** What this device still knows of a file that a shared folder had. */
async function agreedWhileShared(
  engine: EngineInternals,
  revision: IncomingRevision,
  noteId: string | null,
): Promise<AgreedBefore | null> {
  const { manifest, remote, vault, departed } = engine;
  const { path, bytes, meta, parentRevId } = revision;
  const { contentHash } = meta;
  // Without an id, another file may have the name of the one in the share, or have come out of there.
  const ofFile = remote.isGivenBack(path) ? departed.shared.of(meta.file) : null;
  const versions = noteId === null ? ofFile : departed.shared.at(path);
  const isAsked = manifest.at(path)?.conflict != null;
  if (!versions?.length || bytes === null || isAsked || remote.isInSharedFolder(path)) return null;
  const here = await readOrNull(vault.fs, path);
  // What is the same here tells by itself that nothing is new, also to a device that has just moved it.
  if (here === null || sameBytes(here, bytes)) return null;
  if (noteIdIn(path, here) !== noteId) return null;
  const agreed = { place: path, isGone: false };
  if (isEarlier(versions, meta)) return { ...agreed, contentHash, bytes: null, theirs: "earlier" };
  const { serverRevId = null, baseHash = null } = manifest.get(meta.file) ?? {};
  const lineage = parentRevId === serverRevId ? [] : await engine.lineageOf(revision);
  const since = sinceDeletion(lineage).filter(({ revId }) => isNewer(revId, serverRevId));
  const first = since.at(-1) ?? meta;
  const named = [meta, ...since].flatMap(({ inShare = [] }) => inShare);
  // The share may have brought more since both agreed on something in the vault.
  const isOfVault = serverRevId !== null && isAfter(first, baseHash);
  if (isOfVault && (await hashOf(here)) === baseHash) return null;
  const names = isOfVault || first.after === undefined ? named : [...named, first.after];
  const isInShare = versions.some((version) => version.contentHash === baseHash);
  const known = isInShare ? baseHash : departed.shared.joinedAt(path);
  const last = versionNamed(versions, names, isOfVault ? known : null);
  if (!last || (isOfVault && (await isInVaultsVersion(engine, revision, last)))) return null;
  return { ...agreed, ...last, theirs: "later" };
}

/** The same as long as its share is open. */
async function agreedInShare(
  engine: EngineInternals,
  revision: IncomingRevision,
  noteId: string | null,
): Promise<AgreedBefore | "later" | null> {
  const { remote, manifest, vault } = engine;
  const { path, meta } = revision;
  const { file, contentHash: theirs } = meta;
  if (!remote.hasShares) return null;
  if (remote.isInSharedFolder(path)) return agreedBeforePrivate(engine, revision);
  if (isStillInShare(engine, revision.path, await copyInShare(engine, revision))) return null;
  const present = manifest.at(path);
  // Two devices may have moved it to the same place.
  const same = manifest.get(file) ?? (present?.noteId === noteId && present.serverRevId === null ? present : undefined);
  const here = same?.path ?? null;
  // One that was deleted in the vault, and has changed here, comes from there.
  const isHere = noteId !== null && here !== null && !same?.conflict;
  if (remote.placeInShare(path, null) === undefined || (isHere && remote.isShareOpening)) return "later";
  const there = await remote.sharedContent(path, file);
  // Somebody has moved it, and this device has it from there as well.
  const bytes = there ?? (isHere ? await contentInShare(engine, { file, path: here, noteId }) : null);
  if (!bytes && !same) return deletedInShare(engine, revision);
  // Another note may have had the name there.
  if (!bytes || areOtherNotes(noteIdIn(path, bytes), noteId)) return null;
  // Without an id, it isn't the one that the vault has moved there from elsewhere.
  const isTaken = present !== undefined && present.serverRevId !== null && present.file !== file;
  // Nor is a new one the note that lies elsewhere here.
  const moved = noteId === null ? null : remote.placeInShare(path, null, file);
  const at = moved ?? path;
  const isElsewhere = noteId !== null && here !== null && here !== at;
  const isStillThere = !isTaken && (await (isElsewhere ? hasNoteAt : isNoteAt)(vault.fs, at, noteId));
  // What was agreed on is another file than this one.
  if (isStillThere && here !== null && here !== at) return null;
  const contentHash = await hashOf(bytes);
  // Without an id, only its number tells that it gave way to what lies there now, such as a private note.
  const aside = there && noteId === null && here === null ? remote.placeInShare(path, null, file) : null;
  if (aside && aside !== path) return { contentHash, bytes: null, place: aside, isGone: false, theirs: "earlier" };
  const isGone = here === null && !isStillThere;
  // What has gone from there may be the note that lay there before this one, and only moved on.
  if (isGone && !same && noteId !== null && !(await remote.sharedContent(null, file))) return null;
  if (isGone && (engine.departed.takenAway.has(file) || wasBackBefore(await engine.lineageOf(revision)))) return null;
  const agreed = { contentHash, bytes: null, ...(there && { place: placeHere(engine, revision) }), isGone };
  if (theirs === contentHash) return { ...agreed, theirs: "earlier" };
  if (meta.after !== undefined && isAfter(meta, contentHash)) return { ...agreed, bytes, theirs: "later" };
  const history = await remote.historyAt(path).catch(() => NO_HISTORY);
  const { versions } = history;
  const [agreedAt, theirsAt] = [versions.indexOf(contentHash), versions.indexOf(theirs)];
  // A note that was moved on since then has its first revision at its old place.
  const isNext = history.after !== undefined && isAfter(history, contentHash);
  if (agreedAt < 0 && isNext) return { ...agreed, bytes, theirs: "later" };
  // What is still as its folder had it has nothing new. Without an id, it may be another file than the one deleted here.
  const isChanging = remote.isChangingInShare(null) || remote.isChangingInShare(path);
  const isTheSame = noteId !== null || !isGone;
  const isUnchanged = isTheSame && !isChanging && history.after !== undefined && isAfter(history, theirs);
  if (agreedAt < 0 && isUnchanged) {
    // Whoever moved it out may have had words that the folder's share is yet to take in here.
    const isAhead = remote.isOutdatedInShare(file, theirs);
    if (isAhead === undefined) return { ...agreed, theirs: "unknown" };
    return isAhead ? { ...agreed, bytes, theirs: "later" } : { ...agreed, theirs: "earlier" };
  }
  const isLater = () => remote.isOutdatedInShare(file) || isJoinedThere(engine, revision, bytes, history);
  if (agreedAt < 0 && !isGone && (await isLater())) return { ...agreed, bytes, theirs: "later" };
  if (agreedAt < 0) return { ...agreed, theirs: "unknown" };
  if (isDeletedBetween(versions, agreedAt, theirsAt)) return null;
  return theirsAt > agreedAt ? { ...agreed, theirs: "earlier" } : { ...agreed, bytes, theirs: "later" };
}

/**
 * The same of a file that was deleted here just before its folder was shared no longer, and that another device has given to the
 * vault as it was. Where a full server had no room for it in the share's trash, nobody else can tell that from a move. It may come
 * under another name, since a new file has its own.
 */
async function deletedInShare(
  { remote, vault }: EngineInternals,
  { path, meta }: IncomingRevision,
): Promise<AgreedBefore | null> {
  const { file, contentHash } = meta;
  const isUnchanged = meta.after !== undefined && isAfter(meta, contentHash);
  if (!isUnchanged || !remote.isGivenBack(path) || !remote.wasDeletedInShare(path, file, contentHash)) return null;
  if ((await vault.fs.stat(path)) !== null) return null;
  return { contentHash, bytes: null, place: path, isGone: true, theirs: "earlier" };
}

/** The same of a note that its owner has made private in a folder that is still shared. */
async function agreedBeforePrivate(engine: EngineInternals, revision: IncomingRevision): Promise<AgreedBefore | null> {
  const { manifest, remote } = engine;
  const { path, meta } = revision;
  if (meta.after === undefined) return null;
  // The server has another one elsewhere, which was never in the folder.
  const isElsewhere = manifest.get(meta.file)?.serverRevId != null;
  if (isElsewhere && (await isOfOtherCopy(engine, revision))) return null;
  const there = await remote.sharedContent(path, meta.file);
  // The folder may have it under another name.
  const bytes = there ?? (await remote.sharedContent(null, meta.file));
  if (!bytes) return agreedOnPicture(engine, revision);
  const contentHash = await hashOf(bytes);
  const agreed = { contentHash, ...(there && { place: placeHere(engine, revision) }), isGone: false };
  const isKnown = isAfter(meta, contentHash) || remote.isOutdatedInShare(meta.file);
  if (isKnown || (await isJoinedThere(engine, revision, bytes))) return { ...agreed, bytes, theirs: "later" };
  // Whoever made it private didn't have the folder's last words yet. Once they do, they join both.
  return isFromShare(revision, await engine.lineageOf(revision)) ? { ...agreed, bytes: null, theirs: "unknown" } : null;
}

/** The same of a picture that a private note shows. Nobody keeps what the others have of it, but which one that is. */
async function agreedOnPicture(engine: EngineInternals, revision: IncomingRevision): Promise<AgreedBefore | null> {
  const { path, meta } = revision;
  const { file, contentHash } = meta;
  if ((await engine.remote.sharedHash(path, file)) !== contentHash) return null;
  return { contentHash, bytes: null, place: placeHere(engine, revision), isGone: false, theirs: "earlier" };
}

/**
 * Where a shared folder had a file that others have at this path. As long as the vault hasn't seen it, that is where it lies here:
 * something else may have its name.
 */
function placeHere({ manifest, remote }: EngineInternals, { path, meta }: IncomingRevision): string {
  return (manifest.get(meta.file) ? null : remote.placeInShare(path, null, meta.file)) ?? path;
}

/**
 * Whether another device has gone on with a note that came out of a shared folder, and has joined it with the last words from
 * there. No revision says so, but it has all of them, or all that changed there after the text with which it left.
 */
async function isJoinedThere(
  engine: EngineInternals,
  revision: IncomingRevision,
  shared: Uint8Array,
  { after }: Pick<FileHistory, "after"> = {},
): Promise<boolean> {
  const hasAll = hasAllOf(revision, shared);
  const begun = hasAll || after === undefined ? null : await contentAsItLeft(engine, revision, after);
  const isIn = hasAll || (begun !== null && hasTakenIn(revision, shared, begun));
  return isIn && !isFromShare(revision, await engine.lineageOf(revision));
}

/** What a shared folder had of a note as another device moved it out, which may have missed the folder's last words. */
async function contentAsItLeft(
  { remote }: EngineInternals,
  { path, bytes, meta }: IncomingRevision,
  after: string,
): Promise<Uint8Array | null> {
  const begun = await remote.sharedContent(null, meta.file, { after, path, bytes: bytes! });
  return begun && isAfter({ after }, await hashOf(begun)) ? begun : null;
}

/**
 * Whether a file was deleted before this one that had come out of a shared folder to the same path: then that is the file
 * on which the share has agreed. Only the first revision of such a file names what it replaces.
 */
function wasBackBefore(lineage: readonly RevisionAncestor[]): boolean {
  return cameFromShare(lineage.slice(sinceDeletion(lineage).length + 1));
}

/** Whether two versions are of two files that had one name, one after the other. */
export function isDeletedBetween(versions: FileHistory["versions"], one: number, other: number): boolean {
  return one >= 0 && other >= 0 && versions.slice(Math.min(one, other), Math.max(one, other)).includes(null);
}

/**
 * The deletion of a file that a shared folder still has here, if another one has its name in the vault by now: a device
 * that was away only gets what is newest at a path.
 */
export async function deletionBefore(
  engine: EngineInternals,
  revision: IncomingRevision,
  { file, serverPath, serverRevId }: ManifestEntry,
): Promise<IncomingRevision | null> {
  const { path, meta } = revision;
  if (serverPath !== path || file === meta.file || !engine.isShared(path)) return null;
  const last = (await engine.lineageOf(revision)).find((step) => step.file === file);
  const isDeleted = last?.contentHash === null && !last.moved && last.movedTo === undefined;
  if (!isDeleted || !isNewer(last.revId, serverRevId)) return null;
  const deletion = deletionOf(file, { path, revId: last.revId, parentRevId: last.parentRevId ?? null });
  return (await isOfVault(engine, deletion)) ? deletion : null;
}

/**
 * Whether a deletion is the vault's to tell although a share has the folder: somebody has deleted a file that is still here
 * as they had it, or it lies at another place there by now.
 */
async function isOfVault(
  engine: EngineInternals,
  { path, meta: { file, moved, movedTo } }: IncomingRevision,
): Promise<boolean> {
  const { manifest, vault } = engine;
  const last = manifest.get(manifest.head(path)?.file ?? "");
  if (last?.serverPath !== path || !isCarriedByShare(engine, last)) return true;
  if (last.file !== file) return false;
  // Somebody has deleted it here as well: what only its owner saw is nowhere, and another file may have waited for its name.
  if (last.conflict) return last.path === null && !moved && !movedTo;
  // Its owner has published a private note, before the share has said here that it doesn't have that.
  const published = moved && last.path === path ? await acceptedContent(engine, file, last.serverRevId) : null;
  if (published && isHiddenNote(path, published)) return true;
  if (moved || movedTo) return false;
  // The folder may have just given its name here to another one.
  return (await lookAtFile(vault.fs, last.path ?? path))?.contentHash === last.baseHash;
}
