import { isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { hashOfFile } from "../../../shared/json/digest";
import type { PresentEntry } from "../../records/sync/apply";
import { MAX_SETTLED_SECTIONS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { OutgoingMove, OutgoingPut } from "../../records/sync/outbox";
import { syncedFileKind } from "../../records/sync/path-kinds";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { noteBeside, sidecarKindOf } from "../../vault/fs/classification";
import { UndecidedError } from "../../vault/fs/share-admission";
import { hasNoteAt } from "../apply/note-identity";
import { isHiddenNote } from "../apply/private-note";
import type { SealedBytes, SealedContent } from "../safety/payload";
import { acceptedContent, contentInShare } from "./accepted-content";
import type { EngineInternals } from "./internals";
import { isKnownInShare, isKnownInVault } from "./moved-out";
import { goesAfterNote, type OutgoingStep } from "./outgoing";
import { type RevisionToSeal, WithheldError } from "./remote";

/** By then, sync knows of a note that another program has written together with its canvas. */
const NOTICED_MS = 2_000;
/** Whoever makes a note and what belongs to it has made both by then. */
const MADE_TOGETHER_MS = 60_000;

export type Put = Extract<OutgoingStep, { kind: "put" }>;
type Move = Extract<OutgoingStep, { kind: "move" }>;
type Deletion = Omit<Extract<OutgoingStep, { kind: "delete" }>, "kind"> &
  Pick<RevisionToSeal, "movedTo" | "withdrawn"> & {
    /** The file lives on in a shared folder, and this engine forgets it. */
    readonly moved?: "share";
  };

function common({ manifest, now }: EngineInternals, file: string) {
  // Due at once, also if the clock is set back before it leaves.
  return { file, clientSeq: manifest.nextClientSeq(), attempts: 0, nextAttemptAt: 0, createdAt: now() };
}

/** As many sections as one revision has room for. The rest goes with the next one. */
function settlesOf({ settles }: ManifestEntry): { readonly settles?: readonly string[] } {
  return settles ? { settles: settles.sections.slice(0, MAX_SETTLED_SECTIONS) } : {};
}

/**
 * What the owner's other devices are told: a shared folder of theirs must not give the file out. Notes say that themselves, but
 * for one that was taken back from such a folder before this device has heard why.
 */
function secrecyOf({ remote }: EngineInternals, { file, path, mark }: ManifestEntry): { readonly secret?: true } {
  const isTakenBack = path !== null && isMarkdownPath(path) && remote.isTakenBackInShare(path, file);
  return mark === "secret" || isTakenBack ? { secret: true } : {};
}

/** What the file held in the revision that is replaced, if that is the one on which both agreed. */
function replacedBy({ serverRevId, baseHash }: ManifestEntry, baseRevId: string | null): string | null {
  return serverRevId === baseRevId ? baseHash : null;
}

/** The revision that is replaced, if the server has lost it since both agreed on it: others may have it, too. */
function lostBefore({ serverRevId, lost }: ManifestEntry, baseRevId: string | null) {
  return serverRevId !== null && lost?.revId === serverRevId && lost.present === baseRevId && { onto: serverRevId };
}

/** The same of a file that the vault has anew: its folder is shared no longer, or it has left that, or is private. */
async function sharedBefore(engine: EngineInternals, entry: ManifestEntry): Promise<string | null> {
  const { remote } = engine;
  const { file, path, serverRevId, contentHash } = entry;
  if (!remote.hasShares || serverRevId !== null || path === null) return null;
  const there = await remote.sharedContent(path, file);
  const bytes = there ?? ((await isStillInShare(engine, entry)) ? null : await contentInShare(engine, entry));
  if (bytes) return hashOfFile(bytes);
  // Nobody keeps what a picture was before, but which one it was.
  const isPicture = syncedFileKind(path) === "opaque";
  const isShared = isPicture && remote.isInShare(path, { noteId: null, baseHash: contentHash });
  return isShared ? ((await remote.sharedHash(path, file)) ?? contentHash) : null;
}

/** Whether the very note still lies in a shared folder here. One outside didn't come from there, and may lack words of it. */
async function isStillInShare({ remote, vault }: EngineInternals, { file, path, noteId }: ManifestEntry) {
  const place = noteId === null ? null : remote.placeInShare(path!, null, file);
  return place != null && place !== path && (await hasNoteAt(vault.fs, place, noteId));
}

/** The notes that the vault brings to the other devices of a shared folder's owner until they may leave for all. */
const OF_VAULT: readonly (ShareRefusal | undefined)[] = ["private-note", "duplicate-note-identity"];

export interface SealedPut {
  readonly put: OutgoingPut;
  readonly content: SealedBytes;
}

/** Seals a file's content as it was seen last. Null when it has changed since. Storing it is left to the caller. */
export async function sealPut(engine: EngineInternals, step: Put): Promise<SealedPut | null> {
  const { entry, path } = step;
  const { remote, revisions, vault, options } = engine;
  const { file } = entry;
  if (entry.serverRevId === null) requireNoteBeside(engine, entry as PresentEntry);
  if (entry.serverRevId === null) await options.before?.hideSuccessor(entry.path!);
  if (entry.serverRevId === null && !options.before && (await isKnownInShare(engine, entry))) return null;
  // Whatever the share brings from now on may not be in the text that leaves.
  const inShare = options.before ? [] : engine.departed.namesInShare(path, file);
  const bytes = await vault.fs.read(entry.path!).catch((error: unknown) => {
    if (isMissingEntryError(error)) return null;
    throw error;
  });
  const contentHash = bytes && (await hashOfFile(bytes));
  if (!contentHash || contentHash !== entry.contentHash) return null;
  const isNew = entry.serverRevId === null && options.before !== undefined;
  const isOfVault = OF_VAULT.includes(engine.withheld.get(file)) || isHiddenNote(path, bytes);
  if (isNew && isOfVault && (await isKnownInVault(engine, entry))) return null;
  options.before?.keepShared(entry.path!, file, { contentHash, bytes }, entry.inode);
  const head = common(engine, file);
  const isMergeable = syncedFileKind(path) !== "opaque";
  if (options.before && isMergeable) {
    engine.departed.keepText(file, bytes);
    // Whoever has this since has taken up what came before as well.
    engine.departed.keepCome(file, bytes);
  }
  const sent = `sent ${head.clientSeq}`;
  const baseBytesRef = isMergeable ? await revisions.putBaseBytes(file, sent, bytes, contentHash) : null;
  const { baseCompression: compression } = entry;
  const update = { file, path, bytes, compression, before: () => acceptedContent(engine, file, step.baseRevId) };
  // Of a file that the server has never had, all is new.
  const changes = step.baseRevId === null ? null : await remote.sealUpdate(update);
  const content = changes ?? (await remote.sealContent({ file, path: entry.path!, bytes, contentHash }));
  return putOf(engine, step, content, head, baseBytesRef, inShare);
}

/**
 * A new canvas or the like may not leave before anybody has seen its note, which another program may have written just now:
 * somebody else's would seem to be the same file.
 */
export function requireNoteBeside(engine: EngineInternals, entry: PresentEntry): void {
  const { manifest, remote, lookNow, now } = engine;
  const { path, mtime, changedAt = mtime } = entry;
  const note = noteBeside(path);
  // Handwriting names its note, wherever that is.
  if (!goesAfterNote(engine, path) || sidecarKindOf(path) === "ink") return;
  const there = manifest.at(note);
  if (there && isOfNoteBefore(entry, there)) throw new WithheldError("sidecar-owner-unavailable");
  if (there) return;
  if (remote.followsNotes(path)) {
    lookNow([note]);
    throw new WithheldError("sidecar-owner-unavailable");
  }
  if (Math.abs(now() - changedAt) > NOTICED_MS) return;
  lookNow([note]);
  throw new UndecidedError("Its note may have been written together with it.");
}

/**
 * Whether a canvas or the like, which never left, was there long before the note beside it: another program has moved or deleted
 * the one to which it belonged, and that may have been private. Whoever goes on with it there means it for the new note.
 */
function isOfNoteBefore({ made, mtime, changedAt = mtime }: PresentEntry, note: ManifestEntry): boolean {
  if (!made || !note.made) return false;
  return note.made.at - made.at > MADE_TOGETHER_MS && changedAt < note.made.at;
}

/** What brings content to the server that is sealed already. */
export async function putOf(
  engine: EngineInternals,
  { entry, path, baseRevId }: Put,
  content: SealedContent,
  head = common(engine, entry.file),
  baseBytesRef: string | null = null,
  inShare: readonly string[] = [],
): Promise<SealedPut> {
  const { remote, vault, now } = engine;
  const { file } = entry;
  const settles = settlesOf(entry);
  const replaced = replacedBy(entry, baseRevId);
  const shared = replaced === null ? await sharedBefore(engine, entry) : null;
  const after = replaced ?? shared;
  // Where the server still has the file, nothing else tells that it was in a shared folder meanwhile.
  const names = shared !== null && baseRevId !== null && inShare.length === 0 ? [shared] : inShare;
  const isVouched = vault.vouchesFor?.(path, content.contentHash) === true;
  const secrecy = secrecyOf(engine, entry);
  const said = {
    after,
    ...lostBefore(entry, baseRevId),
    inShare: names,
    ...settles,
    ...secrecy,
    ...(isVouched && { vouched: true as const }),
  };
  const sealed = await remote.sealRevision({ file, path, baseRevId, now: now(), ...said }, content);
  const { encryptedMeta, encryptedContent, contentHash, size, compression } = sealed;
  const what = { path, baseRevId, deleted: false, contentHash, size, compression, baseBytesRef };
  const put: OutgoingPut = { ...head, kind: "put", encryptedMeta, ...what, ...settles, ...secrecy };
  return { put, content: encryptedContent! };
}

/** Names a file that is too long for any server. There is nothing in it that could leave. */
export async function refuseUnread(engine: EngineInternals, { entry, path, baseRevId }: Put): Promise<void> {
  const { file, contentHash, size } = entry;
  const content = { contentHash, size, compression: "identity", baseBytesRef: null } as const;
  const refusal = { encryptedMeta: "none", blockedReason: "file-too-large" } as const;
  const put: OutgoingPut = {
    ...common(engine, file),
    kind: "put",
    path,
    baseRevId,
    deleted: false,
    ...content,
    ...refusal,
  };
  await engine.manifest.write({ outbox: new Map([[file, put]]) });
}

export async function sealDeletion(
  engine: EngineInternals,
  { entry, path, baseRevId, movedTo, moved, withdrawn }: Deletion,
): Promise<void> {
  const { remote, manifest, now } = engine;
  const { file } = entry;
  const settles = settlesOf(entry);
  const deletion = {
    file,
    path,
    baseRevId,
    now: now(),
    after: replacedBy(entry, baseRevId),
    ...lostBefore(entry, baseRevId),
    ...settles,
    ...(movedTo !== undefined && { movedTo }),
    ...(moved && { moved }),
    ...(withdrawn && { withdrawn }),
  };
  const { encryptedMeta, compression, encryptedContent } = await remote.sealRevision(deletion, null);
  const what = { path, baseRevId, deleted: true, contentHash: null, size: 0, compression, baseBytesRef: null };
  const put: OutgoingPut = {
    ...common(engine, file),
    ...{ kind: "put", encryptedMeta, ...what, ...settles },
    ...(moved && { moved }),
    ...(withdrawn && { withdrawn }),
    ...(encryptedContent && { trashed: true }),
  };
  const sealed = encryptedContent && new Map([[file, encryptedContent]]);
  await manifest.write({ outbox: new Map([[file, put]]), ...(sealed && { sealed }) });
}

export async function sealMove(engine: EngineInternals, { entry, from, to }: Move): Promise<void> {
  const { remote, manifest, now } = engine;
  const { file, baseHash, baseSize, baseCompression, serverRevId } = entry;
  const toBaseRevId = manifest.head(to)?.revId ?? null;
  const paths = { fromPath: from, toPath: to, fromBaseRevId: serverRevId!, toBaseRevId };
  const content = { contentHash: baseHash!, size: baseSize, compression: baseCompression };
  const sealed = await remote.sealMove({ file, ...paths, content, ...secrecyOf(engine, entry), now: now() });
  const move: OutgoingMove = { ...common(engine, file), kind: "move", ...paths, ...sealed };
  await manifest.write({ outbox: new Map([[file, move]]) });
}
