import type { DateKey } from "../../../records/routines/date-keys";
import type { CalendarManagerStatus } from "../../replica/contracts";
import type { CalendarRow } from "../calendar-rows";
import type { CalendarDayRow } from "../day-rows";
import type { CalendarItemDetails } from "../item-preview";
import type { CalendarWeekStart } from "../labels";

export type PlannerView = "summary" | "week" | "month";

/** How the import of one outside calendar is. */
export interface CalendarImportStatus {
  readonly provider: string;
  readonly calendarId: string;
  readonly label: string;
  readonly color: string | null;
  /** "error" marks one that fails. */
  readonly state: string;
  readonly lastSuccessAt: string | null;
  readonly error: { readonly code: string } | null;
}

export interface CalendarPlannerOptions {
  /** The first is shown first. */
  readonly views: readonly PlannerView[];
  /** Where this device remembers how the planner was left. */
  readonly stateKey?: string;
  readonly title?: string;
  readonly ariaLabel?: string;
  readonly collapsible?: boolean;
  readonly weekStart: CalendarWeekStart;
  readonly timeZone?: string;
  readonly now?: () => Date;
  onOpenNote(noteId: string): void;
  onOpenUrl(url: string): void;
  onIgnoreEvent?(row: CalendarRow): void;
  onOpenCalendarSettings?(): void;
  /** Offered as long as nothing is imported. */
  onConnectCalendar?(): void;
  onRefreshCalendar?(): Promise<void>;
  loadEventDetails(row: CalendarDayRow): Promise<CalendarItemDetails>;
  /** Null where nothing is ever imported: then nothing speaks of it. */
  getCalendarStatus?(): CalendarManagerStatus | null;
  onOpenTasks?(day: { readonly date: DateKey; readonly taskIds: readonly string[] }): void;
  onOpenCalendar?(): void;
}

/** A region of a page that shows what is planned: events, notes with a date and due tasks. */
export interface CalendarPlanner {
  readonly element: HTMLElement;
  // These four show only after `refresh`.
  replaceEvents(records: readonly unknown[]): void;
  replaceTasks(records: readonly unknown[]): void;
  replaceCalendarColors(colors: ReadonlyMap<string, string>): void;
  replaceCalendarImportStatuses(statuses: readonly CalendarImportStatus[]): void;
  replaceWeekStart(weekStart: CalendarWeekStart): void;
  refresh(): void;
  focus(): void;
  destroy(): void;
}
