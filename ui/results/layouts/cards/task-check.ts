/*
 * Builds the checkbox of a task row, ticked when the task is done, and hands each change to the
 * context along with the row.
 */
import { buildElement } from "../../../kit/build-element";
import { isTaskDone } from "../../../records/routines/task-state";
import type { ViewRow } from "../../contract/columns";
import type { LayoutContext } from "../../contract/layouts";

/** The box that completes a task where it is listed; null for rows that have none. */
export function createTaskCheck(
  row: ViewRow,
  context: Pick<LayoutContext, "canToggleTaskStatus" | "onToggleTaskStatus">,
): HTMLInputElement | null {
  if (!context.canToggleTaskStatus(row)) return null;
  const isDone = isTaskDone(row);
  const label = isDone ? "Mark task incomplete" : "Mark task complete";
  const check = buildElement("input", {
    type: "checkbox",
    class: "quimbel-search-task-check",
    "aria-label": label,
    title: label,
    "data-priority": row.priority || undefined,
    // Keeps the click from also reaching handlers on the item around the box.
    onClick: (event) => event.stopPropagation(),
    // By the time of a change, checked already holds the new state.
    onChange: () => context.onToggleTaskStatus(row, check.checked),
  });
  check.checked = isDone;
  return check;
}
