import { PathIdentityError } from "../../../shared/fs/errors";
import { hashOf } from "../../../shared/json/digest";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { RemoteApplyContext } from "../../records/sync/apply";
import { type SyncConflictKind, type SyncConflictRecord, sectionsOf } from "../../records/sync/conflict";
import type { ConflictEvidenceSide } from "../../records/sync/conflict-inspection";
import type { SyncedFiles } from "../../records/sync/synced-vault";
import { conflictIdOf, transitionConflictState } from "../safety/conflict-state";
import { idLineOf, reportHeader, reportSection } from "./conflict-report";
import { type ConflictVersions, evidenceForReport, keepEvidence } from "./evidence";
import { conflictReportPath } from "./report-path";

export interface NewConflict {
  readonly file: string;
  /** Where the file lies here, or would lie. */
  readonly path: string;
  readonly kind: SyncConflictKind;
  readonly reason: string;
  /** Null stands for no file. */
  readonly local: Uint8Array | null;
  readonly localHash: string | null;
  readonly baseHash: string | undefined;
  readonly incoming: Uint8Array | null;
  readonly revId: string;
  readonly remote: SyncConflictRecord["remote"];
  /** Under which the version is kept that both began with. */
  readonly ancestor: string | null;
  readonly previous: SyncConflictRecord | null;
}

/**
 * Keeps both versions of a file, on this device and in a report beside it that travels to the others. Runs in the turn
 * of the report. The entry of the file follows, and then the report is finished.
 */
export async function recordConflict(context: RemoteApplyContext, conflict: NewConflict): Promise<SyncConflictRecord> {
  const { file, path, kind, reason, local, localHash, baseHash, incoming, revId, remote, previous } = conflict;
  const versions: ConflictVersions = {
    ancestor: await ancestorOf(context, conflict.ancestor),
    local: sideOf(local),
    incoming: sideOf(incoming),
  };
  const { evidenceRefs, evidenceStatus, kept } = await keepEvidence(context.revisions, file, revId, versions);
  const conflictId = conflictIdOf(localHash, remote?.contentHash ?? null);
  const earlier = previous ? sectionsOf(previous).filter((id) => id !== conflictId) : [];
  const observation: SyncConflictRecord = {
    conflictId,
    ...(earlier.length > 0 && { earlier }),
    kind,
    reason,
    remoteRevId: revId,
    remote,
    localHash,
    ...(baseHash !== undefined && { baseHash }),
    // One report tells of all that concerns a file until somebody has chosen, also after it moved.
    createdPath: conflictReportPath(
      context.manifest,
      previous?.createdPath ?? context.unfinishedReports.reportOf(conflictId) ?? path,
    ),
    createdAt: context.now(),
    evidenceRefs,
    evidenceStatus,
  };
  const next = transitionConflictState(previous, { type: "record-terminal-conflict", observation });
  if (next.state !== "active") throw new Error("A conflict ended while it was recorded.");
  await context.unfinishedReports.begin(next.conflict.conflictId, next.conflict.createdPath);
  const createdPath = await addToReport(
    context.vault.fs,
    next.conflict.createdPath,
    path,
    next.conflict,
    evidenceForReport(kept),
  );
  return { ...next.conflict, createdPath };
}

function sideOf(bytes: Uint8Array | null): ConflictEvidenceSide {
  return bytes ? { availability: "available", bytes } : { availability: "absent" };
}

async function ancestorOf({ revisions }: RemoteApplyContext, ref: string | null): Promise<ConflictEvidenceSide> {
  const base = ref === null ? null : await revisions.getBaseBytes(ref);
  if (base?.kind !== "known") {
    return { availability: "unavailable", reason: "source-unavailable", byteLength: null };
  }
  return sideOf(base.bytes);
}

/** Gives the path of the report. */
async function addToReport(
  fs: SyncedFiles,
  report: string,
  path: string,
  conflict: SyncConflictRecord,
  versions: ConflictVersions,
): Promise<string> {
  const before = (await fs.stat(report)) ? await fs.read(report) : null;
  const text = before ? (decodeUtf8(before) ?? "") : reportHeader(path);
  if (text.includes(idLineOf(conflict.conflictId))) return report;
  const after = new TextEncoder().encode(text + reportSection(path, conflict, versions));
  try {
    if (before) await fs.write(report, after, { replaces: { size: before.length, sha256: await hashOf(before) } });
    else await fs.writeNew(report, after);
    return report;
  } catch (error) {
    if (!(error instanceof PathIdentityError) || error.actualPath === null || before) throw error;
    // The report, or a folder on the way to it, is there already, but spelled in another way.
    const actual = error.actualPath.split("/");
    const spelled = [...actual, ...report.split("/").slice(actual.length)].join("/");
    return addToReport(fs, spelled, path, conflict, versions);
  }
}
