import { isDiskFullError } from "../../../shared/fs/errors";
import { folderOf, isMarkdownPath } from "../../../shared/fs/paths";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { checkNoteAdmission } from "../../vault/fs/admission";
import { applyRevision, settleHomeless } from "../apply/apply-revision";
import { areOtherNotes, noteIdIn } from "../apply/note-identity";
import { isHiddenNote } from "../apply/private-note";
import type { AgreedBefore, ApplyResult, IncomingRevision } from "../records/apply";
import type { ManifestEntry } from "../records/manifest";
import { areAlike, syncedFileKind } from "../records/path-kinds";
import { DISK_FULL } from "../records/sync-status";
import { addressesOf } from "../safety/file-outbox";
import { isElsewhere } from "./handover";
import type { RevisionState, WaitingItem, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { followOut } from "./moved-out";
import { lookAtFile } from "./observe";
import { LineLostError } from "./questions";
import { settleAgreement } from "./resolve";
import { settleApplying } from "./settle-applying";
import { nextUnfinishedReport } from "./unfinished-reports";
import type { Work } from "./work";

/** So often this device tries to write what comes, before it names the file and goes on. */
const MAX_TRIES = 4;
/** Another program may hold a file for minutes, and a line may last for days. */
const PASSED_OVER_MS = 5 * 60_000;
/** Nobody wants thousands of files fetched again every few minutes, as long as there is no room for them. */
const NO_ROOM_MS = 30 * 60_000;

/** Files that are new here are taken in together: the disk takes about as long for one as for all of them. */
const NEW_FILES_AT_ONCE = 16;
const NEW_BYTES_AT_ONCE = 4 * 1024 * 1024;

/** What is to be done with the first of all that came, unless everything there has to wait. */
export function nextIncoming(engine: EngineInternals): Work | null {
  const newFiles = firstNewFiles(engine);
  if (newFiles.length > 1) return () => takeTogether(engine, newFiles);
  const item = engine.incoming.next((revision) => stateOf(engine, revision));
  return item && (() => take(engine, item));
}

/** Those at the front of the queue that have nothing to do with each other, nor with anything that this device knows. */
function firstNewFiles(engine: EngineInternals): readonly WaitingRevision[] {
  const { incoming, addressing } = engine;
  const found: WaitingRevision[] = [];
  let room = addressing === "by-path" ? NEW_BYTES_AT_ONCE : 0;
  for (const item of incoming) {
    if (item.kind !== "revision" || item.opened?.kind !== "opened" || found.length === NEW_FILES_AT_ONCE) break;
    const { revision } = item.opened;
    room -= revision.bytes?.length ?? 0;
    const isApart = found.every(
      ({ received: { path }, file }) =>
        file !== revision.meta.file && path !== revision.path && !areAlike(path, revision.path),
    );
    if (room <= 0 || !isApart || !isNewHere(engine, revision) || !stateOf(engine, item).isReady) break;
    found.push(item);
  }
  return found;
}

function isNewHere({ manifest }: EngineInternals, { path, meta, bytes }: IncomingRevision): boolean {
  // A report has to do with the file that it is about.
  if (bytes === null || syncedFileKind(path) === "conflict-report") return false;
  return !manifest.get(meta.file) && !manifest.at(path) && !manifest.head(path);
}

async function takeTogether(engine: EngineInternals, items: readonly WaitingRevision[]): Promise<void> {
  const taken = await Promise.allSettled(items.map((item) => takeRevision(engine, item)));
  for (const result of taken) if (result.status === "rejected") throw result.reason;
}

function stateOf(engine: EngineInternals, { received, file, opened, takenFrom }: WaitingRevision): RevisionState {
  const { missing, outbox, resting, longFiles, manifest, remote } = engine;
  const files = filesAt(engine, received.path, file);
  const isReady =
    opened !== null &&
    !resting.has(received.revId) &&
    !files.some((other) => missing.has(other)) &&
    // Nobody knows yet what lies there.
    ![received.path, ...files.map((other) => manifest.get(other)?.path ?? "")].some((at) => longFiles.isReading(at)) &&
    !outgoingFor(engine, received.path, files).some((other) => outbox.mayHaveArrived(other));
  const places = takenFrom === undefined ? [received.path] : [received.path, takenFrom];
  return { concerns: [...places, ...files], isReady, isLast: remote.followsNotes(received.path) };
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
  incoming.remove(item);
  engine.line = "live";
  engine.sendNow();
}

async function takeRevision(engine: EngineInternals, item: WaitingRevision): Promise<void> {
  const { incoming, manifest, resting } = engine;
  const { opened, received } = item;
  if (opened?.kind !== "opened") {
    if (opened?.kind === "unreachable") passOver(engine, received, "content-unreachable");
    if (opened?.kind === "refused") await engine.setAside.refuse(received, opened.problem, opened.reason);
    return incoming.remove(item);
  }
  const { path, revId } = received;
  // It may have got yet another name since it was found there.
  if (item.takenFrom !== undefined && !manifest.at(item.takenFrom)) item.takenFrom = undefined;
  if (item.takenFrom === undefined) {
    const place = await placeInShare(engine, opened.revision);
    // The share may be moving the note at this very moment.
    if (place === undefined && resting.add(revId).failures < MAX_TRIES) return;
    if (place != null && engine.remote.takeBack(place, noteIdIn(path, opened.revision.bytes!))) {
      item.takenFrom = place;
      return engine.lookNow([place]);
    }
    if (place != null || isForClosedShare(engine, opened.revision)) {
      await engine.setAside.refuse(received, "path", "made-private");
      return incoming.remove(item);
    }
    if (engine.isShared(path) && (await isLeftToShare(engine, opened.revision))) {
      // What has the name of a private note may get another one.
      if (isHidden(opened.revision)) passOver(engine, received, "cannot-be-written");
      else await engine.setAside.refuse(received, "path", "moved-to-share");
      return incoming.remove(item);
    }
  }
  if (!(await isTakenIn(engine, opened.revision))) {
    if (resting.add(revId).failures < MAX_TRIES) return;
    passOver(engine, received, "not-beside-its-notes");
    return incoming.remove(item);
  }
  if (await isBroughtHere(engine, received, opened.revision)) return engine.lookNow([path]);
  const agreedBefore = await whatWasAgreedBefore(engine, opened.revision);
  // Another device may be about to tell. And a file that is gone may turn up elsewhere.
  const tries = agreedBefore?.theirs === "unknown" ? MAX_TRIES : agreedBefore?.isGone ? 2 : 0;
  if (tries > 0 && resting.add(revId).failures < tries) return;
  // What was sealed before this came is sealed anew after it.
  const outdated = outgoingFor(engine, path, filesAt(engine, path, item.file));
  if (!(await engine.outbox.withdraw(outdated))) return;
  if (item.takenFrom !== undefined) await takeNumber(engine, item.takenFrom, opened.revision.meta.file);
  try {
    const followed = await followOut(engine, received, opened.revision);
    if (followed === "wait") return;
    const known = followed ?? agreedBefore;
    const result = await applyRevision(engine, { ...opened.revision, ...(known && { agreedBefore: known }) });
    if (result.kind === "retry") {
      engine.lookNow(result.look);
      // Nobody looks at what a shared folder has there: it may be in the way for long.
      if (!result.look.some((at) => engine.isShared(at)) || resting.add(revId).failures < MAX_TRIES) return;
      passOver(engine, received, "cannot-be-written");
      return incoming.remove(item);
    }
    incoming.remove(item);
    resting.delete(revId);
    const place = item.takenFrom ?? path;
    if (result.kind !== "conflicted") {
      engine.remote.tookBack(place, manifest.get(opened.revision.meta.file)?.path ?? place);
    }
    await engine.setAside.release(path);
    // One that was made private here meanwhile stays with the vault, which knows nothing of it now.
    if (opened.revision.meta.moved) engine.lookNow([path]);
  } catch (error) {
    if (error instanceof LineLostError) throw error;
    engine.options.onError(error);
    const entry = manifest.get(opened.revision.meta.file);
    if (entry) await settleApplying(engine, [entry]);
    const hasRoom = !isDiskFullError(error);
    if (hasRoom && resting.add(revId).failures < MAX_TRIES) return;
    passOver(engine, received, hasRoom ? "cannot-be-written" : DISK_FULL);
    incoming.remove(item);
  }
}

/**
 * Another device of the owner has moved a file into a shared folder. Here it follows with all that was written meanwhile.
 * Nobody else gets at what lies outside.
 */
async function isBroughtHere(
  { manifest, remote, options }: EngineInternals,
  received: WaitingRevision["received"],
  { path, bytes, meta: { file } }: IncomingRevision,
): Promise<boolean> {
  const noteId = bytes && noteIdIn(path, bytes);
  if (noteId === null || manifest.get(file) || manifest.at(path) || !remote.isByOwner(received)) return false;
  return (await options.before?.bring(file, path, noteId)) ?? false;
}

/** Nobody asks for a file that is the same here, or that this engine knows. */
async function whatWasAgreedBefore(
  { manifest, options }: EngineInternals,
  { path, bytes, meta: { file, contentHash } }: IncomingRevision,
): Promise<AgreedBefore | null> {
  const isNew = bytes !== null && manifest.get(file)?.serverRevId == null;
  const isOther = isNew && manifest.at(path)?.contentHash !== contentHash;
  const agreed = (isOther && (await options.before?.agreedOn(file, path, contentHash))) || null;
  if (!agreed?.isGone) return agreed;
  const noteId = noteIdIn(path, bytes!);
  const isLike = (entry: ManifestEntry) =>
    entry.path !== null && (noteId === null ? entry.contentHash === contentHash : entry.noteId === noteId);
  return { ...agreed, isGone: ![...manifest.entries()].some(isLike) };
}

/**
 * Where a note lies here that a shared folder has, while its owner has made it private on another device. There it may
 * have another name by now, or none in the folder. Undefined while nobody can tell.
 */
async function placeInShare(
  engine: EngineInternals,
  { path, bytes, meta }: IncomingRevision,
): Promise<string | null | undefined> {
  const { manifest, vault, remote } = engine;
  if (!remote.hasShares || !bytes || !isHiddenNote(path, bytes)) return null;
  const entry = manifest.get(meta.file);
  if (entry?.path != null) return isElsewhere(engine, entry) ? entry.path : null;
  const noteId = noteIdIn(path, bytes);
  const isAt = async (place: string) => {
    const there = engine.isShared(place) ? await readOrNull(vault.fs, place) : null;
    return there !== null && !areOtherNotes(noteIdIn(place, there), noteId);
  };
  const known = remote.placeInShare(path, noteId);
  const place = known ?? (noteId === null ? null : await vault.placeOf(noteId));
  if (place !== null && engine.isShared(place)) return (await isAt(place)) ? place : undefined;
  // Until the share is open, only the file's name tells.
  return known === undefined && (await isAt(path)) && (await isSpelledSo(engine, path)) ? path : null;
}

/** The share alone knows whether it has the note here under another name. */
function isForClosedShare({ manifest, remote }: EngineInternals, revision: IncomingRevision): boolean {
  const { path, bytes, meta } = revision;
  if (!remote.hasShares || !isHidden(revision) || manifest.get(meta.file)?.path != null) return false;
  return remote.placeInShare(path, noteIdIn(path, bytes!)) === undefined;
}

function isHidden({ path, bytes }: IncomingRevision): boolean {
  return bytes !== null && isHiddenNote(path, bytes);
}

/** Not every disk tells letter case apart. */
async function isSpelledSo({ vault }: EngineInternals, path: string): Promise<boolean> {
  for await (const entry of vault.fs.list(folderOf(path))) if (entry.path === path) return true;
  return false;
}

/** The vault has the file at a path under this number from now on. */
async function takeNumber({ manifest }: EngineInternals, path: string, file: string): Promise<void> {
  const entry = manifest.at(path);
  if (!entry || entry.serverRevId !== null || manifest.get(file)) return;
  const files = new Map([
    [entry.file, null],
    [file, { ...entry, file }],
  ]);
  await manifest.write({ files });
}

/**
 * A share carries its folder, but for private notes. Those come with the vault, unless something else has the name. So
 * does the deletion of a file that is still as the vault had it.
 */
async function isLeftToShare(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { path, bytes, meta } = revision;
  if (bytes === null) return !(await isOfVault(engine, revision));
  if (!isMarkdownPath(path) || checkNoteAdmission(bytes).ok) return true;
  const known = engine.manifest.get(meta.file);
  return known ? isElsewhere(engine, known) : (await engine.vault.fs.stat(path)) !== null;
}

/**
 * Whether a deletion is the vault's to tell although a share has the folder: somebody has deleted a file that is still here
 * as they had it, or it lies at another place there by now.
 */
async function isOfVault(
  { manifest, vault }: EngineInternals,
  { path, meta: { file, moved, movedTo } }: IncomingRevision,
): Promise<boolean> {
  const last = manifest.get(manifest.head(path)?.file ?? "");
  if (last?.serverPath !== path) return true;
  if (last.file !== file || moved || movedTo || last.conflict) return false;
  return (await lookAtFile(vault.fs, path))?.contentHash === last.baseHash;
}

async function isTakenIn({ remote }: EngineInternals, { path, bytes }: IncomingRevision): Promise<boolean> {
  return bytes === null || !remote.followsNotes(path) || remote.takesIn(path, bytes);
}

/** Names what this device can't take now, and goes on without it. The next connection brings it again, or some minutes. */
function passOver(engine: EngineInternals, received: WaitingRevision["received"], problem: string): void {
  engine.setAside.skip(received, problem);
  engine.fetchLater(received.path, problem === DISK_FULL ? NO_ROOM_MS : PASSED_OVER_MS);
}

/** What nobody but this device has to tell: conflicts that are over, and files that were deleted elsewhere. */
export function nextSettlement(engine: EngineInternals): Work | null {
  const { worklist, incoming, missing, manifest, resting, line } = engine;
  const isFree = (file: string) =>
    !incoming.concerns(null, file) && !missing.has(file) && !manifest.outgoing(file) && !resting.has(file);
  for (const file of worklist.agreed) if (isFree(file)) return settle(engine, file, settleAgreement);
  if (line !== "live") return null;
  for (const file of worklist.homeless) if (isFree(file)) return settle(engine, file, settleHomeless);
  return nextUnfinishedReport(engine);
}

function settle(engine: EngineInternals, file: string, work: typeof settleAgreement): Work {
  return async () => {
    const result: ApplyResult | null = await engine.guard(file, () => work(engine, engine.manifest.get(file)!));
    if (result?.kind === "retry") engine.lookNow(result.look);
  };
}
