import { hashOf } from "../../../shared/json/digest";
import type { SyncConflictRecord } from "../../records/sync/conflict";
import { reviewTokenOf } from "../../records/sync/conflict-resolution";
import type { ConflictReview, ReviewedVersion } from "../../records/sync/conflict-review";
import type { ManifestEntry } from "../../records/sync/manifest";
import { keptBytes } from "../safety/kept-bytes";
import type { EngineInternals } from "./internals";
import { clashingAt, conflictAt, fetchIncoming, keptVersion } from "./resolve";
import { inspectValues } from "./value-clashes";

/** Larger versions are told by their size: nobody looks through them before a choice, and they may be films. */
const MAX_REVIEWED_BYTES = 16 * 1024 * 1024;

/** Both versions of a file in conflict. Changes nothing. `isWhole` gives the incoming one however large it is. */
export async function inspectConflict(
  engine: EngineInternals,
  path: string,
  conflictId: string,
  isWhole = false,
): Promise<ConflictReview> {
  const clashing = clashingAt(engine, path);
  if (clashing) return clashing.clashes.id === conflictId ? inspectValues(engine, clashing) : { state: "stale" };
  const entry = conflictAt(engine, path);
  const conflict = entry?.conflict;
  if (!entry || !conflict) return { state: "cleared" };
  if (conflict.conflictId !== conflictId) return { state: "stale" };
  const most = isWhole ? Number.POSITIVE_INFINITY : MAX_REVIEWED_BYTES;
  const [local, incoming, accepted] = await Promise.all([
    localVersion(engine, entry),
    incomingVersion(engine, path, conflict, most),
    acceptedVersion(engine, conflict),
  ]);
  const { availability } = local.content;
  const isRead = availability === "available";
  const sha256 = isRead ? await hashOf(local.content.bytes) : availability === "absent" ? null : entry.contentHash;
  return { state: "active", local, incoming, accepted, reviewToken: reviewTokenOf(sha256) };
}

async function localVersion({ vault }: EngineInternals, { path }: ManifestEntry): Promise<ReviewedVersion> {
  const stat = path === null ? null : await vault.fs.stat(path);
  if (!stat) return { content: { availability: "absent" }, time: null };
  const time = stat.modifiedAt;
  if (stat.size > MAX_REVIEWED_BYTES) return { content: tooLarge(stat.size), time };
  return { content: { availability: "available", bytes: await vault.fs.read(path!) }, time };
}

async function incomingVersion(
  engine: EngineInternals,
  path: string,
  conflict: SyncConflictRecord,
  most: number,
): Promise<ReviewedVersion> {
  const { remote, conflictId } = conflict;
  const time = remote?.createdAt ?? null;
  if (!remote) return { content: { availability: "absent" }, time };
  if (remote.size > most) return { content: tooLarge(remote.size), time };
  const bytes = (await keptVersion(engine, conflict)) ?? (await fetchIncoming(engine, { path, conflictId }));
  if (bytes) return { content: { availability: "available", bytes }, time };
  return { content: { availability: "unavailable", reason: "source-unavailable", byteLength: remote.size }, time };
}

async function acceptedVersion(
  engine: EngineInternals,
  { evidenceRefs }: SyncConflictRecord,
): Promise<ReviewedVersion | null> {
  const bytes = await keptBytes(engine, evidenceRefs?.ancestorBytesRef);
  if (!bytes) return null;
  const isLong = bytes.length > MAX_REVIEWED_BYTES;
  return { content: isLong ? tooLarge(bytes.length) : { availability: "available", bytes }, time: null };
}

function tooLarge(byteLength: number): ReviewedVersion["content"] {
  return { availability: "unavailable", reason: "item-limit-exceeded", byteLength };
}
