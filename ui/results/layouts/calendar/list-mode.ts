import { buildElement } from "../../../kit/build-element";
import type { CalendarModeView, SearchCalendar } from "./mode";

/** How many entries are drawn at once. */
const PART = 100;

/** What is on today and comes after it. Where all is over, as with books that were read, the last of it stands first. */
export function buildListMode(calendar: SearchCalendar): CalendarModeView {
  const { today } = calendar;
  const coming = calendar.rowsForList(today);
  const rows = coming.length > 0 ? coming : calendar.rowsForList().toReversed();
  if (rows.length === 0) {
    const text = "No calendar items in this search.";
    return { navigation: null, content: buildElement("p", { class: "calendar-search-empty", text }) };
  }
  const list = buildElement("div", { class: "calendar-search-list", role: "list" });
  const showMore = (from: number) => {
    const items = rows.slice(from, from + PART).map((row) => {
      const { occurrenceDate, occurrenceDateLabel } = row;
      const year = occurrenceDate.slice(0, 4);
      const day = today.startsWith(year) ? occurrenceDateLabel : `${occurrenceDateLabel} ${year}`;
      return calendar.buildItem(row, "list", occurrenceDate, occurrenceDate === today ? "Today" : day);
    });
    list.append(...items);
    const next = from + PART;
    if (next >= rows.length) return;
    const more = buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet calendar-search-list-more",
      text: `Show more (${(rows.length - next).toLocaleString()})`,
      onClick: () => {
        more.remove();
        showMore(next);
      },
    });
    list.append(more);
  };
  showMore(0);
  return { navigation: null, content: list };
}
