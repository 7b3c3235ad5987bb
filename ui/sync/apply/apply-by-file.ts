import { isMarkdownPath } from "../../../shared/fs/paths";
import { hashOf, sha256Hex } from "../../../shared/json/digest";
import type { ApplyResult, IncomingRevision, PresentEntry, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry, ManifestStore, ServerHead, SyncRecordsChange } from "../../records/sync/manifest";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { leaveReports } from "../conflicts/report-file";
import { newsOf } from "../safety/file-state";
import { isNewer, neverSent, newManifestEntry } from "../safety/manifest-entry";
import { Arrival } from "./arrival";
import { placeBesideNote } from "./beside-notes";
import { freePathBeside } from "./free-path";
import { nameAfterMaker } from "./namesakes";
import { isOtherFile, noteIdIn } from "./note-identity";
import { canBeMarked, isSecretHere, isTakenBack, keepsItsName } from "./secrecy";

/**
 * Stands for the last revision of a file under a share's former key. Every one under the new key came after it; if there
 * is none, the file was deleted.
 */
export const CARRIED_REVISION = "0-carried_revision";

/**
 * Takes in a revision from a shared folder, where each file has an address of its own on the server. There a move is one
 * more revision of the file, and nobody but its members keeps two files from having one path.
 */
export async function applyByFile(context: RemoteApplyContext, revision: IncomingRevision): Promise<ApplyResult> {
  const { manifest } = context;
  const { revId, meta, isAnswer = false } = revision;
  const { file } = meta;
  const known = manifest.get(file);
  const last = known?.conflict?.remoteRevId ?? known?.serverRevId ?? manifest.head(file)?.revId ?? null;
  // The server was set back, and the file goes up again in place of what that still has. Or another revision has come since
  // it answered: then the next answer brings that one.
  if (known?.serverRevId && isAnswer && !known.conflict && !isNewer(revId, known.serverRevId)) {
    const lost = { revId: known.serverRevId, present: revId };
    await manifest.write({ files: new Map([[file, { ...known, lost }]]) });
    return { kind: "applied" };
  }
  if (revId === last || (last !== null && !isAnswer && !isNewer(revId, last))) return { kind: "ignored" };
  switch (newsOf(revision)) {
    case "text":
      return known && isOtherInVault(context, revision, known)
        ? partFromPrivate(context, revision, known)
        : applyText(context, revision, known);
    case "made-private":
      return known ? applyWithdrawal(context, revision, known) : applyDeletion(context, revision, known);
    default:
      return applyDeletion(context, revision, known);
  }
}

/** Whether the others had the file, too, as far as this device knows. */
function isOfOthers({ serverRevId, conflict }: ManifestEntry): boolean {
  return serverRevId !== null || conflict !== null;
}

/** Its owner has taken the file back. Whoever has it keeps it. */
async function applyWithdrawal(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  known: ManifestEntry,
): Promise<ApplyResult> {
  if (isOfOthers(known) || cameWithVault(context, known, revision)) {
    const { path } = known;
    if (path === null) return applyDeletion(context, revision, known);
    // Wherever it was moved, only the storage tells that it is the same.
    if (await isTextUnseen(context, known)) return { kind: "retry", look: [path, ""] };
    if (known.conflict || !(await context.isSuccessor?.(known))) return keepWithdrawn(context, known, revision);
  }
  // Under its number, a file that was made here meanwhile would replace what its owner keeps to themselves.
  await context.manifest.write({ heads: deletedHead(revision) });
  await renumber(context.manifest, isOfOthers(known) ? neverSent(known) : known, revision.path);
  return { kind: "applied" };
}

/**
 * Whether a new file has its number from the owner's vault: there, it had followed another device into this folder before the
 * application started. It is the very file that was taken back, and not one that was made here.
 */
function cameWithVault(
  { mayWithdraw }: RemoteApplyContext,
  { file, path }: ManifestEntry,
  revision: IncomingRevision,
): boolean {
  return mayWithdraw?.() === true && path !== null && ![path, revision.path].some((at) => isNumberOfPath(file, at));
}

/**
 * Whether a note's place has another text than this device knows. The note may have been moved on or deleted, with a new file in
 * its place: the next look tells which of them is which.
 */
