import { buildElement, type ElementChild } from "../../kit/build-element";
import type { DateKey } from "../../records/routines/date-keys";
import { keepFocusByKey } from "./calendar-entries";
import { MONTH_ITEMS } from "./constants";
import { type CalendarWeekStart, formatCalendarDayLabels, monthGridDays, weekdayNames } from "./labels";
import "./month-grid.css";

export interface MonthDay {
  readonly date: DateKey;
  readonly element: HTMLElement;
  /** Holds the day's entries. */
  readonly events: HTMLElement;
  readonly count: number;
  /** Draws the first entries under the bars that are shown, and the button to all others. */
  fill(shown: number, tracks: number): void;
}

export interface MonthDayContent {
  readonly label?: string;
  /** Stands beside the day's number. */
  readonly badges?: ElementChild;
  readonly count: number;
  /** The entry at a place. */
  entry(index: number): HTMLElement;
  openOthers(anchor: HTMLElement): void;
}

export interface MonthGridOptions {
  /** The classes of its parts begin with this. */
  readonly name: string;
  readonly month: DateKey;
  readonly today: DateKey;
  readonly weekStart: CalendarWeekStart;
  readonly label: string;
  content(date: DateKey): MonthDayContent;
  readonly bars?: MonthBars;
}

/** What lies over several days of a week, in tracks below each other. */
export interface MonthBars {
  /** How many tracks a week has. */
  tracksIn(week: number): number;
  /** How many bars over a day lie below the first tracks. */
  hiddenOn(day: number, tracks: number): number;
  /** Shows the first tracks of a week alone. */
  show(week: number, tracks: number): void;
}

/** Six weeks as a grid. Each day shows as many entries as have room; call `fitEntries` once the grid is in the page. */
export function buildMonthGrid(options: MonthGridOptions) {
  const { name, month, today, weekStart, label, content, bars } = options;
  const part = (suffix: string) => `calendar-month-${suffix} ${name}-${suffix}`;
  const days = monthGridDays(month, weekStart).map((date, place): MonthDay => {
    const { full, number } = formatCalendarDayLabels(date);
    const { badges, count, entry, openOthers, label: dayLabel = full } = content(date);
    const isToday = date === today;
    const marks = [!date.startsWith(month.slice(0, 7)) && "is-outside-month", isToday && "is-today"].filter(Boolean);
    const events = buildElement("div", { class: part("events") });
    const element = buildElement(
      "section",
      {
        class: [part("day"), ...marks].join(" "),
        // Forty-two landmarks would hide those of the window.
        role: "group",
        "data-calendar-day": date,
        "data-event-date": date,
        "aria-label": dayLabel,
      },
      buildElement(
        "div",
        { class: part("day-head") },
        badges && buildElement("div", { class: part("day-badges") }, badges),
        buildElement("span", {
          class: part("day-number"),
          text: number,
          "aria-current": isToday ? "date" : undefined,
        }),
      ),
      events,
    );
    let drawn = "";
    const fill = (shown: number, tracks: number) => {
      if (drawn === `${shown}:${tracks}`) return;
      drawn = `${shown}:${tracks}`;
      const entries = Array.from({ length: Math.min(shown, count) }, (_, index) => entry(index));
      const others = count - entries.length + (bars?.hiddenOn(place, tracks) ?? 0);
      events.style.setProperty("--tracks", String(tracks));
      const more =
        others > 0 &&
        buildElement("button", {
          type: "button",
          class: part("more"),
          text: `+${others} more`,
          "aria-haspopup": "dialog",
          "aria-expanded": "false",
          "data-focus-key": `more:${date}`,
          onClick: ({ currentTarget }) => openOthers(currentTarget as HTMLElement),
        });
      events.replaceChildren(...entries, ...(more ? [more] : []));
    };
    return { date, element, events, count, fill };
  });
  fillDays(days, (place) => lastRoom[place] ?? MONTH_ITEMS, bars);
  const weekdays = buildElement(
    "div",
    { class: part("weekdays"), "aria-hidden": "true" },
    weekdayNames(weekStart).map((text) => buildElement("span", { text })),
  );
  const grid = buildElement(
    "div",
    { class: part("grid"), "aria-label": label, role: "group" },
    days.map(({ element }) => element),
  );
  const fitEntries = () => {
    const restoreFocus = keepFocusByKey(grid);
    fitDays(days, bars);
    restoreFocus();
  };
  return { weekdays, grid, fitEntries };
}

/**
 * How many lines each day had room for when it was last measured: mostly the next month has as many. Weeks can differ
 * by one, and an entry that stands there only until it is measured would lose the focus.
 */
let lastRoom: readonly number[] = [];

/** Shows as much of each day as its height has room for. All lines are of one height. */
function fitDays(days: readonly MonthDay[], bars: MonthBars | undefined): void {
  const grid = days[0]!.element.parentElement;
  // Measured as it stands: anything added for it would have to be laid out first.
  const line = grid?.querySelector<HTMLElement>(".calendar-entry-line:not([hidden])")?.offsetHeight ?? 0;
  if (line === 0) return;
  const gap = Number.parseFloat(getComputedStyle(days[0]!.events).rowGap) || 0;
  const room = days.map(({ events }) => Math.floor((events.clientHeight + gap) / (line + gap)));
  lastRoom = room;
  fillDays(days, (place) => room[place]!, bars);
}

function fillDays(days: readonly MonthDay[], roomOf: (place: number) => number, bars: MonthBars | undefined): void {
  for (const [place, day] of days.entries()) {
    const week = Math.floor(place / 7);
    const lines = roomOf(week * 7);
    const all = bars?.tracksIn(week) ?? 0;
    // One line is left for what has no room.
    const tracks = Math.min(all, Math.max(1, lines - 1));
    if (place % 7 === 0) bars?.show(week, tracks);
    const left = lines - tracks;
    const fitsAll = day.count <= left && (bars?.hiddenOn(place, tracks) ?? 0) === 0;
    const least = tracks === 0 ? 1 : 0;
    day.fill(fitsAll || (day.count === 1 && all === 0) ? day.count : Math.max(least, left - 1), tracks);
  }
}

/** Calls back when an element has another size than before. What the callback does to it doesn't count. */
export function watchSize(element: HTMLElement, resized: () => void): () => void {
  let known = "";
  const observer = new ResizeObserver(() => {
    const size = `${element.clientWidth}:${element.clientHeight}`;
    if (size === known) return;
    known = size;
    resized();
  });
  observer.observe(element);
  return () => observer.disconnect();
}
