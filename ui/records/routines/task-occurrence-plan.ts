import { onThisClock } from "../search/date-display";
import { MAX_REPEAT_STEPS } from "./constants";
import {
  type DateKey,
  dateKeyOfNumber,
  datePartsOf,
  dayNumberInMonth,
  daysInMonth,
  numberOfDateKey,
  validDateKey,
  WEEKDAY_TOKENS,
  type WeekdayToken,
  weekdayNumberOf,
  weekdayOfNumber,
} from "./date-keys";
import { validateTaskRepeatRule } from "./task-repeat";
import type { TaskRepeatRule } from "./types";

/** What completing the present occurrence of a task changes. */
export interface TaskOccurrencePlan {
  readonly occurrence: {
    /** The same for one task and one due date, however often its completion is tried. */
    readonly occurrenceId: string;
    readonly due: DateKey;
    readonly completedAtDate: DateKey;
  };
  /** Null when the series ends here. */
  readonly nextDue: DateKey | null;
  readonly seriesEnded: boolean;
  readonly nextCount: number;
  readonly nextCompletedUntil: DateKey;
}

export function completeTaskOccurrencePlan(
  task: { readonly taskId: string; readonly rule: TaskRepeatRule; readonly currentDue?: unknown },
  completedAtDate: DateKey,
): TaskOccurrencePlan {
  const { taskId, rule } = task;
  const due = dueParts(task.currentDue).day ?? rule.start;
  const nextDue = nextTaskDue(rule, due, completedAtDate);
  return {
    // Stores of all devices know occurrences by these ids: their form never changes.
    occurrence: { occurrenceId: `${taskId}:${due}`, due, completedAtDate },
    nextDue,
    seriesEnded: nextDue === null,
    nextCount: rule.count + 1,
    nextCompletedUntil: due,
  };
}

/** The day on which a task is due, and what stands behind it: mostly a time on the clock, with the sign between them. */
export function dueParts(due: unknown): { readonly day: DateKey | null; readonly time: string } {
  const [, day, time = ""] = DUE.exec(typeof due === "string" ? onThisClock(due.trim()) : "") ?? [];
  return { day: validDateKey(day), time };
}
const DUE = /^(\d{4}-\d{2}-\d{2})([T ]\d{2}:\d{2}(?::\d{2}(?:\.0+)?)?Z?)?$/;

/**
 * When a task is due next once the occurrence due on `due` is done, or null when that was the last one. Occurrences
 * missed until the day of completion are left out.
 */
export function nextTaskDue(rule: TaskRepeatRule, due: DateKey, completedAtDate: DateKey): DateKey | null {
  if (!validateTaskRepeatRule(rule).ok || !validDateKey(due) || !validDateKey(completedAtDate)) return null;
  // `count` doesn't hold the occurrence yet that is being completed.
  if (rule.end.type === "count" && rule.count + 1 >= rule.end.count) return null;
  const last = rule.end.type === "date" ? numberOfDateKey(rule.end.date) : Number.POSITIVE_INFINITY;
  const start = numberOfDateKey(rule.start);
  const completed = numberOfDateKey(completedAtDate);
  const step = createStep(rule);
  let next = step(rule.scheduleFrom === "completion" ? completed : numberOfDateKey(due));
  for (let steps = 1; next < start || next <= completed; steps++) {
    if (next > last || steps >= MAX_REPEAT_STEPS) return null;
    next = step(next);
  }
  return next > last ? null : dateKeyOfNumber(next);
}

/** The step from any day to the next occurrence after it, both as day numbers. */
function createStep(rule: TaskRepeatRule): (day: number) => number {
  const { frequency, interval, weekdays } = rule;
  if (frequency === "daily") return (day) => day + interval;
  if (frequency === "weekly") {
    if (!weekdays) return (day) => day + 7 * interval;
    // Counted from Monday, on which the weeks of a rule begin.
    const places = weekdays.map((weekday) => WEEKDAY_TOKENS.indexOf(weekday)).sort((a, b) => a - b);
    return (day) => {
      const place = (weekdayOfNumber(day) + 6) % 7;
      const later = places.find((candidate) => candidate > place);
      return later === undefined ? day - place + 7 * interval + places[0]! : day - place + later;
    };
  }
  const start = datePartsOf(numberOfDateKey(rule.start));
  if (frequency === "yearly") {
    const isLeapDay = start.month === 2 && start.day === 29;
    return (day) => {
      const date = datePartsOf(day);
      // 29 February moves to the 28th in common years, and back in leap years.
      const dayOfMonth = isLeapDay && date.month === 2 && date.day === 28 ? 29 : date.day;
      return dayNumberInMonth(date.year + interval, date.month, dayOfMonth);
    };
  }
  return (day) => {
    const { year, month } = datePartsOf(day);
    return dayOfMonthlyRule(rule, year, month + interval);
  };
}

/** The day of a month, which may run over the year, on which a monthly rule falls. */
export function dayOfMonthlyRule(rule: TaskRepeatRule, year: number, month: number): number {
  if (rule.ordinalWeekday) {
    const { ordinal, weekday } = rule.ordinalWeekday;
    return numberOfNthWeekday(year, month, ordinal, weekday);
  }
  return dayNumberInMonth(year, month, rule.monthDay ?? datePartsOf(numberOfDateKey(rule.start)).day);
}

function numberOfNthWeekday(year: number, month: number, ordinal: number, weekday: WeekdayToken): number {
  const first = dayNumberInMonth(year, month, 1);
  const length = daysInMonth(year, month);
  let offset = (weekdayNumberOf(weekday) - weekdayOfNumber(first) + 7) % 7;
  offset += 7 * ((ordinal === -1 ? 5 : ordinal) - 1);
  while (offset >= length) offset -= 7;
  return first + offset;
}
