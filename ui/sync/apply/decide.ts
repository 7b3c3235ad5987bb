import { mayBeSetBack } from "../../../shared/account/revision-names";
import { alreadyExistsError, fileChangedError } from "../../../shared/fs/errors";
import { hashOf } from "../../../shared/json/digest";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { AgreedBefore, IncomingRevision, RemoteApplyContext, RevisionAncestor } from "../../records/sync/apply";
import { type EditedVersion, reviewTokenOf } from "../../records/sync/conflict-resolution";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import type { MergeAncestor, RemoteChangeDecision } from "../../records/sync/remote-change";
import { sidecarKindOf } from "../../vault/fs/classification";
import { classifyRemoteChange } from "../merge/classify-remote-change";
import { keptBytes } from "../safety/kept-bytes";
import { agreedAt, isNewer } from "../safety/manifest-entry";
import { isAfter } from "../safety/payload";
import type { LocalContent } from "./local-files";
import { areOtherNotes, goesOnFrom, isFromShare, isSameButForIdentity, noteIdIn, sinceDeletion } from "./note-identity";
import { isHiddenNote, withMark, withoutMark } from "./private-note";
import { isSecretHere } from "./secrecy";

/** What somebody chose for a file in conflict, with the sections of its report that this settles. */
export interface Choice {
  readonly version: "local" | "incoming" | EditedVersion;
  readonly settles: NonNullable<ManifestEntry["settles"]>;
  /** Of the local version that they saw. */
  readonly reviewToken?: string;
}

/** A revision, and the file of which it is as it lies here. */
export interface Versions {
  readonly context: RemoteApplyContext;
  readonly revision: IncomingRevision;
  readonly entry: ManifestEntry | undefined;
  readonly choice: Choice | undefined;
  /** Null if it isn't here. */
  readonly local: LocalContent | null;
}

type Rule = (versions: Versions) => RemoteChangeDecision | null | Promise<RemoteChangeDecision | null>;

/** In this order. Each knows which text counts, or leaves it to the next one. */
const RULES: readonly Rule[] = [
  chosenHere,
  chosenElsewhere,
  wasSetBack,
  deletedByReader,
  keptPrivate,
  stillAskedAbout,
  sameFilm,
  deletedHere,
  agreedElsewhere,
  privateSinceAgreed,
  begunTwice,
];

/** What the file is to hold. Where no rule knows that, both versions are joined, or somebody is asked. */
export async function decide(versions: Versions): Promise<RemoteChangeDecision> {
  for (const rule of RULES) {
    const decision = rule(versions);
    const known = decision && (await decision);
    if (known) return known;
  }
  return join(versions);
}

const THEIRS = { kind: "remote", unchanged: false } as const;

function ours(local: LocalContent | null): RemoteChangeDecision {
  return { kind: "local", bytes: local?.bytes ?? null };
}

function chosenHere({ choice, local }: Versions): RemoteChangeDecision | null {
  if (!choice) return null;
  const { version, reviewToken } = choice;
  if (version === "local") return ours(local);
  if (typeof version === "object") {
    if (local?.hash !== version.localHash) throw fileChangedError();
    return { kind: "merged", bytes: version.bytes };
  }
  const isSeen = reviewToken === undefined || reviewToken === reviewTokenOf(local?.onDisk.sha256 ?? null);
  if (!isSeen) throw fileChangedError();
  return THEIRS;
}

/** Between the very versions that are at stake here. */
function chosenElsewhere({ revision, entry, local }: Versions): RemoteChangeDecision | null {
  const conflict = entry?.conflict;
  if (!conflict || !revision.meta.settles?.includes(conflict.conflictId)) return null;
  return (local?.hash ?? null) === conflict.localHash ? THEIRS : null;
}

/** The server's records were set back, and this is what they still have. */
function wasSetBack(versions: Versions): RemoteChangeDecision | null {
  return versions.local && isSetBack(versions) ? ours(versions.local) : null;
}

/** Nobody else is to hear of what a reader has deleted here, least of all by a question. */
function deletedByReader({ entry, local }: Versions): RemoteChangeDecision | null {
  return !local && entry?.isOwn ? THEIRS : null;
}

