import { holding, isWhole, oneOf } from "../../../shared/account/checks";
import { FilePayloadError } from "./payload";

const FAILURE_STAGES = [
  "metadata-validate",
  "content-decrypt",
  "content-decompress",
  "content-validate",
  "revision-validate",
  "catch-up",
  "live-revision",
  "upload",
  "filesystem",
  "manifest",
  "index",
] as const;
export type SyncFailureStage = (typeof FAILURE_STAGES)[number];

/** Names of errors, which tell support enough. Their messages may hold paths. */
const FAILURE_REASONS = [
  "AbortError",
  "AlreadyExistsError",
  "FileChangedError",
  "FilePayloadError",
  "NotFoundError",
  "PathIdentityError",
  "QuotaExceededError",
  "RangeError",
  "TypeError",
  "UntrackedRefError",
  "unknown",
] as const;

/** What can be told of a failure without a word of what the person writes. */
export interface SyncFailureDiagnostic {
  readonly recordedAt: number;
  readonly stage: SyncFailureStage;
  readonly reason: (typeof FAILURE_REASONS)[number];
  readonly revisionCount: number;
  readonly elapsedMs: number;
}

export function buildSyncFailureDiagnostic(
  error: unknown,
  fallbackStage: SyncFailureStage,
  revisionCount: number,
  elapsedMs: number,
  now: number,
): SyncFailureDiagnostic {
  const name = error instanceof Error ? error.name : "";
  return {
    recordedAt: now,
    stage: error instanceof FilePayloadError ? error.stage : fallbackStage,
    reason: FAILURE_REASONS.find((reason) => reason === name) ?? "unknown",
    revisionCount,
    elapsedMs: Math.max(0, Math.round(elapsedMs)),
  };
}

/** For one that was stored: null unless it says nothing but this. */
export function parseSyncFailureDiagnostic(value: unknown): SyncFailureDiagnostic | null {
  if (!isDiagnostic(value)) return null;
  const { recordedAt, stage, reason, revisionCount, elapsedMs } = value;
  return { recordedAt, stage, reason, revisionCount, elapsedMs };
}

const isDiagnostic = holding<SyncFailureDiagnostic>({
  recordedAt: isWhole,
  stage: oneOf(...FAILURE_STAGES),
  reason: oneOf(...FAILURE_REASONS),
  revisionCount: isWhole,
  elapsedMs: isWhole,
});
