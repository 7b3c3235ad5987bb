import { hashOf } from "../../../shared/json/digest";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { ApplyResult, IncomingRevision } from "../../records/sync/apply";
import { type SyncConflictRecord, sectionsOf } from "../../records/sync/conflict";
import {
  CONFLICT_RESOLUTIONS,
  type ConflictResolution,
  type ConflictResolutionRequest,
  type ConflictResolutionResult,
  reviewTokenOf,
} from "../../records/sync/conflict-resolution";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { Arrival } from "../apply/arrival";
import type { Choice } from "../apply/decide";
import { areOtherNotes } from "../apply/note-identity";
import { isSecretHere } from "../apply/secrecy";
import { sectionsIn } from "../conflicts/report-file";
import { keptBytes } from "../safety/kept-bytes";
import { type ClashingEntry, hasOpenValues, NOWHERE } from "../safety/manifest-entry";
import { rememberLeft } from "./accepted-content";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";
import { placeOf } from "./progress";
import { chooseValues } from "./value-clashes";

/**
 * The incoming version of a conflict from the server, if this device has kept none, as of a long video. Takes as long as
 * the line does, so nothing waits for it but the person. Null when it isn't needed, or can't be had.
 */
export async function fetchIncoming(
  engine: EngineInternals,
  { path, conflictId }: Pick<ConflictResolutionRequest, "path" | "conflictId">,
): Promise<Uint8Array | null> {
  const entry = conflictAt(engine, path);
  const { conflict } = entry ?? {};
  if (!entry || conflict?.conflictId !== conflictId || !conflict.remote || engine.line === "none") return null;
  if (await keptVersion(engine, conflict)) return null;
  const head = await engine.remote.askForHead(entry.serverPath ?? path, entry.file);
  if (!head || head.revId !== conflict.remoteRevId) return null;
  const { encryptedContent, blobRef } = head;
  const content = encryptedContent ?? (blobRef && (await engine.remote.download(head)));
  return content ? (await engine.remote.openRevision(head, content)).bytes : null;
}

/**
 * Ends a conflict with the version that somebody chose. Acts only on the conflict that they saw. `fetched` is what
 * `fetchIncoming` gave.
 */
export async function resolveConflict(
  engine: EngineInternals,
  request: ConflictResolutionRequest,
  fetched: Uint8Array | null = null,
): Promise<ConflictResolutionResult> {
  const { path, conflictId, resolution, reviewToken } = request;
  if (!CONFLICT_RESOLUTIONS.includes(resolution)) return { ...request, kind: "invalid-request", reason: "resolution" };
  const clashing = clashingAt(engine, path);
  if (clashing) return chooseValues(engine, clashing, request);
  const known = conflictAt(engine, path);
  const entry = known && (await asItIsNow(engine, known));
  const conflict = entry?.conflict;
  if (!entry || !conflict) return { ...request, kind: "no-longer-active" };
  if (conflict.conflictId !== conflictId) {
    return { ...request, kind: "stale-generation", activeConflictId: conflict.conflictId };
  }
  const version = versionOf(request);
  if (!version) return { ...request, kind: "manual-required" };
  const incoming = await incomingVersion(engine, entry, conflict, { resolution, fetched });
  if (!incoming) {
    const missing = { evidence: "incoming-version", reason: "incoming-missing", resolutionApplied: false } as const;
    return { ...request, kind: "evidence-unavailable", ...missing };
  }
  const report = await readReport(engine, conflict.createdPath);
  const sections = [
    ...new Set([...(entry.settles?.sections ?? []), ...sectionsIn(report ?? ""), ...sectionsOf(conflict)]),
  ];
  // The last choice may have been about another report, which nobody else would take away.
  const before = entry.settles?.report === conflict.createdPath ? undefined : entry.settles;
  for (const section of before?.sections ?? []) await engine.unfinishedReports.begin(section, before!.report);
  const joined = version === "local" ? await joinWhereItWent(engine, entry, conflict, reviewToken) : null;
  const choice: Choice = {
    version: joined ? "incoming" : version,
    settles: { report: conflict.createdPath, sections },
    ...((joined ?? reviewToken) !== undefined && { reviewToken: joined ?? reviewToken! }),
  };
  const result = await new Arrival(engine, incoming, entry, {}, choice).run();
  if (result.kind === "retry") {
    engine.lookNow(result.look);
    if (resolution === "manual" || reviewToken !== undefined) return { ...request, kind: "review-required" };
    return { ...request, kind: "retryable-failure", stage: "source-read", retryable: true, resolutionApplied: false };
  }
  return { ...request, kind: "resolved", report: report === null ? "missing" : "archived" };
}

