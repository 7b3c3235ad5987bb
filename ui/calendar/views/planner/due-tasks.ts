/*
 * Turns raw records into the open tasks of each day, sorted by urgency and counted, so that views
 * can look a day up without going through the records again. Records that are no task, are not
 * open or have no readable due day are left out silently. Overdue tasks are then counted from the
 * same map.
 */
import { dayKeyOfValue } from "../../../../shared/day-keys";
import { asPlainObject } from "../../../../shared/json/values";
import { PRIORITIES } from "../../../note/types/builtins";
import type { DateKey } from "../../../records/routines/date-keys";
import { isTaskOpen } from "../../../records/routines/task-state";

export interface DueTask {
  readonly id: string | null;
  readonly title: string;
  readonly critical: boolean;
  /** "very-low", or empty. */
  readonly priority: string;
}

export interface DueTaskDay {
  readonly total: number;
  readonly critical: number;
  /** The most urgent first. */
  readonly items: readonly DueTask[];
}

/** The open tasks of a vault by the day on which they are due. */
export function dueTasksByDay(records: readonly unknown[], timeZone: string): ReadonlyMap<DateKey, DueTaskDay> {
  const days = new Map<DateKey, DueTask[]>();
  for (const record of records) {
    const { type, status, due, id, title, priority } = asPlainObject(record);
    if (type !== "task" || !isTaskOpen({ status })) continue;
    const date = dayKeyOfValue(due, timeZone);
    if (date === null) continue;
    // "Very Low" becomes "very-low", the form in which priorities are compared. Anything but text
    // counts as none.
    const urgency = typeof priority === "string" ? priority.toLowerCase().replace(/[^a-z]+/g, "-") : "";
    const items = days.get(date) ?? [];
    days.set(date, items);
    items.push({
      id: typeof id === "string" && id !== "" ? id : null,
      title: (typeof title === "string" && title.trim()) || "Untitled task",
      critical: urgency === "critical",
      priority: urgency.replace(/^-|-$/g, ""),
    });
  }
  return new Map(
    [...days].map(([date, items]) => {
      // Sorting is stable: tasks of equal rank keep the order of the records.
      const sorted = items.sort((a, b) => rankOf(a) - rankOf(b));
      return [date, { total: items.length, critical: items.filter(({ critical }) => critical).length, items: sorted }];
    }),
  );
}

/**
 * Day keys sort as text in the order of time. With today "2026-05-03", two tasks due on
 * "2026-05-01" count and one due today does not.
 */
export function countOverdue(days: ReadonlyMap<DateKey, DueTaskDay>, today: DateKey): number {
  let count = 0;
  for (const [date, { total }] of days) if (date < today) count += total;
  return count;
}

/**
 * The place in `PRIORITIES` is the rank; an unknown or missing priority comes after all of those.
 */
function rankOf({ priority }: DueTask): number {
  const rank = (PRIORITIES as readonly string[]).indexOf(priority);
  return rank < 0 ? PRIORITIES.length : rank;
}
