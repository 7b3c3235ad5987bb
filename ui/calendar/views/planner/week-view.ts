/*
 * Draws seven days as columns that list their events and tasks, and the navigation for moving
 * through them. Column heads show counts, while the entries themselves come from the same planner
 * rows. Strip and navigation take their days from the same state, so their labels agree. Swiping,
 * scrolling and the navigation's buttons all end in planner.change with a new weekDate.
 */
import { countOf } from "../../../../shared/count-of";
import { buildElement } from "../../../kit/build-element";
import { addDaysToDateKey, type DateKey } from "../../../records/routines/date-keys";
import { formatCalendarDayLabels, formatCalendarRangeLabel, weekFromDay } from "../labels";
import { pageThroughDays } from "../week-paging";
import { createCalendarWindowNavigation } from "../window-navigation";
import { buildDayButton, taskSuffix } from "./day-button";
import { buildEventRow, buildTaskRow } from "./entries";
import type { PlannerInternals } from "./internals";

/** Seven days side by side with all that is on them. */
export function buildWeek(planner: PlannerInternals): HTMLElement {
  // Without a chosen date the days are counted from today.
  const days = weekFromDay(planner.state.weekDate ?? planner.today);
  const week = buildElement(
    "div",
    { class: "tasks-events-week", role: "group", "aria-label": `Seven days ${rangeOf(days)}` },
    days.map((date) => buildColumn(planner, date)),
  );
  const scroller = buildElement("div", { class: "tasks-events-week-scroll" }, week);
  // The scroller, not the week inside it, gets the listeners, since its scroll position tells
  // whether an end is reached. Going past an end shifts the days by seven, so from the 10th it
  // leads to the 17th or the 3rd.
  planner.own(
    pageThroughDays(scroller, (direction) =>
      planner.change({ weekDate: addDaysToDateKey(days[0]!, 7 * direction) }, { isPaging: true }),
    ),
  );
  return scroller;
}

export function buildWeekNavigation(planner: PlannerInternals): HTMLElement {
  // Has to match the rule in buildWeek, or the label would name other days than the columns show.
  const days = weekFromDay(planner.state.weekDate ?? planner.today);
  const name = "tasks-events-navigation";
  const navigation = createCalendarWindowNavigation({
    anchorDate: days[0]!,
    todayDate: planner.today,
    label: rangeOf(days),
    weekStart: planner.weekStart,
    // Unlike paging by wheel or finger this passes no isPaging, so the planner also goes to the
    // first of the new days.
    onSelectDate: (weekDate) => planner.change({ weekDate }),
    classNames: {
      root: name,
      button: `${name}-button`,
      today: `${name}-today`,
      range: `${name}-range`,
      previousWeek: `${name}-previous-week`,
      previousDay: `${name}-previous`,
      nextDay: `${name}-next`,
      nextWeek: `${name}-next-week`,
    },
  });
  // A navigation is made for each drawing and has to be destroyed with it.
  planner.own(() => navigation.destroy());
  return navigation.element;
}

/**
 * Needs at least one day, as the first and last are taken without a check.
 */
function rangeOf(days: readonly DateKey[]): string {
  return formatCalendarRangeLabel(days[0]!, days.at(-1)!);
}

function buildColumn(planner: PlannerInternals, date: DateKey): HTMLElement {
  // The head shows total and the list shows items, which are separate values of the same day.
  // Events are listed before tasks.
  const { total, items } = planner.tasksOn(date);
  const overdue = planner.overdueOn(date);
  // An empty value still gives its span, so a day without tasks has the same parts in its head.
  const text = (name: string, value: string) => buildElement("span", { class: `tasks-events-${name}`, text: value });
  return buildElement(
    "section",
    {
      class: `tasks-events-week-day${date === planner.today ? " is-today" : ""}`,
      "data-week-date": date,
      "data-strip-day": date,
    },
    buildDayButton(
      planner,
      date,
      "tasks-events-week-day-header",
      taskSuffix(planner, date),
      text("week-day-date", formatCalendarDayLabels(date).short),
      buildElement(
        "span",
        { class: "tasks-events-week-day-task-meta" },
        text("week-day-task-count", total > 0 ? countOf(total, "task") : ""),
        text("overdue", overdue > 0 ? `${overdue} overdue` : ""),
      ),
    ),
    buildElement(
      "div",
      { class: "tasks-events-week-list", role: "list" },
      planner.rowsForDay(date).map((row) => buildEventRow(planner, row, "week", date)),
      items.map((task) => buildTaskRow(planner, task, "week", date)),
    ),
  );
}
