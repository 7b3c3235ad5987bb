import type { DateKey } from "../../../records/routines/date-keys";
import type { HabitOccurrence } from "../../../records/routines/types";
import type { ChangeOrigin } from "./notes";

export interface HabitChangeOptions {
  /** Names the change in History. */
  readonly source?: string;
  readonly origin?: ChangeOrigin;
}

/** A check-in to write. */
export interface HabitOccurrenceInput extends HabitChangeOptions {
  readonly date: DateKey;
  /** The day that had the check-in so far, if it moves. */
  readonly previousDate?: DateKey;
  readonly status: "completed" | "skipped";
  readonly occurredAt?: unknown;
  /** What this one day has to reach, in place of the habit's own target. */
  readonly targetOverride?: unknown;
  /** As much as the target asks for unless given. */
  readonly value?: unknown;
  readonly note?: unknown;
}

export interface HabitOperations {
  /** All check-ins that a habit's note holds. */
  listHabitCompletions(noteId: string): Promise<readonly HabitOccurrence[]>;
  /** Those of some days, both ends included; at most five years at once. */
  listHabitOccurrences(
    noteId: string,
    range: { readonly from: DateKey; readonly to: DateKey },
  ): Promise<readonly HabitOccurrence[]>;
  editHabitOccurrence(noteId: string, input: HabitOccurrenceInput): Promise<{ readonly record: HabitOccurrence }>;
  clearHabitOccurrence(
    noteId: string,
    date: DateKey,
    options?: HabitChangeOptions,
  ): Promise<{ readonly cleared: boolean }>;
  updateHabitSchedule(noteId: string, schedule: unknown, options?: HabitChangeOptions): Promise<void>;
  updateHabitTarget(noteId: string, target: unknown, options?: HabitChangeOptions): Promise<void>;
  /** The last day of the pause is part of it. */
  pauseHabitUntil(noteId: string, date: DateKey, options?: HabitChangeOptions): Promise<void>;
  resumeHabit(noteId: string, options?: HabitChangeOptions): Promise<void>;
  archiveHabit(noteId: string, options?: HabitChangeOptions): Promise<void>;
  unarchiveHabit(noteId: string, options?: HabitChangeOptions): Promise<void>;
  /** Sets the rule by which habits came back before they had schedules; null or undefined removes it. */
  updateHabitRepeat(noteId: string, rule: unknown, options?: HabitChangeOptions): Promise<void>;
  /** Works out the recent days of all habits anew, which change with the date alone. */
  refreshHabitProjections(): Promise<HabitRefresh>;
}

export interface HabitRefresh {
  readonly refreshed: number;
  readonly failed: number;
}
