import type { AgreedBefore, ApplyResult, IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry, ServerHead } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { leaveReports } from "../conflicts/report-file";
import { newsOf } from "../safety/file-state";
import { isNewer, NOWHERE, neverSent } from "../safety/manifest-entry";
import { applyByFile, CARRIED_REVISION, settleNamesake } from "./apply-by-file";
import { Arrival } from "./arrival";
import { comesAfter } from "./comes-after";
import { isFromBefore } from "./decide";
import { freePathBeside } from "./free-path";
import { isOtherFile, isSuccessor, noteIdIn, wasSharedAt } from "./note-identity";
import { publishHere } from "./private-note";
import { joinWithTwin } from "./twin";

/**
 * The one road of files that come from elsewhere. What a revision says of a file's place and of its content is compared
 * with this device apart, and only revisions of one file with each other.
 */
export async function applyRevision(context: RemoteApplyContext, revision: IncomingRevision): Promise<ApplyResult> {
  const { manifest } = context;
  if (context.addressing === "by-file") return applyByFile(context, revision);
  const { path, revId, bytes, isAnswer = false } = revision;
  const head = manifest.head(path);
  // One whose file went to a shared folder from here may have to come back.
  const isKnown = head?.revId === revId && (head.file === null) === (bytes === null);
  if (head && (isKnown || (!isAnswer && !isNewer(revId, head.revId)))) return { kind: "ignored" };
  const last = head?.file ? manifest.get(head.file) : undefined;
  /** The file that the server had there until now, as far as this device knows. */
  const before = last?.serverPath === path ? last : undefined;
  // The server was set back. The file goes up again in place of what that still has.
  if (before?.mustSend && isAnswer && !before.conflict && isFromBefore(revision, before)) {
    const lost = { revId: before.serverRevId!, present: revId };
    await manifest.write({ files: new Map([[before.file, { ...before, lost }]]) });
    return { kind: "applied" };
  }
  return newsOf(revision) === "text" ? applyText(context, revision, before) : applyAbsence(context, revision, before);
}

/** The server has a file no more at this path. */
async function applyAbsence(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  before: ManifestEntry | undefined,
): Promise<ApplyResult> {
  const { manifest } = context;
  const { path, meta } = revision;
  const heads = new Map([[path, headOf(revision)]]);
  // What lives on in a shared folder is another device's to tell, or this one's once it is no longer shared.
  const left = meta.moved ? (before ?? (await lastPlaceOf(context, revision))) : undefined;
  if (left?.file === meta.file) return leaveToShare(context, left, heads);
  if (before && !(await comesAfter(context, revision, manifest.head(path)!.revId))) {
    await manifest.write({ files: await stays(context, before), heads });
    return { kind: "applied" };
  }
  const isDeleted = newsOf(revision) !== "left" && before?.file === meta.file;
  if (isDeleted) return new Arrival(context, revision, before, { heads }).run();
  await manifest.write({ files: leftBehind(context, before), heads });
  return { kind: "applied" };
}

/**
 * The file as this device still has it elsewhere in a shared folder, if it was moved to this path, and had gone to the share
 * before this device heard of either.
 */
async function lastPlaceOf(
  context: RemoteApplyContext,
  revision: IncomingRevision,
): Promise<ManifestEntry | undefined> {
  const known = context.manifest.get(revision.meta.file);
  if (known?.path == null || known.serverRevId === null || !context.isShared?.(known.path)) return undefined;
  const lineage = await context.lineageOf(revision);
  return lineage.some(({ revId }) => revId === known.serverRevId) ? known : undefined;
}

async function leaveToShare(
  context: RemoteApplyContext,
  entry: ManifestEntry,
  heads: ReadonlyMap<string, ServerHead>,
): Promise<ApplyResult> {
  const outdated = await publishHere(context, entry);
  if (outdated) return outdated;
  // The share has the file now, and with it whatever its versions were about.
  await leaveReports(context, entry);
  // Where it still lies outside, the share is yet to bring it from there, and finds it by its number.
  const isToFollow = entry.path !== null && heads.has(entry.path) && !context.isShared?.(entry.path);
  const left = isToFollow && entry.noteId !== null ? neverSent(entry) : null;
  await context.manifest.write({ files: new Map([[entry.file, left]]), heads });
  return { kind: "applied" };
}

