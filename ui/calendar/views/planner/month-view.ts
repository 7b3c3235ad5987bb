/*
 * Builds the month grid and its navigation from the planner's state. Both take the chosen month or
 * else today's by the same rule, so that grid and heading agree. For each day the grid is given a
 * label, badges, a count of entries and a function that builds one entry by its index. Clicks
 * change nothing here: they go back to the planner, as a new month or as a request to open a day
 * or its tasks.
 */
import { countOf } from "../../../../shared/count-of";
import { buildElement } from "../../../kit/build-element";
import { createIcon, type IconName } from "../../../kit/icons";
import type { DateKey } from "../../../records/routines/date-keys";
import { addMonths, firstOfMonth, formatCalendarDayLabels, formatCalendarMonth } from "../labels";
import { buildMonthGrid, type MonthDayContent, watchSize } from "../month-grid";
import { buildMonthEvent, buildMonthTask } from "./entries";
import type { PlannerInternals } from "./internals";

/** Six weeks with what is on their days. */
export function buildMonth(planner: PlannerInternals): HTMLElement {
  const month = shownMonth(planner);
  const { weekdays, grid, fitEntries } = buildMonthGrid({
    name: "tasks-events-month",
    month,
    today: planner.today,
    weekStart: planner.weekStart,
    label: formatCalendarMonth(month),
    content: (date) => dayContent(planner, date),
  });
  // The planner ends this watch with its next drawing. Without that, each drawing would leave a
  // watcher behind for a grid that is gone.
  planner.own(
    watchSize(grid, () => {
      // Refitting can move or drop the entry that a preview belongs to, so the preview goes first.
      planner.preview.hide();
      fitEntries();
    }),
  );
  return buildElement("div", { class: "tasks-events-month" }, weekdays, grid);
}

function shownMonth({ state, today }: PlannerInternals): DateKey {
  return firstOfMonth(state.monthDate ?? today);
}

export function buildMonthNavigation(planner: PlannerInternals): HTMLElement {
  const month = shownMonth(planner);
  const name = "tasks-events-navigation";
  const arrow = (label: string, icon: IconName, place: string, months: number) =>
    buildElement(
      "button",
      {
        type: "button",
        class: `kit-icon-button ${name}-button tasks-events-month-${place}`,
        "aria-label": label,
        "data-tooltip": label,
        "data-focus-key": `month:${place}`,
        // Counted from the month these buttons were built for, so they have to be built anew with
        // each drawing. In June the arrows lead to May and July.
        onClick: () => planner.change({ monthDate: addMonths(month, months) }),
      },
      createIcon(icon),
    );
  return buildElement(
    "div",
    { class: `${name} tasks-events-month-navigation` },
    arrow("Previous month", "chevron-left", "previous", -1),
    buildElement("strong", { class: `${name}-range`, "aria-live": "polite", text: formatCalendarMonth(month) }),
    arrow("Next month", "chevron-right", "next", 1),
    buildElement("button", {
      type: "button",
      class: `kit-button kit-button--quiet kit-button--small ${name}-today`,
      text: "Today",
      "data-focus-key": "month:today",
      onClick: () => planner.change({ monthDate: firstOfMonth(planner.today) }),
    }),
  );
}

function dayContent(planner: PlannerInternals, date: DateKey): MonthDayContent {
  const rows = planner.rowsForDay(date);
  const { total, critical, items } = planner.tasksOn(date);
  const overdue = planner.overdueOn(date);
  const criticalText = critical > 0 ? `${critical} critical` : "";
  // Zero counts become false or an empty string and are filtered out before joining. With 3 tasks,
  // 1 of them critical and none overdue, the count of tasks due and "1 critical" follow the date.
  const label = [
    formatCalendarDayLabels(date).full,
    total > 0 && `${countOf(total, "task")} due`,
    criticalText,
    overdue > 0 && `${overdue} overdue`,
  ];
  return {
    label: label.filter(Boolean).join(", "),
    badges: [
      total > 0 && buildTaskBadge(planner, date, total, criticalText),
      overdue > 0 &&
        buildElement(
          "span",
          { class: "tasks-events-overdue", title: `${overdue} overdue` },
          String(overdue),
          buildElement("span", { text: " overdue" }),
        ),
    ],
    count: rows.length + items.length,
    // Events and tasks share one index, events first. With 2 rows and 3 tasks the count is 5, and
    // index 3 gives items[1]. An index at or above the count would find no task.
    entry: (index) =>
      index < rows.length
        ? buildMonthEvent(planner, rows[index]!, date)
        : buildMonthTask(planner, items[index - rows.length]!, date),
    openOthers: (anchor) => planner.openDay(date, anchor),
  };
}

function buildTaskBadge(planner: PlannerInternals, date: DateKey, total: number, criticalText: string): HTMLElement {
  const description = [`${countOf(total, "task")} due`, criticalText].filter(Boolean).join(" · ");
  const attributes = {
    class: `tasks-events-month-day-tasks${criticalText ? " has-critical" : ""}`,
    text: countOf(total, "task"),
  };
  // Where the options have no way to open tasks, the badge is a plain text, not a button that
  // leads nowhere.
  if (!planner.options.onOpenTasks) return buildElement("span", { ...attributes, title: description });
  const badge = buildElement("button", {
    ...attributes,
    type: "button",
    "aria-label": description,
    "aria-haspopup": "dialog",
    "aria-expanded": "false",
    "data-focus-key": `tasks:${date}`,
    onClick: () => planner.openDueTasks(date, badge),
    // The last argument marks an opening by hover, which leaveDay may undo. A touch is left out
    // because a tap sends this event too, and its click already opens the list.
    onPointerenter: ({ pointerType }) => {
      if (pointerType !== "touch") planner.openDueTasks(date, badge, true);
    },
    onPointerleave: ({ pointerType }) => {
      if (pointerType !== "touch") planner.leaveDay();
    },
  });
  return badge;
}