/** A shared folder may carry the file by now. Then nobody here has looked at it since. */
async function asItIsNow({ vault, isShared, now }: EngineInternals, entry: ManifestEntry): Promise<ManifestEntry> {
  if (entry.path === null || !isShared(entry.path)) return entry;
  const sight = await lookAtFile(vault.fs, entry.path);
  // Another note may have come to its place since.
  if (!sight || areOtherNotes(entry.noteId, sight.noteId)) return { ...entry, ...NOWHERE };
  const { contentHash, size, mtime, changedAt, inode } = sight;
  return { ...entry, contentHash, size, mtime, changedAt, inode, lastSeenAt: now() };
}

/**
 * A note that somebody keeps may only have gone from its place: into a shared folder, or out of one. It may have come to its
 * new place after they were asked, and takes up their version there. Gives what tells that version, which then has to go
 * from its old place. Null for all else.
 */
async function joinWhereItWent(
  engine: EngineInternals,
  { file, path, noteId }: ManifestEntry,
  { remote: incoming, evidenceRefs }: SyncConflictRecord,
  reviewToken: string | undefined,
): Promise<string | null> {
  const { vault, options, remote } = engine;
  if (incoming !== null || path === null || (await isSecretHere(engine, path))) return null;
  const changed = await readOrNull(vault.fs, path);
  const seen = changed && reviewTokenOf(await hashOf(changed));
  if (!seen || (reviewToken !== undefined && seen !== reviewToken)) return null;
  const base = await keptBytes(engine, evidenceRefs?.ancestorBytesRef);
  const note = { file, noteId, base, from: path, changed, isByNumber: true } as const;
  const isJoined = await (options.before?.joinMoved(note) ?? remote.joinMoved(note));
  return isJoined ? seen : null;
}

function versionOf({ resolution, edited }: ConflictResolutionRequest): Choice["version"] | null {
  if (resolution === "manual") return edited ?? null;
  return resolution === "keep-local" ? "local" : resolution === "keep-incoming" ? "incoming" : null;
}

/** Ends a conflict whose file holds by now what the server has, or is back after it was deleted here. */
export async function settleAgreement(engine: EngineInternals, entry: ManifestEntry): Promise<ApplyResult> {
  // A shared folder may only find later that the note has moved into it.
  await rememberLeft(engine, entry.file);
  const { path, conflict, contentHash, file } = entry;
  const { remote, remoteRevId } = conflict!;
  const place = { path: entry.serverPath ?? path ?? "", revId: remoteRevId, parentRevId: null };
  const here = remote && path !== null ? await readOrNull(engine.vault.fs, path) : null;
  // Somebody has taken it away since it was seen, such as the vault, where its note lies by now.
  if (remote && path !== null && here === null) return { kind: "retry", look: [path] };
  const isSame = contentHash === (remote?.contentHash ?? null);
  const bytes = isSame ? here : await keptVersion(engine, conflict!);
  if (remote && bytes === null) {
    // What this device had kept is lost, and somebody has to choose after all.
    engine.worklist.agreed.delete(file);
    return { kind: "ignored" };
  }
  const meta = { ...(remote ?? DELETION), file, createdAt: 0 };
  return new Arrival(engine, { ...place, meta, bytes }, entry, {}).run();
}

async function incomingVersion(
  engine: EngineInternals,
  { file, path, serverPath }: ManifestEntry,
  conflict: SyncConflictRecord,
  { resolution, fetched }: { readonly resolution: ConflictResolution; readonly fetched: Uint8Array | null },
): Promise<IncomingRevision | null> {
  const { remote, remoteRevId } = conflict;
  const place = { path: serverPath ?? path ?? "", revId: remoteRevId, parentRevId: null };
  if (!remote) return { ...place, meta: { ...DELETION, file }, bytes: null };
  // Nobody looks into a version that isn't taken, unless a later merge begins with it.
  const isNeeded = resolution === "keep-incoming" || syncedFileKind(place.path) !== "opaque";
  const bytes = (await keptVersion(engine, conflict)) ?? fetched ?? (isNeeded ? null : new Uint8Array());
  return bytes && { ...place, meta: { ...remote, file, createdAt: 0 }, bytes };
}

/** The incoming version as this device keeps it. */
export function keptVersion(engine: EngineInternals, { evidenceRefs }: SyncConflictRecord): Promise<Uint8Array | null> {
  return keptBytes(engine, evidenceRefs?.incomingBytesRef);
}

export function conflictAt({ manifest }: EngineInternals, path: string): ManifestEntry | undefined {
  return manifest.summary().conflicts.find((entry) => placeOf(entry) === path);
}

/** The same for a file of which only single values have two versions. */
export function clashingAt({ manifest, worklist }: EngineInternals, path: string): ClashingEntry | undefined {
  const entries = [...worklist.clashing].map((file) => manifest.get(file)!).filter(hasOpenValues);
  return entries.find((entry) => placeOf(entry) === path);
}

const DELETION = { contentHash: "", size: 0, compression: "identity", createdAt: 0 } as const;

async function readReport({ vault }: EngineInternals, path: string): Promise<string | null> {
  return (await vault.fs.stat(path)) ? decodeUtf8(await vault.fs.read(path)) : null;
}