/** What the others had of a private note is no longer the same note. */
async function keptPrivate({ context, revision, entry, local }: Versions): Promise<RemoteChangeDecision | null> {
  return local && !revision.bytes && (await isSecretHere(context, entry!.path!)) ? ours(local) : null;
}

/** Somebody is still to be asked about a value that they gave it here. */
function stillAskedAbout({ revision, entry, local }: Versions): RemoteChangeDecision | null {
  if (!local || revision.bytes || !entry?.clashes || entry.conflict) return null;
  return { kind: "conflict", conflictKind: "delete-conflict", reason: "edit/delete conflict" };
}

/** Nobody goes through a film byte by byte. */
function sameFilm({ revision, local }: Versions): RemoteChangeDecision | null {
  const isSame = local !== null && local.hash === incomingHashOf(revision);
  return isSame && syncedFileKind(revision.path) === "opaque" ? { kind: "remote", unchanged: true } : null;
}

/** The deletion goes after the file, which only has another place there. */
async function deletedHere(versions: Versions): Promise<RemoteChangeDecision | null> {
  const { context, revision, entry } = versions;
  if (entry?.path !== null || entry.staysAt === null || entry.serverRevId === null) return null;
  // Nobody has: it went into a shared folder, and another device has moved it on from there. Whoever moved it from where both had
  // it hadn't heard of the folder, and it goes there from its new place, too.
  const wasGiven = entry.serverPath === null && context.wasGivenToShare?.(entry.file) === true;
  if (wasGiven && !(await goesOnFrom(context, revision, entry.serverRevId))) return THEIRS;
  return incomingHashOf(revision) === entry.baseHash || isSetBack(versions) ? ours(null) : null;
}

/** Another device has brought the file here from where both had it, perhaps without what either has changed since. */
async function agreedElsewhere(versions: Versions): Promise<RemoteChangeDecision | null> {
  const { context, revision, local } = versions;
  const { path } = revision;
  const agreed = agreedBefore(versions);
  const isGone = agreed?.isGone === true && !local;
  // Something lies there that nobody has seen yet.
  if (isGone && !context.manifest.at(path) && (await context.vault.fs.stat(path))) throw alreadyExistsError();
  if (agreed?.theirs === "earlier" && (local || isGone)) return ours(local);
  const base = baseBefore(versions);
  return base && local?.hash === base.contentHash ? THEIRS : null;
}

/** A private note takes the words that others have changed since both agreed on it. It stays as private as it is. */
async function privateSinceAgreed(versions: Versions): Promise<RemoteChangeDecision | null> {
  const { context, revision, local } = versions;
  const { path, bytes: incoming } = revision;
  const agreed = agreedBefore(versions);
  if (!local || !incoming || agreed?.theirs !== "later" || !agreed.bytes || baseBefore(versions)) return null;
  // A locked note has no words to take.
  const ours = withoutMark(local.bytes);
  if (isHiddenNote(path, ours) || isHiddenNote(path, incoming)) return null;
  const ancestor = { kind: "known", bytes: withoutMark(agreed.bytes) } as const;
  const decision = await classifyRemoteChange(
    { path, ancestor, local: ours, incoming, conflicted: false },
    context.handwriting,
  );
  if (decision.kind === "conflict") return null;
  if (decision.kind === "remote") return { ...decision, kind: "merged", bytes: withMark(incoming) };
  return { ...decision, bytes: withMark(decision.bytes!) };
}

/** Two devices have begun the same note, such as today's from a template. */
function begunTwice(versions: Versions): RemoteChangeDecision | null {
  const { revision, entry, local } = versions;
  const { path, bytes: incoming } = revision;
  if (!local || !incoming || entry?.serverRevId != null || entry?.conflict || baseBefore(versions)) return null;
  const isTwice = areOtherNotes(noteIdIn(path, local.bytes), noteIdIn(path, incoming));
  return isTwice && isSameButForIdentity(path, local.bytes, incoming) ? THEIRS : null;
}

