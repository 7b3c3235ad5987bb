import { checkpointFor, importWorkId } from "../../../import/apply/checkpoint";
import type { ImportApplyCheckpointV1, ImportApplyRequest } from "../../../import/apply/contracts";
import { buildRunDetail } from "../../../import/apply/results";
import type { ImportPreviewV1 } from "../../../import/preview/contracts";
import {
  isImported,
  parseImportRoutineDocument,
  type StoredRoutine,
  withImported,
} from "../../../import/routines/routine-document";
import type { DataLayerInternals } from "../internals";
import { IMPORT_ROUTINES_PATH } from "../vault-files";
import { encodeDocument } from "../writing/vault-documents";
import { readCheckpoint, writeCheckpoint } from "./checkpoints";
import { readRoutines } from "./routine-documents";

// The checkpoints of imports stay on their device. What all devices know is which file a routine has brought into the
// notes last: where they differ from it by then, a person has changed them.

/** The checkpoint of a run that is about to write. An automatic one begins behind what another device has done. */
export async function openCheckpoint(
  data: DataLayerInternals,
  key: string,
  { preview, runId, execution }: ImportApplyRequest,
): Promise<ImportApplyCheckpointV1 | null> {
  const stored = await readCheckpoint(data, key);
  const workId = importWorkId(preview);
  let isDone = false;
  await reviseRoutine(data, preview, (routine) => {
    isDone = isImported(routine, workId);
    return isDone ? routine : withImported(routine, null);
  });
  if (stored || !isDone || execution.mode !== "automation") return stored;
  const checkpoint = checkpointFor({
    key,
    runId,
    preview,
    routine: preview.routine,
    successful: new Set(preview.operations.map(({ operationId }) => operationId)),
    detail: buildRunDetail({ selected: 0, checkpointed: 0, attempted: 0, statuses: [], sourceLabel: "" }),
    now: new Date(data.now()).toISOString(),
  });
  await writeCheckpoint(data, checkpoint);
  return checkpoint;
}

/** Tells all devices of an import of which nothing is left to do. */
export async function keepFinishedImport(
  data: DataLayerInternals,
  key: string,
  preview: ImportPreviewV1,
): Promise<void> {
  try {
    const done = new Set((await readCheckpoint(data, key))?.succeededOperationIds);
    if (!preview.operations.every(({ operationId }) => done.has(operationId))) return;
    await reviseRoutine(data, preview, (routine) => withImported(routine, importWorkId(preview)));
  } catch (error) {
    // The notes are written. Another device that takes over would only write them once more.
    console.warn("[import] Other devices don't hear that an import is finished", error);
  }
}

async function reviseRoutine(
  data: DataLayerInternals,
  { routine: { id } }: ImportPreviewV1,
  revise: (stored: StoredRoutine) => StoredRoutine,
): Promise<void> {
  await data.reviseDocument(
    IMPORT_ROUTINES_PATH,
    (bytes) => {
      const document = parseImportRoutineDocument(bytes);
      const stored = Object.hasOwn(document, id) ? (document[id] as StoredRoutine) : null;
      const next = stored && revise(stored);
      return { bytes: next === stored ? null : encodeDocument({ ...document, [id]: next }), value: undefined };
    },
    () => readRoutines(data),
  );
}
