/*
 * Applies a previewed table import to the notes of one vault, and hands out the other import
 * operations beside it. `applyImportPreview` gives the shared apply procedure its ports: preflight
 * questions, note changes, checkpoints and a clock. Changes arrive as batches of operations; a
 * batch works on a few of them at a time and reports its changes to the index together. A
 * workspace guard taken at the start is asked again after port results and around operations, so
 * an apply ends once the workspace is another one.
 */
import { canonicalJson } from "../../../../shared/json/canonical-json";
import { runWithConcurrency } from "../../../../shared/run-with-concurrency";
import { WriteQueues } from "../../../../shared/write-queues";
import { applyTableImportPreview } from "../../../import/apply/apply-preview";
import type { ImportApplyMutationContext, ImportApplyMutationResult } from "../../../import/apply/contracts";
import { cancelledOperation, importOperationFailure } from "../../../import/apply/results";
import type { ImportPreviewOperation, ImportPreviewV1 } from "../../../import/preview/contracts";
import { IMPORT_APPLY_BATCH_SIZE } from "../../../import/routines/limits";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import { IMPORT_CHANGE_ORIGIN, type ImportApplyOptions } from "../operations/imports";
import { writeCheckpoint } from "./checkpoints";
import { IdentityLookups } from "./identity-lookup";
import { keepFinishedImport, openCheckpoint } from "./imported-files";
import type { ImportWork } from "./imports";
import { NoteImports } from "./note-imports";
import { findPrivateImportParts } from "./private-parts";
import { PropertyHolders } from "./property-holders";
import { importGuard, routineDocumentOperations } from "./routine-documents";

/** A disk that is asked for several notes at once is sooner done with all of them. */
const NOTES_AT_ONCE = 8;

/** The work behind the operations of imports. It is loaded with the first of them. */
export function createImportWork(data: DataLayerInternals): ImportWork {
  // The lookups and the note changes get the same instance, so both work from one view of which
  // notes hold a property.
  const holders = new PropertyHolders(data);
  const lookups = new IdentityLookups(data, holders);
  const notes = new NoteImports(data, holders);
  return {
    ...routineDocumentOperations(data),
    createImportIdentityLookupSession: (request) => lookups.openLookup(request),
    findPrivateImportParts: (parts) => findPrivateImportParts(data, parts),
    async applyImportPreview(request, options) {
      // Without a way to read the source again, preflight could not compare the file with the
      // preview. The call therefore rejects before anything is read or written.
      if (typeof options?.source?.readCurrentSource !== "function") {
        throw new TypeError("An import apply source snapshot port is required.");
      }
      const assertWorkspace = importGuard(data);
      // The check comes after the wait, because the workspace can change while a port is still
      // working. A result that arrives too late then throws instead of being used.
      const guarded = async <T>(work: Promise<T>): Promise<T> => {
        const result = await work;
        assertWorkspace();
        return result;
      };
      const result = await applyTableImportPreview(request, {
        preflight: {
          getCurrentRoutine: (routineId) => guarded(data.getImportRoutine(routineId)),
          readCurrentSource: (...args) => guarded(options.source.readCurrentSource(...args)),
          validateContext: (scope) => guarded(isSameScope(data, scope)),
          authorize: (asked, { signal }) => guarded(authorize(options, asked, signal)),
        },
        mutations: {
          verifySuccessfulOperations: (operations, context) =>
            eachOperation(operations, context, assertWorkspace, (operation) => notes.verify(operation, context)),
          applyBatch: (operations, context) => applyBatch(data, notes, operations, context, assertWorkspace),
        },
        checkpoints: {
          read: (key) => guarded(openCheckpoint(data, key, request)),
          write: (checkpoint) => guarded(writeCheckpoint(data, checkpoint)),
        },
        clock: { now: () => options.now?.() ?? new Date(data.now()).toISOString() },
        ...(options.onProgress && { onProgress: options.onProgress }),
      });
      // Only the finished result carries the key, so this has to wait for the apply to end. With a
      // null key there is no checkpoint to keep.
      if (result.checkpointKey !== null) await keepFinishedImport(data, result.checkpointKey, request.preview);
      return result;
    },
  };
}

/**
 * Compiles the preview's query anew and accepts it only if the query text and the date context
 * come out the same. A missing loader leaves the scope undefined and a throw is caught: both
 * answer false, so doubt stops the apply.
 */
