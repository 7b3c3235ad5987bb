import type {
  FileRevision,
  FileRevisionAck,
  FileRevisionConflict,
  FileRevisionRenameAck,
} from "../../../shared/account/vault-frames";
import type { ManifestEntry, SyncRecordsChange } from "../../records/sync/manifest";
import type { FileOutboxEntry, OutgoingMove, OutgoingPut } from "../../records/sync/outbox";
import { placeForOthers } from "../apply/beside-notes";
import { removeSections } from "../conflicts/report-file";
import type { OutboxAnswer } from "../safety/file-outbox";
import { isNewer, neverSent } from "../safety/manifest-entry";
import { releaseBases } from "../safety/release-bases";
import { rememberLeft } from "./accepted-content";
import { fetchUnknown } from "./bring-back";
import { isCarriedByShare } from "./handover";
import type { EngineInternals } from "./internals";
import { settleForgotten } from "./unfinished-reports";

/** Takes in what the server says of something that was sent. */
export async function takeAnswer(engine: EngineInternals, answer: OutboxAnswer): Promise<void> {
  const isRefused = ({ clientSeq }: FileOutboxEntry) => clientSeq === answer.clientSeq;
  const refused = answer.type === "put-forbidden" ? [...engine.manifest.outbox()].find(isRefused) : undefined;
  await engine.outbox.answered(answer, async (outgoing) => {
    // No honest server gives an id twice. What followed the other revision of that id would seem to follow this one.
    if (!isLater(outgoing, answer)) return "retry";
    const change = changeFor(engine, outgoing, answer);
    const report = engine.manifest.get(outgoing.file)?.settles?.report;
    const isAccepted = answer.type === "file-revision-ack" && outgoing.kind === "put";
    // Whoever has the choice needs the report no more. If this fails, the server gives its answer again.
    if (isAccepted && report !== undefined && outgoing.settles) await removeSections(engine, report, outgoing.settles);
    await settleForgotten(engine, change.files);
    rememberReplaced(engine, outgoing, answer);
    const entry = engine.manifest.get(outgoing.file);
    rememberPlace(engine, entry, change.files?.get(outgoing.file));
    const isMoved = outgoing.kind === "put" && outgoing.moved !== undefined;
    const isLeft = isMoved && entry?.path != null && !isCarriedByShare(engine, entry);
    if (change.files?.get(outgoing.file) === null) await rememberLeft(engine, outgoing.file);
    await engine.manifest.write({ ...change, outbox: new Map([[outgoing.file, null]]) });
    // Somebody has moved it out of the share's folder meanwhile, or has made it private there. Nobody knows it any more.
    if (isLeft) engine.lookNow([entry.path!]);
    // What a note is taking up may bring a question, whose versions no record names yet. The next answer lets go of the rest.
    if (!engine.joining.has(outgoing.file)) await releaseBases(engine, outgoing.file);
    // Only once the vault says that the folder has the file, other devices can tell what was removed from it here.
    if (isAccepted) engine.options.before?.letGo(outgoing.file);
    if (isAccepted && outgoing.deleted) engine.departed.tellGone(outgoing.file, engine.now());
    if (isAccepted && outgoing.contentHash) remember(engine, outgoing, answer.revId, outgoing.contentHash);
    return "keep";
  });
  // The others may have it from an earlier try, of whose answer this device knows nothing.
  if (refused && refused.attempts > 0) await fetchUnknown(engine);
}

/** What lies now where a file was that went along to a shared folder tells nothing of whoever has moved that. */
function rememberReplaced(
  { departed, manifest }: EngineInternals,
  outgoing: FileOutboxEntry,
  answer: OutboxAnswer,
): void {
  const isAccepted = answer.type === "file-revision-ack" || answer.type === "file-revision-rename-ack";
  const { left } = manifest.head(outgoing.kind === "move" ? outgoing.toPath : outgoing.path) ?? {};
  if (isAccepted && left !== undefined) departed.toldLeft.add(left);
}

