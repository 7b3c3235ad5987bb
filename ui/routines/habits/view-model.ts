/*
 * Works out what is shown of one habit from its index record: day states, the week grid, streaks,
 * the rate and today's share. computeHabitDayCell gives a day its state, and the grid, the day
 * streak and the rate of day schedules build on these states. A timesPerWeek schedule is judged by
 * whole periods instead, which come from periodOf. The grid and the streak are kept after their
 * first use, so a model stays bound to the moment it was built for, and another day or changed
 * records need a new one.
 */
import { HABIT_GRID_WEEKS } from "../../records/routines/constants";
import { addDaysToDateKey, type DateKey, dateKeysInRange, weekFrom } from "../../records/routines/date-keys";
import {
  type HabitPeriodProgress,
  habitDayStatus,
  habitPeriodProgress,
  isHabitDueOn,
  isHabitPausedOn,
} from "../../records/routines/habit-days";
import { evaluateHabitOccurrence, habitTargetFromFields } from "../../records/routines/habit-target";
import { habitTimeZone, habitToday } from "../../records/routines/habit-today";
import type {
  HabitDayStatus,
  HabitLifecycle,
  HabitOccurrence,
  HabitOccurrencesByDate,
  HabitSchedule,
  HabitTarget,
} from "../../records/routines/types";
import type { HabitRecent, NoteMeta } from "../../vault/index/records";
import { habitTargetLabel } from "./labels";

export type HabitDayState =
  | HabitDayStatus
  /** The index doesn't know that far back. */
  | "unknown"
  | "unscheduled";

export interface HabitDayCell {
  readonly date: DateKey;
  /** The column in the history, from the oldest week. */
  readonly weekIndex: number;
  readonly state: HabitDayState;
  /**
   * Null without a record, and also for a day in state "unknown".
   */
  readonly occurrence: HabitOccurrence | null;
  /** Whether the schedule asks for a check-in. */
  readonly expected: boolean;
}

export interface HabitStreak {
  readonly current: number;
  /**
   * At least as high as current, even where the present streak reaches back beyond the shown
   * weeks.
   */
  readonly best: number;
}

export interface HabitRate {
  readonly satisfied: number;
  readonly required: number;
  /** From 0 to 1. */
  readonly rate: number;
}

/** What a habit adds to the goals of today. */
export interface HabitTodayContribution {
  /**
   * For a timesPerWeek schedule these are check-ins of the week, capped at total; for other
   * schedules it is 0 or 1.
   */
  readonly completed: number;
  readonly total: number;
  readonly skipped: number;
  readonly unknown: number;
}

export interface HabitViewPeriod extends HabitPeriodProgress {
  /**
   * True when the index lacks an active day of the period up to today.
   */
  readonly unknown: boolean;
}

export interface HabitViewOptions {
  readonly now: number;
  readonly weeks?: number;
}

const NO_RATE: HabitRate = { satisfied: 0, required: 0, rate: 0 };

/**
 * What is shown of one habit, worked out from its record in the index. Whatever takes a look at many days is only
 * worked out when somebody asks: a list of hundreds of habits shows a few at a time.
 */
export class HabitViewModel {
  readonly id: string;
  readonly title: string;
  readonly today: DateKey;
  readonly lifecycle: HabitLifecycle;
  readonly schedule: HabitSchedule | null;
  readonly target: HabitTarget;
  /**
   * Null when the index holds no recent days; nothing is covered then.
   */
  readonly projection: HabitRecent | null;
  readonly occurrences: HabitOccurrencesByDate;
  readonly weeks: number;
  readonly todayCell: HabitDayCell;

  private grid: readonly HabitDayCell[] | undefined;
  private streaks: HabitStreak | undefined;

