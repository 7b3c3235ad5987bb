import type { DateKey } from "../../routines/records/date-keys";
import { buildElement, type ElementChild } from "../../shell/kit/build-element";
import { MONTH_ITEMS } from "./constants";
import { type CalendarWeekStart, formatCalendarDayLabels, monthGridDays, weekdayNames } from "./labels";
import "./month-grid.css";

export interface MonthDay {
  readonly date: DateKey;
  readonly element: HTMLElement;
  /** Holds the day's entries. */
  readonly events: HTMLElement;
  /** How many lines the day would have. */
  readonly count: number;
  /** Draws the first entries, and the button to the others. */
  fill(shown: number): void;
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
}

/** Six weeks as a grid. Each day shows as many entries as have room; call `fitEntries` once the grid is in the page. */
export function buildMonthGrid(options: MonthGridOptions) {
  const { name, month, today, weekStart, label, content } = options;
  const part = (suffix: string) => `calendar-month-${suffix} ${name}-${suffix}`;
  const days = monthGridDays(month, weekStart).map((date): MonthDay => {
    const { full, number } = formatCalendarDayLabels(date);
    const { badges, count, entry, openOthers, label: dayLabel = full } = content(date);
    const isToday = date === today;
    const marks = [!date.startsWith(month.slice(0, 7)) && "is-outside-month", isToday && "is-today"].filter(Boolean);
    const events = buildElement("div", { class: part("events") });
    const element = buildElement(
      "section",
      {
        class: [part("day"), ...marks].join(" "),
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
    const fill = (shown: number) => {
      const entries = Array.from({ length: Math.min(shown, count) }, (_, index) => entry(index));
      const more =
        shown < count &&
        buildElement("button", {
          type: "button",
          class: part("more"),
          text: `+${count - shown} more`,
          "aria-haspopup": "dialog",
          "aria-expanded": "false",
          "data-focus-key": `more:${date}`,
          onClick: ({ currentTarget }) => openOthers(currentTarget as HTMLElement),
        });
      events.replaceChildren(...entries, ...(more ? [more] : []));
    };
    fill(count <= MONTH_ITEMS ? count : MONTH_ITEMS - 1);
    return { date, element, events, count, fill };
  });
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
  return { weekdays, grid, days, fitEntries: () => fitDays(days) };
}

/** Shows as many entries of each day as its height has room for. All lines are of one height. */
function fitDays(days: readonly MonthDay[]): void {
  const filled = days.filter(({ count }) => count > 0);
  const line = filled[0]?.events.firstElementChild as HTMLElement | null | undefined;
  if (!line || line.offsetHeight === 0) return;
  const gap = Number.parseFloat(getComputedStyle(filled[0]!.events).rowGap) || 0;
  const height = line.offsetHeight + gap;
  // Read all, then write all: one layout is enough.
  const room = filled.map(({ events }) => Math.floor((events.clientHeight + gap) / height));
  for (const [index, day] of filled.entries()) {
    const lines = room[index]!;
    day.fill(day.count <= lines || day.count === 1 ? day.count : Math.max(1, lines - 1));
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
