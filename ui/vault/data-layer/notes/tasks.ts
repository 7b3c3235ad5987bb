/*
 * Moves repeating tasks from one date to the next, and takes such a step back. A completion reads
 * the note, plans the next date, stores a record of the day that was done, and then rewrites the
 * header; an undo goes the other way, header first and record second. Changes to a note run inside
 * its `_lockedWrite` and end in `writeTask`. Since record and header are separate writes,
 * `completedUntil` and `count` in the rule decide whether a recorded day has also been counted.
 */
import { jsonEqual } from "../../../../shared/json/values";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { declaredNoteType } from "../../../note/types/type-names";
import { completionTimestamp } from "../../../records/routines/completion-inputs";
import { readStoredMap } from "../../../records/routines/read-values";
import { completeTaskOccurrencePlan, dueParts } from "../../../records/routines/task-occurrence-plan";
import {
  appendTaskOccurrence,
  readTaskOccurrenceStore,
  removeTaskOccurrence,
} from "../../../records/routines/task-occurrences";
import { remindAtKey, reminderTime } from "../../../records/routines/task-reminder";
import { normalizeTaskRepeatRule } from "../../../records/routines/task-repeat";
import type { TaskOccurrenceRecord, TaskRepeatRule } from "../../../records/routines/types";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import type { NoteFields, UpdateOptions } from "../operations/notes";
import type { TaskChangeOptions, TaskCompletion, TaskOperations } from "../operations/tasks";
import { readNoteFile } from "./note-files";
import { authorOf, requireFile, requireNote } from "./note-store";

/** Tasks that come back. */
export function taskOperations(data: DataLayerInternals): TaskOperations {
  return {
    async updateTaskRepeat(noteId, rule, options = {}) {
      data.triggerDeferredScan();
      await data._lockedWrite(noteId, async () => {
        // Two kinds of nothing are kept apart: undefined takes the rule out of the header, while
        // null means that the given rule didn't normalize and is refused before anything is
        // written.
        const repeat = rule === null || rule === undefined ? undefined : normalizeTaskRepeatRule(rule);
        if (repeat === null) throw new TypeError("Invalid repeat rule: rule must normalize successfully");
        await writeTask(data, noteId, { repeat: repeat && storedRule(repeat) }, "task-repeat-update", options);
      });
    },
    async listTaskOccurrences(noteId) {
      requireFile(data, noteId);
      return recordedOccurrences(data, noteId);
    },
    async completeTaskOccurrence(noteId, options = {}) {
      data.triggerDeferredScan();
      return data._lockedWrite(noteId, () => completeOccurrence(data, noteId, options));
    },
  };
}

