/*
 * Compares local, incoming and ancestor bytes to choose between taking the remote revision,
 * keeping the local file, writing merged bytes and reporting a conflict. Nothing is written here:
 * the caller gets a decision to carry out. Special cases come before general ones, and later
 * checks rely on earlier ones having returned, so their order matters. Edits on both sides go
 * through mergeBeside, whose clean result decide turns into a decision, while conflict reports
 * take their own way through decideReport.
 */
import type { HandwritingMerger, MergeOutcome } from "../../records/sync/merge-outcome";
import { hasColourKeys, syncedFileKind } from "../../records/sync/path-kinds";
import type { RemoteChangeDecision, RemoteChangeRequest } from "../../records/sync/remote-change";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { preserveColourKeysOnMerge } from "../../vault/settings/colour-keys";
import { mergeConflictReports } from "./conflict-reports";
import { mergeBeside } from "./merge-beside";

type Version = Uint8Array | null;

const NOTHING = new Uint8Array();

/** Decides what one incoming revision does to the file that is here. */
export async function classifyRemoteChange(
  request: RemoteChangeRequest,
  handwriting: HandwritingMerger,
): Promise<RemoteChangeDecision> {
  const { path, local, incoming, conflicted } = request;
  // Undefined means that the ancestor isn't known, null that it is known and there was no file.
  // The two take different branches below.
  const ancestor = request.ancestor.kind === "known" ? request.ancestor.bytes : undefined;
  const conflict = (reason: string): RemoteChangeDecision => {
    const conflictKind = local && incoming ? "merge-failed" : "delete-conflict";
    return { kind: "conflict", conflictKind, reason };
  };
  // A missing callback or a rejected promise counts as no, so a failed lookup doesn't let the
  // incoming bytes replace the local ones.
  const precedes = async () => (await request.localPrecedesIncoming?.().catch(() => false)) ?? false;
  const kind = syncedFileKind(path);

  // A page gives way only to a later version of itself. One that is damaged already comes and goes as it is.
  if (kind === "ink" && local && incoming && !sameVersion(incoming, ancestor ?? null)) {
    const problem = handwriting.check(local) === null ? handwriting.check(local, incoming, ancestor ?? null) : null;
    if (problem !== null) return conflict(problem);
  }
  if (sameVersion(local, incoming)) return { kind: "remote", unchanged: true };
  // Reports go before the check for an unresolved conflict, which would keep their sections from
  // being merged.
  if (kind === "conflict-report")
    return decideReport(request, ancestor ?? null) ?? conflict("unreadable conflict report");
  if (conflicted) return conflict("unresolved conflict");

  const merge = async (base: Version | undefined, reason?: string): Promise<RemoteChangeDecision> => {
    if (!local || !incoming) return conflict(reason ?? "edit/delete conflict");
    const isBaseUnknown = base == null;
    const versions = { path, base: base ?? NOTHING, ours: local, theirs: incoming, acceptedIncoming: true };
    const outcome = await mergeBeside({ ...versions, ...(isBaseUnknown && { isBaseUnknown }) }, handwriting);
    return outcome.kind === "conflict" ? conflict(reason ?? outcome.reason) : decide(outcome, local, incoming);
  };
  if (ancestor === undefined) {
    if (local && incoming && (await precedes())) return { kind: "remote", unchanged: false };
    return merge(undefined, "missing merge base");
  }
  // Stands before the shortcuts below, since taking one side whole could drop colour keys.
  if (hasColourKeys(path) && ancestor && local && incoming && losesColours(ancestor, local, incoming)) {
    return merge(ancestor);
  }
  if (sameVersion(local, ancestor)) return { kind: "remote", unchanged: false };
  if (!local || !incoming) return conflict("edit/delete conflict");
  // Without the first test, an incoming revision equal to the ancestor could replace edits made
  // only here.
  if (!sameVersion(incoming, ancestor) && (await precedes())) return { kind: "remote", unchanged: false };
  if (ancestor === null) return merge(null, "independent create collision");
  if (sameVersion(incoming, ancestor)) return { kind: "local", bytes: local };
  return merge(ancestor);
}

function sameVersion(a: Version, b: Version): boolean {
  // An empty file is still an object and so truthy: it differs from null, which is a missing file.
  return a && b ? sameBytes(a, b) : a === b;
}

/** A merge that came to what is here or there already needs no writing. */
function decide(
  { bytes, localBackup, clashes }: Extract<MergeOutcome, { kind: "clean" }>,
  local: Uint8Array,
  incoming: Uint8Array,
): RemoteChangeDecision {
  const asked = clashes && { clashes };
  // A backup rules out both shortcuts, since only the merged decision carries it.
  if (!localBackup && sameBytes(bytes, incoming)) return { kind: "remote", unchanged: false, ...asked };
  if (!localBackup && sameBytes(bytes, local)) return { kind: "local", bytes: local };
  return { kind: "merged", bytes, ...(localBackup && { localBackup }), ...asked };
}

function losesColours(ancestor: Uint8Array, ...sides: readonly Uint8Array[]): boolean {
  return sides.some((side) => preserveColourKeysOnMerge(ancestor, side) !== side);
}

/** Reports are never in conflict themselves: deleting one only removes the sections that it had. */
function decideReport({ local, incoming }: RemoteChangeRequest, ancestor: Version): RemoteChangeDecision | null {
  const bytes = mergeConflictReports(ancestor, local, incoming);
  if (bytes === undefined) return null;
  if (sameVersion(bytes, incoming)) return { kind: "remote", unchanged: false };
  // With sections A and B in the ancestor, only A here and only B incoming, none is kept: bytes is
  // null, and the local decision passes that null on.
  return sameVersion(bytes, local) || bytes === null ? { kind: "local", bytes } : { kind: "merged", bytes };
}