async function isTextUnseen({ vault }: RemoteApplyContext, { path, contentHash }: ManifestEntry): Promise<boolean> {
  const bytes = isMarkdownPath(path!) ? await readOrNull(vault.fs, path!) : null;
  return bytes !== null && (await hashOf(bytes)) !== contentHash;
}

async function applyDeletion(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  known: ManifestEntry | undefined,
): Promise<ApplyResult> {
  const { manifest } = context;
  const { path, meta, parentRevId } = revision;
  const { file } = meta;
  const heads = deletedHead(revision);
  if (known && isOfOthers(known)) {
    return new Arrival(context, { ...revision, path: known.serverPath ?? path }, known, { heads }).run();
  }
  const kept = manifest.at(path);
  // What the owner has moved out of the folder isn't in its trash, but elsewhere in their vault. Whatever else is here by
  // that name is a new file.
  const isMovedOut = kept?.noteId === null && meta.size === 0 && context.isHeldElsewhere?.(file, kept) === true;
  const isKnown = kept?.contentHash === meta.contentHash || isMovedOut;
  const isSame = kept && isKnown && kept.size > 0 && parentRevId !== null;
  if (!isSame || kept.serverRevId !== null || kept.conflict || kept.applying) {
    await manifest.write({ heads });
    return { kind: "applied" };
  }
  // The folder is an old copy, of which this device knows nothing more. Nobody has made the file anew.
  if (!isMovedOut && context.asksAboutLeftovers?.()) {
    const leftover = { revId: CARRIED_REVISION, contentHash: kept.contentHash! };
    await manifest.write({ files: new Map([[kept.file, { ...kept, leftover }]]), heads });
    return { kind: "applied" };
  }
  const agreed = { serverPath: path, serverRevId: parentRevId, baseHash: kept.contentHash };
  const files = new Map([[kept.file, null]]);
  return new Arrival(context, revision, { ...kept, ...agreed, file }, { files, heads }).run();
}

function deletedHead({ revId, meta: { file, withdrawn } }: IncomingRevision): ReadonlyMap<string, ServerHead> {
  return new Map([[file, { path: file, revId, file: null, ...(withdrawn && { isWithdrawn: true }) }]]);
}

/**
 * Whether a note comes under the number of a file that the vault knows by another one. A new file without an id goes under the
 * number of the note in whose place it is, until the vault has given it its own.
 */
function isOtherInVault(
  context: RemoteApplyContext,
  { path, bytes }: IncomingRevision,
  known: ManifestEntry,
): known is PresentEntry {
  if (known.path === null || known.path === path || known.noteId !== null || !isTakenBack(context, known)) return false;
  return noteIdIn(path, bytes!) !== null && context.isOtherInVault?.(known.path, known.file) === true;
}

/** The owner lets others see a note again. What is private here and had its number is no part of it, and stays private. */
async function partFromPrivate(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  known: PresentEntry,
): Promise<ApplyResult> {
  if (!(await isSecretHere(context, known.path))) return applyText(context, revision, known);
  const own = { ...neverSent(known), isWithdrawn: undefined, mustSend: undefined };
  await renumber(context.manifest, own, known.path);
  return applyText(context, revision, undefined);
}

