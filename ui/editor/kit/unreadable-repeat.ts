import { asPlainObject } from "../../../shared/json/values";
import { showToast } from "../../kit/toast";
import { taskRepeatState } from "../../records/routines/task-repeat";

/** Tells why a task that was done won't come back, though it says that it repeats. */
export function tellUnreadableRepeat(task: unknown, status: unknown): void {
  if (status !== "done" || taskRepeatState(task) !== "unreadable") return;
  const { title } = asPlainObject(task);
  const name = typeof title === "string" && title !== "" ? `“${title}”` : "The task";
  showToast({ message: `${name} is done for good: how it repeats can't be understood, so it has no next date.` });
}
