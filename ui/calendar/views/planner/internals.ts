import type { DateKey } from "../../../records/routines/date-keys";
import type { CalendarDayRow } from "../day-rows";
import type { ItemPreview } from "../item-preview";
import type { CalendarWeekStart } from "../labels";
import type { CalendarImportStatus, CalendarPlannerOptions, PlannerView } from "./contracts";
import type { DueTaskDay } from "./due-tasks";
import type { PlannerState } from "./planner-state";

/** The planner as the modules that draw it see it. */
export interface PlannerInternals {
  readonly options: CalendarPlannerOptions;
  readonly element: HTMLElement;
  readonly state: PlannerState;
  readonly today: DateKey;
  readonly weekStart: CalendarWeekStart;
  /** Whether there is anything but tasks. */
  readonly hasEvents: boolean;
  readonly hasImport: boolean;
  /** Whether events of outside calendars are there, also while nobody knows yet how their import is. */
  readonly hasImported: boolean;
  readonly statuses: readonly CalendarImportStatus[];
  readonly latestUpdate: string | null;
  readonly preview: ItemPreview;
  rowsForDay(date: DateKey): readonly CalendarDayRow[];
  tasksOn(date: DateKey): DueTaskDay;
  /** Open tasks whose day has passed, on today alone. */
  overdueOn(date: DateKey): number;
  /** Goes to other days or another view, and to the first of its days unless it is paged there. */
  change(state: Partial<PlannerState>, options?: { readonly isPaging?: boolean }): void;
  switchView(view: PlannerView, date?: DateKey): void;
  openDay(date: DateKey, anchor: HTMLElement, isHover?: boolean): void;
  /** The pointer left what opened a day by itself. */
  leaveDay(): void;
  /** For what is asked over the page. */
  closeDay(): void;
  openDueTasks(date: DateKey, anchor: HTMLElement, isHover?: boolean): void;
  /** Lets go of something with the next drawing. */
  own(dispose: () => void): void;
}

export const NO_TASKS: DueTaskDay = { total: 0, critical: 0, items: [] };