  constructor(
    readonly row: NoteMeta,
    { now, weeks = HABIT_GRID_WEEKS.usual }: HabitViewOptions,
  ) {
    this.id = row.id;
    this.title = row.title || "Untitled habit";
    // The day is taken in the habit's own time zone, so two habits can have different todays at
    // the same moment.
    this.today = habitToday(habitTimeZone(row), now);
    this.lifecycle = habitLifecycle(row);
    this.schedule = row.habitSchedule ?? null;
    this.target = habitTargetFromFields(row);
    this.projection = row.habitRecent ?? null;
    this.occurrences = new Map(this.projection?.records.map((record) => [record.date, record]));
    // Fractions are cut off, NaN becomes 0, and the result is held within the limits: 7.9 counts
    // as 7 before the limits apply.
    this.weeks = Math.min(Math.max(Math.trunc(weeks) || 0, HABIT_GRID_WEEKS.min), HABIT_GRID_WEEKS.max);
    // This comes last because the function reads today, lifecycle, schedule, projection and
    // occurrences from the model.
    this.todayCell = computeHabitDayCell(this, this.today, 0);
  }

  get subtitle(): string {
    return `${habitCadenceLabel(this)} - ${habitTargetLabel(this.target)}`;
  }

  /** The first day of the schedule, if it hasn't come yet. */
  get futureStartDate(): DateKey | null {
    const { schedule } = this;
    if (!schedule) return null;
    // An interval is counted from its anchor date, which serves as its start here.
    const start = schedule.kind === "interval" ? schedule.anchorDate : schedule.start;
    return this.today < start ? start : null;
  }

  /** The last seven days, today at the end. */
  get sevenDayCells(): readonly HabitDayCell[] {
    return dateKeysInRange(addDaysToDateKey(this.today, -6), this.today).map((date) =>
      computeHabitDayCell(this, date, 0),
    );
  }

  /** Whole weeks from Monday on, the last one with today. */
  get historyGrid(): readonly HabitDayCell[] {
    this.grid ??= buildHabitHistoryGrid(this, this.weeks);
    return this.grid;
  }

  get periodProgress(): HabitViewPeriod | null {
    return this.schedule?.kind === "timesPerWeek" ? periodOf(this, this.today) : null;
  }

  get streak(): HabitStreak {
    this.streaks ??=
      this.schedule?.kind === "timesPerWeek" ? computeHabitPeriodStreak(this) : computeHabitDayStreak(this);
    return this.streaks;
  }

  get rate(): HabitRate {
    return computeHabitGridRate(this);
  }

  get todayContribution(): HabitTodayContribution {
    return computeHabitTodayContribution(this);
  }
}

export function habitLifecycle({ habitLifecycle: lifecycle, status }: Pick<NoteMeta, "habitLifecycle" | "status">) {
  // A lifecycle of its own wins; otherwise the note's status counts if it is one of these two
  // words.
  return lifecycle ?? (status === "paused" || status === "archived" ? status : "active");
}

export function habitCadenceLabel({ schedule, row }: Pick<HabitViewModel, "schedule" | "row">): string {
  switch (schedule?.kind) {
    case "daily":
      return "Daily";
    case "weekdays":
      return `Weekdays ${schedule.weekdays.join(", ")}`;
    case "interval":
      return `Every ${schedule.everyDays} days`;
    case "timesPerWeek":
      return `${schedule.count} per week`;
    case "monthDays":
      return `Monthly ${schedule.monthDays.join(", ")}`;
    // There is no schedule here, and the source tells why.
    case undefined: {
      const { habitScheduleSource: source } = row;
      return source === "invalid" ? "Invalid schedule" : source === "legacy" ? "Legacy schedule" : "Unscheduled";
    }
  }
}

type ModelDays = Pick<HabitViewModel, "today" | "lifecycle" | "schedule" | "projection" | "occurrences">;

/**
 * The order of the checks decides the state. Archived and paused win over everything else, and
 * future comes before the coverage check, since days after the index's span would otherwise turn
 * up as unknown. Cells that return before the schedule is consulted have expected false.
 */