async function join(versions: Versions): Promise<RemoteChangeDecision> {
  const { context, revision, entry, local } = versions;
  const { path, bytes: incoming } = revision;
  const base = baseBefore(versions);
  const isMet = entry?.serverRevId != null && entry.staysAt !== null && !base?.bytes;
  const returned = await ancestorOfReturned(versions);
  const ancestor =
    returned ?? (isMet ? await ancestorOf(versions, entry) : await ancestorElsewhere(versions, base?.bytes));
  const cameAfter = async () => {
    const accepted = entry?.serverRevId ?? null;
    // Whoever moved it here from a shared folder had the very text there that this device still has elsewhere.
    if (accepted === null && local && revision.meta.after !== undefined && isAfter(revision.meta, local.hash))
      return true;
    const whole = local && revision.parentRevId !== accepted ? await context.lineageOf(revision) : [];
    const lineage = accepted === null ? sinceDeletion(whole) : whole;
    // What the file held before both agreed on it may come again. What followed it then doesn't follow it now.
    const counts = (revId: string) => accepted === null || !isNewer(accepted, revId);
    return lineage.some(({ revId, contentHash }) => contentHash === local?.hash && counts(revId));
  };
  const unmarked = local && local.hash !== incomingHashOf(revision) ? withoutOwnMark(versions, ancestor) : null;
  const request = {
    path,
    ancestor,
    local: unmarked ?? local?.bytes ?? null,
    incoming,
    conflicted: entry?.conflict != null && !returned,
    ...(!isInDoubt(entry) && { localPrecedesIncoming: cameAfter }),
  };
  const joined = await classifyRemoteChange(request, context.handwriting);
  const once =
    joined.kind === "merged" ? await withoutLinesTakenTwice(versions, ancestor, request.local, joined.bytes) : null;
  const decision = once ? await classifyRemoteChange({ ...request, local: once }, context.handwriting) : joined;
  if (decision.kind === "conflict") {
    const isFromBase = isMet && !(local && incoming) && (await isAfterAgreed(versions, entry));
    return isFromBase && entry.baseHash !== null ? { ...decision, baseHash: entry.baseHash } : decision;
  }
  return unmarked && decision.kind !== "remote" && decision.bytes
    ? { ...decision, bytes: withMark(decision.bytes) }
    : decision;
}

/**
 * The text here without lines that both sides have from a shared folder, or from the vault since the note came out of there, if
 * they stand twice in what both became: each has put them elsewhere. Null if there are none. All others keep their order, as
 * another device may be joining the same ones.
 */
async function withoutLinesTakenTwice(
  { context, revision, entry }: Versions,
  ancestor: MergeAncestor,
  local: Uint8Array | null,
  joined: Uint8Array,
): Promise<Uint8Array | null> {
  if (!local || ancestor.kind !== "known" || !ancestor.bytes) return null;
  const shared = (await context.sharedContent?.(null, revision.meta.file)) ?? null;
  const kept = shared && entry?.baseBytesRef ? await context.revisions.getBaseBytes(entry.baseBytesRef) : null;
  const accepted = (kept?.kind === "known" && kept.bytes) || ancestor.bytes;
  const versions = [shared, accepted, ancestor.bytes, revision.bytes, local, joined];
  const texts = versions.map((bytes) => bytes && decodeUtf8(bytes));
  if (texts.includes(null)) return null;
  const [inShare = [], inVault = [], before = [], theirs = [], ours = [], both = []] = texts.map((text) =>
    text!.split("\n"),
  );
  const old = new Set(before);
  const taken = new Set([...inShare, ...inVault].filter((line) => line.trim() !== "" && !old.has(line)));
  const countIn = (lines: readonly string[], line: string) => lines.filter((one) => one === line).length;
  const isOnceInEach = (line: string) => countIn(ours, line) === 1 && countIn(theirs, line) === 1;
  const isTwice = (line: string) => taken.has(line) && isOnceInEach(line) && countIn(both, line) > 1;
  return ours.some(isTwice) ? new TextEncoder().encode(ours.filter((line) => !isTwice(line)).join("\n")) : null;
}

function incomingHashOf({ bytes, meta }: IncomingRevision): string | null {
  return bytes && meta.contentHash;
}

function agreedBefore({ revision, entry, local }: Versions): AgreedBefore | undefined {
  // What somebody is still asked about here is another version than the one that was agreed on elsewhere.
  const isApart = entry?.conflict?.remote === null && local !== null;
  return isApart || local?.hash === incomingHashOf(revision) ? undefined : revision.agreedBefore;
}

