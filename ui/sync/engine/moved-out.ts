import { isMarkdownPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import type {
  AgreedBefore,
  IncomingRevision,
  NoteMovedOut,
  PresentEntry,
  SharedVersion,
} from "../../records/sync/apply";
import { SHORT_BYTES } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { MemberPath } from "../../records/sync/merge-outcome";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { clashesAfter } from "../apply/clashing-values";
import type { ContentHashes } from "../apply/content-hashes";
import { isOutdated, LocalFiles } from "../apply/local-files";
import { hasAllOf, hasNoteAt, isVersionOf, noteIdIn, partLeftIn } from "../apply/note-identity";
import { isHiddenNote } from "../apply/private-note";
import { isSecretHere } from "../apply/secrecy";
import { type BeforeBoth, moveIntoTwin } from "../apply/twin";
import { mergeBeside } from "../merge/merge-beside";
import { conflictIdOf } from "../safety/conflict-state";
import { agreedAt, hasOpenValues, isDirty, isNewer, NOWHERE } from "../safety/manifest-entry";
import { isAfter } from "../safety/payload";
import { acceptedContent } from "./accepted-content";
import { findMovedHere, isFollower } from "./between-shares";
import type { WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { textAt } from "./moved-text";
import { placeOfSame } from "./place-of-same";
import { type FileHistory, isOnlyVersion, NO_HISTORY } from "./remote";
import type { Versions } from "./shared-versions";

/** The note may be on its way to its new place. */
const MAX_TRIES = 2;
/** Whoever has moved a file from one shared folder into another has told both within this time. */
const MOVING_MS = 60_000;

/**
 * A note may lie elsewhere by now than where something comes for it, since somebody has moved it into a shared folder or out
 * of one. Then it joins the note where that lies. Gives what `joinMovedOut` does.
 */
export async function joinWhereItLies(
  engine: EngineInternals,
  received: WaitingRevision["received"],
  revision: IncomingRevision,
  agreed: AgreedBefore | null,
): Promise<Joined> {
  return (
    (await joinMovedOutBefore(engine, received, revision, agreed)) ??
    (await joinMovedOut(engine, received, revision)) ??
    (await joinMovedIn(engine, revision))
  );
}

type Joined = "wait" | "later" | "kept" | AgreedBefore | null;

/**
 * One device of the owner has moved a note out of a shared folder, while another one has changed it there. For the share
 * that is a deletion against an edit. Where the note lies now, both come together, and the deletion counts. "wait" if the
 * revision has to come again, "later" if that takes a share that isn't open yet, and null if it is nothing of the kind.
 * "kept" if the vault has the folder again, and the note there: then it alone tells where its notes lie.
 */
async function joinMovedOut(
  engine: EngineInternals,
  received: WaitingRevision["received"],
  revision: IncomingRevision,
): Promise<Joined> {
  const { departed, manifest, options, remote, resting } = engine;
  const { path, bytes, revId, parentRevId, meta } = revision;
  const { file, contentHash, size } = meta;
  const entry = manifest.get(file);
  const isOfShare = options.before !== undefined;
  const joinMoved = (note: NoteMovedOut) => options.before?.joinMoved(note) ?? remote.joinMoved(note);
  if (!(isOfShare || remote.hasShares) || !entry || entry.conflict) return null;
  // Whoever moves a note just as something is written there has kept that from it.
  if (entry.applying && entry.path !== null) return null;
  const { noteId, serverRevId, baseHash, staysAt, inode } = entry;
  const isAbsentThere = isOfShare && entry.path !== null && bytes === null;
  // What was deleted for good lies in the share's trash. But a note that is private here stays, and may lie outside, too.
  const isDeletedPrivate = isAbsentThere && size > 0 && (await isSecretHere(engine, entry.path));
  const isGoneThere = (isAbsentThere && size === 0) || isDeletedPrivate;
  // This device has brought it there after another one, whose own revision it hasn't taken in yet.
  const isUnsent = isGoneThere && serverRevId === null;
  if (!isUnsent && (serverRevId === null || !isNewer(revId, serverRevId))) return null;
  const isGoneHere = entry.path === null && staysAt !== null && bytes !== null && contentHash !== baseHash;
  const isByOwner = remote.isByOwner(received);
  // This device has moved it out, too, and back again: whoever took it away there can't have known.
  const isBack = isGoneThere && isByOwner && baseHash !== null && (await options.before!.isMovedBack(entry));
  if (isBack) return { contentHash: baseHash, bytes: null, theirs: "earlier" };
  if (!(isGoneThere && isByOwner) && !isGoneHere) return null;
  const isNext = parentRevId === serverRevId;
  const lineage = isNext ? [] : await engine.lineageOf(revision);
  const follows = isNext || lineage.some((one) => one.revId === serverRevId);
  if (isGoneHere && !follows) return null;
  const next = isNext ? meta : lineage.find((one) => one.parentRevId === serverRevId);
  if (isGoneHere && next && !isAfter(next, baseHash) && placeOfSame(remote, entry, path) != null) {
    // It went to a shared folder from here. Another device had it there by then, and has moved it back out.
    await manifest.write({ files: new Map([[file, null]]) });
    return null;
  }
  // Members, who may have written in between, could give a file the id of any note.
  const isByOther = isUnsent || isDeletedPrivate || meta.withdrawn === true;
  const isByNumber = isOfShare && (isGoneHere ? !(isByOwner && isNext) : isByOther);
  const kept = await acceptedContent(engine, file, serverRevId);
  const base = kept ?? (isGoneHere ? await agreedInShare(engine, entry) : null);
  // Where a note without an id was, another one with its own may lie by now.
  const hasOtherId = isGoneHere && noteId === null && noteIdIn(path, bytes!) !== null;
  if (hasOtherId && base && !isVersionOf(base, bytes!)) return null;
  const isHidden = entry.path !== null && (await isSecretHere(engine, entry.path));
  const isPicture = syncedFileKind(path) === "opaque";
  // Without it, the words of both sides stay where somebody has moved the note.
  const isBaseNeeded = !isUnsent && !isGoneHere && !(isPicture && isDirty(entry));
  const cameAt = isGoneHere && !isOfShare ? entry.lastAppliedRemoteAt : null;
  const from = entry.path ?? path;
  // Whoever took an unchanged picture out of the folder may have moved it back to where the server still has it.
  if (isPicture && isGoneThere && !isHidden && !base && isBaseNeeded) options.before!.bringBackMoved(file, from);
  if ((!base && isBaseNeeded) || (isHidden && (!isOfShare || meta.withdrawn))) return null;
  const isHashNeeded = isPicture || isGoneHere || noteId === null;
  const known = { base, ...(isHashNeeded && baseHash !== null && { baseHash }) };
  const note = { file, noteId, ...known, from, changed: bytes, ...(isGoneHere && inode !== undefined && { inode }) };
  const isAsked = isGoneThere && !meta.withdrawn && hasOpenValues(entry);
  const isJoinedOutside = await joinMoved({
    ...note,
    ...(isByNumber && { isByNumber }),
    ...(meta.withdrawn && { isPrivate: true }),
    ...(cameAt !== null && { cameAt, others: departed.givenToShare }),
    ...(isOfShare && { since: isGoneHere ? departed.goneSince(file) : meta.createdAt - MOVING_MS }),
    ...(isGoneHere && isOfShare && { before: departed.lastCome(file) }),
    ...(isGoneThere && !resting.refused(1).includes(revId) && { mayWait: true }),
    ...(isAsked && { isAsked }),
  });
  const mayBeBeside = isGoneThere && !isHidden && !isJoinedOutside;
  const isJoined = mayBeBeside ? await joinMovedBack(engine, note) : isJoinedOutside;
  if (isJoined) {
    if (isGoneHere) {
      if (!isOfShare) await keepTrackInShare(engine, entry);
      return { contentHash, bytes: null, theirs: "earlier", isGone: true };
    }
    engine.lookNow([entry.path!]);
    if (isUnsent) return "wait";
    if (base) departed.leave(file, base, serverRevId);
    // Whoever puts the note back there from now on means to: the deletion isn't about that. Nor has anybody here moved it
    // out, for whom a copy outside could be taken. Whatever is asked about it goes along by its id.
    await manifest.write(() => {
      const present = manifest.get(file);
      const gone = { ...present!, ...NOWHERE, noteId: null, clashes: undefined };
      return present?.path === entry.path ? { files: new Map([[file, gone]]) } : {};
    });
    return null;
  }
  // Another device may have moved it out while somebody was moving it in here.
  if (isGoneThere && !isByNumber && !remote.isReadOnly) options.before!.bringBackMoved(file, from);
  const isGivenBack = isGoneThere && !isHidden && remote.isReadOnly;
  if (isGivenBack && (await options.before!.numberOf(entry.path!, noteId)) === file) return "kept";
  // A file that was left behind on the server counts as deleted there, unless its own revision comes.
  if (isGoneHere && isJoined === undefined && entry.serverPath === path) return "later";
  // The vault may be about to send it from where it lies here.
  const isUnsettled = isGivenBack || isGoneHere || isDirty(entry) || isAsked;
  const mayCome = isUnsettled || (base !== null && (await isBeingChanged(engine, entry)));
  return mayCome && resting.add(revId).failures < MAX_TRIES ? "wait" : null;
}

/** Whether somebody has gone on with a file since its folder's share looked last, maybe in an editor that is yet to save it. */
async function isBeingChanged({ vault }: EngineInternals, { path, baseHash }: ManifestEntry): Promise<boolean> {
  try {
    return await vault.inTurn([path!], async (open) => {
      const bytes = open.get(path!)?.getCurrentBytes() ?? (await readOrNull(vault.fs, path!));
      return bytes !== null && (await hashOf(bytes)) !== baseHash;
    });
  } catch (error) {
    if (isOutdated(error)) return true;
    throw error;
  }
}

/**
 * The same of a note that came here from outside the folder, and that somebody has moved back into it, before the folder's
 * server said that it had left: then it lies beside what the folder still had of it.
 */
async function joinMovedBack(engine: EngineInternals, note: NoteMovedOut): Promise<boolean> {
  const { manifest, options } = engine;
  for (const entry of manifest.withNoteId(note.noteId)) {
    const { file, path } = entry;
    if (file === note.file || path === null || !(await options.before!.isMovedBack(entry, note.file))) continue;
    return joinMoved(engine, { ...note, file });
  }
  return false;
}

/**
 * Another device has moved a note out of this shared folder, and somebody here has moved it back, before the folder's server
 * said that it had left. What still lies at its old place goes: with a number of its own, the note would be two for everybody
 * once the other device has moved it back, too. False if it is nothing of the kind.
 */
export async function takePlaceOfLeft(engine: EngineInternals, there: PresentEntry): Promise<boolean> {
  const { manifest, options, lookNow } = engine;
  const left = manifest.get(there.file);
  const isLeft = left?.path != null && left.path !== there.path && !left.conflict && !left.applying;
  if (!isLeft || there.noteId === null || !left.made) return false;
  if (!(await options.before?.isMovedBack(there, undefined, hereSince(left)))) return false;
  try {
    if (!(await moveIntoTwin(engine, left, there, await beforeBoth(engine, left, there)))) return false;
  } catch (error) {
    if (!isOutdated(error)) throw error;
  }
  lookNow([left.path!, there.path]);
  return true;
}

/** With what both began. Whoever moved the note out may not have had the folder's last words: then those of both sides stay. */
async function beforeBoth(engine: EngineInternals, left: ManifestEntry, there: PresentEntry): Promise<BeforeBoth> {
  if (left.contentHash === there.contentHash) return { base: null };
  const base = await acceptedContent(engine, left.file, left.serverRevId);
  const bytes = base && (await readOrNull(engine.vault.fs, there.path));
  const isKnown = base !== null && hasAllOf({ path: there.path, bytes }, base);
  return isKnown ? { base } : { base: new Uint8Array(), isBaseUnknown: true };
}

/** Since when a file was here at the latest. Whoever made it may have another clock. */
function hereSince(entry: ManifestEntry): number {
  const madeAt = entry.made?.at ?? Number.POSITIVE_INFINITY;
  return entry.serverRevId === null ? madeAt : Math.min(madeAt, agreedAt(entry));
}

/** What was agreed on for a note that this device no longer keeps. The folder into which it went may still have it. */
async function agreedInShare(
  { remote }: EngineInternals,
  { file, baseHash }: ManifestEntry,
): Promise<Uint8Array | null> {
  const there = await remote.sharedContent(null, file);
  return there && (await hashOf(there)) === baseHash ? there : null;
}

/**
 * A note in a shared folder was just written anew, since it took up what came to its place outside. This device's storage has
 * another number for it now, by which the share is to find that it was moved back there (`isMovedBack`).
 */
async function keepTrackInShare({ manifest, remote, vault }: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { file, serverPath } = entry;
  const place = serverPath === null ? null : placeOfSame(remote, entry, serverPath);
  const inode = place == null ? undefined : (await vault.fs.stat(place))?.inode;
  if (inode === undefined) return;
  await manifest.write(() => {
    const present = manifest.get(file);
    return present?.path === null ? { files: new Map([[file, { ...present, inode }]]) } : {};
  });
}

/**
 * The same of a folder that begins to be shared, or is no longer: this device has moved the note out of there before it had
 * the last words that another one wrote in it.
 */
async function joinMovedOutBefore(
  engine: EngineInternals,
  received: WaitingRevision["received"],
  { path, bytes, meta: { file, contentHash } }: IncomingRevision,
  agreed: AgreedBefore | null,
): Promise<AgreedBefore | null> {
  const { manifest, options, remote } = engine;
  // Where a share can't have the text any more with which both began, the words of both sides stay.
  const isKnown = agreed?.theirs === "later" && agreed.bytes !== null;
  const isLater = agreed?.isGone === true && (isKnown || (options.before !== undefined && agreed.theirs !== "earlier"));
  // Its number tells that it is the same one. It may have had another name, or have just come from outside.
  const isSame = agreed?.place !== undefined;
  const noteId = isLater && isSame && bytes ? noteIdIn(path, bytes) : null;
  if (noteId === null || manifest.get(file) || !remote.isByOwner(received)) return null;
  const note = { file, noteId, base: agreed!.bytes, from: path, changed: bytes };
  const isJoined = await (options.before?.joinMoved(note) ?? joinMoved(engine, note));
  return isJoined ? { contentHash, bytes: null, theirs: "earlier", isGone: true } : null;
}

/**
 * Another device has moved a note into a shared folder, which has brought it here before the vault says that it isn't at its
 * old place any more. What was written there meanwhile joins it.
 */
async function joinMovedIn(
  engine: EngineInternals,
  { path: from, bytes, revId, meta: { file, moved, movedTo } }: IncomingRevision,
): Promise<AgreedBefore | "wait" | null> {
  const { manifest, remote, resting } = engine;
  const isDeletion = bytes === null && !moved && movedTo === undefined;
  const entry = isDeletion ? manifest.get(file) : undefined;
  // Where somebody has moved it here, it stays.
  if (!entry || entry.serverPath !== from || !isWhereItWas(entry, from)) return null;
  // This device is just taking it out of the folder: whoever took it away here can't have known.
  const isTakenOut = entry.noteId !== null && remote.underwayInShare(file) === "deletion";
  if (isTakenOut && entry.baseHash !== null) return { contentHash: entry.baseHash, bytes: null, theirs: "earlier" };
  if (entry.serverRevId === null || !isNewer(revId, entry.serverRevId)) return null;
  const joined = await joinInShare(engine, entry);
  // The folder is yet to bring it here, or is writing it at this very moment.
  const isComing = () =>
    remote.isOutdatedInShare(file, entry.baseHash!) === true || placeOfSame(remote, entry, from) != null;
  const mayWait = !joined && !entry.conflict && isComing() && (await isBeingChanged(engine, entry));
  const isWaiting = mayWait && resting.add(revId).failures < MAX_TRIES;
  return isWaiting ? "wait" : joined;
}

/** Whether a file is still at its place on the server, or where it was left since something else had that place here. */
export function isWhereItWas({ path, serverPath, staysAt }: ManifestEntry, from: string): boolean {
  return path === from || (path !== null && serverPath === from && staysAt === path);
}

/** The same of a note whose place another one has by now. */
export async function joinInShare(engine: EngineInternals, entry: ManifestEntry): Promise<AgreedBefore | null> {
  const { options, remote, vault } = engine;
  const { file, path, noteId, serverRevId, baseHash, conflict, applying } = entry;
  if (options.before || !remote.hasShares || path === null || conflict || applying) return null;
  const changed = await readOrNull(vault.fs, path);
  const contentHash = changed && (await hashOf(changed));
  if (contentHash === null || contentHash === baseHash || noteIdIn(path, changed!) !== noteId) return null;
  const base = await acceptedContent(engine, file, serverRevId);
  const isJoined = base && (await remote.joinMoved({ file, noteId, base, from: path, changed, isByNumber: true }));
  return isJoined ? { contentHash, bytes: null, theirs: "later" } : null;
}

/**
 * Whether the owner of a shared folder has taken a file out of it. What they delete lies in the share's trash, and what
 * they make private says so.
 */
export function isTakenOutThere(
  { options, remote }: EngineInternals,
  received: WaitingRevision["received"],
  { bytes, meta: { size, withdrawn } }: IncomingRevision,
): boolean {
  const isMember = options.before === undefined && options.hasPlaceOutside?.() === true;
  return isMember && bytes === null && size === 0 && !withdrawn && remote.isByOwner(received);
}

/**
 * Another device has moved a note out of a folder that is shared no longer, or in which it is private here, and has left
 * it to the vault to say so. What lies at its old place here joins it. True, too, if somebody writes there just then: the
 * next look joins what they wrote.
 */
export async function joinFromShare(engine: EngineInternals, from: string, entry: ManifestEntry): Promise<boolean> {
  const { departed, remote, vault } = engine;
  const { file, noteId, path, serverRevId, baseHash, lastAppliedRemoteAt } = entry;
  if (path === null || serverRevId === null) return false;
  const isOfFolder = remote.isInSharedFolder(from) || remote.isGivenBack(from);
  // This device has moved it out: what else lies outside is a copy, which may lack what has joined it since. Or that is
  // the very note, and its copy was found first.
  if (!isOfFolder && (lastAppliedRemoteAt === null || departed.foundOutside.has(file))) return false;
  // It may have left the folder here as well.
  const inFolder = engine.isShared(from) ? from : null;
  const shared = await remote.sharedContent(inFolder, file);
  const left = await readOrNull(vault.fs, from);
  if (!left) return false;
  const isSameNote = noteId !== null && noteIdIn(from, left) === noteId;
  if (!isSameNote && !(isOfFolder && (await areVersionsOf(engine, shared, { from, left, path })))) return false;
  // Where this device has lost what the share had, the words of both sides stay.
  const sharedHash = shared && (await hashOf(shared));
  const isSame = sharedHash === baseHash;
  // Whoever moved it may not have had the last words that were written in the folder.
  const history = await historyOf(engine, entry);
  const isNextTo = (contentHash: string | null) => history.after !== undefined && isAfter(history, contentHash);
  // What came since, nobody here has gone on with yet.
  const isPast = (_: unknown, index: number) => !isNewer(history.revIds?.[index] ?? serverRevId, serverRevId);
  const wasHere = history.versions.filter(isPast).includes(sharedHash);
  const known = isSame || isNextTo(sharedHash) || wasHere ? shared : null;
  // Nobody has written in it since it left the folder, which has gone on with it.
  const isAsItLeft = !known && isNextTo(baseHash) && remote.hasShareCaughtUp(from);
  // Or somebody has, and this device has gone on with what both had.
  const isChanged = !known && !isAsItLeft && history.after !== undefined;
  const outside = isChanged ? await readOrNull(vault.fs, path) : null;
  const before = outside
    ? await remote.sharedContent(inFolder, file, { after: history.after!, path, bytes: outside })
    : known;
  // Another device has moved it into the folder, and what the vault had until then never changed.
  const isBegun = isAsItLeft || (!known && isOnlyVersion(history, file, baseHash!));
  const begun = isBegun ? await acceptedContent(engine, file, serverRevId) : before;
  // Or they had all that lies here, before this device took in that the share has it.
  const last = isNextTo(await hashOf(left)) ? left : begun;
  // What lies outside may be a copy, which never had what the folder brought here later. After a start, nobody can tell.
  const isCopy = !isOfFolder && !departed.shared.isVeryFile(file, (await vault.fs.stat(from))?.inode);
  const base = isCopy && last && !hasAllOf({ path: from, bytes: left }, last) ? null : last;
  if (await joinMoved(engine, { file, noteId, base, from, changed: null })) return true;
  const there = await readOrNull(vault.fs, from);
  return there === null || !sameBytes(there, left);
}

/**
 * Whether two files with one number are both what their shared folder had, if they haven't one id. Somebody may have put
 * another one at either place. Its words tell that: joined, one would take out all words of the other.
 */
async function areVersionsOf(
  { vault }: EngineInternals,
  shared: Uint8Array | null,
  { from, left, path }: { readonly from: string; readonly left: Uint8Array; readonly path: string },
): Promise<boolean> {
  const isVersion = (at: string, bytes: Uint8Array) => {
    const [noteId, otherId] = [noteIdIn(at, shared!), noteIdIn(at, bytes)];
    if (noteId !== null && otherId !== null) return noteId === otherId;
    return partLeftIn(bytes, shared!) > 0 && isVersionOf(shared!, bytes);
  };
  if (!shared || !isVersion(from, left)) return false;
  const there = await readOrNull(vault.fs, path);
  return there !== null && isVersion(path, there);
}

/** Where another file has its place on the server, nobody can tell. */
async function historyOf({ line, remote }: EngineInternals, { serverPath }: ManifestEntry): Promise<FileHistory> {
  return serverPath === null || line === "none" ? NO_HISTORY : remote.historyAt(serverPath).catch(() => NO_HISTORY);
}

/**
 * A new file of the vault may be one that a shared folder was still bringing as this device first saw it. Then it takes the
 * number that all devices know, or joins the note that has it. False if it is new indeed.
 */
export async function isKnownInShare(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { departed, manifest, remote, vault, lookNow } = engine;
  const { file, path, noteId, lastUploadedAt, lastAppliedRemoteAt } = entry;
  if (path === null || !remote.hasShares || departed.copies.has(file)) return false;
  // Somebody has kept one that the vault had until another device deleted it. A copy of it may have come from a folder.
  if (lastUploadedAt !== null || lastAppliedRemoteAt !== null) return false;
  // A file outside may have been moved out of one before this device could ask.
  if (!remote.isGivenBack(path) && remote.isInSharedFolder(path)) return false;
  if ((await vault.fs.stat(path)) === null) return false;
  const seen = { ...entry, text: textAt(engine, path, noteId) };
  const known = (await remote.numberInShare(path, noteId, seen)) ?? (await numberOfCopy(engine, entry));
  const other = known === null || known === file ? undefined : manifest.get(known);
  if (other) {
    const isJoined = other.path !== path && (await joinFromShare(engine, path, other));
    if (isJoined) lookNow([path, other.path!]);
    return isJoined;
  }
  if (known === null || known === file || manifest.head(known)) return false;
  const files = new Map([[file, null] as const, [known, { ...entry, file: known }] as const]);
  await manifest.write(() => (manifest.get(known) ? {} : { files }));
  return true;
}

/**
 * Somebody has moved a note out of a shared folder and put a copy back, with which the folder goes on. For everybody, this one is
 * another file from then on. Null for all else.
 */
async function numberOfCopy(
  { remote, vault, createNumber }: EngineInternals,
  { file, path, noteId }: ManifestEntry,
): Promise<string | null> {
  const place = noteId === null ? null : remote.placeInShare(path!, noteId, file);
  // The folder's share may have yet to see that the note has left.
  const isCopied = place != null && place !== path && (await hasNoteAt(vault.fs, place, noteId));
  return isCopied ? createNumber(path!, noteId) : null;
}

/**
 * A private note, or a copy that waits, may have got to the vault since this device first saw it in a shared folder. Then it
 * takes the number by which all devices of its owner know it: once it may leave, they are to find that it is the same note.
 */
export async function isKnownInVault(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { manifest, options, withheld } = engine;
  const { file, path, noteId } = entry;
  const known = await options.before?.numberOf(path!, noteId);
  if (known == null || known === file || manifest.get(known) || manifest.head(known)?.file) return false;
  const reason = withheld.get(file);
  withheld.set(known, reason === "duplicate-note-identity" ? reason : "private-note");
  const files = new Map([[file, null] as const, [known, { ...entry, file: known }] as const]);
  await manifest.write(() => (manifest.get(known) ? {} : { files }));
  return true;
}

/**
 * Whether a note is what was left behind as another device moved it elsewhere: it was here before it came there as well. The
 * folder has yet to hear that it went.
 */
function isLeftFrom(entry: ManifestEntry, cameAt: number): boolean {
  const { path, serverPath, serverRevId, made } = entry;
  return serverRevId !== null && path === serverPath && made !== undefined && hereSince(entry) < cameAt;
}

/** Writes what a note has become in its shared folder into the same note where it lies now. */
export async function joinMoved(engine: EngineInternals, note: NoteMovedOut): Promise<boolean> {
  const { file, noteId, from, changed, isByNumber, isPrivate, inode, cameAt, others, isFromShare, ...waits } = note;
  const { mayWait, isAsked, ...agreed } = waits;
  const { departed, manifest, vault, handwriting } = engine;
  const isOutside = ({ path }: ManifestEntry) => path !== null && path !== from && !engine.isShared(path);
  const same = manifest.get(file);
  // The folder takes the very note no more, such as a copy of a private one, and the vault has it right there.
  const isKnownThere = !isFromShare && changed === null && note.base !== null;
  if (isKnownThere && same?.path === from && !engine.isShared(from)) return true;
  const ofVault = noteId === null ? (same ? [same] : []) : [...manifest.withNoteId(noteId)];
  const known = isFromShare ? await findMovedHere(engine, note) : ofVault;
  // What else has its id is a copy of the one that has its number.
  const isKnown = !isFromShare && same !== undefined && known.includes(same) && isOutside(same);
  const [entry, other] = isKnown ? [same] : known.filter(isOutside);
  if (!entry || other || entry.conflict || entry.applying) return false;
  // One that the device which has moved nothing made itself is a copy, and so is one that came to the device which has,
  // unless it still has its number.
  const isFromHere = entry.lastAppliedRemoteAt === null;
  const hasNumber = isFromShare ? isFollower(engine, entry, note) : entry.file === file;
  const isMoved = hasNumber || (inode !== undefined && entry.inode === inode);
  if (!isMoved && (isByNumber || isFromHere !== (changed !== null))) return false;
  if (!isMoved && others?.has(entry.file)) return false;
  if (cameAt !== undefined && entry.inode !== inode && isLeftFrom(entry, cameAt)) return false;
  if (changed && !isFromHere && entry.contentHash === entry.baseHash) {
    // Nothing in it is from here. Whoever moved it there may have had these words already, and taken them out since.
    const history = await historyOf(engine, entry);
    if (history.after !== undefined && isAfter(history, await hashOf(changed))) return true;
    if (manifest.get(entry.file)?.path !== entry.path) return false;
  }
  const shared = isFromShare ? [] : departed.shared.of(file);
  const versions = changed ? await versionsOf([changed, ...(note.before ?? [])]) : shared;
  const taken = changed && (await lastTakenUp(engine, entry, versions));
  if (taken && taken === versions[0]) return true;
  const begunHash = !changed && (await isAsItLeft(engine, entry, versions)) ? entry.baseHash : null;
  const to = entry.path!;
  const files = new LocalFiles(engine);
  let joined = null as Uint8Array | null;
  engine.joining.add(entry.file);
  try {
    return await vault.inTurn(changed ? [to] : [from, to], async (open) => {
      const there = await files.read(to, open.get(to));
      // One that is still for everybody isn't what its owner has made private: the vault brings that, wherever it lies.
      if (isPrivate && !isHiddenNote(to, there.bytes)) return false;
      const left = changed ? null : await files.read(from, open.get(from));
      const ours = changed ?? left!.bytes;
      const begun = there.hash === begunHash ? there.bytes : taken?.bytes;
      // Whoever moved it has joined what the folder had there. Until the vault brings that, it would seem to be taken out.
      const known = mayWait && !begun && agreed.base;
      const hasOwn = known && (isAsked || !sameBytes(ours, known));
      if (hasOwn && !hasAllOf({ path: to, bytes: there.bytes }, known)) return false;
      // Somebody had moved it out here, and the folder has got it once more since: what came then was never in this one.
      const isBefore = !changed && isFromHere && syncedFileKind(to) !== "opaque";
      const last = () => agreed.base ?? baseAmong(files.hashes, [ours, there.bytes], agreed.baseHash);
      const base = begun ?? (isBefore ? null : await last());
      const merging = { path: to, base: base ?? new Uint8Array(), ours, theirs: there.bytes, acceptedIncoming: true };
      const merged = await mergeBeside({ ...merging, ...(!base && { isBaseUnknown: true }) }, handwriting);
      if (merged.kind === "conflict" || merged.localBackup) return false;
      // Another copy may always have been for everybody. Only of the very note has its owner taken the mark off.
      if (!isMoved && isHiddenNote(to, ours) && !isHiddenNote(to, merged.bytes)) return false;
      if (!(await files.hashes.areSame(merged.bytes, there.bytes))) await files.write(to, there, merged.bytes);
      if (left) {
        joined = ours;
        await files.delete(from, left, merged.bytes);
      }
      await vault.changed(files.changes);
      // Whoever moved it may have joined there what the folder had. Until that comes, nobody has taken it out here.
      const hasTaken = !isMarkdownPath(to) || hasAllOf({ path: to, bytes: merged.bytes }, ours);
      if (hasTaken) departed.keepJoined(entry.file, versions);
      if (isFromShare) departed.keepFollower(file, from, entry.file);
      if (merged.clashes) await askLater(engine, entry, merged.clashes, { ours, joined: merged.bytes });
      if (entry.clashes) {
        // What was asked about gives way to what the note has by now.
        const [before, after] = await Promise.all(
          [there.bytes, merged.bytes].map(async (bytes) => ({ bytes, hash: await files.hashes.of(bytes) })),
        );
        const asked = { path: to, file: entry.file, revId: `moved ${after!.hash}`, asked: entry.clashes };
        const clashes = await clashesAfter(engine, { ...asked, members: [], before: before!, after: after! });
        // The other engine goes on meanwhile.
        await manifest.write(() => {
          const present = manifest.get(entry.file);
          return present ? { files: new Map([[entry.file, { ...present, clashes }]]) } : {};
        });
      }
      return true;
    });
  } catch (error) {
    if (!isOutdated(error)) throw error;
    // Another program writes on at the old place. What it had there before is in the note by now.
    const isNew = joined !== null && !(note.base && sameBytes(joined, note.base));
    return isNew && (await joinMoved(engine, { ...note, base: joined }));
  } finally {
    engine.joining.delete(entry.file);
    engine.lookNow([to]);
  }
}

/**
 * Whether nobody has changed a note since another device moved it out of a shared folder, which had the same here: whatever lies
 * there now came after that.
 */
async function isAsItLeft(engine: EngineInternals, entry: ManifestEntry, inFolder: Versions): Promise<boolean> {
  const { baseHash } = entry;
  if (!inFolder.some(({ contentHash }) => contentHash === baseHash)) return false;
  const history = await historyOf(engine, entry);
  return history.after !== undefined && isAfter(history, baseHash);
}

/** What is too long to be kept goes by its hash alone. */
function versionsOf(texts: readonly Uint8Array[]): Promise<Versions> {
  const describe = async (bytes: Uint8Array) => ({
    contentHash: await hashOf(bytes),
    bytes: bytes.length > SHORT_BYTES ? null : bytes,
  });
  return Promise.all(texts.map(describe));
}

/**
 * Which of these versions a note has taken up, as its last revision here says, whoever sent that: a line that breaks may bring the
 * same one again.
 */
async function lastTakenUp(
  engine: EngineInternals,
  entry: ManifestEntry,
  versions: Versions,
): Promise<SharedVersion | null> {
  const { serverRevId } = entry;
  if (serverRevId === null) return null;
  const { inShare = [], revIds = [] } = await historyOf(engine, entry);
  const names = inShare.filter((_, index) => !isNewer(revIds[index]!, serverRevId)).flat();
  return versions.find(({ contentHash }) => names.some((after) => isAfter({ after }, contentHash))) ?? null;
}

/** Of a picture, nobody keeps what both sides had. But where one of them has changed nothing, that is it. */
async function baseAmong(
  hashes: ContentHashes,
  versions: readonly Uint8Array[],
  baseHash: string | undefined,
): Promise<Uint8Array | null> {
  for (const bytes of baseHash === undefined ? [] : versions) if ((await hashes.of(bytes)) === baseHash) return bytes;
  return null;
}

/**
 * Has somebody asked about values of a note that gave way to what it has by now. Its engine takes that up in its own turn:
 * just now it may be noting what the server says of the note, and would write over a question that comes in between.
 */
async function askLater(
  { passedClashes }: EngineInternals,
  { file, noteId }: ManifestEntry,
  members: readonly MemberPath[],
  { ours, joined }: { readonly ours: Uint8Array; readonly joined: Uint8Array },
): Promise<void> {
  const id = conflictIdOf(await hashOf(ours), await hashOf(joined));
  const values = members.map((member) => ({ member, localBytesRef: "" }));
  await passedClashes.pass({ id, file, noteId, values }, async () => ours);
}
