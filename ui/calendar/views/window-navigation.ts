/*
 * Builds a bar of buttons for moving a calendar by days or weeks, and a month picker that opens
 * from the bar or on its own. The bar keeps no current day: its step buttons report a date counted
 * from the anchor it was given, and the caller decides what to show. The picker holds two days,
 * the focused one that decides which month is drawn and the selected one that is marked, and moves
 * go through one function that redraws the grid. Choosing a day only calls back; closing is left
 * to whoever opened the picker.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon, type IconName } from "../../kit/icons";
import { openPopover, type PopoverHandle } from "../../kit/popover";
import { addDaysToDateKey, type DateKey, daysInMonth } from "../../records/routines/date-keys";
import {
  addMonths,
  type CalendarWeekStart,
  firstOfMonth,
  formatCalendarDayLabels,
  formatCalendarMonth,
  monthGridDays,
  weekdayNames,
} from "./labels";
import "./window-navigation.css";

export interface CalendarWindowNavigationOptions {
  /** The first day that is shown. */
  readonly anchorDate: DateKey;
  readonly todayDate: DateKey;
  /** Names the days that are shown. */
  readonly label: string;
  readonly weekStart?: CalendarWeekStart | undefined;
  onSelectDate(date: DateKey): void;
  onOpen?(): void;
  readonly classNames?: Partial<Record<NavigationPart, string>> | undefined;
}

type NavigationPart = "root" | "button" | "today" | "range" | "previousWeek" | "previousDay" | "nextDay" | "nextWeek";

const BAR = "calendar-window-navigation";
const PICKER = "calendar-window-popover";

/** The bar over some days in a row: other days, today, or any day from a small month. */
export function createCalendarWindowNavigation(options: CalendarWindowNavigationOptions): {
  readonly element: HTMLElement;
  destroy(): void;
} {
  const { anchorDate, todayDate, label, classNames = {}, onSelectDate } = options;
  // Stays null until the range button is first pressed, then holds the latest handle even after a
  // day was chosen, so that destroy can close what is still open.
  let picker: PopoverHandle | null = null;

  // A week's button differs from a day's by its step alone: 7 or -7 adds the class and a second
  // icon, and the false that other steps yield is filtered out of the class list.
  const move = (part: NavigationPart, name: string, icon: IconName, days: number) =>
    buildElement(
      "button",
      {
        type: "button",
        class: [
          `kit-icon-button ${BAR}-button`,
          Math.abs(days) === 7 && `${BAR}-button--week`,
          classNames.button,
          classNames[part],
        ]
          .filter(Boolean)
          .join(" "),
        "aria-label": name,
        "data-tooltip": name,
        "data-focus-key": part,
        // Counts from the anchor given at creation, so pressing twice on the same bar reports the
        // same date; going further takes a bar built for the new day. From 2024-03-01, -1 gives
        // 2024-02-29.
        onClick: () => onSelectDate(addDaysToDateKey(anchorDate, days)),
      },
      createIcon(icon),
      Math.abs(days) === 7 && createIcon(icon),
    );

  const range = buildElement(
    "button",
    {
      type: "button",
      class: `${BAR}-range ${classNames.range ?? ""}`,
      "aria-haspopup": "dialog",
      "aria-expanded": "false",
      "data-focus-key": "range",
      onClick: () => openPicker(),
    },
    buildElement("span", { text: label }),
    createIcon("chevron-down", 14),
  );
  const today = buildElement("button", {
    type: "button",
    class: `kit-button kit-button--quiet kit-button--small ${BAR}-today ${classNames.today ?? ""}`,
    text: "Today",
    "data-focus-key": "today",
    onClick: () => onSelectDate(todayDate),
  });
  const element = buildElement(
    "div",
    { class: `${BAR} ${classNames.root ?? ""}` },
    move("previousWeek", "Previous week", "chevron-left", -7),
    move("previousDay", "Previous day", "chevron-left", -1),
    range,
    move("nextDay", "Next day", "chevron-right", 1),
    move("nextWeek", "Next week", "chevron-right", 7),
    today,
  );

  function openPicker(): void {
    options.onOpen?.();
    picker = openDatePicker({
      ...options,
      anchor: range,
      onSelectDate(date) {
        // The popover goes first, so that the callback may replace the bar, and with it the
        // popover's anchor, while nothing hangs on it.
        picker?.close();
        onSelectDate(date);
      },
    });
  }

  return { element, destroy: () => picker?.close() };
}

