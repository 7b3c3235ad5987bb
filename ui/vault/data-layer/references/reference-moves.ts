import { DRAWING_FILE_SUFFIX } from "../../drawing/records/constants";
import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { ReferenceSourceRecord } from "../../references/records";
import type { ReferenceRecoveryRecord } from "../../references/recovery-record";
import type { ReferenceIndex } from "../../references/reference-index";
import { orderMoves, pathAfterMoves, planReferenceRepair } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import { notesAmong } from "../moves/move-outcomes";
import { nameDrawing } from "../moves/note-companions";
import type { FileMove, MoveOperations } from "../operations/moves";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";
import { LateReferences } from "./late-references";

type ReferenceMoveOperations = Pick<MoveOperations, "_runReferenceMove" | "_recordFileMove">;

/**
 * Lets what names moved files by their paths follow them. One operation that moves files runs at a time, so that the
 * record of its repair is its own.
 */
export function referenceMoves(data: DataLayerInternals): ReferenceMoveOperations {
  let running: FileMove[] | null = null;
  const late = new LateReferences(data);
  const leave = data.phases.onChange((phase) => {
    if (phase !== "active") return;
    leave();
    return late.listInterrupted();
  });
  return {
    _recordFileMove: (from, to) => void running?.push({ from, to }),
    _runReferenceMove: (plan, run, operationId = crypto.randomUUID()) =>
      inLinkTurn(data, async () => {
        const planned = orderMoves(plan().filter(({ from, to }) => from !== to));
        if (planned.length > 0) await data._settleReferenceRepair();
        const followLater = planned.length > 0 && late.isDue ? await late.begin(planned) : null;
        const record = followLater ? null : await prepareRepair(data, planned, operationId);
        const moves: FileMove[] = [];
        running = moves;
        try {
          return await run();
        } finally {
          // Also after a failure: what has moved until then has moved.
          running = null;
          await finishMove(data, record, joinMoves(moves), followLater);
        }
      }),
  };
}

/** Notes what refers to the files before the first of them moves. Null when nothing does. */
async function prepareRepair(
  data: DataLayerInternals,
  moves: readonly FileMove[],
  id: string,
): Promise<ReferenceRecoveryRecord | null> {
  if (moves.length === 0) return null;
  const plans = planRepair(await affectedSources(data, moves), moves);
  if (plans.length === 0) return null;
  const record: ReferenceRecoveryRecord = {
    version: 1,
    id,
    stage: "prepared",
    moves,
    notes: notesAmong(data, moves),
    plans,
    completed: [],
    failures: [],
  };
  await data._saveReferenceOperation(record);
  return record;
}

async function affectedSources(
  data: DataLayerInternals,
  moves: readonly FileMove[],
): Promise<readonly ReferenceSourceRecord[]> {
  const references = data._referenceSources();
  await whenKnown(references).catch((error) => {
    // One file that can't be read must not keep others from being moved.
    console.warn("Not all references to moved files are known", error);
  });
  return references.index.affectedByMoves(moves);
}

/** Resolves once all references are known. In a large vault, saving what was found takes longer than finding it. */
function whenKnown(references: ReferenceIndex): Promise<void> {
  let leave = () => {};
  const known = new Promise<void>((resolve) => {
    let isAtWork = false;
    leave = references.subscribe(() => {
      // An empty queue alone says nothing: sources may still be loaded or listed.
      const { state } = references.status();
      if (state === "indexing") isAtWork = true;
      else if (isAtWork && state !== "unprepared") resolve();
    });
  });
  return Promise.race([known, references.ensurePrepared()]).finally(leave);
}

function planRepair(sources: readonly ReferenceSourceRecord[], moves: readonly FileMove[]) {
  return sources.map((source) => planReferenceRepair(source, moves)).filter(({ edits }) => edits.length > 0);
}

async function finishMove(
  data: DataLayerInternals,
  record: ReferenceRecoveryRecord | null,
  made: readonly FileMove[],
  followLater: ((made: readonly FileMove[]) => Promise<void>) | null,
): Promise<void> {
  const moves = orderMoves(made);
  try {
    await followLater?.(moves);
    if (moves.length > 0) await renameDrawings(data, moves);
    if (record) {
      // A taken name, or a failure, makes them others than were planned.
      const plans = planRepair(
        record.plans.map((plan) => plan.record),
        moves,
      );
      const moved: ReferenceRecoveryRecord = {
        ...record,
        moves,
        plans,
        stage: moves.length > 0 ? "moved" : "complete",
      };
      await data._saveReferenceOperation(moved);
      if (moves.length > 0) await data._repairReferences(moved);
    } else if (moves.length > 0) {
      await data._rewriteReferenceNavigation(moves);
    }
  } catch (error) {
    // The files have moved, and the record of what is still to do stays for another try.
    console.warn("Some references could not follow moved files", error);
  }
}

/** A file that moved several times is where the last of them has put it. */
function joinMoves(made: readonly FileMove[]): FileMove[] {
  const byPlace = new Map<string, FileMove>();
  for (const { from, to } of made) {
    const before = byPlace.get(from);
    byPlace.delete(from);
    byPlace.set(to, { from: before?.from ?? from, to });
  }
  return [...byPlace.values()].filter(({ from, to }) => from !== to);
}

/** The notes of drawings name the files of their scenes, which may lie anywhere. */
async function renameDrawings(data: DataLayerInternals, moves: readonly FileMove[]): Promise<void> {
  const batch = createIndexChangeBatch();
  for (const { id, drawingFile } of data.index.listNoteMetaOfType("drawing")) {
    const path = drawingFile && pathAfterMoves(drawingFile, moves);
    if (path && path !== drawingFile) await data._lockedWrite(id, () => nameDrawing(data, id, path, batch));
  }
  if (hasIndexChanges(batch)) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/** Where a note and the files that belong to it go. */
export function plannedNoteMoves(data: DataLayerInternals, meta: NoteMeta, to: string): FileMove[] {
  const from = notePath(meta);
  const beside = [...ATTACHED_SIDECAR_SUFFIXES, DRAWING_FILE_SUFFIX].map((suffix) => ({
    from: suffix === DRAWING_FILE_SUFFIX ? data._drawingPathOf(meta) : pathBesideNote(from, suffix),
    to: pathBesideNote(to, suffix),
  }));
  return [{ from, to }, ...beside];
}
