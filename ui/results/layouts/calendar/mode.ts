import type { CalendarDayRow, CalendarListRow } from "../../../calendar/views/day-rows";
import type { ItemPreview } from "../../../calendar/views/item-preview";
import type { CalendarWeekStart } from "../../../calendar/views/labels";
import type { DateKey } from "../../../records/routines/date-keys";

/** One calendar of a search view, as the ways of showing it see it. */
export interface SearchCalendar {
  readonly today: DateKey;
  /** The day that somebody has gone to. */
  readonly anchor: DateKey;
  readonly weekStart: CalendarWeekStart;
  readonly preview: ItemPreview;
  rowsForDay(date: DateKey): readonly CalendarDayRow[];
  rowsForList(date?: DateKey): readonly CalendarListRow[];
  goTo(anchor: DateKey): void;
  /** Opens the list of a day beside an element. */
  openDay(date: DateKey, anchor: HTMLElement): void;
  closePopover(): void;
  /** An entry in the list of a day, or of all that comes. */
  buildItem(row: CalendarDayRow, layout: "list" | "week" | "popover", date: DateKey, dateLabel?: string): HTMLElement;
  /** An entry on one line. */
  buildLine(row: CalendarDayRow, date: DateKey, name?: string): HTMLButtonElement;
  /** Lets a day take what is dropped on it, and make something new on a double click. */
  wireDay(element: HTMLElement, date: DateKey): void;
  /** Lets go of something with the next drawing. */
  own(dispose: () => void): void;
}

/** What a way of showing the calendar gives: the bar above it, if it has one, and itself. */
export interface CalendarModeView {
  readonly navigation: HTMLElement | null;
  readonly content: HTMLElement;
}
