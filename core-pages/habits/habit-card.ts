/*
 * Builds the elements of a habit's card from its view model and the state of the page: a summary
 * row, and below it, when expanded, statistics, a history by weeks, a legend and a footer. It
 * keeps no state and attaches no listeners. Controls carry `data-action` and day buttons their
 * date, from which a listener further up can tell what was pressed. Nothing here updates a
 * finished card, so a change shows only when the card is built again.
 */
import { dayAndMonth } from "../../ui/calendar/views/labels";
import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { createButton, createIconButton } from "../../ui/kit/controls";
import { createIcon } from "../../ui/kit/icons";
import { createNumberInput } from "../../ui/kit/number-input";
import { HABIT_GRID_WEEKS } from "../../ui/records/routines/constants";
import { WEEKDAY_TOKENS } from "../../ui/records/routines/date-keys";
import { WEEKDAY_LABELS } from "../../ui/records/routines/habit-schedule-text";
import type { HabitDayCell, HabitViewModel } from "../../ui/routines/habits/view-model";
import { DAY_STATES, dayButton, LEGEND, longDate, weekdayLetter } from "./day-cells";

/** How far back a habit's card shows. */
export interface HabitHistory {
  /**
   * What the footer reports as shown. The columns and the rate's label count the days in the grid
   * instead.
   */
  readonly weeks: number;
  /** The number of weeks being read. */
  readonly requested: number | null;
  /**
   * Empty when nothing went wrong. Otherwise it takes the place of the footer's status text, even
   * while weeks are being read.
   */
  readonly error: string;
}

/**
 * What a card needs to know beyond the habit itself. It is read once, while the card is built.
 */
export interface HabitCardState {
  /**
   * The details of a collapsed card aren't hidden but not built at all.
   */
  readonly isExpanded: boolean;
  /**
   * Adds the button for selecting. The card's own mark follows `isSelected` alone.
   */
  readonly isSelecting: boolean;
  readonly isSelected: boolean;
  /**
   * Decides only whether the handle is there.
   */
  readonly canDrag: boolean;
  readonly history: HabitHistory;
  /**
   * Without a date it stands for the whole habit, which marks the card as busy and disables "Edit
   * details". With a date it concerns that day's button.
   */
  isWriting(date?: string): boolean;
}

/** A habit with its last days. Its buttons tell by `data-action` what they do. */
export function createHabitCard(model: HabitViewModel, state: HabitCardState): HTMLElement {
  const { id, title, todayCell } = model;
  const { isExpanded, isSelecting, isSelected } = state;
  // Ties the toggle's `aria-controls` to the details, so both have to use this same value.
  const detailsId = `habit-details-${id}`;
  return buildElement(
    "li",
    {
      class: "habit-card",
      "data-habit": id,
      "data-state": todayCell.state,
      "data-expanded": isExpanded,
      "data-selected": isSelected,
      "aria-busy": String(state.isWriting()),
    },
    buildElement(
      "div",
      { class: "habit-summary" },
      isSelecting &&
        buildElement("button", {
          type: "button",
          class: "habit-select",
          text: isSelected ? "✓" : "",
          "aria-label": `${isSelected ? "Deselect" : "Select"} ${title}`,
          "aria-pressed": String(isSelected),
          "data-action": "select",
        }),
      state.canDrag &&
        buildElement("span", { class: "habit-handle", title: "Drag to reorder or move group" }, createIcon("drag", 14)),
      buildElement(
        "button",
        {
          type: "button",
          class: "habit-main",
          "aria-expanded": String(isExpanded),
          "aria-controls": detailsId,
          "data-action": "toggle",
        },
        buildElement("span", { class: "habit-title", text: title }),
        buildElement("span", { class: "habit-subtitle", text: model.subtitle }),
      ),
      buildElement(
        "div",
        { class: "habit-strip", role: "group", "aria-label": `${title} recent seven days` },
        model.sevenDayCells.map((cell) =>
          buildElement(
            "div",
            { class: "habit-strip-day" },
            buildElement("span", { class: "habit-strip-label", "aria-hidden": "true", text: weekdayLetter(cell.date) }),
            dayButton(model, cell, state.isWriting(cell.date)),
          ),
        ),
      ),
      chip(model),
      createIconButton({ label: "Open in new tab", icon: "new-tab", attributes: { "data-action": "open" } }),
      createIconButton({
        label: isExpanded ? "Collapse habit details" : "Expand habit details",
        icon: isExpanded ? "chevron-up" : "chevron-down",
        attributes: { "aria-label": `${isExpanded ? "Collapse" : "Expand"} ${title}`, "data-action": "toggle" },
      }),
    ),
    isExpanded && details(model, state, detailsId),
  );
}

/**
 * Shows one thing, by precedence: a start that is still to come, then the progress of the period,
 * and the streak only where there is no period.
 */
function chip(model: HabitViewModel): HTMLElement {
  const { periodProgress: period, futureStartDate, streak } = model;
  if (futureStartDate) return chipOf("Starts", dayAndMonth(futureStartDate));
  // Lit only while a streak is running; a streak of 0 stays plain.
  if (!period) return chipOf(String(streak.current), "streak", streak.current > 0);
  const element = chipOf(`${period.satisfied}/${period.required}`, period.unknown ? "period unknown" : "this period");
  const bar = buildElement("span", { class: "kit-progress", "aria-hidden": "true" });
  // 2 of 3 gives about 0.67. With nothing required the bar stays at 0, since 0 / 0 would be NaN.
  // The share isn't capped here: 4 of 3 gives about 1.33.
  bar.style.setProperty("--progress", String(period.required === 0 ? 0 : period.satisfied / period.required));
  element.append(bar);
  return element;
}