async function isSameScope(
  data: DataLayerInternals,
  { query, dateContext }: ImportPreviewV1["scope"],
): Promise<boolean> {
  try {
    const scope = (await data.deps.loadImportScopes?.())?.({ query }, dateContext);
    return scope?.query === query && canonicalJson(scope.dateContext) === canonicalJson(dateContext);
  } catch {
    return false;
  }
}

type Authorization = Parameters<Parameters<typeof applyTableImportPreview>[1]["preflight"]["authorize"]>[0];

/**
 * A manual run is decided by its confirmation alone and never reaches the policy. An automated one
 * must first pass the routine's own settings: with `autoApply` and `filePerRun` both on, the
 * answer is "automation-not-admitted" even if a policy is present.
 */
async function authorize(
  { automationPolicy }: ImportApplyOptions,
  { execution, routine, preview }: Authorization,
  signal: AbortSignal | undefined,
): Promise<{ readonly allowed: boolean; readonly code: string | null }> {
  if (execution.mode === "manual") {
    return { allowed: execution.confirmed, code: execution.confirmed ? null : "preview-not-confirmed" };
  }
  if (!routine.automation.autoApply || routine.source.filePerRun) {
    return { allowed: false, code: "automation-not-admitted" };
  }
  if (!automationPolicy) return { allowed: false, code: "runner-policy-required" };
  const { approvalId } = execution;
  return automationPolicy.authorize({ approvalId, routine, previewId: preview.token.id, signal });
}

/** Changes many notes, and tells of them at once. */
async function applyBatch(
  data: DataLayerInternals,
  notes: NoteImports,
  operations: readonly ImportPreviewOperation[],
  context: ImportApplyMutationContext,
  assertWorkspace: () => void,
): Promise<readonly ImportApplyMutationResult[]> {
  // Too large a batch is refused whole, before any of its notes is touched.
  if (operations.length > IMPORT_APPLY_BATCH_SIZE) {
    throw new RangeError(`Import apply batches accept at most ${IMPORT_APPLY_BATCH_SIZE} operations.`);
  }
  const batch: IndexChangeBatch = createIndexChangeBatch(IMPORT_CHANGE_ORIGIN);
  // The batch fills as notes are written. If a changed workspace throws halfway, `finally` still
  // brings the notes written so far into the index.
  try {
    return await eachOperation(operations, context, assertWorkspace, (operation) =>
      notes.apply(operation, context, batch),
    );
  } finally {
    // The index file can wait: what it misses after a crash, the next start finds by the files' times.
    if (hasIndexChanges(batch)) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }
}

/** No operation keeps another one from its own result. Only another workspace ends them all. */
async function eachOperation(
  operations: readonly ImportPreviewOperation[],
  { signal }: ImportApplyMutationContext,
  assertWorkspace: () => void,
  work: (operation: ImportPreviewOperation) => Promise<ImportApplyMutationResult>,
): Promise<readonly ImportApplyMutationResult[]> {
  // Operations end in any order, so results are kept by id and put back into the order of the
  // input at the end. Ids must differ within a batch, or one result would stand for two
  // operations.
  const results = new Map<string, ImportApplyMutationResult>();
  const run = async (operation: ImportPreviewOperation) => {
    // This throws outside the catch below, so a changed workspace rejects the whole run, while an
    // error from one note becomes that operation's result. The signal is read as each turn comes:
    // an abort marks as cancelled what has not begun.
    assertWorkspace();
    const result = signal?.aborted
      ? cancelledOperation(operation)
      : await work(operation).catch((error) => importOperationFailure(operation, error));
    results.set(operation.operationId, result);
  };
  // Where new notes have one name, the first row gets it on every computer.
  const names = new WriteQueues();
  await runWithConcurrency(operations, NOTES_AT_ONCE, (operation) => {
    // Updates claim no new file name and need no queue. New notes queue by folder and lower-cased
    // file name: the titles "Two" and "two" in one folder wait for each other, while other names
    // go on beside them.
    if (operation.kind === "update") return run(operation);
    const { folder, title } = operation.destination;
    return names.run(`${folder}/${noteFilenameForTitle(title).toLowerCase()}`, () => run(operation));
  });
  // The workspace may have changed during the last operation, so the guard is asked once more. By
  // now each operation has an entry in the map, which is why the cast below holds.
  assertWorkspace();
  return operations.map(({ operationId }) => results.get(operationId) as ImportApplyMutationResult);
}
