import type { FileRevision } from "../../../shared/account/vault-frames";
import { isDiskFullError } from "../../../shared/fs/errors";
import { isInFolder, isMarkdownPath } from "../../../shared/fs/paths";
import type { AgreedBefore, ApplyResult, IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { areAlike, syncedFileKind } from "../../records/sync/path-kinds";
import { DISK_FULL } from "../../records/sync/sync-status";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { freeNumber } from "../apply/apply-by-file";
import { applyRevision, settleHomeless } from "../apply/apply-revision";
import { isSentAgain } from "../apply/comes-after";
import { isHiddenNote } from "../apply/private-note";
import { isSecretHere } from "../apply/secrecy";
import { addressesOf } from "../safety/file-outbox";
import { isNewer } from "../safety/manifest-entry";
import { pathDigest } from "../safety/payload";
import { rememberBrought, rememberLeft } from "./accepted-content";
import { knowsWhose } from "./file-marks";
import { areNamesOpen } from "./give-way";
import { isElsewhere } from "./handover";
import type { OpenedRevision, RevisionState, WaitingItem, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { followMoved } from "./leftovers";
import { followIn, followOut, followOutBefore, isTakenOutThere, joinInShare } from "./moved-out";
import { LineLostError } from "./questions";
import { settleAgreement } from "./resolve";
import { settleApplying } from "./settle-applying";
import { isTakenOut } from "./taken-out";
import { nextUnfinishedReport } from "./unfinished-reports";
import { nextValueReview } from "./value-clashes";
import {
  isBeingPublished,
  isBroughtHere,
  isHidden,
  isLeavingShare,
  isLeftToShare,
  isPrivateAway,
  takeBack,
  whatWasAgreedBefore,
} from "./vault-or-share";
import type { Work } from "./work";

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

/** Files that are new here are taken in together: the disk takes about as long for one as for all of them. */
const NEW_FILES_AT_ONCE = 64;
const NEW_BYTES_AT_ONCE = 4 * 1024 * 1024;

/** What is to be done with the first of all that came, unless everything there has to wait. */
export function nextIncoming(engine: EngineInternals): Work | null {
  const items = firstReady(engine);
  if (items.length === 0) return null;
  return async () => {
    const taken = await Promise.allSettled(items.map((item) => take(engine, item)));
    for (const result of taken) if (result.status === "rejected") throw result.reason;
  };
}

/** The first that can be dealt with. If it is a file that is new here, the new ones right after it go along. */
function firstReady(engine: EngineInternals): readonly WaitingItem[] {
  const found: WaitingItem[] = [];
  const paths: string[] = [];
  let room = NEW_BYTES_AT_ONCE;
  const isOpen = areNamesOpen(engine);
  for (const item of engine.incoming.ready((revision) => stateOf(engine, revision, isOpen))) {
    const file = newFileOf(engine, item);
    // One may have the name of the other one's folder.
    const isNear = (path: string) => isInFolder(path, file!.path) || isInFolder(file!.path, path);
    const isApart = file !== null && !paths.some((path) => areAlike(path, file.path) || isNear(path));
    if (found.length > 0 && !isApart) break;
    found.push(item);
    if (!file) break;
    paths.push(file.path);
    room -= file.bytes?.length ?? 0;
    if (room <= 0 || found.length === NEW_FILES_AT_ONCE) break;
  }
  return found;
}

/** What comes with an item that has nothing to do with anything that this device knows. */
function newFileOf({ manifest, options }: EngineInternals, item: WaitingItem): IncomingRevision | null {
  // What the owner of a shared folder had there before decides about each file.
  if (item.kind !== "revision" || item.opened?.kind !== "opened" || options.before) return null;
  const { path, bytes, meta } = item.opened.revision;
  // A report has to do with the file that it is about.
  if (bytes === null || syncedFileKind(path) === "conflict-report") return null;
  const isKnown = manifest.get(meta.file) || manifest.at(path) || manifest.head(path) || manifest.head(meta.file);
  return isKnown ? null : item.opened.revision;
}

function stateOf(
  engine: EngineInternals,
  { received, file, opened }: WaitingRevision,
  areNamesOpen: boolean,
): RevisionState {
  const { missing, outbox, resting, longFiles, manifest, remote, worklist } = engine;
  const files = filesAt(engine, received.path, file);
  const isResting = resting.has(received.revId);
  const isReady =
    opened !== null &&
    !isResting &&
    !(areNamesOpen && files.some((other) => worklist.dirty.has(other))) &&
    !files.some((other) => missing.has(other)) &&
    !isBehindShare(engine, received, opened) &&
    // Nobody knows yet what lies there.
    ![received.path, ...files.map((other) => manifest.get(other)?.path ?? "")].some((at) => longFiles.isReading(at)) &&
    !outgoingFor(engine, received.path, files).some((other) => outbox.mayHaveArrived(other));
  const concerns = [received.path, ...files];
  // What somebody has just connected leaves only once all has met.
  const isLeftBehind = isResting && !engine.firstMeeting.isOpen;
  return { concerns, isReady, isResting: isLeftBehind, isLast: remote.followsNotes(received.path) };
}

/**
 * Whether the folder's share still brings what others did to the file. The vault has it again since then, and whoever took
 * both the other way round would have old words come back.
 */
function isBehindShare(
  { manifest, remote, shareWaits }: EngineInternals,
  { path, revId }: FileRevision,
  opened: OpenedRevision | null,
): boolean {
  if (!remote.isChangingInShare(path)) return false;
  // The vault has had it all the time, and the share waits to hear where it is now.
  const known = opened?.kind === "opened" ? manifest.get(opened.revision.meta.file) : undefined;
  if (known?.serverPath != null && known.serverPath !== path) return false;
  // One that isn't open yet waits for the vault.
  return remote.placeInShare(path, null) !== undefined && shareWaits.holds(revId, path);
}

/** The files that a revision has to do with: its own, and those that lie in its place here or on the server. */
function filesAt({ manifest }: EngineInternals, path: string, file: string | null): string[] {
  return [file, manifest.head(path)?.file, manifest.at(path)?.file].filter((other) => other != null);
}

/** Files whose entries in the outbox have to do with a path or with one of these files. */
function outgoingFor({ manifest }: EngineInternals, path: string, files: readonly string[]): string[] {
  return [...manifest.outbox()]
    .filter((entry) => files.includes(entry.file) || addressesOf(entry).includes(path))
    .map(({ file }) => file);
}

async function take(engine: EngineInternals, item: WaitingItem): Promise<void> {
  if (item.kind === "revision") return takeRevision(engine, item);
  const { incoming, manifest, remote } = engine;
  if (item.kind === "page") {
    await remote.acknowledge(item.catchUpId, !engine.setAside.hasSkipped);
    return incoming.remove(item);
  }
  // The server has lost them. They go up again.
  const files = item.missingLocal.flatMap((path) => {
    const entry = manifest.get(manifest.head(path)?.file ?? "");
    return entry ? [[entry.file, { ...entry, mustSend: true } as const] as const] : [];
  });
  if (files.length > 0) await manifest.write({ files: new Map(files) });
  if (engine.firstMeeting.isOpen) {
    await engine.options.onFirstMeeting?.();
    await engine.firstMeeting.end();
  }
  incoming.remove(item);
  engine.downloads.retain((revId) => incoming.revision(revId) !== undefined);
  engine.line = "live";
  engine.sendNow();
}

async function takeRevision(engine: EngineInternals, item: WaitingRevision): Promise<void> {
  const { incoming, manifest, resting } = engine;
  const { opened, received } = item;
  if (opened?.kind !== "opened") {
    if (opened?.kind === "unreachable") passOver(engine, item, "content-unreachable");
    if (opened?.kind === "refused") await refuse(engine, item, opened);
    return incoming.remove(item);
  }
  const { path, revId } = received;
  if (await isLongGone(engine, opened.revision)) return incoming.remove(item);
  const taken = await takeBack(engine, opened.revision);
  // The share may be moving the note at this very moment.
  if (taken === "wait" && resting.add(revId).failures < MAX_TRIES) return;
  if (taken !== "done") {
    if (taken === "wait") passOver(engine, item, "cannot-be-written");
    else {
      await engine.setAside.refuse(received, "path", "made-private");
      // If the file loses its mark again before the share has looked, nobody else would ask for the revision.
      engine.fetchLater(path, PASSED_OVER_MS);
    }
    return incoming.remove(item);
  }
  if (engine.isShared(path) && (await isLeftToShare(engine, opened.revision))) {
    const isSecret = opened.revision.meta.secret || isHidden(opened.revision);
    const isTaken = isSecret && (await engine.vault.fs.stat(path)) !== null;
    if (isTaken) {
      engine.remote.makeWayInShare(path, opened.revision.meta);
      if (resting.add(revId).failures < MAX_TRIES) return;
    }
    // What has the name of a private note may get another one.
    if (isHidden(opened.revision)) passOver(engine, item, "cannot-be-written");
    else {
      // Only once its share is open, and the notes are here that show the file, can anybody tell if it is for all.
      const isMissing = opened.revision.bytes !== null && !isMarkdownPath(path) && !(await engine.vault.fs.stat(path));
      await engine.setAside.refuse(received, "path", isMissing ? "made-private" : "moved-to-share");
      if (isMissing) engine.fetchLater(path, PASSED_OVER_MS);
    }
    return incoming.remove(item);
  }
  if (!(await isTakenIn(engine, received, opened.revision))) {
    if (resting.add(revId).failures < MAX_TRIES) return;
    passOver(engine, item, "not-beside-its-notes");
    return incoming.remove(item);
  }
  const isOwn = engine.remote.mayWithdraw && engine.remote.isByOwner(received);
  const isDecided = isOwn || opened.revision.bytes === null || (await knowsWhose(engine, path));
  if (!isDecided) {
    if (resting.add(revId).failures < MAX_TRIES) return;
    passOver(engine, item, "cannot-be-written");
    return incoming.remove(item);
  }
  if (await isBroughtHere(engine, received, opened.revision)) return engine.lookNow([path]);
  const agreedBefore = await whatWasAgreedBefore(engine, opened.revision);
  if (agreedBefore === "later") {
    await engine.setAside.refuse(received, "path", "moved-to-share");
    return incoming.remove(item);
  }
  const unseen = unseenPlace(engine, item, agreedBefore);
  if (unseen !== null) {
    item.looks += 1;
    return engine.lookNow([unseen]);
  }
  // Another device may be about to tell. And a file that is gone may turn up elsewhere.
  const isGone = agreedBefore?.isGone || (await isLeavingShare(engine, opened.revision));
  const isSettling = isGone || (await isBeingPublished(engine, opened.revision, agreedBefore));
  const isUnknown = agreedBefore?.theirs === "unknown";
  // Whoever could tell may have joined both by now.
  if (isUnknown && incoming.overtake(item)) return;
  const tries = isUnknown ? MAX_TRIES : isSettling ? 2 : triesOfTakenOut(engine, opened.revision);
  if (tries > 0 && resting.add(revId).failures < tries) return;
  await letOut(engine, opened.revision);
  // What was sealed before this came is sealed anew after it.
  const outdated = outgoingFor(engine, path, filesAt(engine, path, item.file));
  if (!(await engine.outbox.withdraw(outdated))) return;
  try {
    const followed =
      (await followOutBefore(engine, received, opened.revision, agreedBefore)) ??
      (await followOut(engine, received, opened.revision)) ??
      (await followIn(engine, opened.revision));
    if (followed === "wait") return;
    if (followed === "kept") return incoming.remove(item);
    if (followed === "later") {
      await engine.setAside.refuse(received, "path", "moved-to-share");
      return incoming.remove(item);
    }
    const known = followed ?? agreedBefore;
    const place = manifest.get(opened.revision.meta.file)?.path ?? path;
    await followMoved(engine, opened.revision);
    await foreseeLineage(engine, opened.revision);
    const names = new Set([path, knownAs(engine, item).path]);
    const { file } = opened.revision.meta;
    if (opened.revision.bytes === null) await rememberLeft(engine, file);
    if (opened.revision.meta.moved) await rememberBrought(engine, opened.revision);
    const before = manifest.get(file);
    const wasMoved = isMovedToShare(engine, opened.revision) || (await isMovedOn(engine, opened.revision));
    const result = await applyRevision(engine, {
      ...opened.revision,
      ...(wasMoved && { meta: { ...opened.revision.meta, moved: "share" } }),
      ...(isOwn && { isOwn }),
      ...(known && { agreedBefore: known }),
      ...(isTakenOutThere(engine, received, opened.revision) && { isTakenOut: true }),
      ...((await isPrivateAway(engine, opened.revision)) && { isPrivate: true }),
    });
    if (result.kind === "left") {
      await engine.options.takeOut!(result.path);
      return engine.lookNow([result.path]);
    }
    if (result.kind === "retry") {
      // What lies there now is another file, if this one was to be new.
      const begun = manifest.get(opened.revision.meta.file);
      const isForgotten = begun !== undefined && (await isGoneWithShare(engine, begun));
      if (isForgotten) await manifest.write({ files: new Map([[begun.file, null]]) });
      else if (begun?.applying) await settleApplying(engine, [begun]);
      engine.lookNow(result.look);
      item.looks += 1;
      // What no look finds may be in the way for long, such as a link, or what a shared folder has there.
      const isInTheWay = item.looks > MAX_LOOKS || result.look.some((at) => engine.isShared(at));
      if (!isInTheWay || resting.add(revId).failures < MAX_TRIES) return;
      passOver(engine, item, "cannot-be-written");
      return incoming.remove(item);
    }
    incoming.remove(item);
    resting.delete(revId);
    if (opened.revision.bytes !== null) engine.takenAway.delete(file);
    else rememberDeletion(engine, opened.revision, before);
    for (const name of names) await engine.setAside.release(name);
    // A private note, which its owner may publish before the share has seen it.
    const applied = manifest.get(opened.revision.meta.file);
    if (applied && isElsewhere(engine, applied)) engine.handedOver.add(applied.file);
    // One that was made private here meanwhile stays with the vault, which knows nothing of it now.
    if (opened.revision.meta.moved || wasMoved) engine.lookNow([path, place]);
  } catch (error) {
    if (error instanceof LineLostError) throw error;
    engine.options.onError(error);
    const entry = manifest.get(opened.revision.meta.file);
    if (entry) await settleApplying(engine, [entry]);
    const hasRoom = !isDiskFullError(error);
    if (hasRoom && resting.add(revId).failures < MAX_TRIES) return;
    passOver(engine, item, hasRoom ? "cannot-be-written" : DISK_FULL);
    incoming.remove(item);
  }
}

/**
 * Whether a shared folder's server gives out once more what was there before the file was deleted. Whoever brings that back
 * names the deletion.
 */
async function isLongGone(
  { addressing, manifest }: EngineInternals,
  { revId, parentRevId, bytes, meta: { file } }: IncomingRevision,
): Promise<boolean> {
  const head = addressing === "by-file" && bytes !== null ? manifest.head(file) : undefined;
  if (!head || head.file !== null || manifest.get(file)?.serverRevId != null) return false;
  if (!isNewer(revId, head.revId) || (parentRevId !== null && !isNewer(head.revId, parentRevId))) return false;
  await manifest.write({ heads: new Map([[file, { ...head, revId }]]) });
  return true;
}

function rememberDeletion(
  { manifest, olderCopy, remote, takenAway }: EngineInternals,
  { path, meta: { file, moved, movedTo } }: IncomingRevision,
  before: ManifestEntry | undefined,
): void {
  if (before?.path != null && !manifest.get(file)) takenAway.add(file);
  // Its folder's share, which ends, may still bring a file here that this device never had.
  if (!before && !moved && movedTo === undefined && remote.isGivenBack(path)) olderCopy.returns(file);
}

/**
 * Another device has taken a file out of a shared folder again, before this one has told the vault that it went there. Its
 * new place is the vault's to tell, and the old one the share's.
 */
async function letOut({ manifest, remote }: EngineInternals, revision: IncomingRevision): Promise<void> {
  const { path, bytes, meta, parentRevId } = revision;
  const entry = manifest.get(meta.file);
  if (!entry || isSentAgain(revision, entry) || entry.path !== null || entry.staysAt === null || entry.conflict) return;
  if (bytes === null || meta.movedFrom !== undefined || !remote.hasShares) return;
  // Nobody sends the same once more to the same place, unless it was away from there.
  const isBack = parentRevId === entry.serverRevId && meta.contentHash === entry.baseHash;
  if (path === entry.serverPath && !isBack) return;
  if (entry.noteId === null || remote.placeInShare(path, entry.noteId) == null) return;
  await manifest.write({ files: new Map([[entry.file, { ...entry, staysAt: null }]]) });
}

/** Where the vault has only just brought a file that its share has elsewhere by now. No look has found it there yet. */
function unseenPlace(
  { manifest }: EngineInternals,
  { received, file, looks }: WaitingRevision,
  agreedBefore: AgreedBefore | null,
): string | null {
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
  const { manifest, givenToShare, isShared, remote, vault } = engine;
  const entry = bytes === null && meta.movedTo === undefined ? manifest.get(meta.file) : undefined;
  if (entry?.path == null || entry.path === entry.serverPath || entry.conflict) return false;
  const { file, path, noteId } = entry;
  const isFromShare = remote.isGivenBack(path) && remote.placeInShare(path, noteId) === path;
  if (!isFromShare && !isShared(path) && !givenToShare.has(file)) return false;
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
  const isElsewhere = there !== undefined && there.path !== path && (there.path === null || isShared(there.path));
  if (isElsewhere && there.noteId !== null && remote.hasShares) {
    // Two devices have moved it into the folder. What both began with, the share can only learn here.
    const place = remote.placeInShare(path, there.noteId);
    return place != null && !remote.isHandedOver(place, true) ? MAX_TRIES : 0;
  }
  const last = meta.moved && there;
  if (!last || !isTakenOut(engine, last)) return 0;
  return remote.isHandedOver(path, false) ? 2 : MAX_TRIES;
}

/**
 * Whether this device knows a file only from a shared folder where it is no more. Nobody else finds out: the vault doesn't
 * look there.
 */
async function isGoneWithShare(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { path, serverRevId, conflict } = entry;
  if (path === null || serverRevId !== null || conflict || !isElsewhere(engine, entry)) return false;
  return (await engine.vault.fs.stat(path)) === null;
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

async function isTakenIn(
  engine: EngineInternals,
  received: FileRevision,
  { path, bytes, meta }: IncomingRevision,
): Promise<boolean> {
  const { manifest, remote } = engine;
  if (bytes === null || !remote.followsNotes(path)) return true;
  // Beside a private note, others' files would become a part of it.
  const isNew = (manifest.get(meta.file)?.path ?? null) === null;
  return !(isNew && (await isSecretHere(engine, path))) && remote.takesIn(path, bytes, received);
}

/** Names what this device can't take now, and goes on without it. The next connection brings it again, or some minutes. */
function passOver(engine: EngineInternals, item: WaitingRevision, problem: string): void {
  const known = knownAs(engine, item);
  engine.setAside.skip(known, problem, item.file);
  const isLasting = problem === DISK_FULL || problem === "not-beside-its-notes";
  engine.fetchLater(known.path, isLasting ? LASTING_MS : PASSED_OVER_MS);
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

/** What nobody but this device has to tell: conflicts that are over, and files that were deleted elsewhere. */
export function nextSettlement(engine: EngineInternals): Work | null {
  const { handedOver, worklist, incoming, missing, manifest, resting, line } = engine;
  const isFree = (file: string) =>
    !incoming.concerns(null, file) && !missing.has(file) && !manifest.outgoing(file) && !resting.has(file);
  for (const file of worklist.agreed) if (isFree(file)) return settle(engine, file, settleAgreement);
  const review = nextValueReview(engine, isFree);
  if (review) return review;
  if (line !== "live") return null;
  for (const file of worklist.homeless) {
    // Where it lives now, a share tells.
    if (isFree(file) && !handedOver.has(file) && !isSetAside(engine, file)) return settle(engine, file, settleLost);
  }
  return nextUnfinishedReport(engine);
}

/** Whether something came of a file that this device can't use: then nobody has deleted it. */
function isSetAside({ addressing, manifest, setAside }: EngineInternals, file: string): boolean {
  const path = addressing === "by-file" ? manifest.get(file)?.path : null;
  return setAside.skippedFiles().includes(file) || (path != null && setAside.has(path));
}

/** Another device may have moved it into a shared folder, where what was written here joins it. */
async function settleLost(engine: EngineInternals, entry: ManifestEntry): Promise<ApplyResult> {
  return settleHomeless(engine, entry, await joinInShare(engine, entry));
}

function settle(engine: EngineInternals, file: string, work: typeof settleAgreement): Work {
  return async () => {
    const result: ApplyResult | null = await engine.guard(file, () => work(engine, engine.manifest.get(file)!));
    if (result?.kind === "retry") engine.lookNow(result.look);
  };
}
