import { dayKeyInZone, dayKeyOfValue } from "../../../shared/day-keys";
import type { SearchDateContext } from "../search/date-groups";

interface Task {
  readonly status?: unknown;
  readonly due?: unknown;
}

/** An open task is "due" on its day, and "late" after that. */
export type TaskState = "open" | "due" | "late" | "closed";

/** The one answer to whether a task is open, and whether it is late. */
export function taskState(task: Task, { now, timeZone }: Pick<SearchDateContext, "now" | "timeZone">): TaskState {
  if (!isTaskOpen(task)) return "closed";
  const day = dayKeyOfValue(task.due, timeZone);
  const today = dayKeyInZone(now, timeZone);
  if (day === null || day > today) return "open";
  return day < today ? "late" : "due";
}

export function isTaskDone(task: Pick<Task, "status">): boolean {
  return statusOf(task) === "done";
}

/** Neither done nor cancelled. Without a status a task is open. */
export function isTaskOpen(task: Pick<Task, "status">): boolean {
  const status = statusOf(task);
  return status !== "done" && status !== "cancelled";
}

/** Other programs write it in any case. */
function statusOf({ status }: Pick<Task, "status">): string {
  return typeof status === "string" ? status.trim().toLowerCase() : "";
}
