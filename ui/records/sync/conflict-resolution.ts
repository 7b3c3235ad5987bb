import type { MemberPath } from "./merge-outcome";

export const CONFLICT_RESOLUTIONS = [
  "keep-local",
  "keep-incoming",
  "reconcile-settings",
  "reconcile-structured",
  "manual",
] as const;
export type ConflictResolution = (typeof CONFLICT_RESOLUTIONS)[number];

/** Names a version by its content. Null stands for no file. */
export function reviewTokenOf(sha256: string | null): string {
  return sha256 ?? "absent";
}

export interface ConflictResolutionRequest {
  readonly path: string;
  /** The conflict that the person saw: another one is left alone. */
  readonly conflictId: string;
  readonly resolution: ConflictResolution;
  /** Where only single values have two versions: the one that is meant, instead of all. */
  readonly member?: MemberPath;
  /** Goes with "manual". */
  readonly edited?: EditedVersion;
  /** Of the review on which the choice rests. */
  readonly reviewToken?: string;
}

/** What somebody made of both versions. */
export interface EditedVersion {
  readonly bytes: Uint8Array;
  /** Of the version here that they had before them: a later one isn't overwritten. */
  readonly localHash: string;
}

export type ConflictResolutionResult = ConflictResolutionRequest &
  (
    | { readonly kind: "resolved"; readonly report: "archived" | "missing" }
    | { readonly kind: "invalid-request"; readonly reason: "path" | "conflict-id" | "resolution" }
    | { readonly kind: "no-longer-active" | "review-required" | "manual-required" }
    | { readonly kind: "stale-generation"; readonly activeConflictId: string }
    | {
        readonly kind: "evidence-unavailable";
        readonly evidence: "incoming-version";
        readonly reason: "incoming-missing";
        readonly resolutionApplied: false;
      }
    /** What must be kept first could not be: nothing was overwritten. */
    | {
        readonly kind: "preservation-failed";
        readonly artifact: "conflict-report" | "local-source";
        readonly code: string;
        readonly retryable: boolean;
      }
    /** With `resolutionApplied`, the choice stands and only cleaning up is left. */
    | {
        readonly kind: "retryable-failure";
        readonly stage:
          | "source-read"
          | "report-read"
          | "source-apply"
          | "outbox-commit"
          | "manifest-commit"
          | "evidence-cleanup"
          | "report-cleanup"
          | "unknown";
        readonly retryable: true;
        readonly resolutionApplied: boolean;
      }
  );
