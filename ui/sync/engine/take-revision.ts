import { mayBeSetBack } from "../../../shared/account/revision-names";
import type { FileRevision } from "../../../shared/account/vault-frames";
import { isDiskFullError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import type { AgreedBefore, IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { DISK_FULL } from "../../records/sync/sync-status";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { noteBeside, sidecarKindOf } from "../../vault/fs/classification";
import { freeNumber } from "../apply/apply-by-file";
import { applyRevision } from "../apply/apply-revision";
import { placeBesideNote } from "../apply/beside-notes";
import { isSentAgain } from "../apply/comes-after";
import { isFromHere } from "../apply/decide";
import { areOtherNotes, goesOnFrom, hasNoteAt, isNoteAt, noteIdIn } from "../apply/note-identity";
import { isHiddenNote } from "../apply/private-note";
import { canBeMarked, isSecretHere } from "../apply/secrecy";
import { addressesOf } from "../safety/file-outbox";
import { fileState, newsOf } from "../safety/file-state";
import { isNewer } from "../safety/manifest-entry";
import { pathDigest } from "../safety/payload";
import { acceptedContent, rememberBrought, rememberLeft } from "./accepted-content";
import { deletionOfLast, isComingBack } from "./back-as-new";
import { knowsWhose, revealRenamed } from "./file-marks";
import { isCarriedByShare } from "./handover";
import type { OpenedRevision, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { hasLeftShare } from "./left-share";
import { followMoved } from "./leftovers";
import { isTakenOutThere, isWhereItWas, joinWhereItLies } from "./moved-out";
import { unknownNotes } from "./observe";
import { agreedOnOwnVersion, leaveOwnVersion, takeOwnVersion } from "./own-versions";
import { placeOfSame } from "./place-of-same";
import { LineLostError } from "./questions";
import { settleApplying } from "./settle-applying";
import { bringBeside, bringLate, bringTheirs, rememberSent } from "./step-aside";
import { askWhereItGoes } from "./value-clashes";
import {
  bringHere,
  deletionBefore,
  hideAsOwnerDid,
  isBeingPublished,
  isBesidePrivate,
  isHidden,
  isLeavingShare,
  isPrivateAway,
  isShareToTell,
  staysPublished,
  whatWasAgreedBefore,
} from "./vault-or-share";

/** So often this device tries to write what comes, before it names the file and goes on. */
const MAX_TRIES = 4;
/** Somebody who works on the same files is done much sooner. */
const MAX_LOOKS = 10;
/** Another program may hold a file for minutes, and a line may last for days. */
const PASSED_OVER_MS = 5 * 60_000;
/**
 * Nobody wants thousands of files fetched again every few minutes, as long as there is no room for them, or a canvas
 * whose notes may never come.
 */
const LASTING_MS = 30 * 60_000;

/** How the way of a revision ends here. Nobody but `takeRevision` carries that out. */
type End =
  | { readonly kind: "done" }
  /** It stays in the queue, and is tried again once these paths were looked at, or whatever is in its way has gone. */
  | { readonly kind: "again"; readonly look?: readonly string[] }
  /** It is named, and comes again in some minutes or with the next line. */
  | { readonly kind: "skipped"; readonly problem: string }
  /** Whoever carries the file has it. It comes again once that changes; some of these, in some minutes, too. */
  | { readonly kind: "not-ours"; readonly reason: "made-private" | "moved-to-share"; readonly isAskedFor?: boolean }
  /** Set aside by name until a newer one comes. */
  | { readonly kind: "unusable"; readonly refusal: Extract<OpenedRevision, { kind: "refused" }> };

const DONE: End = { kind: "done" };
const AGAIN: End = { kind: "again" };

/** A revision that is open, on its way through the questions. */
interface Arriving {
  readonly item: WaitingRevision;
  readonly received: FileRevision;
  readonly revision: IncomingRevision;
  /** A shared folder has the file, and what lies here goes. */
  readonly isTwice: boolean;
  /** What this device and the others agreed on where the file was before. */
  agreedBefore: AgreedBefore | null;
  /** The owner of a shared folder has it elsewhere now. */
  isTakenOut: boolean;
}

type Question = (engine: EngineInternals, one: Arriving) => Promise<End | null>;

/** In this order. Each knows how the way of a revision ends, or leaves it to the next one. */
const QUESTIONS: readonly Question[] = [
  wasDeletedSince,
  isBehindDeletion,
  isBeforeReturn,
  isLeftOutside,
  isAfterDeletion,
  isYetToBeFound,
  isMadePrivate,
  isForOwnDevices,
  isOfShare,
  isBeforeItsNotes,
  isPlaceUndecided,
  isTakenOutSince,
  isBeingBrought,
  wasElsewhere,
  isUnsettled,
  isBehindOwn,
];

export async function takeRevision(engine: EngineInternals, item: WaitingRevision): Promise<void> {
  const { received, opened } = item;
  const { path = "", revId, bytes = null, meta } = opened?.kind === "opened" ? opened.revision : {};
  if (bytes) engine.departed.keepRevision(meta!.file, revId!, meta!.contentHash);
  if (bytes && isMarkdownPath(path)) engine.departed.keepOfOthers(meta!.file, bytes);
  if (engine.options.before && bytes) engine.departed.keepCome(meta!.file, bytes);
  if (bytes && engine.manifest.head(meta!.file)?.isWithdrawn && engine.remote.isByOwner(received))
    engine.departed.publishedAgain.set(meta!.file, meta!.createdAt);
  // Another device brings it here, whoever had moved it out of a shared folder before.
  if (bytes && !engine.manifest.get(meta!.file)) engine.departed.foundOutside.delete(meta!.file);
  if (isLeftOut(engine, item)) return;
  const end = await endOf(engine, item);
  switch (end.kind) {
    case "again":
      return end.look && engine.lookNow(end.look);
    case "skipped":
      passOver(engine, item, end.problem);
      break;
    case "unusable":
      await refuse(engine, item, end.refusal);
      break;
    case "not-ours":
      await engine.setAside.refuse(received, "path", end.reason);
      if (end.isAskedFor) engine.fetchLater(received.path, PASSED_OVER_MS);
  }
  engine.incoming.remove(item);
  tellOfNews(engine, meta?.file);
}

function tellOfNews({ awaited }: EngineInternals, file: string | undefined): void {
  const tell = file === undefined ? undefined : awaited.get(file);
  if (!tell) return;
  awaited.delete(file!);
  tell();
}

/**
 * Whether the next revision of the same file is open as well, and comes in place of this one: it has all that both say, as after
 * a time without a line. Of a private note, each version tells by itself whether others may see it.
 */
function isLeftOut({ incoming, manifest }: EngineInternals, item: WaitingRevision): boolean {
  const { file, opened, isBegun, received } = item;
  if (file === null || (opened?.kind === "opened" && isHidden(opened.revision))) return false;
  // Wherever somebody has moved what was begun, a later one has found it.
  const { serverRevId = null } = manifest.get(file) ?? {};
  if (isBegun && (serverRevId === null || isNewer(received.revId, serverRevId))) return false;
  return incoming.overtake(item, (next) => next.opened?.kind === "opened" && next.file === file);
}

async function endOf(engine: EngineInternals, item: WaitingRevision): Promise<End> {
  const { opened, received } = item;
  if (opened?.kind === "unreachable") return { kind: "skipped", problem: "content-unreachable" };
  if (opened?.kind === "refused") return { kind: "unusable", refusal: opened };
  if (opened?.kind !== "opened") return DONE;
  const revision = await asDeletionIfTwice(engine, opened.revision);
  const isTwice = revision !== opened.revision;
  const one: Arriving = { item, received, revision, isTwice, agreedBefore: null, isTakenOut: false };
  for (const question of QUESTIONS) {
    const end = await question(engine, one);
    if (end) return end;
  }
  // From here on, a failure of this device's storage concerns this revision alone.
  try {
    return (await hasMovedOn(engine, one)) ?? (await apply(engine, one));
  } catch (error) {
    return afterFailure(engine, one, one.revision.meta.file, error);
  }
}

/** What this device couldn't write may be half there. */
async function afterFailure(engine: EngineInternals, one: Arriving, file: string, error: unknown): Promise<End> {
  if (error instanceof LineLostError) throw error;
  engine.options.onError(error);
  const entry = engine.manifest.get(file);
  if (entry) await settleApplying(engine, [entry]);
  return isDiskFullError(error) ? { kind: "skipped", problem: DISK_FULL } : rest(engine, one, "cannot-be-written");
}

/**
 * Another device has moved a file into a shared folder. Mostly that brings it here from its old place. If the folder has it
 * already, nobody does, and what lies at the old place is one too many.
 */
async function asDeletionIfTwice(
  { manifest, remote, vault, isShared }: EngineInternals,
  revision: IncomingRevision,
): Promise<IncomingRevision> {
  const { path, bytes, meta } = revision;
  const { moved, ...deletion } = meta;
  const known = bytes === null && moved ? manifest.get(meta.file) : undefined;
  if (known?.path == null || !isWhereItWas(known, path) || isShared(known.path)) return revision;
  const place = remote.placeInShare(path, known.noteId, meta.file);
  // A private note may have just moved on from there, as the folder's share is yet to see.
  const isThere = place != null && place !== known.path && (await isNoteAt(vault.fs, place, known.noteId));
  return isThere ? { ...revision, meta: deletion } : revision;
}

/** It is tried again after a while, and skipped once that has failed too often. */
function rest(engine: EngineInternals, one: Arriving, problem: string): End {
  return mayRest(engine, one, MAX_TRIES) ? AGAIN : { kind: "skipped", problem };
}

function mayRest({ resting }: EngineInternals, { received }: Arriving, tries: number): boolean {
  return resting.add(received.revId).failures < tries;
}

/**
 * Whether a shared folder's server gives out once more what was there before the file was deleted. Whoever brings that back
 * names the deletion, unless the server was set back, and has lost that.
 */
async function wasDeletedSince({ addressing, manifest }: EngineInternals, { revision }: Arriving): Promise<End | null> {
  const { revId, parentRevId, bytes, meta } = revision;
  const { file } = meta;
  const head = addressing === "by-file" && bytes !== null ? manifest.head(file) : undefined;
  if (!head || head.file !== null || manifest.get(file)?.serverRevId != null) return null;
  if (!isNewer(revId, head.revId) || mayBeSetBack(head.revId, revId)) return null;
  if (parentRevId !== null && !isNewer(head.revId, parentRevId)) return null;
  await manifest.write({ heads: new Map([[file, { ...head, revId }]]) });
  return DONE;
}

/** Whether the file that lies in its place was deleted, as is still to be taken in. That goes first. */
async function isBehindDeletion(engine: EngineInternals, { item, revision }: Arriving): Promise<End | null> {
  const deletion = deletionOfLast(engine, revision);
  return deletion && engine.incoming.advance(deletion, item) ? AGAIN : null;
}

/** Whether the owner of a shared folder has taken a file out of it. It may be there again, as a new one. */
async function isBeforeReturn(engine: EngineInternals, one: Arriving): Promise<End | null> {
  if (!isTakenOutThere(engine, one.received, one.revision)) return null;
  const isBack = await isComingBack(engine, one.revision);
  if (isBack === null && mayRest(engine, one, MAX_TRIES)) return AGAIN;
  one.isTakenOut = !isBack;
  return null;
}

/**
 * Whether a shared folder is still to bring a file that was left elsewhere here, since something else had its place there. Once
 * it has, that one goes.
 */
async function isLeftOutside(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { manifest, remote, isShared } = engine;
  const { path, bytes, meta } = one.revision;
  const known = bytes === null && meta.moved ? manifest.get(meta.file) : undefined;
  if (known?.path == null) return null;
  if (mayBeOfNewShare(engine, path) || isYetToBePublished(engine, one, known))
    return { kind: "not-ours", reason: "moved-to-share", isAskedFor: true };
  if (known.path === path || !isWhereItWas(known, path) || isShared(known.path)) return null;
  const place = remote.placeInShare(path, known.noteId, meta.file);
  if (place === undefined) return { kind: "not-ours", reason: "moved-to-share" };
  return place === null && mayRest(engine, one, MAX_TRIES) ? AGAIN : null;
}

/**
 * Whether a file may have gone to a shared folder of which this device is yet to hear: what it has missed comes in any order.
 * Until then, only the vault knows what was agreed on, and which file has changed or moved here meanwhile.
 */
function mayBeOfNewShare({ line, remote }: EngineInternals, path: string): boolean {
  return line === "catching-up" && !remote.isInSharedFolder(path) && !remote.isGivenBack(path);
}

/**
 * Whether a shared folder still keeps a file from the others that its owner has published on another device, or of which the rest
 * was written there. It brings that in a moment, and asks what was agreed on.
 */
function isYetToBePublished(engine: EngineInternals, { revision }: Arriving, { mark, noteId }: ManifestEntry): boolean {
  const { remote, shareWaits, isShared } = engine;
  const { path, revId } = revision;
  const isWithheld = noteId === null && canBeMarked(path) && remote.isInSharedFolder(path) && !isShared(path);
  if (mark !== "secret" && !isWithheld) return false;
  return remote.placeInShare(path, null) === undefined || shareWaits.holdsPublished(revId, path, isWithheld);
}

/** Whether the file that a shared folder has here was deleted before another one took its name. It goes first. */
async function isAfterDeletion(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { manifest } = engine;
  const before = manifest.get(manifest.head(one.revision.path)?.file ?? "");
  const deletion = before && (await deletionBefore(engine, one.revision, before));
  if (!deletion) return null;
  // The folder's share may be about to take it off the server.
  if (!(await engine.outbox.withdraw([before.file]))) return AGAIN;
  try {
    const result = await applyRevision(engine, deletion);
    if (result.kind === "retry") return mayRest(engine, one, MAX_TRIES) ? { kind: "again", look: result.look } : null;
    rememberDeletion(engine, deletion, before);
    return null;
  } catch (error) {
    return afterFailure(engine, one, before.file, error);
  }
}

/**
 * Whether a note had followed another device into a shared folder here, and somebody has moved it on from there at once, as no
 * look has found out yet.
 */
async function isYetToBeFound(engine: EngineInternals, { item, revision }: Arriving): Promise<End | null> {
  const { departed, manifest, vault } = engine;
  const { file } = revision.meta;
  const { path = null, noteId = null } = departed.brought.get(file)?.entry ?? {};
  if (path === null || noteId === null || revision.bytes === null || manifest.get(file)) return null;
  if (item.looks > 0 || (await vault.fs.stat(path)) !== null) return null;
  item.looks += 1;
  for (const place of await unknownNotes(engine)) {
    if (await hasNoteAt(vault.fs, place, noteId)) return { kind: "again", look: [place] };
  }
  return null;
}

/** Whether another device of the owner has made private what a shared folder has here. */
async function isMadePrivate(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const taken = await hideAsOwnerDid(engine, one.revision);
  if (taken === "done") return null;
  // The share may be moving the note at this very moment.
  if (taken === "wait") return rest(engine, one, "cannot-be-written");
  // If the file loses its mark again before the share has looked, nobody else would ask for the revision.
  return { kind: "not-ours", reason: "made-private", isAskedFor: true };
}

/** Whether another device of the owner has a version of a file that others don't get, or has made it one for all again. */
async function isForOwnDevices(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { revision } = one;
  const { bytes, meta } = revision;
  const known = bytes === null && meta.moved ? engine.manifest.get(meta.file) : undefined;
  const isWaiting = known ? !(await leaveOwnVersion(engine, known)) : await takeOwnVersion(engine, revision);
  return isWaiting && mayRest(engine, one, MAX_TRIES) ? AGAIN : null;
}

/** Whether a shared folder brings it. */
async function isOfShare(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { revision } = one;
  const { path, bytes, meta } = revision;
  const isBeside = await isBesidePrivate(engine, revision);
  if (!isBeside && !(engine.isShared(path) && (await isShareToTell(engine, revision)))) return null;
  // Newer news of its place came first: nothing there is to make way for it.
  const { revId: last = null } = engine.manifest.head(path) ?? {};
  if (last !== null && !revision.isAnswer && isNewer(last, revision.revId)) return DONE;
  const isSecret = meta.secret || isHidden(revision);
  if (isSecret && (await engine.vault.fs.stat(path)) !== null) {
    engine.remote.makeWayInShare(path, meta);
    if (mayRest(engine, one, MAX_TRIES)) return AGAIN;
  }
  // A canvas or the like that isn't for all waits until that of another note has gone along with its own.
  const isBehindOther = (await hasOthersPlace(engine, revision)) || (await isCopyBeforeNote(engine, revision));
  if (isBehindOther && mayRest(engine, one, MAX_TRIES)) return AGAIN;
  // What has the name of a private note may get another one.
  if (isHidden(revision)) return { kind: "skipped", problem: "cannot-be-written" };
  // Only once its share is open, and the notes are here that show the file, can anybody tell if it is for all. One that the
  // share has under another name is.
  const isNowhere = async () =>
    (await engine.vault.fs.stat(path)) === null && engine.remote.placeInShare(path, null, meta.file) == null;
  const isMissing = bytes !== null && (await isNowhere());
  // A note may turn out to be a copy of a private one that is yet to come, and no share brings that.
  const isUndecided = isMissing && !isMarkdownPath(path);
  const isAskedFor = isMissing || isSecret || isBeside || isBehindOther;
  return { kind: "not-ours", reason: isUndecided ? "made-private" : "moved-to-share", isAskedFor };
}

/** Whether a note may be a copy that its folder's share didn't take elsewhere. Here it is yet to bring the one with that id. */
async function isCopyBeforeNote({ vault, remote }: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { path, bytes, meta } = revision;
  const noteId = bytes && meta.inShare?.length ? noteIdIn(path, bytes) : null;
  return noteId !== null && remote.placeInShare(path, noteId) == null && (await vault.fs.stat(path)) === null;
}

async function hasOthersPlace({ vault, remote }: EngineInternals, { path, bytes }: IncomingRevision): Promise<boolean> {
  if (bytes === null || sidecarKindOf(path) === null || (await vault.fs.stat(path)) === null) return false;
  return remote.isRefusedInShare(path, bytes);
}

/** Whether the notes are yet to come that show the file. */
async function isBeforeItsNotes(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { manifest, remote } = engine;
  const { path, bytes, meta } = one.revision;
  if (bytes === null || !remote.followsNotes(path)) return null;
  const known = manifest.get(meta.file);
  // Its note has left the folder, and so has the file, which takes up there what comes.
  if (known?.path === null && engine.livesElsewhere?.(meta.file, known)) return null;
  // Beside a private note, others' files would become a part of it.
  const isNew = (known?.path ?? null) === null;
  const place = placeBesideNote(engine, path) ?? path;
  const isTakenIn =
    !(isNew && (await isSecretHere(engine, place))) && (await remote.takesIn(place, bytes, one.received));
  one.item.awaitsNote = !isTakenIn;
  return isTakenIn ? null : rest(engine, one, "not-beside-its-notes");
}

/** Whether nobody can tell yet if the new file in its place is private. */
async function isPlaceUndecided(engine: EngineInternals, one: Arriving): Promise<End | null> {
  if (one.revision.bytes === null || (await knowsWhose(engine, one.received.path))) return null;
  return rest(engine, one, "cannot-be-written");
}

/** Whether its owner has published a private note on another device, as the vault is yet to say here. */
function isPublishedNow(engine: EngineInternals, one: Arriving): boolean {
  const { theirs, bytes = null } = one.agreedBefore ?? {};
  return isOwn(engine, one) && theirs === "later" && bytes !== null && isHiddenNote(one.revision.path, bytes);
}

/** Whether the owner of a shared folder has it from another device of theirs. */
function isOwn({ remote }: EngineInternals, { received }: Arriving): boolean {
  return remote.mayWithdraw && remote.isByOwner(received);
}

/**
 * Whether another device has brought a file into a shared folder, and has taken it out again by now. Where it lies, the vault
 * tells, which may have it there already.
 */
async function isTakenOutSince(
  { incoming, manifest, options }: EngineInternals,
  { item, received, revision }: Arriving,
): Promise<End | null> {
  if (!options.before || revision.bytes === null || item.isBegun || manifest.get(revision.meta.file)) return null;
  // An earlier version in the share's trash has the file's name, and a number of its own.
  const isDeletion = ({ file, received: next }: WaitingRevision) =>
    next.deleted && file === revision.meta.file && isNewer(next.revId, received.revId);
  return incoming.revisions().some(isDeletion) ? DONE : null;
}

/** Whether the file comes from elsewhere in the owner's vault, and has just been moved here. */
async function isBeingBrought(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { received, revision } = one;
  const brought = await bringHere(engine, received, revision);
  if (brought === "later") return mayRest(engine, one, MAX_TRIES) ? AGAIN : null;
  if (brought === null) return null;
  one.item.isBegun = true;
  return { kind: "again", look: [brought.at] };
}

/** What was agreed on where the file was before? */
async function wasElsewhere(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const ofOwn = await agreedOnOwnVersion(engine, one.revision);
  const agreed = ofOwn ?? (await whatWasAgreedBefore(engine, one.revision, isOwn(engine, one)));
  if (agreed === "later") return { kind: "not-ours", reason: "moved-to-share" };
  one.agreedBefore = agreed;
  const unseen = unseenPlace(engine, one);
  if (unseen === null) return null;
  one.item.looks += 1;
  return { kind: "again", look: [unseen] };
}

/** Whether another device may be about to tell more. And a file that is gone may turn up elsewhere. */
async function isUnsettled(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { item, revision, agreedBefore } = one;
  const isGone = agreedBefore?.isGone || (await isLeavingShare(engine, revision));
  const isSettling = isGone || (await isBeingPublished(engine, revision, agreedBefore));
  const isOpen = agreedBefore?.theirs === "unknown" || agreedBefore?.mayBeBack;
  const isUnknown = isOpen || isJoinedElsewhere(engine, revision, agreedBefore);
  // Whoever could tell may have joined both by now. So may whoever moved a note out that is gone from here.
  if ((isUnknown || isGoneFromShare(engine, revision)) && engine.incoming.overtake(item)) return AGAIN;
  const tries = isUnknown ? MAX_TRIES : isSettling ? 2 : triesOfTakenOut(engine, revision);
  if (tries === 0 || !mayRest(engine, one, tries)) return null;
  // Whoever moved it says so in the vault, and with that what it had there. Where it lies here, only the next looks tell.
  if (isUnknown || !isSettling)
    engine.options.before?.awaitNews(revision.meta.file, () => engine.resting.end(one.received.revId));
  return AGAIN;
}

/** Whether a shared folder brings what others did to a note that isn't there any more on this device. */
function isGoneFromShare({ manifest, options }: EngineInternals, { meta }: IncomingRevision): boolean {
  const entry = options.before && manifest.get(meta.file);
  return entry?.path === null && entry.noteId !== null && entry.staysAt !== null && !entry.conflict;
}

/**
 * Two devices have moved a note out of a shared folder, and this one has nothing of its own in it. Whoever moved it to where it
 * lies here joins both, and knows best what was removed.
 */
function isJoinedElsewhere(
  { manifest }: EngineInternals,
  { path, meta }: IncomingRevision,
  agreed: AgreedBefore | null,
): boolean {
  const entry = manifest.get(meta.file);
  if (agreed?.theirs !== "earlier" || entry?.path == null) return false;
  const isAway = entry.serverPath !== null && entry.serverPath !== path;
  return isAway && entry.contentHash === entry.baseHash && !isFromHere(entry);
}

/** What was sealed before this came is sealed anew after it, unless that may be with the server already. */
async function isBehindOwn(engine: EngineInternals, { item, received, revision }: Arriving): Promise<End | null> {
  await awaitNewPlace(engine, revision);
  const outdated = outgoingFor(engine, received.path, filesAt(engine, received.path, item.file));
  return (await engine.outbox.withdraw(outdated)) ? null : AGAIN;
}

/** Whether its note lies elsewhere by now, and what it says joins that. */
async function hasMovedOn(engine: EngineInternals, one: Arriving): Promise<End | null> {
  const { received, revision, agreedBefore } = one;
  const joined = await joinWhereItLies(engine, received, revision, agreedBefore);
  if (joined === "wait") return AGAIN;
  if (joined === "kept") return DONE;
  if (joined === "later") return { kind: "not-ours", reason: "moved-to-share" };
  one.agreedBefore = joined ?? agreedBefore;
  return null;
}

async function apply(engine: EngineInternals, one: Arriving): Promise<End> {
  const { manifest, resting } = engine;
  const { item, received, revision, isTwice, agreedBefore, isTakenOut } = one;
  item.isBegun = true;
  const { path, revId } = received;
  const { file, moved } = revision.meta;
  const place = manifest.get(file)?.path ?? path;
  await followMoved(engine, revision);
  await foreseeLineage(engine, revision);
  const names = new Set([path, knownAs(engine, item).path]);
  if (revision.bytes === null) await rememberLeft(engine, file, revision.parentRevId);
  if (moved) await rememberBrought(engine, revision);
  const before = manifest.get(file);
  const inTheWay = manifest.at(path);
  const wasMoved = isMovedToShare(engine, revision) || (!isTwice && (await isMovedOn(engine, revision)));
  if (before && revision.bytes !== null) await rememberSent(engine, before);
  await askWhereItGoes(engine, before, revision);
  const skippedFrom = before && revision.bytes !== null ? await contentBeforeSkipped(engine, before, revision) : null;
  const isStillShown = revision.meta.secret === true && (await staysPublished(engine, revision));
  const result = await applyRevision(engine, {
    ...revision,
    ...(isStillShown && { meta: { ...revision.meta, secret: undefined } }),
    ...(wasMoved && { meta: { ...revision.meta, moved: "share" } }),
    ...(isOwn(engine, one) && { isOwn: true }),
    ...(agreedBefore && { agreedBefore }),
    ...(isTakenOut && { isTakenOut }),
    ...(!isPublishedNow(engine, one) && (await isPrivateAway(engine, revision)) && { isPrivate: true }),
  });
  if (result.kind === "left") {
    await engine.options.putOutside!(result.path);
    return { kind: "again", look: [result.path] };
  }
  if (result.kind === "retry") {
    // What lies there now is another file, if this one was to be new.
    const begun = manifest.get(file);
    const isLookedFor = resting.refused(1).includes(revId);
    const isForgotten =
      begun !== undefined &&
      ((await isGoneWithShare(engine, begun)) || (isLookedFor && (await isReplacedInShare(engine, begun))));
    const isGone = revision.bytes === null && revision.meta.moved !== undefined;
    const found = begun && (isLookedFor || isGone) && !isForgotten ? await placeOfMoved(engine, begun) : null;
    // Its owner has published the note on another device, for the people of this folder alone.
    const isPublished = isGone && found !== null && engine.remote.areInOneShare(path, found);
    const moved = isLookedFor || isPublished ? found : null;
    if (isForgotten) await manifest.write({ files: new Map([[begun.file, null]]) });
    else if (moved !== null) await manifest.write({ files: new Map([[begun!.file, { ...begun!, path: moved }]]) });
    else if (begun?.applying) await settleApplying(engine, [begun]);
    // Here it is to be open, too, before the share brings it.
    if (isPublished) return apply(engine, one);
    engine.lookNow(result.look);
    item.looks += 1;
    // What no look finds may be in the way for long, such as a link, or what a shared folder has there.
    const isInTheWay = item.looks > MAX_LOOKS || result.look.some((at) => engine.isShared(at));
    return isInTheWay ? rest(engine, one, "cannot-be-written") : AGAIN;
  }
  if (before) rememberCopies(engine, before);
  for (const note of new Set([before, inTheWay])) {
    const to = note && placeNow(engine, note);
    if (to != null && note!.path !== null) await bringBeside(engine, note!.path, to);
  }
  for (const note of new Set([file, inTheWay?.file ?? file])) await bringTheirs(engine, note);
  await bringLate(engine);
  // Of old news, which came once more, nothing was taken in.
  if (result.kind !== "ignored") {
    engine.options.onTaken?.(newsOf(revision), fileState(before), fileState(manifest.get(file)));
  }
  engine.incoming.remove(item);
  resting.delete(revId);
  if (result.kind !== "ignored") rememberShared(engine, one, before?.serverRevId ?? null);
  if (revision.bytes === null) rememberDeletion(engine, revision, before);
  else rememberText(engine, file, skippedFrom ? [skippedFrom, revision.bytes] : [revision.bytes]);
  for (const name of names) await engine.setAside.release(name);
  // A private note, which its owner may publish before the share has seen it.
  const applied = manifest.get(file);
  const isNewThere = before?.path == null || before.serverPath !== applied?.serverPath;
  if (applied?.path != null && isNewThere) fetchBeside(engine, applied.serverPath ?? applied.path);
  if (applied && isCarriedByShare(engine, applied)) engine.handedOver.add(applied.file);
  if (applied && isOwn(engine, one)) await revealRenamed(engine, applied);
  // One that was made private here meanwhile stays with the vault, which knows nothing of it now.
  if (moved || wasMoved) engine.lookNow([path, place]);
  return DONE;
}

/**
 * Others have gone on with a note more than once while this device wasn't there. Somebody may have moved it out of a
 * shared folder with a version that never comes here: that was made from what this device had.
 */
async function contentBeforeSkipped(
  engine: EngineInternals,
  { file, serverRevId }: ManifestEntry,
  { parentRevId }: IncomingRevision,
): Promise<Uint8Array | null> {
  const hasSkipped = engine.options.before !== undefined && parentRevId !== serverRevId;
  return hasSkipped ? acceptedContent(engine, file, serverRevId) : null;
}

function rememberText({ departed, options }: EngineInternals, file: string, versions: readonly Uint8Array[]): void {
  departed.takenAway.delete(file);
  departed.ownVersions.delete(file);
  for (const bytes of options.before ? versions : []) departed.keepText(file, bytes);
}

/**
 * What else had the id of a note while that was still where a shared folder had it. The vault may bring the note
 * elsewhere, and nobody could tell later that a copy isn't the one that was there.
 */
function rememberCopies(
  { departed, manifest, remote }: EngineInternals,
  { file, path, noteId, serverRevId }: ManifestEntry,
): void {
  if (path === null || serverRevId !== null || !remote.isGivenBack(path)) return;
  for (const other of manifest.withNoteId(noteId)) {
    if (other.file !== file && other.path !== null && other.serverRevId === null) departed.copies.add(other.file);
  }
}

/**
 * Tells the vault what the file holds here in a shared folder, since nobody else may know that once the folder is shared no
 * longer. `last` is the revision before, and what was left out since then is in this one.
 */
function rememberShared(
  { departed, manifest, options: { before } }: EngineInternals,
  { revision, agreedBefore }: Arriving,
  last: string | null,
): void {
  const { revId, bytes } = revision;
  const { file, contentHash } = revision.meta;
  if (!before) {
    // Others may still get from the share what this device has sent there since both agreed.
    const agreed = agreedBefore?.theirs === "later" ? agreedBefore.contentHash : contentHash;
    if (agreedBefore?.theirs !== "earlier") departed.shared.forgetBefore(revision.path, agreed);
    return;
  }
  const entry = manifest.get(file);
  const hasAll = ["same", "changed"].includes(fileState(entry));
  const path = entry?.path ?? null;
  if (bytes === null || path === null || !hasAll) return;
  const leftOut = departed.hashesBetween(file, last, revId);
  for (const hash of leftOut) before.keepShared(path, file, { contentHash: hash, bytes: null });
  before.keepShared(path, file, { contentHash, bytes }, entry?.inode);
}

/**
 * The server has a file no more that was here until now. If somebody had moved it out of a shared folder, another device has put it
 * there again.
 */
export function rememberTakenAway(engine: EngineInternals, before: ManifestEntry | undefined): void {
  const { departed, isShared, manifest, remote } = engine;
  if (before?.path == null || manifest.get(before.file)) return;
  departed.takenAway.add(before.file);
  // In a shared folder, it is the very file that somebody has deleted.
  if (!isShared(before.path)) remote.bringBackInShare(before.file);
}

function rememberDeletion(
  engine: EngineInternals,
  revision: IncomingRevision,
  before: ManifestEntry | undefined,
): void {
  const { olderCopy, remote } = engine;
  const { path, meta } = revision;
  const { file, moved, movedTo } = meta;
  // Where somebody has moved it on from there, it stays.
  if (before && isWhereItWas(before, path)) rememberTakenAway(engine, before);
  // Its folder's share, which ends, may still bring a file here that this device never had.
  if (!before && !moved && movedTo === undefined && remote.isGivenBack(path)) olderCopy.returns(file, revision);
}

/**
 * Another device has taken a file out of a shared folder again, before this one has told the vault that it went there. Its
 * new place is the vault's to tell, and the old one the share's.
 */
async function awaitNewPlace(engine: EngineInternals, revision: IncomingRevision): Promise<void> {
  const { departed, manifest, remote } = engine;
  const { path, bytes, meta, parentRevId } = revision;
  const entry = manifest.get(meta.file);
  if (!entry || isSentAgain(revision, entry) || entry.path !== null || entry.staysAt === null || entry.conflict) return;
  if (bytes === null || !remote.hasShares) return;
  // Nobody sends the same once more to the same place, unless it was away from there, or they have chosen it. Others may have
  // gone on with it by now.
  const isNext = parentRevId === entry.serverRevId;
  const next = isNext ? meta : (await engine.lineageOf(revision)).find((one) => one.parentRevId === entry.serverRevId);
  const isSame = next?.contentHash === entry.baseHash && !(isNext && meta.settles);
  const isBack = isSame || next?.inShare !== undefined;
  if (path === entry.serverPath && !isBack) return;
  // After a start, a folder's share may not be open yet. Or it has heard already that the file is there no more.
  const mayBeThere = remote.closedShares.length > 0 || departed.givenToShare.has(entry.file);
  if (!mayBeThere && placeOfSame(remote, entry, path) == null) return;
  // Whoever moved it on from where both had it hadn't heard of the folder: the note goes there from its new place, too.
  if (path !== entry.serverPath && (await goesOnFrom(engine, revision, entry.serverRevId))) return;
  await manifest.write({ files: new Map([[entry.file, { ...entry, staysAt: null }]]) });
}

/** Where the vault has only just brought a file that its share has elsewhere by now. No look has found it there yet. */
function unseenPlace({ manifest }: EngineInternals, { item, agreedBefore }: Arriving): string | null {
  const { received, file, looks } = item;
  const place = agreedBefore && !agreedBefore.isGone && looks === 0 ? (agreedBefore.place ?? null) : null;
  const isSeen = place === null || place === received.path || manifest.get(file ?? "") || manifest.at(place);
  return isSeen ? null : place;
}

/**
 * Whether a private note of a shared folder went to another name there, under which the share has it: this engine has left
 * to the share what came there.
 */
function isMovedToShare(
  { remote, setAside }: EngineInternals,
  { path: from, bytes, meta: { movedTo } }: IncomingRevision,
): boolean {
  if (bytes !== null || movedTo === undefined || !remote.isInSharedFolder(from)) return false;
  return setAside.list().some(({ path, reason }) => reason === "moved-to-share" && pathDigest(path) === movedTo);
}

/**
 * Whether this device has a file from a shared folder or in one, or has moved it on from there, before the vault hears from
 * another one that it isn't at its old place: nobody has deleted it. A private note is the vault's alone, wherever it lies.
 */
async function isMovedOn(engine: EngineInternals, { bytes, meta }: IncomingRevision): Promise<boolean> {
  const { departed, manifest, isShared, remote, vault } = engine;
  const entry = bytes === null && meta.movedTo === undefined ? manifest.get(meta.file) : undefined;
  if (entry?.path == null || entry.path === entry.serverPath || entry.conflict) return false;
  const { file, path, noteId } = entry;
  const isFromShare = remote.isGivenBack(path) && remote.placeInShare(path, noteId) === path;
  // The folder to which another device has moved it may still have to bring it here.
  const isComing = entry.baseHash !== null && remote.isOutdatedInShare(file, entry.baseHash);
  if (!isFromShare && !isShared(path) && !departed.givenToShare.has(file) && !isComing) return false;
  const here = await readOrNull(vault.fs, path);
  return !here || !isHiddenNote(path, here);
}

/**
 * How often a deletion waits that leaves a file to a share, if somebody has just moved the file out of there. This engine
 * forgets it then, and the share has yet to hear of the move.
 */
function triesOfTakenOut(engine: EngineInternals, { path, bytes, meta }: IncomingRevision): number {
  const { manifest, remote, isShared } = engine;
  const there = bytes === null ? manifest.get(manifest.head(path)?.file ?? "") : undefined;
  const isAway = there !== undefined && there.path !== path && (there.path === null || isShared(there.path));
  if (isAway && there.noteId !== null && remote.hasShares) {
    // Two devices have moved it into the folder. What both began with, the share can only learn here.
    const place = remote.placeInShare(path, there.noteId);
    return place != null && !remote.isHandedOver(place, true) ? MAX_TRIES : 0;
  }
  const last = meta.moved && there;
  if (!last || !hasLeftShare(engine, last)) return 0;
  return remote.isHandedOver(path, false) ? 2 : MAX_TRIES;
}

/**
 * Whether this device knows a file only from a shared folder where it is no more. Nobody else finds out: the vault doesn't
 * look there.
 */
async function isGoneWithShare(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { path, serverPath, serverRevId, conflict } = entry;
  if (path === null || conflict || !isCarriedByShare(engine, entry)) return false;
  // What came to its old place since then was left to the share: the server has it there no more.
  const isOnServer = serverPath !== null && serverRevId !== null && !engine.setAside.hasOther(serverPath, serverRevId);
  if (isOnServer) return false;
  return (await engine.vault.fs.stat(path)) === null;
}

/**
 * The same of a note that the vault has brought there, and whose place another file has by now. It counts only once nobody has
 * found the note elsewhere: somebody may have moved it here.
 */
async function isReplacedInShare(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { vault, remote } = engine;
  const { file, path, noteId, conflict, applying } = entry;
  if (path === null || noteId === null || conflict || applying || !isCarriedByShare(engine, entry)) return false;
  if (remote.placeInShare(path, noteId) !== null || (await hasNoteAt(vault.fs, path, noteId))) return false;
  // The share may have given its number to the file that has its place.
  const place = remote.placeInShare(path, null, file);
  return place === null || (place === path && !(await hasNoteAt(vault.fs, place, noteId)));
}

/** Where a shared folder has such a note by now, if somebody has moved it there. The vault itself doesn't look there. */
async function placeOfMoved(
  { vault, manifest, remote, isShared }: EngineInternals,
  { path, noteId, conflict, applying }: ManifestEntry,
): Promise<string | null> {
  if (path === null || noteId === null || conflict || applying || !isShared(path)) return null;
  const place = remote.placeInShare(path, noteId) ?? null;
  const isMoved = place !== null && place !== path && !manifest.at(place);
  return isMoved && !(await hasNoteAt(vault.fs, path, noteId)) && (await hasNoteAt(vault.fs, place, noteId))
    ? place
    : null;
}

/** Where a note lies by now. If what came had its number by chance, it has another one since. */
function placeNow({ manifest }: EngineInternals, { file, noteId }: ManifestEntry): string | null {
  const entry = manifest.get(file);
  if (!entry || !areOtherNotes(entry.noteId, noteId)) return entry?.path ?? null;
  const [same] = manifest.withNoteId(noteId);
  return same?.path ?? null;
}

/** Asks the server what is about to be needed of it: in the file's turn its editor can't save, however long that takes. */
async function foreseeLineage({ manifest, lineageOf }: EngineInternals, revision: IncomingRevision): Promise<void> {
  const { path, parentRevId, meta } = revision;
  const here = manifest.get(meta.file) ?? manifest.at(path);
  if (here?.path == null || here.contentHash === meta.contentHash || here.serverRevId === parentRevId) return;
  await lineageOf(revision).catch((error: unknown) => {
    // Whoever needs a lineage that nobody sealed fails by it.
    if (error instanceof LineLostError) throw error;
  });
}

/** Names what this device can't take now, and goes on without it. The next connection brings it again, or some minutes. */
function passOver(engine: EngineInternals, item: WaitingRevision, problem: string): void {
  const known = knownAs(engine, item);
  engine.setAside.skip(known, problem, item.file);
  const isLasting = problem === DISK_FULL || problem === "not-beside-its-notes";
  engine.fetchLater(known.path, isLasting ? LASTING_MS : PASSED_OVER_MS);
}

/** What belongs to a note that is here now, such as its canvas, may have been passed over while the note wasn't. */
function fetchBeside({ resting, setAside, fetchLater }: EngineInternals, note: string): void {
  for (const { path, revId, problem } of setAside.list()) {
    if (problem !== "not-beside-its-notes" || noteBeside(path) !== note) continue;
    resting.delete(revId);
    fetchLater(path, 0);
  }
}

/** Names what this device can never take as it is. */
async function refuse(
  engine: EngineInternals,
  item: WaitingRevision,
  { problem, reason }: Extract<OpenedRevision, { kind: "refused" }>,
): Promise<void> {
  const { manifest, setAside } = engine;
  const { received } = item;
  const known = knownAs(engine, item);
  const entry = known.path === received.path ? undefined : manifest.get(item.file!);
  if (entry?.serverRevId === null && !entry.conflict) {
    // Something else has the number of a file that nobody knows yet.
    const file = freeNumber(manifest, known.path);
    await manifest.write({
      files: new Map<string, ManifestEntry | null>([[entry.file, null]]).set(file, { ...entry, file }),
    });
  } else if (entry) {
    await setAside.release(received.path);
    return setAside.refuse(known, problem === "path" ? "new-path" : problem);
  }
  return setAside.refuse(received, problem, reason);
}

/**
 * A revision under the name by which this device knows its file. Where files keep their addresses, it may bring another
 * one that can't be used, or none that can be read. And nothing is sent of a file whose name is set aside.
 */
function knownAs({ addressing, manifest }: EngineInternals, { received, file }: WaitingRevision): FileRevision {
  const entry = addressing === "by-file" ? manifest.get(file ?? "") : undefined;
  return { ...received, path: entry?.serverPath ?? entry?.path ?? received.path };
}

/** The files that a revision has to do with: its own, and those that lie in its place here or on the server. */
export function filesAt({ manifest }: EngineInternals, path: string, file: string | null): string[] {
  return [file, manifest.head(path)?.file, manifest.at(path)?.file].filter((other) => other != null);
}

/** Files whose entries in the outbox have to do with a path or with one of these files. */
export function outgoingFor({ manifest }: EngineInternals, path: string, files: readonly string[]): string[] {
  return [...manifest.outbox()]
    .filter((entry) => files.includes(entry.file) || addressesOf(entry).includes(path))
    .map(({ file }) => file);
}
