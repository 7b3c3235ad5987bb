/*
 * Reads and changes habit notes, whose header holds the schedule, target and status and whose body
 * holds the log of check-ins. The changes made here go through changeHabit, which hands revise a
 * function of the note's present body and header, so that a new value builds on what the note
 * holds at that moment. changeLog and changeFields narrow this to the body or to the header.
 * Dates, schedules, targets and repeat rules are normalized before that, so a refused one leaves
 * the note untouched. Reading takes another path, straight from the file.
 */
import { nextTurn } from "../../../../shared/fs/next-turn";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { declaredNoteType } from "../../../note/types/type-names";
import {
  normalizeHabitOccurrenceEdit,
  normalizeHabitOccurrenceRange,
} from "../../../records/routines/completion-inputs";
import type { DateKey } from "../../../records/routines/date-keys";
import {
  clearHabitLogEntry,
  editHabitLogEntry,
  latestOfEachDay,
  readHabitLogItems,
} from "../../../records/routines/habit-log";
import { pausesAfter, restSince } from "../../../records/routines/habit-pauses";
import { normalizeHabitSchedule, parseHabitSchedule } from "../../../records/routines/habit-schedule";
import { habitTargetToFields, normalizeHabitTarget } from "../../../records/routines/habit-target";
import { habitToday } from "../../../records/routines/habit-today";
import { readStoredMap } from "../../../records/routines/read-values";
import { normalizeTaskRepeatRule } from "../../../records/routines/task-repeat";
import { habitDateKey } from "../../../records/routines/time-zones";
import type { HabitOccurrence, HabitSchedule } from "../../../records/routines/types";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import type { HabitChangeOptions, HabitOccurrenceInput, HabitOperations } from "../operations/habits";
import type { NoteFields } from "../operations/notes";
import type { TextChange } from "../operations/texts";
import { HabitRefresher } from "./habit-refresh";
import { readNoteFile } from "./note-files";
import { authorOf, requireFile } from "./note-store";

const NOT_A_HABIT = "Habit command requires a habit note";

/** What is changed of habits: their check-ins, schedules and targets, and whether they rest. */
export function habitOperations(data: DataLayerInternals): HabitOperations {
  const refresher = new HabitRefresher(data);
  return {
    listHabitCompletions: (noteId) => readOccurrences(data, noteId),
    async listHabitOccurrences(noteId, range) {
      const { from, to } = normalizeHabitOccurrenceRange(range);
      // Both ends belong to the range: from 2026-05-01 to 2026-05-03 takes in the check-ins of the
      // 1st and the 3rd. Items without a date drop out here, whereas listHabitCompletions passes
      // no filter.
      return readOccurrences(data, noteId, (date) => date !== null && date >= from && date <= to);
    },
    editHabitOccurrence: (noteId, input) => editOccurrence(data, noteId, input),
    clearHabitOccurrence: (noteId, date, options) => clearOccurrence(data, noteId, date, options),

    async updateHabitSchedule(noteId, given, options) {
      const { schedule, errors } = normalizeHabitSchedule(given);
      if (!schedule) throw new TypeError(`Habit schedule is invalid: ${errors.join(", ")}`);
      // The schedule to store is worked out inside the callback, because earlier pauses and
      // unknown members come from the header as it is then.
      await changeFields(data, noteId, "habit-schedule-update", options, (habit) => ({
        habitSchedule: storedSchedule(habit, schedule, data.now()),
      }));
    },
    async updateHabitTarget(noteId, given, options) {
      const { target, errors } = normalizeHabitTarget(given);
      if (!target) throw new TypeError(`Habit target is invalid: ${errors.join(", ")}`);
      await changeFields(data, noteId, "habit-target-update", options, () => habitTargetToFields(target));
    },
    async pauseHabitUntil(noteId, date, options) {
      const pausedUntil = habitDateKey(date, "pausedUntil");
      // A pause with an end lives in pausedUntil, so the status becomes active. storedSchedule
      // still gets the old header, which tells pausesAfter whether the habit was paused by its
      // status until now.
      await changeFields(data, noteId, "habit-pause", options, (habit) => {
        const schedule = parseHabitSchedule(habit["habitSchedule"]);
        if (!schedule) throw new Error("pauseHabitUntil requires a valid canonical habitSchedule");
        return { status: "active", habitSchedule: storedSchedule(habit, { ...schedule, pausedUntil }, data.now()) };
      });
    },
    // Resuming sets pausedUntil to null. Unarchiving passes no pause of its own, so a pausedUntil
    // from before the archiving stays in the schedule.
    resumeHabit: (noteId, options) => goOn(data, noteId, "habit-resume", options, { pausedUntil: null }),
    archiveHabit: (noteId, options) =>
      changeFields(data, noteId, "habit-archive", options, () => ({ status: "archived" })),
    unarchiveHabit: (noteId, options) => goOn(data, noteId, "habit-unarchive", options, {}),
    async updateHabitRepeat(noteId, rule, options) {
      // Two empty values with different meanings: undefined is a repeat that the caller took away,
      // null is a rule that could not be normalized.
      const repeat = rule === null || rule === undefined ? undefined : normalizeTaskRepeatRule(rule);
      if (repeat === null) throw new TypeError("Invalid repeat rule: rule must normalize successfully");
      await changeFields(
        data,
        noteId,
        "habit-repeat-update",
        options,
        () => ({ repeat: repeat as FrontmatterValue | undefined }),
        "updateHabitRepeat requires a habit note",
      );
    },
    refreshHabitProjections: () => refresher.run(),
  };
}

