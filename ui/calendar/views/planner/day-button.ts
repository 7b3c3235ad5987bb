/*
 * Builds the button for one day of the planner, with a label that says in words what the day
 * holds. Counts are read from the planner while building, so a button shows later changes only
 * when it is built again.
 */
import { countOf } from "../../../../shared/count-of";
import { buildElement, type ElementChild } from "../../../kit/build-element";
import type { DateKey } from "../../../records/routines/date-keys";
import { formatCalendarDayLabels } from "../labels";
import type { PlannerInternals } from "./internals";

/** The button that stands for a day and opens its list. */
export function buildDayButton(
  planner: PlannerInternals,
  date: DateKey,
  name: string,
  suffix: string,
  ...content: ElementChild[]
): HTMLButtonElement {
  const isToday = date === planner.today;
  // The suffix follows this count directly and has to bring its own separator, as the text of
  // `taskSuffix` does.
  const events = countOf(planner.rowsForDay(date).length, "event");
  const button = buildElement(
    "button",
    {
      type: "button",
      class: `${name}${isToday ? " is-today" : ""}`,
      "data-event-date": date,
      "data-focus-key": `day:${date}`,
      "aria-haspopup": "dialog",
      "aria-expanded": "false",
      "aria-current": isToday ? "date" : undefined,
      "aria-label": `${formatCalendarDayLabels(date).full}: ${events}${suffix}`,
      // The button hands itself over as the anchor; it is assigned by the time somebody can press
      // it.
      onClick: () => planner.openDay(date, button),
    },
    ...content,
  );
  return button;
}

/** ", 2 tasks due, 1 overdue task" */
export function taskSuffix(planner: PlannerInternals, date: DateKey): string {
  // Overdue tasks are named only if there are any.
  const overdue = planner.overdueOn(date);
  const due = `, ${countOf(planner.tasksOn(date).total, "task")} due`;
  return overdue > 0 ? `${due}, ${countOf(overdue, "overdue task")}` : due;
}
