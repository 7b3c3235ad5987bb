/*
 * Draws seven days as a strip of cards with the numbers of events and tasks, their duration and
 * what is overdue or critical. The cards read everything from the planner, and paging and pointers
 * report back to it; no state is kept here. A new first day therefore shows only once the planner
 * draws again.
 */
import { countOf } from "../../../../shared/count-of";
import { buildElement } from "../../../kit/build-element";
import { addDaysToDateKey } from "../../../records/routines/date-keys";
import { summarizeCalendarDayDuration } from "../day-rows";
import { formatCalendarDayLabels, formatCalendarRangeLabel, weekFromDay } from "../labels";
import { pageThroughDays } from "../week-paging";
import { buildDayButton, taskSuffix } from "./day-button";
import type { PlannerInternals } from "./internals";

/** Seven days side by side, each with how much there is. */
export function buildSummary(planner: PlannerInternals): HTMLElement {
  // No stored date means today, so an untouched strip moves on with the day.
  const first = planner.state.summaryDate ?? planner.today;
  const days = weekFromDay(first);
  const strip = buildElement(
    "div",
    {
      class: "tasks-events-days",
      role: "group",
      "aria-label": `Seven days ${formatCalendarRangeLabel(first, days.at(-1)!)}`,
    },
    days.map((date) => buildCard(planner, date)),
  );
  // Paging past an end moves the whole strip by a week: from the 10th, direction 1 leads to the
  // 17th and -1 to the 3rd. isPaging keeps the planner from jumping to the first of the new days.
  // The paging ends with the next drawing.
  planner.own(
    pageThroughDays(strip, (direction) =>
      planner.change({ summaryDate: addDaysToDateKey(first, 7 * direction) }, { isPaging: true }),
    ),
  );
  return strip;
}

function buildCard(planner: PlannerInternals, date: string): HTMLElement {
  const rows = planner.rowsForDay(date);
  const { total, critical } = planner.tasksOn(date);
  const overdue = planner.overdueOn(date);
  const duration = summarizeCalendarDayDuration(rows);
  // An empty value still gives its span, so cards have the same parts whether or not anything is
  // overdue or critical.
  const text = (name: string, value: string, isOn = false) =>
    buildElement("span", { class: `tasks-events-${name}${isOn ? " has-events" : ""}`, text: value });
  const events = rows.length > 0 ? countOf(rows.length, "event") : "No events";
  const tasks = total > 0 ? countOf(total, "task") : "No tasks";
  const overdueText = overdue > 0 ? `${overdue} overdue` : "";
  const criticalText = critical > 0 ? `${critical} critical` : "";
  // Read out as one string after the day, so each part brings its own comma. Parts that are empty
  // or false are dropped.
  const suffix = [
    duration && `, ${duration}`,
    taskSuffix(planner, date),
    critical > 0 && `, ${countOf(critical, "critical task")}`,
  ];
  const card = buildDayButton(
    planner,
    date,
    "tasks-events-day",
    suffix.filter(Boolean).join(""),
    buildElement("span", { class: "tasks-events-day-primary" }, text("day-date", formatCalendarDayLabels(date).short)),
    // Where nothing is ever planned but tasks, seven times "No events" would tell nobody anything.
    (planner.hasEvents || planner.hasImport) &&
      buildElement(
        "span",
        { class: "tasks-events-day-meta tasks-events-day-events" },
        text("day-count", events, rows.length > 0),
        text("day-duration", duration),
      ),
    buildElement(
      "span",
      { class: "tasks-events-day-meta tasks-events-day-task-meta" },
      text("day-tasks", tasks, total > 0),
      text("overdue", overdueText),
      text("day-critical", criticalText),
    ),
  );
  card.dataset["stripDay"] = date;
  // Only a pointer that rests: its list would cover what a passing one is on its way to.
  for (const type of ["pointerenter", "pointermove"] as const) {
    // This runs for each movement over the card, so openDay is called again and again for the same
    // day. Touches are left out, or a finger swiping through the strip would open days on its way.
    card.addEventListener(type, ({ pointerType }) => {
      if (pointerType !== "touch") planner.openDay(date, card, true);
    });
  }
  // Takes back only what hovering began, and so skips touches just as the opening does.
  card.addEventListener("pointerleave", ({ pointerType }) => {
    if (pointerType !== "touch") planner.leaveDay();
  });
  return card;
}