/** Reading so many check-ins takes a few milliseconds. */
const CHECK_INS_A_TURN = 200;

async function readOccurrences(
  data: DataLayerInternals,
  noteId: string,
  isWanted: (date: DateKey | null) => boolean = () => true,
): Promise<readonly HabitOccurrence[]> {
  data.triggerDeferredScan();
  const meta = requireFile(data, noteId);
  const { frontmatter, content } = await readNoteFile(data.fs, notePath(meta));
  assertHabit(frontmatter, "listHabitCompletions requires a habit note");
  const items = readHabitLogItems(content, noteId).filter(({ date }) => isWanted(date));
  const records: HabitOccurrence[] = [];
  // Gives way after each 200 items, whether or not they have a record: 450 items make two breaks,
  // after index 199 and index 399.
  for (const [index, { record }] of items.entries()) {
    if (record) records.push(record);
    // The check-ins of many years aren't read at once: somebody may be typing.
    if (index % CHECK_INS_A_TURN === CHECK_INS_A_TURN - 1) await nextTurn();
  }
  // Needs the whole list, since check-ins of one day may lie on both sides of a break.
  return latestOfEachDay(records);
}

async function editOccurrence(
  data: DataLayerInternals,
  noteId: string,
  input: HabitOccurrenceInput,
): Promise<{ readonly record: HabitOccurrence }> {
  const date = habitDateKey(input.date, "date");
  // Without a previousDate the check-in is edited where it is. With previousDate 2026-05-01 and
  // date 2026-05-02, the entry is looked for under the 1st and written for the 2nd.
  const previousDate = habitDateKey(input.previousDate ?? date, "previousDate");
  let record: HabitOccurrence | undefined;
  await changeLog(data, noteId, "habit-edit-occurrence", input, (body, frontmatter) => {
    // Normalized in here and not beforehand, because what an edit may hold depends on the habit's
    // own header.
    const edit = normalizeHabitOccurrenceEdit(frontmatter, input);
    const result = editHabitLogEntry(body, noteId, previousDate, date, edit, data.now());
    record = result.record;
    return result.body;
  });
  // The record leaves the callback through the outer variable, which stays undefined if the
  // callback was not run.
  if (!record) throw new Error("Habit occurrence write did not produce a record");
  return { record };
}

async function clearOccurrence(
  data: DataLayerInternals,
  noteId: string,
  given: string,
  options: HabitChangeOptions = {},
): Promise<{ readonly cleared: boolean }> {
  const date = habitDateKey(given, "date");
  let cleared = false;
  await changeLog(data, noteId, "habit-clear-occurrence", options, (body) => {
    const result = clearHabitLogEntry(body, noteId, date);
    cleared = result.cleared === true;
    return result.body;
  });
  return { cleared };
}