export function computeHabitDayCell(model: ModelDays, date: DateKey, weekIndex: number): HabitDayCell {
  const { today, lifecycle, schedule, projection, occurrences } = model;
  const occurrence = occurrences.get(date) ?? null;
  const cell = (state: HabitDayState, expected = false) => ({ date, weekIndex, state, occurrence, expected });
  if (lifecycle === "archived") return cell("archived");
  if (lifecycle === "paused" || (schedule && isHabitPausedOn(schedule, date, occurrences))) return cell("paused");
  if (date > today) return cell("future");
  // Outside the covered span a missing record proves nothing, so the day must not count as missed.
  if (!isCovered(projection, date)) return { ...cell("unknown"), occurrence: null };
  if (!schedule) {
    if (!occurrence) return cell("unscheduled");
    return cell(evaluateHabitOccurrence(occurrence).state);
  }
  const state = habitDayStatus(schedule, date, { today, lifecycle, occurrences });
  // A weekly count has no fixed due days, so any state but notDue counts as expected.
  return cell(state, schedule.kind === "timesPerWeek" ? state !== "notDue" : isHabitDueOn(schedule, date));
}

function isCovered(projection: HabitRecent | null, date: DateKey): boolean {
  return projection !== null && date >= projection.from && date <= projection.to;
}

export function buildHabitHistoryGrid(model: ModelDays, weeks: number): readonly HabitDayCell[] {
  // The grid runs to the Sunday of this week, so it can end with future days. With two weeks it
  // has 14 days: indexes 0 to 6 fall in column 0, and 7 to 13 in column 1.
  const { from, to } = weekFrom(model.today, "MO");
  return dateKeysInRange(addDaysToDateKey(from, -7 * (weeks - 1)), to).map((date, index) =>
    computeHabitDayCell(model, date, Math.floor(index / 7)),
  );
}

/** What a day or a week does to a streak. */
type StreakStep = "adds" | "ends" | "passes";

/**
 * A partial or skipped day ends a streak as a missed one does. States not listed here, other than
 * completed, pass.
 */
const ENDS_STREAK: ReadonlySet<HabitDayState> = new Set(["missed", "partial", "skipped", "unknown"]);

/** Days done in a row. Days on which nothing was due, and a today that still is, neither count nor end it. */
export function computeHabitDayStreak(model: ModelDays & Pick<HabitViewModel, "historyGrid">): HabitStreak {
  const stepOf = ({ state }: HabitDayCell): StreakStep =>
    state === "completed" ? "adds" : ENDS_STREAK.has(state) ? "ends" : "passes";
  const shown = model.historyGrid.filter(({ date }) => date <= model.today).map(stepOf);
  return streakOf(model, shown, (date) => ({ step: stepOf(computeHabitDayCell(model, date, 0)), from: date }));
}

/** Weeks in a row that reached their count. The present one can only add to it. */
export function computeHabitPeriodStreak(model: HabitViewModel): HabitStreak {
  // The order matters. A week that requires nothing passes even if its days are unknown, and an
  // unknown week ends the streak before its count is looked at. A week whose last day is today can
  // still be completed, so it passes.
  const stepOf = ({ unknown, required, isComplete, period }: HabitViewPeriod): StreakStep => {
    if (required === 0) return "passes";
    if (unknown) return "ends";
    if (isComplete) return "adds";
    return period.to < model.today ? "ends" : "passes";
  };
  // Going back happens a week at a time, from the first day of each period. A date without a
  // period ends the count.
  return streakOf(model, periodsOf(model).map(stepOf), (date) => {
    const period = periodOf(model, date);
    return period ? { step: stepOf(period), from: period.period.from } : { step: "ends", from: date };
  });
}

/** The best streak is that of the shown weeks; the present one is counted to its first day. */
function streakOf(
  { projection, lifecycle, today }: ModelDays,
  shown: readonly StreakStep[],
  stepAt: (date: DateKey) => { readonly step: StreakStep; readonly from: DateKey },
): HabitStreak {
  let [run, best] = [0, 0];
  for (const step of shown) {
    if (step === "adds") best = Math.max(best, ++run);
    else if (step === "ends") run = 0;
  }
  // After the loop, run is the streak that reaches the end of the shown weeks. present() can go
  // further back, but gives 0 for a habit that isn't active or has no index record, and then run
  // stands.
  const current = Math.max(run, present());
  return { current, best: Math.max(best, current) };

  function present(): number {
    if (!projection || lifecycle !== "active") return 0;
    const { from: first, earlierStreak } = projection;
    let length = 0;
    // The days before are counted already, also when more of them have been loaded since.
    for (let date = today; date >= (earlierStreak?.before ?? first); ) {
      const { step, from } = stepAt(date);
      if (step === "ends") return length;
      if (step === "adds") length += 1;
      // The next look is at the day before this step's first day, so a week is counted once and
      // not seven times.
      date = addDaysToDateKey(from, -1);
    }
    // Reached only if nothing ended the streak on the way. If before is 01-10, days is 40 and
    // today is 01-12, three completed days give 3 + 40 = 43.
    return length + (earlierStreak?.days ?? 0);
  }
}