async function completeOccurrence(
  data: DataLayerInternals,
  noteId: string,
  options: NonNullable<Parameters<TaskOperations["completeTaskOccurrence"]>[1]>,
): Promise<TaskCompletion> {
  const { source = "task-complete-occurrence" } = options;
  const meta = requireNote(data, noteId);
  data._assertNoteMutation(meta, "update");
  const path = notePath(meta);
  // Status, date and rule come from the file itself, because the precondition further down
  // compares the header with exactly these values.
  const note = await readNoteFile(data.fs, path);
  const { status, due, repeat } = note.frontmatter;
  if (declaredNoteType(note.frontmatter) !== "task") throw new Error("completeTaskOccurrence requires a task note");
  const rule = normalizeTaskRepeatRule(repeat);
  if (!rule) throw new Error("completeTaskOccurrence requires an enabled, valid repeat rule");
  const { timestamp, date } = completionTimestamp(options.completedAt, data.now());
  // Date and day of completion stay the same for both plans; the rule alone differs, with its own
  // count or with one less.
  const planFrom = (from: TaskRepeatRule) =>
    completeTaskOccurrencePlan({ taskId: noteId, rule: from, currentDue: due }, date);
  const recorded = await recordedOccurrences(data, noteId);
  const first = planFrom(rule);
  const { occurrence } = first;
  // The id ties a record to its day, so completing the same day again finds the earlier record.
  const isRecorded = recorded.some(({ occurrenceId }) => occurrenceId === occurrence.occurrenceId);
  // Its date was set back, and it is done once more. A series of five still has five different days.
  const isCounted = isRecorded && rule.completedUntil !== null && rule.completedUntil >= occurrence.due;
  // With count 1, completed until 2026-05-01, and the date set back to that day, the plan starts
  // from count 0 and arrives at 1 again. `completedUntil` keeps its value, since it may lie days
  // after the date that was set back. Both are ISO days, whose order as text is their order in
  // time.
  const plan = isCounted
    ? { ...planFrom({ ...rule, count: Math.max(0, rule.count - 1) }), nextCompletedUntil: rule.completedUntil }
    : first;
  const { nextDue, seriesEnded } = plan;
  // What is recorded without being counted was done when the note couldn't be written. It is now.
  if (!isRecorded) {
    // Stored before the note. If writing the note fails, the next attempt finds this record while
    // `completedUntil` still lies behind, so it takes the plain plan and adds no second record.
    await recordOccurrence(data, noteId, {
      occurrenceId: occurrence.occurrenceId,
      due: occurrence.due,
      completedAt: timestamp,
      completedByDevice: source,
      statusBeforeReset: typeof status === "string" ? status : "done",
    });
  }

  // Members that the normalized rule doesn't have are carried over from the header. Once the
  // series has ended, `enabled` is false, and a further completion is refused.
  const next = {
    ...rule,
    count: plan.nextCount,
    completedUntil: plan.nextCompletedUntil,
    enabled: !seriesEnded,
    ...foreignMembers(repeat, rule),
  };
  const remindAt = note.frontmatter[remindAtKey];
  // What is to be done at five o'clock is so on the next day, too.
  const writtenDue = nextDue === null ? due : nextDue + dueParts(due).time;
  // At the end of the series `due` isn't among the fields, so the last date remains. Otherwise
  // undefined removes a reminder that belongs to the day that was done.
  const fields: NoteFields =
    nextDue === null
      ? { status: "done" }
      : { status: "todo", due: writtenDue, ...(isReminderBefore(remindAt, nextDue) && { [remindAtKey]: undefined }) };
  // The note read above is handed on, and the precondition holds it against the current header
  // before the change is made.
  await writeTask(data, noteId, { ...fields, repeat: storedRule(next) }, source, options, {
    preloadedNote: { meta, path, note },
    // Another date would be another occurrence than the one that was completed.
    precondition(_meta, current) {
      if (!jsonEqual(current["due"], due) || !jsonEqual(current["repeat"], repeat)) {
        throw new Error("The date or the repeat of this task was changed meanwhile.");
      }
    },
  });
  // A listener given with the call takes the place of the general one. It hears of the completion
  // only after the note was written.
  const tell = options.onDone ?? data.deps.onTaskOccurrenceDone;
  tell?.({
    nextDue,
    seriesEnded,
    title: meta.title,
    source,
    // Called at some later time, so it takes a locked turn of its own and checks there whether the
    // task is still as this completion left it.
    undo: () => {
      // Without an old reminder the key is left out altogether: as undefined it would delete a
      // reminder that was set since.
      const before = { status, due, repeat, ...(remindAt !== undefined && { [remindAtKey]: remindAt }) };
      // The date is the written one, such as 2999-05-02T17:00 and not 2999-05-02, because it is
      // compared with the header.
      const completed = { count: next.count, completedUntil: next.completedUntil, due: writtenDue };
      return data._lockedWrite(noteId, () => undoCompletion(data, noteId, before, completed));
    },
  });
  return { nextDue, seriesEnded };
}