/** The same, if the revision came after that. */
function baseBefore(versions: Versions): AgreedBefore | null {
  const { context, revision, local } = versions;
  const agreed = agreedBefore(versions);
  if (agreed?.theirs !== "later") return null;
  // A private note stays so, whatever the others have of it: it takes their words, but never their whole version.
  const isPrivate = local !== null && context.addressing === "by-file" && isHiddenNote(revision.path, local.bytes);
  return isPrivate ? null : agreed;
}

/**
 * The text here without its mark, if both sides have made the note private since they agreed: a header says that once,
 * wherever either of them has it. Null for all else.
 */
function withoutOwnMark({ revision, local }: Versions, ancestor: MergeAncestor): Uint8Array | null {
  const { path, bytes: incoming } = revision;
  const isHidden = (bytes: Uint8Array | null) => bytes !== null && isHiddenNote(path, bytes);
  const wasHidden = ancestor.kind === "known" && isHidden(ancestor.bytes);
  if (wasHidden || !isHidden(local!.bytes) || !isHidden(incoming)) return null;
  const unmarked = withoutMark(local!.bytes);
  // A locked note is private without any mark.
  return isHidden(unmarked) ? null : unmarked;
}

/** The version that both sides began with. Known only if the revision came after the accepted one. */
async function ancestorOf(versions: Versions, entry: ManifestEntry): Promise<MergeAncestor> {
  const { context, revision, local } = versions;
  const { baseHash, baseBytesRef } = entry;
  const incomingHash = incomingHashOf(revision);
  if ((local?.hash ?? null) === incomingHash) return { kind: "unavailable" };
  // Whatever came in between, nothing is new in it.
  if (revision.bytes && incomingHash === baseHash) return { kind: "known", bytes: revision.bytes };
  if (!(await isAfterAgreed(versions, entry))) return { kind: "unavailable" };
  // Only what neither side still has must be read.
  if (local?.hash === baseHash) return { kind: "known", bytes: local.bytes };
  return baseBytesRef === null ? { kind: "unavailable" } : context.revisions.getBaseBytes(baseBytesRef);
}

/** Whether a revision came after the accepted one. */
async function isAfterAgreed({ context, revision }: Versions, entry: ManifestEntry): Promise<boolean> {
  if (isInDoubt(entry)) return false;
  const { serverRevId, baseHash } = entry;
  // Since then, the server has lost what both had.
  if (revision.meta.movedFrom === undefined && revision.meta.onto === serverRevId) return true;
  if (revision.parentRevId === serverRevId) return isAfter(revision.meta, baseHash);
  const lineage = isNewer(revision.revId, serverRevId) ? await context.lineageOf(revision) : null;
  const isAgreed = (one: RevisionAncestor) => one.revId === serverRevId && one.contentHash === baseHash;
  const isNamed = lineage !== null && isFromShare(revision, lineage) && isAfter(revision.meta, baseHash);
  return isNamed || lineage?.some(isAgreed) || followsLost(revision, lineage, serverRevId!);
}

/**
 * What both sides began with, of a file that was deleted on one of them and is there again: nobody needs to say any
 * more whether it stays. Null for all else.
 */
async function ancestorOfReturned({ context, revision, entry, local }: Versions): Promise<MergeAncestor | null> {
  const conflict = entry?.conflict;
  if (!conflict || !local || !revision.bytes || (conflict.localHash !== null && conflict.remote !== null)) return null;
  const { baseHash, evidenceRefs } = conflict;
  if (baseHash === undefined) return { kind: "unavailable" };
  // Mostly it comes back as it was.
  if (local.hash === baseHash) return { kind: "known", bytes: local.bytes };
  if (incomingHashOf(revision) === baseHash) return { kind: "known", bytes: revision.bytes };
  const kept = await keptBytes(context, evidenceRefs?.ancestorBytesRef);
  return kept ? { kind: "known", bytes: kept } : { kind: "unavailable" };
}

/**
 * Whether a revision came after the accepted one, although the server has lost what was between them: whoever wrote first
 * since its records were set back had a later revision, and up to then it took those of a file one after the other.
 */
