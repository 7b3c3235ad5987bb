/*
 * Turns an accepted import preview into changes, through ports that do the reading and writing.
 * The request is first checked against the routine, source and scope as they are now, and a
 * refusal comes back as a code before a mutation port is called. Then one run verifies what its
 * checkpoint lists as done, applies the rest in batches and stores a new checkpoint after each of
 * these. The statuses gathered on the way are summed up into the detail of the result.
 */
import { isErrorNamed } from "../../../shared/fs/errors";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { inSlices } from "../../../shared/slices";
import type { ImportPreviewOperation, ImportPreviewV1, ImportSourceSnapshot } from "../preview/contracts";
import { importCreateNoteId, importOperationId } from "../preview/ids";
import { CHECKPOINTED_STATUSES, IMPORT_APPLY_BATCH_SIZE } from "../routines/limits";
import type { ImportRoutine } from "../routines/routine";
import { materialConfigurationSignature } from "../routines/signature";
import { checkpointFor, importApplyCheckpointKey, validateImportApplyCheckpoint } from "./checkpoint";
import {
  type ImportApplyMutationContext,
  type ImportApplyMutationResult,
  type ImportApplyPorts,
  type ImportApplyRequest,
  type ImportApplyRunResultV1,
  isSuccess,
} from "./contracts";
import { assertMutationResults, buildRunDetail, mutationPortFailure, type RunProgress } from "./results";
import { selectImportOperations } from "./select-operations";
import { validateImportPreviewSteps } from "./validate-preview";

/**
 * Writes what a preview proposes, batch by batch. A checkpoint says after each one how far the run has come, so that a
 * run that ended halfway goes on with the next try and does nothing twice.
 */
export async function applyTableImportPreview(
  request: ImportApplyRequest,
  ports: ImportApplyPorts,
): Promise<ImportApplyRunResultV1> {
  const admitted = await admit(request, ports);
  // Read from the request before it is known to be sound, hence the optional steps. A refusal can
  // so still name the preview it is about.
  const previewId = request?.preview?.token?.id ?? null;
  // A string is the code of a refusal; an object means that the run may begin.
  if (typeof admitted === "string") {
    return { version: 1, status: "invalid", previewId, checkpointKey: null, preflightFailure: admitted, detail: null };
  }
  const run = new ApplyRun(request, ports, admitted);
  const detail = buildRunDetail(await run.finish());
  return {
    version: 1,
    status: detail.status,
    previewId,
    checkpointKey: run.key,
    preflightFailure: null,
    detail,
  };
}

interface Admitted {
  readonly preview: ImportPreviewV1;
  readonly routine: ImportRoutine;
  readonly selected: readonly ImportPreviewOperation[];
}

/** Compares the world with what the preview was made from. Nothing is planned anew behind the person's back. */
async function admit(request: ImportApplyRequest, ports: ImportApplyPorts): Promise<Admitted | string> {
  // The checks go from the request itself to the outside world. Authorization comes last, because
  // it is asked about a routine and a preview that have passed the others.
  const { preflight } = ports;
  const options = request?.signal ? { signal: request.signal } : {};
  let preview: ImportPreviewV1;
  // Whatever validation throws, also for a preview that is absent, becomes one code. The preflight
  // calls further down are not caught: if one rejects, the whole call rejects.
  try {
    preview = await inSlices(validateImportPreviewSteps(request?.preview));
  } catch {
    return "invalid-preview";
  }
  const selected = selectImportOperations(request, preview);
  if (typeof selected === "string") return selected;
  const routine = await preflight.getCurrentRoutine(preview.routine.id, options);
  if (!routine) return "routine-not-found";
  // Both must match: a new revision refuses the preview even if the signature is still the same.
  const isSameRoutine =
    routine.revision === preview.routine.revision &&
    materialConfigurationSignature(routine) === preview.routine.materialConfigurationSignature;
  if (!isSameRoutine) return "routine-changed";
  if (!isSameSource(await preflight.readCurrentSource(routine.source, options), preview.source))
    return "source-changed";
  if (!(await preflight.validateContext(preview.scope, options))) return "scope-changed";
  const { execution } = request;
  const { allowed, code } = await preflight.authorize({ execution, routine, preview }, options);
  return allowed ? { preview, routine, selected } : (code ?? "not-authorized");
}