function rememberPlace(
  { renamedFolders }: EngineInternals,
  before?: ManifestEntry,
  after?: ManifestEntry | null,
): void {
  const [from, to] = [before?.serverPath, after?.serverPath];
  if (from != null && to != null && from !== to) renamedFolders.notePlace(from, to, after!.serverRevId!);
}

/** Whether what was accepted came after what it replaced. */
function isLater(outgoing: FileOutboxEntry, answer: OutboxAnswer): boolean {
  if (answer.type === "file-revision-ack" && outgoing.kind === "put") return isNewer(answer.revId, outgoing.baseRevId);
  if (answer.type !== "file-revision-rename-ack" || outgoing.kind !== "move") return true;
  const { fromBaseRevId, toBaseRevId } = outgoing;
  const { fromRevId, toRevId } = answer;
  return isNewer(fromRevId, fromBaseRevId) && isNewer(toRevId, fromBaseRevId) && isNewer(toRevId, toBaseRevId);
}

function remember(
  { departed, options }: EngineInternals,
  { file, path }: OutgoingPut,
  revId: string,
  hash: string,
): void {
  departed.keepRevision(file, revId, hash);
  if (options.before) return;
  departed.shared.forgetBefore(path, hash);
  departed.forgetJoined(file);
}

function changeFor(engine: EngineInternals, outgoing: FileOutboxEntry, answer: OutboxAnswer): SyncRecordsChange {
  const entry = engine.manifest.get(outgoing.file);
  if (!entry) return {};
  if (answer.type === "file-revision-ack" && outgoing.kind === "put")
    return putAccepted(engine, entry, outgoing, answer);
  if (answer.type === "file-revision-rename-ack" && outgoing.kind === "move")
    return moveAccepted(entry, outgoing, answer);
  if (answer.type === "file-revision-conflict") return refused(engine, entry, outgoing, answer);
  return {};
}

function putAccepted(
  { manifest, now, addressing }: EngineInternals,
  entry: ManifestEntry,
  put: OutgoingPut,
  { revId }: FileRevisionAck,
): SyncRecordsChange {
  const { file } = entry;
  if (put.deleted) {
    const address = addressing === "by-file" ? file : put.path;
    const isWithdrawn = put.withdrawn && { isWithdrawn: true as const };
    const isElsewhere = addressing === "by-path" && entry.serverPath !== put.path;
    const isDeleted = !isElsewhere && entry.path === null && !put.moved && { isDeleted: true as const };
    const heads = new Map([[address, { path: address, revId, file: null, ...isDeleted, ...isWithdrawn }]]);
    // The older one of two places, or the file is back already.
    if (isElsewhere) return { heads };
    // Once others may see it again, it goes to them even if it is what they had.
    const isKept = put.withdrawn && entry.path !== null;
    // The version that somebody is asked about is this device's alone from now on.
    const conflict = entry.conflict && { ...entry.conflict, remoteRevId: revId };
    const kept = { ...entry, serverRevId: revId, conflict, settles: undefined, mustSend: true } as const;
    if (isKept) return { heads, files: new Map([[file, kept]]) };
    const isForgotten = entry.path === null || put.moved !== undefined;
    return { heads, files: new Map([[file, isForgotten ? null : neverSent(entry)]]) };
  }
  const sections = entry.settles?.sections.filter((section) => !put.settles?.includes(section)) ?? [];
  const isSettled = sections.length === 0;
  // It was sealed before this device knew whose the file is.
  const isMarkedSince = addressing === "by-path" && entry.mark === "secret" && !put.secret;
  const hasMoved = entry.serverPath !== null && entry.serverPath !== put.path;
  const isBeside = entry.path !== null && placeForOthers({ addressing, manifest }, entry.path) === put.path;
  const accepted: ManifestEntry = {
    ...entry,
    serverPath: put.path,
    // One that also moved has the place there that it has here, even if it had none there any more.
    staysAt: isBeside ? entry.path : hasMoved || entry.path === put.path ? undefined : entry.staysAt,
    serverRevId: revId,
    baseBytesRef: put.baseBytesRef,
    baseHash: put.contentHash,
    baseSize: put.size,
    baseCompression: put.compression,
    lastUploadedAt: now(),
    settles: isSettled ? undefined : { report: entry.settles!.report, sections },
    mustSend: isSettled && !isMarkedSince ? undefined : true,
    keptApart: undefined,
    leftover: undefined,
    isOutdated: undefined,
    wentToShare: undefined,
  };
  const last = manifest.head(put.path)?.file;
  const displaced = last != null && last !== file ? manifest.get(last) : undefined;
  const files = new Map([[file, accepted]]);
  if (displaced?.serverPath === put.path) files.set(displaced.file, { ...displaced, serverPath: null });
  return { files };
}