function followsLost(
  { revId, parentRevId, meta }: IncomingRevision,
  lineage: readonly RevisionAncestor[] | null,
  accepted: string,
): boolean {
  const first = lineage?.at(-1) ?? { revId, parentRevId, after: meta.after };
  const { parentRevId: lost = null, after } = first;
  if (lost === null || after === undefined || !isNewer(lost, accepted)) return false;
  return !mayBeSetBack(accepted, lost) && mayBeSetBack(lost, first.revId);
}

/** The same of a file that this engine hasn't had yet. Both sides may have had it elsewhere. */
async function ancestorElsewhere(versions: Versions, agreed: Uint8Array | null | undefined): Promise<MergeAncestor> {
  const incoming = versions.local && versions.revision.bytes;
  // Somebody has gone on with it here since this device saw that it has the same.
  if (incoming && wasSame(versions, incoming)) return { kind: "known", bytes: incoming };
  const bytes = incoming && (agreed ?? (await sharedBefore(versions, incoming)));
  // Of a picture, nobody keeps what both had. It is still one file, and not two new ones of one name. In a vault, a new file
  // has the number of another device's only if a shared folder had it until now.
  const { context, revision } = versions;
  const hasNumber = context.addressing === "by-path" && context.manifest.get(revision.meta.file) !== undefined;
  const wasElsewhere = hasNumber || agreedBefore(versions) !== undefined;
  return incoming && !bytes && wasElsewhere ? { kind: "unavailable" } : { kind: "known", bytes };
}

function wasSame({ context, revision, local }: Versions, incoming: Uint8Array): boolean {
  const { path } = revision;
  const seen = context.manifest.at(path);
  if (seen?.contentHash !== incomingHashOf(revision)) return false;
  // What has its name from a note, such as a canvas, belongs to that, whatever it holds.
  if (sidecarKindOf(path) !== null) return true;
  // Without an id, it may be another file that has taken the place of that one since, unless the storage knows better.
  const [noteId, noteIdNow] = [incoming, local!.bytes].map((bytes) => noteIdIn(path, bytes));
  const isSameFile = seen.inode !== undefined && seen.inode === local!.onDisk.inode;
  return noteId === noteIdNow && (noteId !== null || isSameFile);
}

/** A note that another device has made private began as what everybody has of it. */
async function sharedBefore({ context, revision, entry }: Versions, incoming: Uint8Array): Promise<Uint8Array | null> {
  if (context.addressing === "by-file" || entry?.path == null || !isHiddenNote(revision.path, incoming)) return null;
  // Without an id, two people may have made two notes of one name.
  if (entry.noteId === null || entry.noteId !== noteIdIn(revision.path, incoming)) return null;
  const shared = (await context.sharedContent?.(entry.path)) ?? null;
  const sharedHash = shared && (await hashOf(shared));
  const isNext = (one: Pick<FilePayloadMeta, "after">) => one.after !== undefined && isAfter(one, sharedHash);
  const lineage = await context.lineageOf(revision);
  // What everybody has may also have come after it.
  const isLater = isNext(revision.meta) || lineage.some((one) => isNext(one) || one.contentHash === sharedHash);
  return isLater ? shared : null;
}

/**
 * Whether the server's records were set back, and this is what they still have: it came before the version that both
 * had agreed on. What others have sent since then was stored later than that.
 */
function isSetBack({ context, revision, entry }: Versions): boolean {
  if (!revision.isAnswer || !entry?.mustSend || entry.conflict || context.addressing === "by-file") return false;
  return isFromBefore(revision, entry);
}

/** Whether a revision was stored before what this device has accepted of a file. */
export function isFromBefore({ revId, storedAt = Number.POSITIVE_INFINITY }: IncomingRevision, entry: ManifestEntry) {
  return entry.serverRevId !== null && isNewer(entry.serverRevId, revId) && storedAt < agreedAt(entry);
}

/** Whether a revision may be older than what this device has written. What others wrote, they send again themselves. */
function isInDoubt(entry: ManifestEntry | undefined): boolean {
  return entry?.mayBeLost === true && isFromHere(entry);
}

/** Whether this device has written what was agreed on last. */
export function isFromHere({ lastUploadedAt, lastAppliedRemoteAt }: ManifestEntry): boolean {
  return (lastUploadedAt ?? 0) > (lastAppliedRemoteAt ?? 0);
}