async function applyText(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  known: ManifestEntry | undefined,
): Promise<ApplyResult> {
  const { manifest } = context;
  const { path, meta } = revision;
  const { file } = meta;
  const bytes = revision.bytes!;
  if (known?.keptApart && known.path !== null && (await isSecretHere(context, known.path))) {
    return { kind: "ignored" };
  }
  const noteId = noteIdIn(path, bytes);
  const wanted = placeBesideNote(context, path) ?? path;
  const unsent = await asUnsent(context, manifest.at(wanted), noteId, file);
  const isUnknownThere =
    unsent?.serverRevId === null && unsent.serverPath === null && !(await isAskedAbout(context, unsent, revision));
  // What somebody keeps private is another file, unless its owner has published it on another device.
  const hasItsNumber = unsent?.file === file && !isNumberOfPath(file, path);
  // What couldn't leave may have changed here since the owner's devices agreed on it, as the vault knows.
  const { theirs = "unknown" } = revision.agreedBefore ?? {};
  const mayHaveStayed = unsent?.mark === "secret" || isLeftHere(context, unsent);
  const isAsAgreed = mayHaveStayed && noteId === null && revision.isOwn === true && theirs !== "unknown";
  const isSameFile = hasItsNumber || isAsAgreed || unsent?.contentHash === meta.contentHash;
  const isPublished = noteId === null ? revision.isOwn && isSameFile : unsent?.noteId === noteId;
  const isPrivate = async () => !isPublished && keepsItsName(context, unsent!);
  const isKept = isUnknownThere && (await isPrivate());
  const isUnsent = known?.serverRevId === null && !known.conflict && !known.applying;
  // It is the very file that was synced before, and may have been moved here since.
  const place = isUnsent ? revision.agreedBefore?.place : undefined;
  const isSame = isAsAgreed || (place !== undefined && known === unsent);
  // Without a word, only its number tells that it isn't the one that comes, and that others may have it as it was.
  const isEmptied = unsent?.size === 0 && meta.size > 0 && unsent.file !== file && !isNumberOfPath(unsent.file, path);
  const isNamesake = async () => isEmptied || isOtherFile(context, unsent!, revision);
  const isOther = isKept || (isUnknownThere && !isSame && (await isNamesake()));
  const isByChance = place === undefined ? isOther || known?.path !== wanted : isKept && known === unsent;
  // A note that the vault has brought here first is that very one, wherever it lies by now.
  const isVeryNote = known != null && known.noteId !== null && known.noteId === noteId;
  // So is what an older copy of the folder has at its former place.
  const isOlder = context.asksAboutLeftovers?.() === true && meta.size > 0 && known?.contentHash === meta.contentHash;
  if (isUnsent && isByChance && !isVeryNote && !isOlder) {
    // Somebody else made a file there first, and this one has had its number by chance.
    await renumber(manifest, known, path);
    return applyByFile(context, revision);
  }
  const look = isOther && !isKept && place === undefined ? await nameAfterMaker(context, unsent, revision) : null;
  if (look) return { kind: "retry", look };
  const files = displacedBy(manifest, revision);
  const given = isUnknownThere && !isOther ? withTheirs(revision, unsent) : revision;
  if (known) {
    const entry = place === undefined ? known : { ...known, serverPath: place };
    return new Arrival(context, given, entry, { files }).run();
  }
  if (!isUnknownThere || isOther) return new Arrival(context, revision, undefined, { files }).run();
  const adopted = new Map(files).set(unsent.file, null);
  return new Arrival(context, given, { ...unsent, file }, { files: adopted }).run();
}

/** Whether a file may not go to the others, or the vault had it until now: after a start, nobody has tried to send it yet. */
export function isLeftHere(context: RemoteApplyContext, entry: ManifestEntry | undefined): boolean {
  // A note that is withheld may well be a private one, which is another than what comes to its place.
  if (!entry || !canBeMarked(entry.path!)) return false;
  const isOfVault = () => entry.size > 0 && context.isOtherInVault?.(entry.path!, "") === true;
  return context.withheld?.has(entry.file) === true || isOfVault();
}

/**
 * Whether somebody is to choose what becomes of a file here, as they still are when another one comes to its place. A
 * file that was deleted there, and is back, comes under a new number.
 */
async function isAskedAbout(
  context: RemoteApplyContext,
  entry: ManifestEntry,
  revision: IncomingRevision,
): Promise<boolean> {
  const { conflict } = entry;
  return conflict !== null && (conflict.remote !== null || (await isOtherFile(context, entry, revision)));
}

/**
 * A note that was taken back may come again under another number, as its owner has it on another device. On theirs, one that
 * isn't private here is that note, as if it had never been sent.
 */
async function asUnsent(
  context: RemoteApplyContext,
  there: ManifestEntry | undefined,
  noteId: string | null,
  file: string,
): Promise<ManifestEntry | undefined> {
  const isSame = there !== undefined && there.file !== file && noteId !== null && there.noteId === noteId;
  if (!isSame || !isTakenBack(context, there) || there.conflict || !context.mayWithdraw?.()) return there;
  if (await isSecretHere(context, there.path!)) return there;
  const { serverPath, serverRevId, baseBytesRef, baseHash } = newManifestEntry(there.file);
  const unsent = { serverPath, serverRevId, baseBytesRef, baseHash, isWithdrawn: undefined, mustSend: undefined };
  return { ...there, ...unsent };
}

/** Another file has the number of one that nobody else knows yet. */
async function renumber(manifest: ManifestStore, entry: ManifestEntry, path: string): Promise<void> {
  const file = freeNumber(manifest, path);
  await manifest.write({ files: new Map([[entry.file, null] as const, [file, { ...entry, file }] as const]) });
}

