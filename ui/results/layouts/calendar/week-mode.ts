/*
 * Builds the week view as columns of days, with a layer of bars over them, and the navigation that
 * belongs to it. The rows of each day are read once and serve both the bar layout and the lists,
 * so an item shows either as a bar or in a day's list. Paging and navigation both lead to the
 * calendar's goTo, and their teardowns are handed to the calendar through own.
 */
import { formatCalendarDayLabels, formatCalendarRangeLabel, weekFromDay } from "../../../calendar/views/labels";
import { pageThroughDays } from "../../../calendar/views/week-paging";
import { createCalendarWindowNavigation } from "../../../calendar/views/window-navigation";
import { buildElement } from "../../../kit/build-element";
import { addDaysToDateKey } from "../../../records/routines/date-keys";
import type { CalendarModeView, SearchCalendar } from "./mode";
import { layoutSpanningItems } from "./spanning-items";

const NAME = "calendar-search";

/** Seven days side by side, with bars for what lies over several of them. */
export function buildWeekMode(calendar: SearchCalendar): CalendarModeView {
  const { anchor, today } = calendar;
  const days = weekFromDay(anchor);
  const label = formatCalendarRangeLabel(anchor, days.at(-1)!);
  // The lists keep the order of the days, so one index fits days, rows and covered, and a
  // segment's startOffset finds its day.
  const rows = days.map((date) => calendar.rowsForDay(date));
  const { segments, covered, tracks } = layoutSpanningItems(rows);
  const columns = days.map((date, index) => {
    const { short } = formatCalendarDayLabels(date);
    const header = buildElement("button", {
      type: "button",
      class: `${NAME}-week-header`,
      text: short,
      "aria-haspopup": "dialog",
      "aria-expanded": "false",
      "data-focus-key": `day:${date}`,
      onClick: () => calendar.openDay(date, header),
    });
    // An item with only one day in this window has no bar and stays in the list. The mark for an
    // empty day goes by the unfiltered rows instead, so a day that holds nothing but bars doesn't
    // count as empty.
    const bare = rows[index]!.filter(({ stableKey }) => !covered[index]!.has(stableKey));
    const column = buildElement(
      "section",
      { class: `${NAME}-week-day${date === today ? " is-today" : ""}`, "data-strip-day": date },
      header,
      buildElement(
        "div",
        { class: `${NAME}-week-list`, role: "list" },
        bare.map((row) => calendar.buildItem(row, "week", date)),
      ),
      rows[index]!.length === 0 && buildElement("span", { class: `${NAME}-week-empty` }),
    );
    calendar.wireDay(column, date);
    return column;
  });
  const week = buildElement(
    "div",
    { class: `${NAME}-week`, role: "group", "aria-label": `Seven days ${label}` },
    columns,
  );
  // Seven days make a single week for the layout, so the first entry is the only one. The
  // stylesheet gets the number of tracks from here.
  week.style.setProperty("--tracks", String(tracks[0] ?? 0));
  if (segments.length > 0) {
    const bars = segments.map((segment) => {
      const names = `${NAME}-month-event ${NAME}-week-spanning-event calendar-bar`;
      const bar = calendar.buildLine(segment.row, days[segment.startOffset]!, names);
      // Grid lines count from 1 and the end line lies behind the last column, hence + 1 and + 2. A
      // bar in track 0 over columns 0 to 3 gets "1 / 1 / auto / 5" and fills four columns.
      bar.style.gridArea = `${segment.track + 1} / ${segment.startColumn + 1} / auto / ${segment.endColumn + 2}`;
      return bar;
    });
    const attributes = {
      class: `${NAME}-week-spanning-layer`,
      role: "group",
      "aria-label": "Multi-day calendar items",
    };
    week.append(buildElement("div", attributes, bars));
  }
  const scroller = buildElement("div", { class: `${NAME}-week-scroll` }, week);
  // The direction is added to the anchor as a number of days, so paging moves the window from its
  // first day.
  calendar.own(pageThroughDays(scroller, (direction) => calendar.goTo(addDaysToDateKey(anchor, direction))));
  const navigation = createCalendarWindowNavigation({
    anchorDate: anchor,
    todayDate: today,
    label,
    weekStart: calendar.weekStart,
    onSelectDate: (date) => calendar.goTo(date),
    onOpen: () => calendar.closePopover(),
    classNames: {
      root: `${NAME}-navigation`,
      button: `${NAME}-nav-button`,
      today: `${NAME}-today`,
      range: `${NAME}-range`,
      previousWeek: `${NAME}-previous-week`,
      previousDay: `${NAME}-previous-day`,
      nextDay: `${NAME}-next-day`,
      nextWeek: `${NAME}-next-week`,
    },
  });
  calendar.own(() => navigation.destroy());
  return { navigation: navigation.element, content: scroller };
}
