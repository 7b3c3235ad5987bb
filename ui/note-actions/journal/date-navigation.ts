/*
 * Draws a strip of recent days and a popover with one month's calendar, and reports the day that
 * is pressed. Its state lives in the closure of one function: the days with an entry, the selected
 * day, the month on view and whether the popover is open. A change sets that state first and then
 * calls render, which builds the content anew inside the same root element. Day keys such as
 * 2026-05-01 are formatted as UTC midnights, so the zone of the device can't shift them. Whoever
 * creates it has to call destroy, which ends the document listener and the two subscriptions.
 */
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { whenDayChanges } from "../../kit/day-change";
import { createIcon } from "../../kit/icons";
import { localDateKey } from "../../records/routines/completion-inputs";
import { addDaysToDateKey, dateKeysInRange } from "../../records/routines/date-keys";
import { getSearchDateContext, subscribeSearchWeekStart } from "../../search/dates/context";
import { isDateKey, journalDateOf } from "./journal-entry";
import "./date-navigation.css";

export interface JournalDateNavigationOptions {
  /**
   * The date is unknown because it comes from a note's properties. An entry without a usable one
   * still counts by a day in its title.
   */
  readonly entries?: readonly { readonly date?: unknown; readonly title?: string }[];
  readonly selectedDate?: string | null;
  /**
   * Called after a press on a day or on Today, also when that day is selected already.
   * setSelectedDate doesn't call it, so an owner can pass its own selection back without a loop.
   */
  readonly onSelectDate: (key: string) => void;
  readonly today?: () => string;
}

export interface JournalDateNavigation {
  readonly element: HTMLElement;
  setEntries(entries: readonly { readonly date?: unknown; readonly title?: string }[]): void;
  /** Anything but a day clears the selection. */
  setSelectedDate(key: string | null): void;
  closeCalendar(options?: { readonly restoreFocus?: boolean }): void;
  destroy(): void;
}

/**
 * Today is one of them, so the strip begins six days back.
 */
const RECENT_DAYS = 7;
/**
 * Sunday comes first, as in getUTCDay; the calendar turns the list when weeks begin on Monday.
 */
const DAY_NAMES = ["Su", "Mo", "Tu", "We", "Th", "Fr", "Sa"];

/**
 * UTC has to match timeOf: west of Greenwich, a local zone would show midnight of 1 May as 30
 * April.
 */