/** Its owner has taken the file back. Whoever has it keeps it as it is, for themselves. */
async function keepWithdrawn(
  context: RemoteApplyContext,
  { conflict, settles, mustSend: _, applying: __, keptApart: ___, ...entry }: ManifestEntry,
  revision: IncomingRevision,
): Promise<ApplyResult> {
  const { manifest, mayWithdraw } = context;
  const { file, serverRevId } = entry;
  const { revId, parentRevId } = revision;
  await leaveReports(context, { conflict, settles });
  // Other devices of the owner are to find out why, and when it may go again.
  const isOwners = mayWithdraw?.() === true;
  const isMarked = isOwners && entry.path !== null && canBeMarked(entry.path);
  const isNote = isOwners && entry.path !== null && isMarkdownPath(entry.path);
  const isOutdated = parentRevId !== null && serverRevId !== null && isNewer(parentRevId, serverRevId);
  const withdrawn: Partial<ManifestEntry> = {
    isWithdrawn: true,
    ...(isOutdated && { isOutdated }),
    mustSend: isOwners || undefined,
    ...(isMarked && { mark: "secret" }),
    ...(isNote && { doubt: "hidden" }),
  };
  await manifest.write({
    files: new Map([[file, { ...entry, serverRevId: revId, conflict: null, ...withdrawn }]]),
    heads: deletedHead(revision),
  });
  return { kind: "applied" };
}

/** Of a note whose version here isn't for the others, theirs counts. This one goes into its History. */
function withTheirs(revision: IncomingRevision, { isOwn, contentHash }: ManifestEntry): IncomingRevision {
  if (!isOwn || contentHash === null || contentHash === revision.meta.contentHash) return revision;
  return { ...revision, agreedBefore: { contentHash, bytes: null, theirs: "later" } };
}

/**
 * A number for a new file at this path. Two devices on which it appears at the same time give it the same one, and so
 * find that it is one file.
 */
export function freeNumber(manifest: ManifestStore, path: string): string {
  for (let attempt = 1; ; attempt += 1) {
    const number = numberOfPath(path, attempt);
    if (!manifest.get(number) && !manifest.head(number)) return number;
  }
}

function numberOfPath(path: string, attempt: number): string {
  return sha256Hex(`${attempt} ${path}`).slice(0, 32);
}

/** Whether a file may have a number only since it appeared at this path: any other file there would have got the same one. */
export function isNumberOfPath(file: string, path: string): boolean {
  return [1, 2, 3].some((attempt) => numberOfPath(path, attempt) === file);
}

/** Another file has the path there. Once everything has come, it is clear which of them keeps it. */
function displacedBy(
  manifest: ManifestStore,
  { path, meta }: IncomingRevision,
): NonNullable<SyncRecordsChange["files"]> {
  const other = manifest.get(manifest.head(path)?.file ?? "");
  // What was deleted here needs no place.
  const isDisplaced = other && other.file !== meta.file && other.serverPath === path && other.path !== null;
  return isDisplaced ? new Map([[other.file, { ...other, serverPath: null }]]) : new Map();
}

/** Two files have one path there. The one that gave way here is given another name for everybody. */
export async function settleNamesake(context: RemoteApplyContext, entry: ManifestEntry): Promise<ApplyResult> {
  const { manifest } = context;
  const { file, path } = entry;
  const other = path === null ? undefined : manifest.get(manifest.head(path)?.file ?? "");
  // Nobody takes in a deletion either that names a file which no share carries.
  const place = path ?? freePathBeside(manifest, "deleted.md");
  let settled: Partial<ManifestEntry> = { serverPath: place, mustSend: true };
  if (path !== null && other && other.file !== file && (await keepsItsName(context, other))) {
    // What is private here gets its name from others. These may keep this file private in turn, and then both would
    // insist on the name for ever. Whoever shares the folder takes theirs back, which leaves the name free.
    const givesWay = !context.mayWithdraw?.() && file > other.file;
    settled = givesWay
      ? { ...settled, serverPath: freePathBeside(manifest, path), staysAt: path }
      : { serverPath: path };
  }
  await manifest.write({ files: new Map([[file, { ...entry, ...settled }]]) });
  return { kind: "applied" };
}