interface DatePickerOptions
  extends Pick<CalendarWindowNavigationOptions, "anchorDate" | "todayDate" | "weekStart" | "onSelectDate"> {
  readonly anchor: Element;
  /** Stands below the days. */
  readonly footer?: HTMLElement;
  /** Leaves the keyboard where it is. */
  readonly keepsFocus?: boolean;
  readonly onKey?: (event: KeyboardEvent) => boolean;
  readonly onClose?: () => void;
}

/** A month to choose a day from. Arrows move by days and weeks, Page Up and Page Down by months. */
export function openDatePicker(options: DatePickerOptions): PopoverHandle & { select(date: DateKey | ""): void } {
  const { todayDate, weekStart = "monday", footer, keepsFocus = false, onSelectDate, ...surface } = options;
  let { anchorDate: focused } = options;
  let selected: DateKey | "" = focused;
  const month = buildElement("strong", { class: `${PICKER}-month`, "aria-live": "polite" });
  const grid = buildElement("div", { class: `${PICKER}-grid` });
  const arrow = (name: string, icon: IconName, months: number) =>
    buildElement(
      "button",
      {
        type: "button",
        class: `kit-icon-button ${PICKER}-arrow`,
        "aria-label": name,
        onClick: () => show(addMonths(focused, months)),
      },
      createIcon(icon),
    );
  // Replaces every button in the grid, so a focused one is lost; key moves ask for focus to be put
  // back, while the month arrows keep it on themselves.
  const show = (date: DateKey, takesFocus = false) => {
    focused = date;
    month.textContent = formatCalendarMonth(date);
    grid.replaceChildren(
      ...weekdayNames(weekStart).map((text) => buildElement("span", { class: `${PICKER}-weekday`, text })),
    );
    const first = firstOfMonth(date);
    // The place of the 1st in the grid is the number of empty cells before it: 2 when two days of
    // the month before come first.
    const blanks = monthGridDays(date, weekStart).indexOf(first);
    for (let blank = 0; blank < blanks; blank += 1) grid.append(buildElement("span", { class: `${PICKER}-empty` }));
    const days = daysInMonth(Number(first.slice(0, 4)), Number(first.slice(5, 7)));
    for (let day = 0; day < days; day += 1) grid.append(dateButton(addDaysToDateKey(first, day)));
    if (takesFocus) grid.querySelector<HTMLElement>('[tabindex="0"]')?.focus();
    popover?.reposition();
  };
  const dateButton = (date: DateKey) => {
    const { full, number } = formatCalendarDayLabels(date);
    const marks = [date === todayDate && "is-today", date === selected && "is-selected"].filter(Boolean);
    return buildElement("button", {
      type: "button",
      class: [`${PICKER}-date`, ...marks].join(" "),
      text: number,
      "aria-label": full,
      "aria-current": date === todayDate ? "date" : undefined,
      "aria-pressed": String(date === selected),
      tabindex: date === focused ? "0" : "-1",
      onClick: () => onSelectDate(date),
    });
  };
  const steps: Readonly<Record<string, (date: DateKey) => DateKey>> = {
    ArrowLeft: (date) => addDaysToDateKey(date, -1),
    ArrowRight: (date) => addDaysToDateKey(date, 1),
    ArrowUp: (date) => addDaysToDateKey(date, -7),
    ArrowDown: (date) => addDaysToDateKey(date, 7),
    PageUp: (date) => addMonths(date, -1),
    PageDown: (date) => addMonths(date, 1),
  };
  // Listens on the grid because its buttons are replaced on each move. Keys without a step pass on
  // untouched; the others must not scroll as well.
  grid.addEventListener("keydown", (event) => {
    const step = steps[event.key];
    if (!step) return;
    event.preventDefault();
    show(step(focused), true);
  });
  let popover: PopoverHandle | null = null;
  const head = buildElement(
    "div",
    { class: `${PICKER}-navigation` },
    arrow("Previous month", "chevron-left", -1),
    month,
    arrow("Next month", "chevron-right", 1),
  );
  // The fixed label comes after the spread because the bar passes all its options, its own label
  // among them.
  popover = openPopover({ ...surface, label: "Choose a day", class: PICKER }, head, grid, ...(footer ? [footer] : []));
  // Stopping the mousedown keeps focus where it was, and the click still arrives.
  if (keepsFocus) popover.element.addEventListener("mousedown", (event) => event.preventDefault());
  // Must follow the opening: show repositions the popover, and a button takes focus only inside
  // the document.
  show(focused, !keepsFocus);
  return {
    ...popover,
    select(date) {
      selected = date;
      // An empty date removes the mark and leaves the month and the tab stop where they were.
      show(date || focused);
    },
  };
}