/**
 * Compares by content, as canonical JSON. Another header row makes it another source; another
 * label doesn't.
 */
function isSameSource(current: ImportSourceSnapshot, planned: ImportSourceSnapshot): boolean {
  // The same file may go by another name now.
  const essence = ({ kind, fingerprint, sheet, headerRow }: ImportSourceSnapshot) =>
    canonicalJson({ kind, fingerprint, sheet, headerRow });
  return essence(current) === essence(planned);
}

/**
 * The state of a single run. Statuses and successes pile up in it, so finish() is meant to be
 * called once for each instance.
 */
class ApplyRun {
  readonly key: string;
  private readonly context: ImportApplyMutationContext;
  /**
   * One result per operation handled, the verified ones first and then those applied by this run.
   */
  private readonly statuses: ImportApplyMutationResult[] = [];
  /**
   * The ids that go into the checkpoint. It can hold more than the statuses show: ids from the
   * stored checkpoint and updates that are left to the person.
   */
  private readonly succeeded = new Set<string>();
  private checkpointed = 0;
  private hasLostCheckpoint = false;

  constructor(
    private readonly request: ImportApplyRequest,
    private readonly ports: ImportApplyPorts,
    private readonly admitted: Admitted,
  ) {
    const { preview, routine } = admitted;
    const { runId, execution, signal } = request;
    const { fingerprint, label } = preview.source;
    // The same run id with the same routine and file finds its checkpoint again. Another run id
    // starts from nothing.
    this.key = importApplyCheckpointKey({ routineId: routine.id, runId, sourceFingerprint: fingerprint });
    this.context = { routine, preview, runId, sourceLabel: label, execution, signal };
  }

  async finish(): Promise<RunProgress> {
    const { mutations, checkpoints, onProgress } = this.ports;
    const { selected, preview } = this.admitted;
    // A stored checkpoint that fails its validation throws here, before anything is written.
    const stored = await checkpoints.read(this.key, this.options);
    const done = new Set(stored ? validateImportApplyCheckpoint(stored).succeededOperationIds : []);
    for (const id of done) this.succeeded.add(id);
    for (const { classification, rowId, note } of preview.rows) {
      if (classification === "unchanged" && note) this.leaveToPerson(rowId, note.id);
    }
    // The split goes by what the checkpoint held, not by the ids just added above. With 250
    // selected and 100 of them done, 100 are verified and 150 are pending.
    const before = selected.filter(({ operationId }) => done.has(operationId));
    const pending = selected.filter(({ operationId }) => !done.has(operationId));
    this.checkpointed = before.length;
    // These are only verified, not applied again. What run() returns is of no interest here, since
    // the pending batches don't depend on it.
    for (const batch of batchesOf(before)) await this.run(batch, mutations.verifySuccessfulOperations, "verify-failed");
    onProgress?.(before.length, selected.length);
    for (const batch of batchesOf(pending)) {
      // A signal is looked at between batches; within one, it is up to the port, which gets it in
      // the context.
      if (this.isCancelled) break;
      const goesOn = await this.run(batch, mutations.applyBatch, "mutation-batch-failed");
      onProgress?.(this.statuses.length, selected.length);
      // The checkpoint is written before goesOn is looked at, so that a batch that ends the run
      // still leaves its successes behind.
      if (!(await this.writeCheckpoint()) || !goesOn) break;
    }
    // Without pending batches the loop writes no checkpoint, yet unchanged rows may have added
    // ids. Comparing sizes is enough, because succeeded started with all of done and only grows.
    if (pending.length === 0 && this.succeeded.size > done.size) await this.writeCheckpoint();
    return this.progress;
  }