/** Changes the check-ins in a habit's text. */
async function changeLog(
  data: DataLayerInternals,
  noteId: string,
  defaultSource: string,
  options: HabitChangeOptions,
  change: (body: string, frontmatter: NoteFrontmatter) => string,
): Promise<void> {
  await changeHabit(data, noteId, defaultSource, options, (body, frontmatter) => {
    // Checked on the text that is about to change: the note may have become another type since the
    // caller last saw it.
    assertHabit(frontmatter);
    const next = change(body, frontmatter);
    // An unchanged body is answered with null, in place of a body equal to the old one.
    return next === body ? null : { body: next };
  });
}

/** Makes a habit active again. The days on which it rested count as none missed. */
function goOn(
  data: DataLayerInternals,
  noteId: string,
  defaultSource: string,
  options: HabitChangeOptions | undefined,
  pause: Partial<Pick<HabitSchedule, "pausedUntil">>,
): Promise<void> {
  return changeHabit(data, noteId, defaultSource, options, (body, habit) => {
    assertHabit(habit);
    const schedule = parseHabitSchedule(habit["habitSchedule"]);
    // Without a valid schedule there is nowhere to keep pauses, so only the status changes.
    if (!schedule) return { fields: { status: "active" } };
    const now = data.now();
    const isResting = habit["status"] === "paused" || habit["status"] === "archived";
    const rest = isResting
      ? restSince(readHabitLogItems(body, noteId), schedule, habitToday(schedule.timezone, now))
      : [];
    // The rest goes into the stored map, not into the new schedule, because storedSchedule takes
    // the earlier pauses from the header it is given.
    const rested = {
      ...readStoredMap(habit["habitSchedule"]),
      earlierPauses: [...(schedule.earlierPauses ?? []), ...rest],
    };
    const habitSchedule = storedSchedule({ ...habit, habitSchedule: rested }, { ...schedule, ...pause }, now);
    return { fields: { status: "active", habitSchedule } };
  });
}

function changeFields(
  data: DataLayerInternals,
  noteId: string,
  defaultSource: string,
  options: HabitChangeOptions | undefined,
  fieldsOf: (frontmatter: NoteFrontmatter) => NoteFields,
  refusal?: string,
): Promise<void> {
  // Left undefined, the refusal falls back to the default text of assertHabit.
  return changeHabit(data, noteId, defaultSource, options, (_body, frontmatter) => {
    assertHabit(frontmatter, refusal);
    return { fields: fieldsOf(frontmatter) };
  });
}

/** Changes a habit's note from what it holds in its own turn, also while it is open in an editor. */
async function changeHabit(
  data: DataLayerInternals,
  noteId: string,
  defaultSource: string,
  { source = defaultSource, origin }: HabitChangeOptions = {},
  revise: TextChange,
): Promise<void> {
  data.triggerDeferredScan();
  const { origin: author, sessionId } = authorOf(origin);
  await data._text(noteId).revise(revise, { origin: author, sessionId, source });
}

function assertHabit(frontmatter: NoteFrontmatter, refusal = NOT_A_HABIT): void {
  if (declaredNoteType(frontmatter) !== "habit") throw new Error(refusal);
}

/**
 * A schedule as a habit's header is to hold it: with the pauses that the one before knew, and what a later version added
 * to it.
 */
function storedSchedule(
  { habitSchedule, status }: NoteFrontmatter,
  given: HabitSchedule,
  now: number,
): FrontmatterValue {
  // Members that this code doesn't know are carried over by name. They are spread last below, and
  // can't hide a new value because the known names are filtered out here.
  const added = Object.entries(readStoredMap(habitSchedule) ?? {}).filter(([name]) => !SCHEDULE_MEMBERS.has(name));
  // A habit whose old schedule is missing or invalid counts as one without a pause.
  const before = parseHabitSchedule(habitSchedule) ?? { pausedUntil: null };
  const today = habitToday(given.timezone, now);
  const pauses = pausesAfter(before, given.pausedUntil, today, status === "paused");
  const schedule = parseHabitSchedule({ ...given, ...pauses });
  return { ...schedule, ...Object.fromEntries(added) } as unknown as FrontmatterValue;
}

/**
 * Each member of a schedule has to be named here. One left out would pass for an unknown member,
 * and its old value from the header would be written over the new one.
 */
const SCHEDULE_MEMBERS = new Set([
  ..."version kind timezone start weekdays anchorDate everyDays count weekStart monthDays".split(" "),
  ...["pausedUntil", "pausedFrom", "earlierPauses"],
]);
