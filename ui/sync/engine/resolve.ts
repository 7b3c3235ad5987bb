import { decodeUtf8 } from "../../note/text/decode-utf8";
import { Arrival } from "../apply/arrival";
import { sectionsIn } from "../conflicts/report-file";
import type { ApplyResult, IncomingRevision } from "../records/apply";
import { type SyncConflictRecord, sectionsOf } from "../records/conflict";
import {
  CONFLICT_RESOLUTIONS,
  type ConflictResolutionRequest,
  type ConflictResolutionResult,
} from "../records/conflict-resolution";
import type { ManifestEntry } from "../records/manifest";
import type { EngineInternals } from "./internals";
import { placeOf } from "./progress";

/** Ends a conflict with the version that somebody chose. Acts only on the conflict that they saw. */
export async function resolveConflict(
  engine: EngineInternals,
  request: ConflictResolutionRequest,
): Promise<ConflictResolutionResult> {
  const { path, conflictId, resolution } = request;
  if (!CONFLICT_RESOLUTIONS.includes(resolution)) return { ...request, kind: "invalid-request", reason: "resolution" };
  const entry = engine.manifest.summary().conflicts.find((other) => placeOf(other) === path);
  const conflict = entry?.conflict;
  if (!entry || !conflict) return { ...request, kind: "no-longer-active" };
  if (conflict.conflictId !== conflictId) {
    return { ...request, kind: "stale-generation", activeConflictId: conflict.conflictId };
  }
  if (resolution !== "keep-local" && resolution !== "keep-incoming") return { ...request, kind: "manual-required" };
  const incoming = await incomingVersion(engine, entry, conflict);
  if (!incoming) {
    const missing = { evidence: "incoming-version", reason: "incoming-missing", resolutionApplied: false } as const;
    return { ...request, kind: "evidence-unavailable", ...missing };
  }
  const report = await readReport(engine, conflict.createdPath);
  const sections = [
    ...new Set([...(entry.settles?.sections ?? []), ...sectionsIn(report ?? ""), ...sectionsOf(conflict)]),
  ];
  const choice = {
    version: resolution === "keep-local" ? "local" : "incoming",
    settles: { report: conflict.createdPath, sections },
  } as const;
  const result = await new Arrival(engine, incoming, entry, {}, choice).run();
  if (result.kind === "retry") {
    engine.lookNow(result.look);
    return { ...request, kind: "retryable-failure", stage: "source-read", retryable: true, resolutionApplied: false };
  }
  return { ...request, kind: "resolved", report: report === null ? "missing" : "archived" };
}

/** Ends a conflict whose file holds by now what the server has. */
export async function settleAgreement(engine: EngineInternals, entry: ManifestEntry): Promise<ApplyResult> {
  const { path, conflict, file } = entry;
  const { remote, remoteRevId } = conflict!;
  const place = { path: entry.serverPath ?? path ?? "", revId: remoteRevId, parentRevId: null };
  const bytes = remote && path !== null ? await engine.vault.fs.read(path) : null;
  const meta = { ...(remote ?? DELETION), file, createdAt: 0 };
  return new Arrival(engine, { ...place, meta, bytes }, entry, {}).run();
}

async function incomingVersion(
  { revisions }: EngineInternals,
  { file, path, serverPath }: ManifestEntry,
  { remote, remoteRevId, evidenceRefs }: SyncConflictRecord,
): Promise<IncomingRevision | null> {
  const place = { path: serverPath ?? path ?? "", revId: remoteRevId, parentRevId: null };
  if (!remote) return { ...place, meta: { ...DELETION, file }, bytes: null };
  const ref = evidenceRefs?.incomingBytesRef;
  const version = ref === undefined ? null : await revisions.getBaseBytes(ref);
  if (version?.kind !== "known" || !version.bytes) return null;
  return { ...place, meta: { ...remote, file, createdAt: 0 }, bytes: version.bytes };
}

const DELETION = { contentHash: "", size: 0, compression: "identity", createdAt: 0 } as const;

async function readReport({ vault }: EngineInternals, path: string): Promise<string | null> {
  return (await vault.fs.stat(path)) ? decodeUtf8(await vault.fs.read(path)) : null;
}