/**
 * The value comes first and strong, the label after it, so callers can put the word in either
 * place: "Starts" is a value, "streak" a label.
 */
function chipOf(value: string, label: string, isLit = false): HTMLElement {
  return buildElement(
    "span",
    { class: "habit-chip", "data-lit": isLit },
    buildElement("strong", { text: value }),
    buildElement("span", { text: label }),
  );
}

function details(model: HabitViewModel, state: HabitCardState, id: string): HTMLElement {
  const { title, historyGrid, periodProgress: period, streak, rate } = model;
  // Counted from the days at hand: 84 make 12 weeks, and 85 make 13, the last of them incomplete.
  // It never falls below 1.
  const weeks = Math.max(1, Math.ceil(historyGrid.length / 7));
  // The term has to stand before its description in a `dl`, although the value is the first
  // argument.
  const statistic = (value: ElementChild, label: string) =>
    buildElement("div", null, buildElement("dt", { text: label }), buildElement("dd", null, value));
  // The rate is a share of one, so 0.856 reads as 86%. Without a period the third statistic says
  // "None".
  return buildElement(
    "div",
    { class: "habit-details", id },
    buildElement(
      "dl",
      { class: "habit-statistics", "aria-label": `${title} statistics` },
      statistic(streak.current, "Current streak"),
      statistic(streak.best, "Best visible streak"),
      statistic(period ? `${period.satisfied} of ${period.required}` : "None", "Current period"),
      statistic(`${Math.round(rate.rate * 100)}%`, `${weeks}-week rate`),
    ),
    historyTable(model, weeks, state),
    buildElement(
      "ul",
      { class: "habit-legend", "aria-label": "History legend" },
      LEGEND.map((name) =>
        buildElement(
          "li",
          null,
          buildElement("span", {
            class: "habit-day",
            "data-state": name,
            "aria-hidden": "true",
            text: DAY_STATES[name][0],
          }),
          DAY_STATES[name][1],
        ),
      ),
    ),
    footer(model, state),
  );
}

/**
 * Draws a column for each week, oldest first. The grid needs at least one day, because each column
 * reads the date of its first cell. `card-list.ts` finds the scrolling part by the class
 * `habit-history` and would lose its place under another name.
 */
function historyTable(model: HabitViewModel, weeks: number, state: HabitCardState): HTMLElement {
  const { historyGrid } = model;
  // Seven days to a column: week 0 takes cells 0 to 6, week 1 takes 7 to 13. The weekday names
  // beside them fit only if the grid starts on the first of WEEKDAY_TOKENS.
  const columns = Array.from({ length: weeks }, (_, week) => historyGrid.slice(week * 7, week * 7 + 7));
  // Beside many weeks, a date for each would be one long line of text.
  const step = Math.ceil(weeks / 12) > 1 ? 4 : 2;
  const day = (cell: HabitDayCell) => dayButton(model, cell, state.isWriting(cell.date));
  // Dates are counted back from the last week, so that the newest column has one. With 12 weeks
  // the step is 2, and columns 11, 9, 7 and so on down to 1 are dated; from 13 weeks on the step
  // is 4. The other columns keep an empty span with the date in its title. The `tabindex` lets the
  // keyboard reach and scroll the history.
  return buildElement(
    "div",
    { class: "habit-history", role: "group", "aria-label": `${model.title} ${weeks}-week history`, tabindex: 0 },
    buildElement(
      "div",
      { class: "habit-history-weekdays", "aria-hidden": "true" },
      WEEKDAY_TOKENS.map((token) => buildElement("span", { text: WEEKDAY_LABELS[token] })),
    ),
    columns.map((cells, week) =>
      buildElement(
        "div",
        { class: "habit-history-week" },
        buildElement("span", {
          class: "habit-history-date",
          title: `Week starting ${longDate(cells[0]!.date)}`,
          text: (weeks - 1 - week) % step === 0 ? dayAndMonth(cells[0]!.date) : "",
        }),
        cells.map(day),
      ),
    ),
  );
}

function footer({ title }: HabitViewModel, state: HabitCardState): HTMLElement {
  const { weeks, requested, error } = state.history;
  // An error comes before loading, and loading before the plain count.
  const status = error || (requested === null ? `Showing ${weeks} weeks` : `Loading ${requested} weeks...`);
  // Shows the requested number while it is being read, so a card that is built again meanwhile
  // doesn't fall back to the old one.
  const input = createNumberInput(
    { value: requested ?? weeks, ...HABIT_GRID_WEEKS },
    { class: "kit-input habit-weeks", "aria-label": `Weeks to show for ${title}`, "data-action": "weeks" },
  );
  return buildElement(
    "div",
    { class: "habit-footer" },
    buildElement("span", { class: "habit-history-status", role: "status", "data-error": error !== "", text: status }),
    buildElement("label", { class: "habit-weeks-label" }, "Weeks to show", input),
    createButton({
      label: "Edit details",
      small: true,
      disabled: state.isWriting(),
      attributes: { "data-action": "edit" },
    }),
  );
}
