/*
 * Builds the entries for events and due tasks: full rows for the list of a day or week, single
 * lines for the narrow cells of a month. Both kinds go through the same shared builders, with
 * tasks first brought into the shape of an entry. Events also get a preview and a menu, which
 * opens from a button in a row but by right click in a month.
 */
import { buildElement } from "../../../kit/build-element";
import { createIconButton } from "../../../kit/controls";
import { openMenu } from "../../../kit/menu";
import { buildEntryLine, buildEntryRow, colorOfPriority, startTimeOf } from "../calendar-entries";
import { isCancelled } from "../calendar-rows";
import type { CalendarDayRow } from "../day-rows";
import type { DueTask } from "./due-tasks";
import type { PlannerInternals } from "./internals";

const ROW = "tasks-events-row";

/** An event, or a note with a date, in the list of a day. */
export function buildEventRow(
  planner: PlannerInternals,
  row: CalendarDayRow,
  layout: "popover" | "week",
  scope: string,
): HTMLElement {
  const { options, preview } = planner;
  const { noteId, title, timeLabel, continuationLabel, calendarLabel, location, statusLabel } = row;
  // An event that lasts several days is listed on each of them; the scope keeps those entries
  // apart.
  const key = `${scope}:${row.stableKey}`;
  const isWeek = layout === "week";
  // A popover gives the time a place of its own and names the calendar. In a week the time leads
  // the details instead, and the calendar is not named.
  const { element, main } = buildEntryRow(row, {
    name: ROW,
    layout,
    label: `Open event note: ${title}`,
    ...(!isWeek && { time: timeLabel }),
    meta: [...(isWeek ? [timeLabel, continuationLabel] : [continuationLabel, calendarLabel]), location, statusLabel],
    focusKey: key,
    actions: buildActions(planner, row, key),
    onOpen: () => options.onOpenNote(noteId),
  });
  element.classList.toggle("is-cancelled", isCancelled(row));
  preview.wire(element, row, main);
  return element;
}

/**
 * The label for screen readers says what the cell can't show, such as the status.
 */
export function buildMonthEvent(planner: PlannerInternals, row: CalendarDayRow, date: string): HTMLElement {
  const { options, preview } = planner;
  const line = buildEntryLine(row, {
    // There is no room to say it.
    class: `tasks-events-month-event${isCancelled(row) ? " is-cancelled" : ""}`,
    label: `Open event note: ${[row.title, row.timeLabel, row.statusLabel].filter(Boolean).join(", ")}`,
    focusKey: `month-${date}:${row.stableKey}`,
    time: startTimeOf(row),
    onOpen: () => options.onOpenNote(row.noteId),
  });
  // The line is both the entry and the part that is pressed, so it is given for both.
  preview.wire(line, row, line);
  // There is no room for a button.
  line.addEventListener("contextmenu", (event) => {
    // Keeps the browser's own menu from opening on top.
    event.preventDefault();
    openMenu({ anchor: line, label: "Event actions", entries: menuEntries(planner, row) });
  });
  return line;
}

/**
 * Opening the note is always offered, the other two only with a link to the provider. Ignoring
 * also needs an import and a handler. Conditions that fail leave false or undefined in the list,
 * which the filter takes out.
 */
function menuEntries(planner: PlannerInternals, row: CalendarDayRow) {
  const { options, hasImport } = planner;
  const { providerUrl } = row;
  const ignore = () => {
    // The list of the day closes before the row is ignored, so it doesn't go on showing it.
    planner.closeDay();
    options.onIgnoreEvent?.(row);
  };
  return [
    { label: "Open event note", onSelect: () => options.onOpenNote(row.noteId) },
    providerUrl !== null && { label: "Open in calendar", onSelect: () => options.onOpenUrl(providerUrl) },
    hasImport &&
      providerUrl !== null &&
      options.onIgnoreEvent && { label: "Ignore recurring series", onSelect: ignore },
  ].filter((entry) => typeof entry === "object");
}

/**
 * Gives null if there is neither a button to join nor a menu, else both places, of which one may
 * be false.
 */
function buildActions(planner: PlannerInternals, row: CalendarDayRow, key: string) {
  const { options } = planner;
  const { joinUrl } = row;
  const entries = menuEntries(planner, row);
  const join =
    joinUrl !== null &&
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small tasks-events-row-action tasks-events-row-action--join",
      text: "Join",
      // Joining goes straight to the link of the meeting and leaves the note closed.
      onClick: () => options.onOpenUrl(joinUrl),
    });
  // A menu that could only do what a press on the entry does would be in the way.
  const more =
    entries.length > 1 &&
    createIconButton({
      label: "More event actions",
      icon: "more",
      onClick: ({ currentTarget }) =>
        openMenu({ anchor: currentTarget as Element, label: "Event actions", align: "end", entries }),
      attributes: { "data-event-menu-key": key, "aria-haspopup": "menu", "aria-expanded": "false" },
    });
  if (more) more.classList.add("tasks-events-row-more");
  return join || more ? [join, more] : null;
}

/**
 * The fields that the shared builders read from an event, with the colour taken from the priority.
 */
function asEntry({ title, priority }: DueTask) {
  return { title, itemType: "task", calendarColor: colorOfPriority(priority) };
}

/**
 * "very-low" reads as "very low priority".
 */
export function priorityLabel({ priority }: DueTask): string {
  return priority === "" ? "No priority" : `${priority.replaceAll("-", " ")} priority`;
}

/** A due task in the list of a day. */
export function buildTaskRow({ options }: PlannerInternals, task: DueTask, layout: "popover" | "week", scope: string) {
  return buildEntryRow(asEntry(task), {
    name: "tasks-events-task-item",
    layout,
    label: `Open task: ${task.title}, ${priorityLabel(task)}`,
    ...(layout === "popover" && { time: "Due" }),
    meta: [],
    focusKey: `${scope}:task:${task.id}`,
    // A task without an id is shown, but pressing it does nothing.
    onOpen: () => task.id && options.onOpenNote(task.id),
  }).element;
}

/**
 * Takes no time, as a task is due on a day and not at an hour.
 */
export function buildMonthTask({ options }: PlannerInternals, task: DueTask, date: string): HTMLElement {
  return buildEntryLine(asEntry(task), {
    class: "tasks-events-month-task",
    label: `Open task: ${task.title}, ${priorityLabel(task)}`,
    focusKey: `month-${date}:task:${task.id}`,
    onOpen: () => task.id && options.onOpenNote(task.id),
  });
}