async function applyText(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  before: ManifestEntry | undefined,
): Promise<ApplyResult> {
  const { manifest } = context;
  const { path, meta } = revision;
  const heads = new Map([[path, headOf(revision)]]);
  const displaced = before?.file === meta.file ? undefined : before;
  if (displaced && !(await comesAfter(context, revision, manifest.head(path)!.revId)))
    return applyBeside(context, revision, displaced);
  const joined = await joinWithTwin(context, revision);
  if (joined === "wait") return { kind: "retry", look: [path] };
  if (joined) return applyText(context, { ...revision, agreedBefore: joined }, before);
  const known = manifest.get(meta.file);
  if (known && (isOfOtherShare(context, known, path) || (await isSuccessor(context, known, revision)))) {
    // Not one that a shared folder may have given to a file of this name.
    const file = context.createNumber(known.path!, known.noteId);
    await manifest.write({
      files: new Map([[known.file, null] as const, [file, neverSent({ ...known, file })] as const]),
    });
    return applyText(context, revision, displaced);
  }
  if (known) {
    // It comes from a shared folder, and may have been moved here since.
    const place = known.serverRevId === null && known.serverPath === null ? revision.agreedBefore?.place : undefined;
    const entry = place === undefined ? known : { ...known, serverPath: place };
    const isBack = await isBackWhereItWas(context, revision, entry);
    const besides = { files: leftBehind(context, displaced), heads, ...(isBack && { place: entry.path! }) };
    return new Arrival(context, revision, entry, besides).run();
  }
  if (displaced?.path === path && syncedFileKind(path) === "conflict-report") {
    // Both are reports about one file. This one may tell of a version that somebody is still to choose.
    const files = new Map([[displaced.file, null]]);
    return new Arrival(context, revision, { ...displaced, file: meta.file }, { files, heads }).run();
  }
  const moved = movedIntoShare(context, revision);
  if (moved) {
    // The server still has it where it was, and is told that it went from there.
    const files = new Map(leftBehind(context, displaced)).set(moved.file, { ...moved, ...NOWHERE });
    return new Arrival(context, revision, { ...neverSent(moved), file: meta.file }, { files, heads }).run();
  }
  const unsent = manifest.at(path);
  // One whose conflict is about a file of the server isn't another one besides.
  const isUnknownThere = unsent?.serverRevId === null && unsent.serverPath === null;
  // A folder that is shared no longer had it there.
  const isKnownThere = wasSharedAt(path, revision.agreedBefore);
  const isTheSame = isUnknownThere && (isKnownThere || !(await isOtherFile(context, unsent, revision)));
  if (!isTheSame)
    return new Arrival(context, revision, undefined, { files: leftBehind(context, displaced), heads }).run();
  // Both had the file before they met, and the server's number holds.
  const files = new Map(leftBehind(context, displaced)).set(unsent.file, null);
  return new Arrival(context, revision, { ...unsent, file: meta.file }, { files, heads }).run();
}

/**
 * The note at a path, if somebody has moved it there while the folder was still shared: its share gave it a new number.
 * Under that, another device may bring it to the vault before this one has said that it went there.
 */
function movedIntoShare(context: RemoteApplyContext, { path, bytes, meta }: IncomingRevision): ManifestEntry | null {
  const there = context.manifest.at(path);
  if (!there || there.noteId === null || there.conflict || there.applying) return null;
  const isFromElsewhere = there.serverRevId !== null && there.serverPath !== null && there.serverPath !== path;
  const isSame = isFromElsewhere && bytes !== null && noteIdIn(path, bytes) === there.noteId;
  // On the other device, something else may have had its number in the vault.
  const isFromShare = [meta.file, there.file].some((file) => context.isInShareAs?.(path, file) === true);
  return isSame && isFromShare ? there : null;
}

/**
 * The server has a file at a path where this device has accepted another one later. That stays, and goes up again. The file
 * may still have news, and gets another name for everybody.
 */
