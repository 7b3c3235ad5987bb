import type { ImportPreviewOperation, ImportPreviewV1, ImportSourceSnapshot } from "../preview/contracts";
import type { ImportRoutine, ImportSource } from "../routines/routine";
import type { SourceFingerprint } from "../tables/read-source";

/** Who consents to the changes: the person who has seen them, or what they have approved for this device. */
export type ImportApplyExecution =
  | { readonly mode: "manual"; readonly confirmed: boolean }
  | { readonly mode: "automation"; readonly approvalId: string };

export interface ImportApplyRequest {
  readonly preview: ImportPreviewV1;
  /** The id of the preview that was consented to. */
  readonly acceptedPreviewId: string;
  /** The same for every try to apply one preview, so that none does again what an earlier one did. */
  readonly runId: string;
  /** All of them by default. */
  readonly operationIds?: readonly string[];
  readonly execution: ImportApplyExecution;
  readonly signal?: AbortSignal;
}

/** What became of an operation. The first three mean that the note is as it was to be. */
export const IMPORT_OUTCOMES = {
  updated: "updated",
  created: "created",
  unchanged: "unchanged",
  stale: "stale",
  denied: "denied",
  missing: "missing",
  "identity-conflict": "identityConflict",
  "audit-capacity": "auditCapacity",
  failed: "failed",
  cancelled: "cancelled",
} as const;
export type ImportApplyOperationOutcome = keyof typeof IMPORT_OUTCOMES;

export function isSuccess(outcome: ImportApplyOperationOutcome): boolean {
  return outcome === "updated" || outcome === "created" || outcome === "unchanged";
}

export interface ImportApplyMutationResult {
  readonly operationId: string;
  readonly kind: ImportPreviewOperation["kind"];
  readonly outcome: ImportApplyOperationOutcome;
  /** Another try may bring it about. */
  readonly retryable: boolean;
  readonly code: string | null;
  /** The note's title. */
  readonly label: string | null;
  readonly changedProperties: readonly string[];
}

export type ImportApplyOperationStatusV1 = ImportApplyMutationResult;

export type ImportApplyRunCountsV1 = Readonly<
  Record<"selected" | "checkpointed" | "attempted" | (typeof IMPORT_OUTCOMES)[ImportApplyOperationOutcome], number>
>;

export interface ImportApplyRunDetailV1 {
  readonly status: "applied" | "partial" | "cancelled" | "failed";
  readonly sourceLabel: string;
  readonly counts: ImportApplyRunCountsV1;
  readonly changedProperties: readonly string[];
  readonly statuses: readonly ImportApplyOperationStatusV1[];
  readonly omittedStatuses: number;
}

export interface ImportApplyRunResultV1 {
  readonly version: 1;
  readonly status: "invalid" | ImportApplyRunDetailV1["status"];
  readonly previewId: string | null;
  readonly checkpointKey: string | null;
  /** Why nothing was begun. */
  readonly preflightFailure: string | null;
  readonly detail: ImportApplyRunDetailV1 | null;
}

/** How far a run has come, on the disk. */
export interface ImportApplyCheckpointV1 {
  readonly version: 1;
  readonly key: string;
  readonly routineId: string;
  readonly runId: string;
  readonly sourceFingerprint: SourceFingerprint;
  readonly materialConfigurationSignature: string;
  readonly lastPreviewId: string;
  readonly succeededOperationIds: readonly string[];
  readonly updatedAt: string;
  readonly detail: ImportApplyRunDetailV1;
}

export interface ImportApplyMutationContext {
  readonly routine: ImportRoutine;
  readonly preview: ImportPreviewV1;
  readonly runId: string;
  readonly sourceLabel: string;
  readonly execution: ImportApplyExecution;
  readonly signal: AbortSignal | undefined;
}

type Cancellable = { readonly signal?: AbortSignal };

export interface ImportApplyPorts {
  readonly preflight: {
    getCurrentRoutine(routineId: string, options: Cancellable): Promise<ImportRoutine | null>;
    readCurrentSource(source: ImportSource, options: Cancellable): Promise<ImportSourceSnapshot>;
    /** Whether the scope still means what it meant for the preview. */
    validateContext(scope: ImportPreviewV1["scope"], options: Cancellable): Promise<boolean>;
    authorize(
      request: {
        readonly execution: ImportApplyExecution;
        readonly routine: ImportRoutine;
        readonly preview: ImportPreviewV1;
      },
      options: Cancellable,
    ): Promise<{ readonly allowed: boolean; readonly code: string | null }>;
  };
  readonly mutations: {
    /** Looks whether what an earlier try did is still there. */
    verifySuccessfulOperations(
      operations: readonly ImportPreviewOperation[],
      context: ImportApplyMutationContext,
    ): Promise<readonly ImportApplyMutationResult[]>;
    applyBatch(
      operations: readonly ImportPreviewOperation[],
      context: ImportApplyMutationContext,
    ): Promise<readonly ImportApplyMutationResult[]>;
  };
  readonly checkpoints: {
    read(key: string, options: Cancellable): Promise<unknown>;
    write(checkpoint: ImportApplyCheckpointV1, options: Cancellable): Promise<void>;
  };
  readonly clock: { now(): string };
  /** Hears how many of the chosen operations are over. */
  onProgress?(done: number, total: number): void;
}