function moveAccepted(
  entry: ManifestEntry,
  { fromPath, toPath }: OutgoingMove,
  { fromRevId, toRevId }: FileRevisionRenameAck,
): SyncRecordsChange {
  const moved = { ...entry, serverPath: toPath, serverRevId: toRevId, staysAt: undefined, wentToShare: undefined };
  return {
    files: new Map([[entry.file, moved]]),
    heads: new Map([[fromPath, { path: fromPath, revId: fromRevId, file: null }]]),
  };
}

/**
 * Whether this device knew already what the server has in place of a file that it deletes: another one, a newer version that it
 * has noted of the place but not of the file, since an older one came last, or a deletion that came as this device began with its
 * own. Sent again, the deletion would be refused for ever.
 */
function isNoNews(
  { addressing, manifest }: EngineInternals,
  { serverRevId, conflict }: ManifestEntry,
  { path, revId, deleted }: FileRevision,
): boolean {
  const head = addressing === "by-path" && !conflict ? manifest.head(path) : undefined;
  return head?.revId === revId && (head.file !== null || deleted) && serverRevId !== revId;
}

function withoutPlaceThere(entry: ManifestEntry, outgoing: FileOutboxEntry): ManifestEntry | null {
  const isForgotten = entry.path === null || (outgoing.kind === "put" && outgoing.moved !== undefined);
  return isForgotten ? null : neverSent(entry);
}

/** The server has something else there, which is dealt with like any revision before this file is sent again. */
function refused(
  engine: EngineInternals,
  entry: ManifestEntry,
  outgoing: FileOutboxEntry,
  { path, current }: FileRevisionConflict,
): SyncRecordsChange {
  if (current) {
    engine.receive(current, { isAnswer: true, file: outgoing.file });
    // Nobody has heard of a file that was deleted before it got there.
    const isForgotten = entry.serverRevId === null && entry.path === null && !entry.conflict;
    if (isForgotten) return { files: new Map([[entry.file, null]]) };
    // An earlier answer came late, after which this device took that for lost.
    const isStillThere = entry.lost !== undefined && current.revId === entry.serverRevId;
    if (outgoing.kind === "put" && outgoing.deleted && isNoNews(engine, entry, current)) {
      const files = new Map([[entry.file, withoutPlaceThere(entry, outgoing)]]);
      if (current.deleted) return { files };
      // What is there comes anew.
      const heads = new Map([[current.path, { path: current.path, revId: outgoing.baseRevId!, file: null }]]);
      return { files, heads };
    }
    return isStillThere ? { files: new Map([[entry.file, { ...entry, lost: undefined }]]) } : {};
  }
  // The server has lost what was to be moved.
  const isLost = outgoing.kind === "move" && path === entry.serverPath;
  const { file, serverRevId, baseHash } = entry;
  if (isLost && serverRevId !== null && baseHash !== null) engine.departed.keepRevision(file, serverRevId, baseHash);
  return isLost ? { files: new Map([[entry.file, neverSent(entry)]]) } : {};
}