const format = (options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat("en-GB", { timeZone: "UTC", ...options });
const weekday = format({ weekday: "short" });
const monthName = format({ month: "long", year: "numeric" });
const fullDate = format({ weekday: "long", day: "numeric", month: "long", year: "numeric" });

/** The last seven days with a calendar behind them: which have an entry, and a press to open or begin one. */
export function createJournalDateNavigation(options: JournalDateNavigationOptions): JournalDateNavigation {
  const { onSelectDate, today = () => localDateKey(Date.now()) } = options;
  let entries = datesOf(options.entries ?? []);
  let selected = isDateKey(options.selectedDate) ? options.selectedDate : null;
  let isOpen = false;
  // The first seven characters are year and month: "2026-05-01" gives "2026-05".
  let month = (selected ?? today()).slice(0, 7);
  let isDestroyed = false;
  const popoverId = uniqueElementId("journal-calendar-popover");
  const element = buildElement("div", { class: "journal-recent-days" });
  const listening = new AbortController();
  const { signal } = listening;

  document.addEventListener(
    "click",
    (event) => {
      // What was pressed inside may have been drawn anew by now.
      if (isOpen && !event.composedPath().includes(element)) closeCalendar();
    },
    { signal },
  );
  element.addEventListener(
    "keydown",
    (event) => {
      // Escape is taken only while the calendar is open. Otherwise it goes on to whatever is
      // around this element, such as a dialog that closes by it.
      if (event.key !== "Escape" || !isOpen) return;
      event.preventDefault();
      event.stopPropagation();
      closeCalendar({ restoreFocus: true });
    },
    { signal },
  );
  render();
  // Both calls return a function that ends them, which destroy runs.
  const endings = [whenDayChanges(render), subscribeSearchWeekStart(render)];

  // Draws before it reports, so a handler that answers with setSelectedDate for the same day finds
  // nothing left to change.
  function select(key: string): void {
    if (!isDateKey(key)) return;
    selected = key;
    month = key.slice(0, 7);
    isOpen = false;
    render();
    onSelectDate(key);
  }

  function closeCalendar({ restoreFocus = false } = {}): void {
    if (!isOpen) return;
    isOpen = false;
    render();
    // The toggle is looked up after render, since the button from before is no longer in the
    // document.
    if (restoreFocus) element.querySelector<HTMLElement>(".journal-recent-days-calendar-toggle")?.focus();
  }

  // Replaces all children, which would drop the keyboard focus. The focus key of the focused
  // button is therefore read first and looked up again among the new buttons. After destroy it
  // does nothing, so a late callback can't draw.
  function render(): void {
    if (isDestroyed) return;
    const focused = element.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    const focusKey = focused?.dataset["focusKey"];
    // Read once for each drawing, so that the strip and the calendar agree on the current day even
    // at midnight.
    const now = today();
    const label = isOpen ? "Hide Calendar" : "Show Calendar";
    element.replaceChildren(
      buildElement("span", { class: "journal-recent-days-label", text: "Recent days" }),
      buildElement(
        "div",
        { class: "journal-recent-days-list", role: "group", "aria-label": "Recent journal days" },
        recentDays(now).map((key) => recentDay(key, now)),
      ),
      buildElement(
        "button",
        {
          type: "button",
          class: "journal-recent-days-calendar-toggle kit-button kit-button--quiet kit-button--small",
          "aria-controls": popoverId,
          "aria-haspopup": "dialog",
          "aria-expanded": String(isOpen),
          "aria-label": label,
          "data-focus-key": "toggle",
          onClick: () => {
            isOpen = !isOpen;
            render();
          },
        },
        createIcon("calendar"),
        buildElement("span", { text: label }),
      ),
      buildElement(
        "div",
        {
          id: popoverId,
          class: "kit-raised journal-calendar-popover",
          role: "dialog",
          "aria-label": "Journal calendar",
          hidden: !isOpen,
        },
        isOpen ? calendar(now) : [],
      ),
    );
    if (focusKey) element.querySelector<HTMLElement>(`[data-focus-key="${focusKey}"]`)?.focus({ preventScroll: true });
  }

  function recentDay(key: string, now: string): HTMLElement {
    const hasEntry = entries.has(key);
    return buildElement(
      "button",
      {
        ...dayAttributes(key, now, "journal-recent-day"),
        "data-tooltip": dayTitle(key),
        "data-focus-key": key,
      },
      buildElement("span", { class: "journal-recent-day-weekday", text: weekday.format(timeOf(key)).toUpperCase() }),
      buildElement("span", { class: "journal-recent-day-number", text: String(Number(key.slice(8))) }),
      buildElement("span", { class: "journal-recent-day-status", "aria-hidden": "true", text: hasEntry ? "" : "+" }),
    );
  }

  // What a day has in common in the strip and in the calendar. States that don't apply are false
  // and are filtered out before the class names are joined.
  function dayAttributes(key: string, now: string, name: string) {
    const states = [
      entries.has(key) ? "has-entry" : "is-missing",
      key === now && "is-today",
      key === selected && "is-selected",
    ];
    return {
      type: "button" as const,
      class: [name, ...states.filter(Boolean)].join(" "),
      "data-date": key,
      "aria-label": dayTitle(key),
      ...(key === now && { "aria-current": "date" as const }),
      onClick: () => select(key),
    };
  }

  function dayTitle(key: string): string {
    const verb = entries.has(key) ? "Open" : "Create";
    return `${verb} journal entry for ${fullDate.format(timeOf(key)).replace(",", "")}`;
  }

  function calendar(now: string): HTMLElement[] {
    const [year, number] = month.split("-").map(Number) as [number, number];
    // Months count from 0 in Date.UTC, but from 1 in the key.
    const first = new Date(Date.UTC(year, number - 1, 1));
    // Day 0 of a month is the last day of the one before: for "2024-02" this asks for day 0 of
    // March and gets 29.
    const days = new Date(Date.UTC(year, number, 0)).getUTCDate();
    // Also decides how many empty cells come before the first: 1 May 2026 is a Friday, 5, which
    // gives (5 - 1 + 7) % 7 = 4 cells with weeks from Monday and 5 with weeks from Sunday. The
    // added 7 keeps a Sunday from giving -1.
    const firstDay = getSearchDateContext().weekStart === "monday" ? 1 : 0;
    const arrow = (text: string, label: string, step: number) =>
      buildElement("button", {
        type: "button",
        class: "journal-calendar-arrow kit-icon-button kit-glyph",
        "aria-label": label,
        "data-focus-key": label,
        text,
        onClick: () => {
          // Date.UTC carries over the year: a step on from "2026-12" asks for month 12 and gives
          // "2027-01". The selection stays as it is.
          month = new Date(Date.UTC(year, number - 1 + step, 1)).toISOString().slice(0, 7);
          render();
        },
      });
    return [
      buildElement(
        "div",
        { class: "journal-calendar-nav" },
        arrow("◀", "Previous month", -1),
        buildElement("span", { class: "journal-calendar-month", text: monthName.format(first), "aria-live": "polite" }),
        arrow("▶", "Next month", 1),
      ),
      buildElement(
        "div",
        { class: "journal-calendar-grid" },
        [...DAY_NAMES.slice(firstDay), ...DAY_NAMES.slice(0, firstDay)].map((text) =>
          buildElement("span", { class: "journal-calendar-day-name", text }),
        ),
        Array.from({ length: (first.getUTCDay() - firstDay + 7) % 7 }, () =>
          buildElement("span", { class: "journal-calendar-cell journal-calendar-cell--empty" }),
        ),
        Array.from({ length: days }, (_, at) => {
          // The zero in front is needed, because entries, today and the selection are compared
          // with this key as text.
          const key = `${month}-${String(at + 1).padStart(2, "0")}`;
          const attributes = dayAttributes(key, now, "journal-calendar-cell");
          return buildElement("button", {
            ...attributes,
            "aria-pressed": String(key === selected),
            text: String(at + 1),
          });
        }),
      ),
      buildElement("button", {
        type: "button",
        class: "journal-calendar-today kit-button kit-button--small",
        text: "Today",
        // Asks for the day anew at the press, and doesn't rely on the one that was drawn.
        onClick: () => select(today()),
      }),
    ];
  }

  return {
    element,
    setEntries(next) {
      const dates = datesOf(next);
      // Two sets of the same size are equal when one holds every day of the other. Without a
      // change in the days, nothing is drawn anew.
      if (dates.size === entries.size && [...dates].every((date) => entries.has(date))) return;
      entries = dates;
      render();
    },
    setSelectedDate(key) {
      const next = isDateKey(key) ? key : null;
      if (next === selected) return;
      selected = next;
      // Clearing the selection leaves the month on view where it was.
      if (next) month = next.slice(0, 7);
      render();
    },
    closeCalendar,
    destroy() {
      // A second call finds everything ended and returns.
      if (isDestroyed) return;
      isDestroyed = true;
      for (const end of endings) end();
      listening.abort();
      element.remove();
    },
  };
}

/** The days up to this one, oldest first. */
function recentDays(today: string): readonly string[] {
  // Counts back 1 - 7 = -6 days: for 2026-05-07 the strip begins at 2026-05-01. A today that is no
  // day key gives an empty strip.
  return isDateKey(today) ? dateKeysInRange(addDaysToDateKey(today, 1 - RECENT_DAYS), today) : [];
}

const timeOf = (key: string) => Date.parse(`${key}T00:00:00Z`);

/**
 * Notes without a day are left out, and several notes of one day count once.
 */
function datesOf(entries: readonly { readonly date?: unknown; readonly title?: string }[]): ReadonlySet<string> {
  return new Set(entries.map(journalDateOf).filter((date) => date !== null));
}
