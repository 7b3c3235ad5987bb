import { formatCalendarDayLabels } from "../../ui/calendar/views/labels";
import { buildElement } from "../../ui/kit/build-element";
import { IDENTITY_ATTRIBUTE } from "../../ui/kit/focus-place";
import { type DateKey, weekdayTokenOf } from "../../ui/records/routines/date-keys";
import { WEEKDAY_LABELS } from "../../ui/records/routines/habit-schedule-text";
import type { HabitDayCell, HabitDayState, HabitViewModel } from "../../ui/routines/habits/view-model";

/** How each state of a day looks and is called, in the order of the legend. */
export const DAY_STATES: Readonly<Record<HabitDayState, readonly [glyph: string, label: string]>> = {
  completed: ["✓", "Done"],
  partial: ["◐", "Partly done"],
  skipped: ["–", "Skipped"],
  missed: ["×", "Missed"],
  due: ["", "Due"],
  available: ["", "Possible"],
  paused: ["‖", "Paused"],
  future: ["", "To come"],
  notDue: ["·", "Not due"],
  unknown: ["?", "Unknown"],
  unscheduled: ["·", "No schedule"],
  archived: ["", "Archived"],
};
export const LEGEND = Object.keys(DAY_STATES).slice(0, 10) as readonly HabitDayState[];

export function longDate(date: DateKey): string {
  return formatCalendarDayLabels(date).full;
}

export function weekdayLetter(date: DateKey): string {
  return WEEKDAY_LABELS[weekdayTokenOf(date)].slice(0, 2);
}

/** A day of a habit as a button. What a press does is heard on the list that it stands in. */
export function dayButton(model: HabitViewModel, cell: HabitDayCell, isWriting: boolean): HTMLElement {
  const { date, state, occurrence } = cell;
  const [glyph, name] = DAY_STATES[state];
  const amount = occurrence?.value !== undefined ? `, ${occurrence.value} ${model.target.unit}`.trimEnd() : "";
  const label = `${longDate(date)}: ${name}${amount}${occurrence?.note ? `. ${occurrence.note}` : ""}`;
  return buildElement("button", {
    type: "button",
    class: "habit-day",
    text: glyph,
    title: label,
    "aria-label": label,
    "aria-pressed": String(state === "completed"),
    "data-date": date,
    [IDENTITY_ATTRIBUTE]: `${model.id}/${date}`,
    "data-state": state,
    "data-today": date === model.today,
    "data-note": occurrence?.note !== undefined,
    // Not disabled: the keys would go on in another habit.
    "aria-busy": isWriting && "true",
    disabled: date > model.today || state === "archived",
  });
}