/** The reminder of the occurrence that was done, and not one that was set for the next. */
function isReminderBefore(remindAt: unknown, nextDue: string): boolean {
  const time = reminderTime(remindAt);
  // Without a zone this is local midnight. For a next date of 2026-05-02, a reminder at
  // 2026-05-01T08:00 is dropped, and one at 2026-05-02T08:00 stays.
  return time !== null && time < Date.parse(`${nextDue}T00:00`);
}

async function undoCompletion(
  data: DataLayerInternals,
  noteId: string,
  before: NoteFields,
  completed: { readonly count: number; readonly completedUntil: string; readonly due: unknown },
): Promise<void> {
  await writeTask(
    data,
    noteId,
    before,
    "task-undo-occurrence",
    {},
    {
      // Compares just these three values, so a new title or body doesn't prevent the undo, while
      // another completion or date does.
      precondition(_meta, { repeat, due }) {
        // A rule that was removed since reads as an empty map, which doesn't match either.
        const { count, completedUntil } = readStoredMap(repeat) ?? {};
        if (!jsonEqual({ count, completedUntil, due }, completed)) {
          throw new Error("It was changed since.");
        }
      },
    },
  );
  // Comes after the write, so a refused undo leaves the record in place.
  await forgetUndoneOccurrence(data, noteId, before);
}

async function recordedOccurrences(
  { fs }: DataLayerInternals,
  noteId: string,
): Promise<readonly TaskOccurrenceRecord[]> {
  const { store } = await readTaskOccurrenceStore(fs);
  return store.tasks.get(noteId) ?? [];
}

async function recordOccurrence(data: DataLayerInternals, noteId: string, record: TaskOccurrenceRecord): Promise<void> {
  // A setting that is missing or no number is passed on as undefined, which leaves the limit to
  // `appendTaskOccurrence`.
  const historyLimit = data.deps.settings?.get("general.recurringTaskHistoryLimit");
  await appendTaskOccurrence(data, noteId, record, typeof historyLimit === "number" ? historyLimit : undefined);
}

/** A repeating task that got an older text back: the occurrence that is due again isn't done. */
export async function forgetUndoneOccurrence(
  data: DataLayerInternals,
  noteId: string,
  { status, due, repeat }: NoteFrontmatter,
): Promise<void> {
  const rule = normalizeTaskRepeatRule(repeat);
  if (!rule || status === "done") return;
  // Only the occurrence is used, for its id and day. The rule's start fills the place of a day of
  // completion, which isn't known here.
  const { occurrence } = completeTaskOccurrencePlan({ taskId: noteId, rule, currentDue: due }, rule.start);
  // The restored rule already counts this day, as after undoing a repeated completion. Its record
  // belongs to the earlier one and stays.
  if (rule.completedUntil !== null && rule.completedUntil >= occurrence.due) return;
  // The task has its text back, whatever becomes of the record.
  await removeTaskOccurrence(data, noteId, occurrence.occurrenceId).catch((error: unknown) =>
    console.warn("The record of an undone task stays", error),
  );
}

function writeTask(
  data: DataLayerInternals,
  noteId: string,
  fields: NoteFields,
  defaultSource: string,
  { source = defaultSource, origin }: TaskChangeOptions,
  options?: UpdateOptions,
): Promise<void> {
  // Fields and source come after the options and so win over them.
  return data._doUpdate(noteId, { ...options, fields, source, ...authorOf(origin) });
}

/** What a later version added to a rule. */
function foreignMembers(stored: unknown, rule: object): object {
  const members = Object.entries(readStoredMap(stored) ?? {});
  // Names that the rule has itself are left out: the result is spread last in `next`, where old
  // values would replace the new count.
  return Object.fromEntries(members.filter(([name, value]) => value !== null && !Object.hasOwn(rule, name)));
}

/** Rules are plain values, which a header holds as JSON text. */
function storedRule(rule: object): FrontmatterValue {
  // Changes the type only; the object stays the same.
  return rule as FrontmatterValue;
}
