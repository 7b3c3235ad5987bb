import type { DateKey, WeekdayToken } from "./date-keys";

/** When a task comes back. The note keeps it under `repeat`, with its members in this order. */
export interface TaskRepeatRule {
  readonly version: 1;
  readonly enabled: true;
  readonly frequency: RepeatFrequency;
  /** Every so many days, weeks, months or years. */
  readonly interval: number;
  /** Whether the next occurrence is counted from the last one's due date or from the day it was done. */
  readonly scheduleFrom: "due" | "completion";
  readonly start: DateKey;
  readonly end: RepeatEnd;
  /** How many occurrences are done. */
  readonly count: number;
  /** The due date of the last one done. */
  readonly completedUntil: DateKey | null;
  /** Only in weekly rules, Monday first. */
  readonly weekdays?: readonly WeekdayToken[];
  /** A monthly rule has one of these two. A month without that day has the occurrence on its last one. */
  readonly monthDay?: number;
  readonly ordinalWeekday?: OrdinalWeekday;
}

export type RepeatFrequency = "daily" | "weekly" | "monthly" | "yearly";

export type RepeatEnd =
  | { readonly type: "never" }
  | { readonly type: "date"; readonly date: DateKey }
  | { readonly type: "count"; readonly count: number };

/** Such as the second Tuesday; -1 is the last one of the month. */
export interface OrdinalWeekday {
  readonly ordinal: number;
  readonly weekday: WeekdayToken;
}

/** On which days a habit expects a check-in. The note keeps it under `habitSchedule`, with its members in this order. */
export type HabitSchedule =
  | (ScheduleHead<"daily"> & { readonly start: DateKey } & SchedulePause)
  | (ScheduleHead<"weekdays"> & { readonly start: DateKey; readonly weekdays: readonly WeekdayToken[] } & SchedulePause)
  | (ScheduleHead<"interval"> & { readonly anchorDate: DateKey; readonly everyDays: number } & SchedulePause)
  | (ScheduleHead<"timesPerWeek"> & {
      readonly start: DateKey;
      readonly count: number;
      readonly weekStart: WeekdayToken;
    } & SchedulePause)
  | (ScheduleHead<"monthDays"> & { readonly start: DateKey; readonly monthDays: readonly number[] } & SchedulePause);

export type HabitScheduleKind = HabitSchedule["kind"];

interface ScheduleHead<Kind extends string> {
  readonly version: 1;
  readonly kind: Kind;
  /** The zone whose calendar tells what day it is for the habit. */
  readonly timezone: string;
}

export interface SchedulePause {
  /** The last day of the habit's pause. */
  readonly pausedUntil: DateKey | null;
  /** Its first day. Where earlier versions wrote the pause there is none, and it covers all days before it, too. */
  readonly pausedFrom?: DateKey;
  /** The first and the last day of each pause that is over: "2026-03-01/2026-03-07". */
  readonly earlierPauses?: readonly string[];
}

export type HabitTargetMode = "doneOnly" | "atLeast" | "exact" | "atMost";

/** What a check-in must reach to count as done. */
export interface HabitTarget {
  readonly mode: HabitTargetMode;
  /** Null exactly when `mode` is "doneOnly". */
  readonly quantity: number | null;
  /** Empty for none. */
  readonly unit: string;
}

/** A habit's check-in of one day. All times are ISO-8601. */
export interface HabitOccurrence {
  /** The habit's note id, a colon and the date. */
  readonly id: string;
  readonly date: DateKey;
  readonly status: "completed" | "skipped";
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly completedAt?: string;
  readonly skippedAt?: string;
  readonly value?: number;
  readonly note?: string;
  /** The target when the check-in was made; later changes of the habit don't judge it anew. */
  readonly target?: HabitTarget;
  /** Only without a target. */
  readonly unit?: string;
  /** The note holds it in the form that the first version wrote. */
  readonly legacyVersion?: 1;
}

export type HabitLifecycle = "active" | "paused" | "archived";

/** What a habit's day looks like in its calendar. */
export type HabitDayStatus =
  | "notDue"
  | "archived"
  | "paused"
  | "future"
  | "skipped"
  | "completed"
  | "partial"
  | "missed"
  /** The week still needs check-ins, and this day can be one of them. */
  | "available"
  | "due";

/** The check-ins of a habit by their day. */
export type HabitOccurrencesByDate = ReadonlyMap<DateKey, HabitOccurrence>;

/** One done occurrence of a repeating task. */
export interface TaskOccurrenceRecord {
  readonly occurrenceId: string;
  readonly due: DateKey;
  readonly completedAt: string;
  readonly completedByDevice: string;
  readonly statusBeforeReset: string;
}

/** When a flashcard is asked next, as its note's header holds it. */
export interface FlashcardSchedule {
  readonly due: DateKey;
  readonly dueAt: string;
  readonly state: FlashcardState;
  readonly stability: number;
  readonly difficulty: number;
  readonly scheduledDays: number;
  readonly learningSteps: number;
  readonly reps: number;
  readonly lapses: number;
  readonly lastReview?: DateKey;
  readonly lastReviewAt?: string;
}

export type FlashcardState = "new" | "learning" | "review" | "relearning";
