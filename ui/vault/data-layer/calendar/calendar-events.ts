/*
 * Turns a list of calendar operations into changes of event notes: a record makes or updates a
 * note, a tombstone removes one. The list is checked as a whole first, then the deferred scan has
 * to end, and then groups of operations run side by side. They share one index change batch, which
 * is committed once at the end, also when the run breaks off. The first failure ends the run, and
 * `checkpointSafe` tells the caller of it.
 */
import { CALENDAR_MAX_RECONCILE_OPERATIONS } from "../../../../shared/calendar/constants";
import { type CalendarReconcileOperation, isCalendarReconcileOperation } from "../../../../shared/calendar/operations";
import { Slices } from "../../../../shared/slices";
import {
  CalendarReconcileConflict,
  calendarEventKeyOfNote,
  calendarOperationIdentity,
  calendarReconcileError,
  calendarRecordExpired,
} from "../../../records/calendar/reconciliation";
import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import {
  CALENDAR_CHANGE_ORIGIN,
  type CalendarEventOperations,
  type CalendarReconcileEntry,
  type CalendarReconcileOutcome,
  type CalendarReconcileResult,
} from "../operations/calendar-events";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { DeletedEvents } from "./deleted-events";
import { EventRetention } from "./event-retention";
import { removeEvent } from "./remove-event";
import { takeInEvent } from "./take-in-event";

export function calendarEventOperations(data: DataLayerInternals): CalendarEventOperations {
  const retention = new EventRetention(data);
  return {
    reconcileCalendarEvents: (operations, { signal } = {}) => reconcile(data, retention, operations, signal),
    purgeExpiredCalendarEvents: (now = data.now()) => retention.purge(now),
    setCalendarEventRetentionDays: (days) => retention.setDays(days),
    getCalendarEventKey(noteId) {
      // Where several files claim the id, the answer is null rather than the key of one of them.
      const meta = data.index.isDuplicateNoteId(noteId) ? null : data.index.getNoteMeta(noteId);
      return meta && calendarEventKeyOfNote(meta);
    },
  };
}

/** Most of the time goes by waiting for the disk. */
const AT_ONCE = 8;

async function reconcile(
  data: DataLayerInternals,
  retention: EventRetention,
  operations: readonly CalendarReconcileOperation[],
  signal: AbortSignal | undefined,
): Promise<CalendarReconcileResult> {
  await assertOperations(operations);
  const check = data.workspace.guard();
  // Until then, a note may be elsewhere or gone without the index knowing.
  await data._runDeferredScan();
  const results: CalendarReconcileEntry[] = [];
  const batch = createIndexChangeBatch(CALENDAR_CHANGE_ORIGIN);
  // Taken once, so that all records of a call are measured against the same moment.
  const cutoff = retention.cutoff(data.now());
  const deleted = new DeletedEvents(data);
  const slices = new Slices();
  const inSlice = async (operation: CalendarReconcileOperation) => {
    if (slices.due()) await slices.rest();
    // An abort doesn't interrupt what has begun. It makes operations that haven't begun fail,
    // which ends the run after this group.
    return signal?.aborted ? ABORTED : carryOut(data, operation, batch, { cutoff, deleted });
  };
  let checkpointSafe = true;
  try {
    // With 20 operations the groups are 0 to 7, 8 to 15 and 16 to 19. If 10 fails, `failed` is 2
    // in the second group, the results end with the entry of 10, and 16 to 19 are never started.
    // 11 to 15 ran beside it and may have taken effect without an entry.
    for (let from = 0; from < operations.length && checkpointSafe; from += AT_ONCE) {
      check();
      const group = operations.slice(from, from + AT_ONCE);
      const entries = await Promise.all(group.map(inSlice));
      const failed = entries.findIndex(({ outcome }) => outcome === "failed");
      checkpointSafe = failed < 0;
      for (const [position, entry] of entries.slice(0, checkpointSafe ? undefined : failed + 1).entries()) {
        results.push({ version: 1, ...calendarOperationIdentity(group[position]!), ...entry });
      }
    }
  } finally {
    // Notes may have been written by now, so the index has to hear of them even if `check` threw
    // between two groups.
    if (hasIndexChanges(batch)) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }
  return { version: 1, checkpointSafe, results };
}

async function assertOperations(operations: readonly CalendarReconcileOperation[]): Promise<void> {
  if (!Array.isArray(operations)) throw new TypeError("Calendar reconciliation operations must be an array.");
  if (operations.length > CALENDAR_MAX_RECONCILE_OPERATIONS) {
    throw new RangeError(`Calendar reconciliation accepts at most ${CALENDAR_MAX_RECONCILE_OPERATIONS} operations.`);
  }
  const slices = new Slices();
  for (const operation of operations) {
    // Descriptions can be long.
    if (slices.due()) await slices.rest();
    if (!isCalendarReconcileOperation(operation)) {
      throw new TypeError("Calendar reconciliation received an invalid or unsupported operation.");
    }
  }
}

type Outcome = Pick<CalendarReconcileEntry, "outcome" | "error">;

const ABORTED: Outcome = {
  outcome: "failed",
  error: { code: "aborted", message: "Calendar reconciliation was aborted.", retryable: true },
};

async function carryOut(
  data: DataLayerInternals,
  operation: CalendarReconcileOperation,
  batch: IndexChangeBatch,
  { cutoff, deleted }: { readonly cutoff: number; readonly deleted: DeletedEvents },
): Promise<Outcome> {
  const outcomeOf = async (): Promise<CalendarReconcileOutcome> => {
    if (operation.kind === "tombstone") return removeEvent(data, operation.change, batch, data.now());
    // A record that is too old leaves everything as it is, or the next purge would take away the
    // note made here.
    if (calendarRecordExpired(operation.record, cutoff)) return "unchanged";
    return takeInEvent(data, operation.record, batch, deleted);
  };
  try {
    // The await has to stay inside the try: without it, a rejection would pass by the catch and
    // make the whole group reject.
    return { outcome: await outcomeOf(), error: null };
  } catch (error) {
    // A note that somebody made their own must not keep all other events out.
    if (error instanceof CalendarReconcileConflict) {
      return { outcome: "conflict", error: calendarReconcileError(error.code, error, false) };
    }
    // Both cases below end the run as failed. Only errors other than a policy refusal are passed
    // on as worth another try.
    const isRefused = error instanceof WorkspacePolicyError;
    const code = isRefused ? `workspace-${error.code}` : "calendar-write-failed";
    return { outcome: "failed", error: calendarReconcileError(code, error, !isRefused) };
  }
}
