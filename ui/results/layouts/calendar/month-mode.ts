/*
 * Draws a month as a grid of days, with entries that span several days laid over it as bars. The
 * rows of each visible day are read once, and the layout made from them decides which entries
 * become bars and which stay inside their day. The grid builder then asks back through callbacks
 * for the entries of a day and for the bars that fit a week. Bars and segments share one index,
 * and day offsets count through the visible days.
 */
import { addMonths, firstOfMonth, formatCalendarMonth, monthGridDays } from "../../../calendar/views/labels";
import { buildMonthGrid, watchSize } from "../../../calendar/views/month-grid";
import { buildElement } from "../../../kit/build-element";
import { createIcon, type IconName } from "../../../kit/icons";
import type { CalendarModeView, SearchCalendar } from "./mode";
import { layoutSpanningItems } from "./spanning-items";

/** Six weeks, with bars for what lies over several days. */
export function buildMonthMode(calendar: SearchCalendar): CalendarModeView {
  const month = firstOfMonth(calendar.anchor);
  const days = monthGridDays(month, calendar.weekStart);
  const rows = new Map(days.map((date) => [date, calendar.rowsForDay(date)]));
  const { segments, covered, tracks } = layoutSpanningItems([...rows.values()]);
  const bars = segments.map((segment) => {
    const bar = calendar.buildLine(
      segment.row,
      days[segment.startOffset]!,
      "calendar-search-month-event calendar-search-month-spanning-event calendar-bar",
    );
    // Grid lines count from 1 and the end line is exclusive: week 0, columns 2 to 4 gives "1 / 3 /
    // auto / 6".
    bar.style.gridArea = `${segment.weekIndex + 1} / ${segment.startColumn + 1} / auto / ${segment.endColumn + 2}`;
    bar.style.setProperty("--track", String(segment.track));
    return bar;
  });
  const { weekdays, grid, fitEntries } = buildMonthGrid({
    name: "calendar-search-month",
    month,
    today: calendar.today,
    weekStart: calendar.weekStart,
    label: formatCalendarMonth(month),
    content(date) {
      // Entries covered by a bar on this day are left out, or they would show twice and be counted
      // twice.
      const bare = rows.get(date)!.filter(({ stableKey }) => !covered[days.indexOf(date)]!.has(stableKey));
      return {
        count: bare.length,
        entry: (index) => calendar.buildLine(bare[index]!, date),
        openOthers: (anchor) => calendar.openDay(date, anchor),
      };
    },
    bars: {
      tracksIn: (week) => tracks[week] ?? 0,
      // Counts the bars crossing a day that do not fit: with 2 shown, tracks 0 and 1 stay and
      // track 2 counts. The limit has to match the one in show.
      hiddenOn: (day, shown) =>
        segments.filter(({ startOffset, endOffset, track }) => startOffset <= day && day <= endOffset && track >= shown)
          .length,
      show(week, shown) {
        for (const [index, { weekIndex, track }] of segments.entries()) {
          if (weekIndex === week) bars[index]!.hidden = track >= shown;
        }
      },
    },
  });
  // Runs before the layer of bars is appended, since that becomes a child of the grid too but is
  // no day.
  for (const day of grid.children) {
    if (day instanceof HTMLElement) calendar.wireDay(day, day.dataset["calendarDay"]!);
  }
  if (bars.length > 0) {
    const attributes = {
      class: "calendar-month-bars calendar-search-month-spanning-layer",
      role: "group",
      "aria-label": "Multi-day calendar items",
    };
    grid.append(buildElement("div", attributes, bars));
  }
  // Handed to the calendar so that watching ends with the next drawing.
  calendar.own(
    watchSize(grid, () => {
      calendar.preview.hide();
      fitEntries();
    }),
  );
  return {
    navigation: buildNavigation(calendar, month),
    content: buildElement("div", { class: "calendar-search-month" }, weekdays, grid),
  };
}

function buildNavigation(calendar: SearchCalendar, month: string): HTMLElement {
  const arrow = (label: string, icon: IconName, months: number) =>
    buildElement(
      "button",
      {
        type: "button",
        class: "kit-icon-button calendar-search-nav-button",
        "aria-label": label,
        "data-tooltip": label,
        "data-focus-key": label,
        // Counts from the first of the month, not from the anchor day.
        onClick: () => calendar.goTo(addMonths(month, months)),
      },
      createIcon(icon),
    );
  return buildElement(
    "div",
    { class: "calendar-search-navigation" },
    arrow("Previous period", "chevron-left", -1),
    buildElement("strong", { class: "calendar-search-range", text: formatCalendarMonth(month), "aria-live": "polite" }),
    arrow("Next period", "chevron-right", 1),
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small calendar-search-today",
      text: "Today",
      "data-focus-key": "today",
      onClick: () => calendar.goTo(calendar.today),
    }),
  );
}