async function applyBeside(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  present: ManifestEntry,
): Promise<ApplyResult> {
  const { manifest } = context;
  const { path, revId, meta } = revision;
  const known = manifest.get(meta.file);
  const files = await stays(context, present);
  if (isFromBefore(revision, present)) {
    // Whoever replaced it here knew of its deletion, or of its new place.
    await manifest.write({ files, heads: new Map([[path, { path, revId, file: known ? meta.file : null }]]) });
    return { kind: "applied" };
  }
  const place = present.path === path ? (known?.path ?? freePathBeside(manifest, path)) : path;
  return new Arrival(context, revision, known, { files, heads: new Map([[path, headOf(revision)]]), place }).run();
}

/**
 * Whether the server has a file at a place from which it went, as this device has accepted, and nobody brought it back there.
 * Its name here holds, and goes up again.
 */
async function isBackWhereItWas(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  { path: here, serverPath, serverRevId }: ManifestEntry,
): Promise<boolean> {
  const head = context.manifest.head(revision.path);
  if (here === null || serverRevId === null || serverPath === null || serverPath === revision.path) return false;
  return head?.file === null && !(await comesAfter(context, revision, head.revId));
}

/**
 * Whether two shared folders that the vault has again had a file at each of these places under one number, which they make of
 * a new file's name.
 */
function isOfOtherShare(context: RemoteApplyContext, { file, path: here }: ManifestEntry, path: string): boolean {
  const isThere = (place: string) => context.isInShareAs?.(place, file) === true;
  return here !== null && here !== path && isThere(here) && isThere(path);
}

/** A file whose own revision never came: it was deleted, and its place taken by another. */
export async function settleHomeless(
  context: RemoteApplyContext,
  entry: ManifestEntry,
  agreedBefore: AgreedBefore | null = null,
): Promise<ApplyResult> {
  const { file, path, serverRevId } = entry;
  if (context.addressing === "by-file" && serverRevId !== CARRIED_REVISION) return settleNamesake(context, entry);
  // One that its owner's vault has elsewhere was moved there, unless that has the whole folder again.
  if (entry.mayBeLost && (context.isReadOnly?.() || !context.livesElsewhere?.(file, entry, entry.inode))) {
    await context.manifest.write({ files: await stays(context, entry) });
    return { kind: "applied" };
  }
  const deletion = deletionOf(file, { path: path ?? "", revId: serverRevId!, parentRevId: serverRevId });
  return new Arrival(context, { ...deletion, ...(agreedBefore && { agreedBefore }) }, entry, {}).run();
}

/** A file's deletion that the server didn't bring by itself. */
export function deletionOf(
  file: string,
  revision: Pick<IncomingRevision, "path" | "revId" | "parentRevId">,
): IncomingRevision {
  const meta = { contentHash: "", size: 0, compression: "identity", createdAt: 0, file } as const;
  return { ...revision, meta, bytes: null };
}

/**
 * Its own revision tells where it lives now. If none comes, it was deleted. A shared folder may have brought it where it lies,
 * and has left it to the vault since: then nobody else has told the server.
 */
function leftBehind(
  context: RemoteApplyContext,
  entry: ManifestEntry | undefined,
): ReadonlyMap<string, ManifestEntry | null> {
  if (!entry) return new Map();
  const { file, path, serverPath } = entry;
  const isMoved = path !== null && path !== serverPath && !context.isShared?.(path);
  const isFromShare = isMoved && context.isInShareAs?.(path, file) === true;
  return new Map([[file, isFromShare ? neverSent(entry) : { ...entry, serverPath: null }]]);
}

/** The server has lost it, or something else in its place. It goes up again as if it had never been sent. */
async function stays(
  context: RemoteApplyContext,
  entry: ManifestEntry,
): Promise<ReadonlyMap<string, ManifestEntry | null>> {
  if (entry.path !== null) return new Map([[entry.file, neverSent(entry)]]);
  await leaveReports(context, entry);
  return new Map([[entry.file, null]]);
}

function headOf(revision: IncomingRevision): ServerHead {
  const { path, revId, meta } = revision;
  const news = newsOf(revision);
  return { path, revId, file: news === "text" ? meta.file : null, ...(news === "deleted" && { isDeleted: true }) };
}