/** The periods of the shown weeks, the oldest first. */
function periodsOf(model: HabitViewModel): readonly HabitViewPeriod[] {
  const first = model.historyGrid[0]?.date ?? model.today;
  const periods: HabitViewPeriod[] = [];
  for (let date = first; date <= model.today; ) {
    const period = periodOf(model, date);
    if (!period) break;
    periods.push(period);
    // Continuing after the period's last day keeps a week from being listed twice.
    date = addDaysToDateKey(period.period.to, 1);
  }
  return periods;
}

function periodOf(model: ModelDays, date: DateKey): HabitViewPeriod | null {
  const { schedule, projection, occurrences, today } = model;
  const progress = schedule && habitPeriodProgress(schedule, date, { occurrences, today });
  if (!progress) return null;
  // Days still to come are left out: the index may not reach them, and they would make the present
  // week unknown.
  const known = progress.activeDates.filter((day) => day <= today);
  return { ...progress, unknown: !known.every((day) => isCovered(projection, day)) };
}

/**
 * Skipped, paused and unknown days are absent, so they don't lower the rate. A day that is still
 * due does: 8 completed, 1 missed, 1 skipped and 1 due give 8 of 10, or 0.8.
 */
const COUNTED: ReadonlySet<HabitDayState> = new Set(["completed", "partial", "missed", "due"]);

/** How much of what was asked for is done. A skipped day is excused. */
export function computeHabitGridRate(model: HabitViewModel): HabitRate {
  if (model.lifecycle === "archived") return NO_RATE;
  let [satisfied, required] = [0, 0];
  if (model.schedule?.kind === "timesPerWeek") {
    for (const period of periodsOf(model)) {
      // An unknown week is left out of both sums, as its check-ins can't be counted in full.
      if (period.unknown) continue;
      satisfied += period.satisfied;
      required += period.required;
    }
  } else {
    for (const { state } of model.historyGrid) {
      if (COUNTED.has(state)) required += 1;
      if (state === "completed") satisfied += 1;
    }
  }
  return { satisfied, required, rate: required === 0 ? 0 : satisfied / required };
}

export function computeHabitTodayContribution(model: HabitViewModel): HabitTodayContribution {
  const { lifecycle, schedule, today, todayCell, periodProgress } = model;
  const one = (isSo: boolean) => (isSo ? 1 : 0);
  const nothing = { completed: 0, total: 0, skipped: 0, unknown: 0 };
  if (lifecycle !== "active" || todayCell.state === "paused") return nothing;
  // Without a schedule nothing is asked for, so total stays 0 and only a gap in the index is
  // passed on.
  if (!schedule) return { ...nothing, unknown: one(todayCell.state === "unknown") };
  if (periodProgress) {
    const { satisfied, required, skipped, unknown } = periodProgress;
    // Surplus check-ins are cut off: 4 in a week that requires 3 count as 3, so one habit can't
    // make up for another in a sum.
    return { completed: Math.min(satisfied, required), total: required, skipped, unknown: one(unknown) };
  }
  if (!isHabitDueOn(schedule, today)) return nothing;
  const { state } = todayCell;
  return {
    completed: one(state === "completed"),
    total: 1,
    skipped: one(state === "skipped"),
    unknown: one(state === "unknown"),
  };
}

/** Whether something of the habit is still to do today. */
export function isHabitOpenToday({ lifecycle, todayContribution }: HabitViewModel): boolean {
  const { unknown, total, completed, skipped } = todayContribution;
  // With unknown days it can't be told what is left, so the habit isn't called open. A total of 3
  // with 1 completed and 1 skipped is open, since 3 > 2.
  return lifecycle !== "archived" && unknown === 0 && total > completed + skipped;
}