  /**
   * The note says what its row says. An automatic run has the same name until its file changes: whatever the note says
   * by then is the person's, and counts as done.
   */
  private leaveToPerson(rowId: string, noteId: string): void {
    this.succeeded.add(importOperationId(rowId, "update", noteId));
  }

  /** False when the run must end with this batch. */
  private async run(
    batch: readonly ImportPreviewOperation[],
    work: ImportApplyPorts["mutations"]["applyBatch"],
    failureCode: string,
  ): Promise<boolean> {
    let results: readonly ImportApplyMutationResult[];
    let hasFailed = false;
    try {
      const answers = await work(batch, this.context);
      // An answer that doesn't fit the batch throws, and is then treated like a port that failed:
      // each operation of the batch gets a failure.
      assertMutationResults(batch, answers);
      results = answers;
    } catch (error) {
      hasFailed = true;
      if (!isErrorNamed(error, "AbortError")) console.warn("[import] A batch of changes failed", error);
      results = batch.map((operation) => mutationPortFailure(operation, error, failureCode));
    }
    for (const result of results) {
      this.statuses.push(result);
      if (isSuccess(result.outcome)) this.succeeded.add(result.operationId);
    }
    // Has to follow the loop above, which records the creations that succeeded. For each of them,
    // a later update of the new note under this run counts as done too.
    for (const { kind, rowId, operationId } of batch) {
      const isMade = kind === "create" && this.succeeded.has(operationId);
      if (isMade) this.leaveToPerson(rowId, importCreateNoteId(operationId));
    }
    return !hasFailed && results.every(({ outcome }) => outcome !== "cancelled");
  }

  private async writeCheckpoint(): Promise<boolean> {
    const { key, succeeded: successful, request, progress } = this;
    const { preview, routine } = this.admitted;
    try {
      // Only the statuses kept in the checkpoint are limited. The ids that succeeded are passed on
      // in full.
      const detail = buildRunDetail(progress, CHECKPOINTED_STATUSES);
      const now = this.ports.clock.now();
      const checkpoint = checkpointFor({ key, routine, runId: request.runId, preview, successful, detail, now });
      await this.ports.checkpoints.write(checkpoint, this.options);
      return true;
    } catch (error) {
      // Going on, a crash could leave more work undone than the next try would look for.
      console.warn("[import] The progress of an import could not be saved", error);
      this.hasLostCheckpoint = true;
      return false;
    }
  }

  private get progress(): RunProgress {
    const { checkpointed, statuses } = this;
    const selected = this.admitted.selected.length;
    // Where an operation was called off, its own outcome says so.
    const isCutShort =
      this.isCancelled && statuses.length < selected && !statuses.some(({ outcome }) => outcome === "cancelled");
    // With 250 statuses of which 100 were verified, 150 count as attempted. A lost checkpoint
    // outranks a cancellation, and when neither applies, terminal stays undefined and the statuses
    // speak for themselves.
    return {
      selected,
      checkpointed,
      attempted: statuses.length - checkpointed,
      statuses,
      sourceLabel: this.context.sourceLabel,
      terminal: this.hasLostCheckpoint ? "failed" : isCutShort ? "cancelled" : undefined,
    };
  }

  private get isCancelled(): boolean {
    return this.request.signal?.aborted === true;
  }

  private get options(): { readonly signal?: AbortSignal } {
    const { signal } = this.request;
    return signal ? { signal } : {};
  }
}

/**
 * With batches of 100, 250 items give three slices, the last with 50, as slice stops at the end.
 * An empty list gives no batch.
 */
function batchesOf<T>(items: readonly T[]): readonly (readonly T[])[] {
  const count = Math.ceil(items.length / IMPORT_APPLY_BATCH_SIZE);
  return Array.from({ length: count }, (_, index) =>
    items.slice(index * IMPORT_APPLY_BATCH_SIZE, (index + 1) * IMPORT_APPLY_BATCH_SIZE),
  );
}
