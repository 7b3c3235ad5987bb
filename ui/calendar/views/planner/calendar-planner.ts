/*
 * Keeps the records, tasks, colours and statuses it is given, and draws them as a summary, a week
 * or a month under a shared header. Most of the `replace` methods only store and regroup, so their
 * caller has to call `refresh` afterwards to see anything. `refresh` throws the whole drawing away
 * and builds another, carrying over the scroll position, the focus and a pinned popover. Views
 * read their rows and tasks back through the planner and hand it their clean-up with `own`, which
 * runs before the next drawing. What people choose goes through `change`, which stores the state
 * in `localStorage` and draws again.
 */
import { dayKeyInZone } from "../../../../shared/day-keys";
import { asPlainObject, jsonEqual } from "../../../../shared/json/values";
import { buildElement } from "../../../kit/build-element";
import { joinTabStops } from "../../../kit/joined-stops";
import type { DateKey } from "../../../records/routines/date-keys";
import { getSearchDateContext } from "../../../search/dates/context";
import { keepFocusByKey } from "../calendar-entries";
import type { CalendarRow } from "../calendar-rows";
import type { CalendarDayRow } from "../day-rows";
import { ItemPreview } from "../item-preview";
import { type CalendarWeekStart, firstOfMonth } from "../labels";
import type { CalendarImportStatus, CalendarPlanner, CalendarPlannerOptions, PlannerView } from "./contracts";
import { DatedRows } from "./dated-rows";
import { DayPopovers } from "./day-popovers";
import { countOverdue, type DueTaskDay, dueTasksByDay } from "./due-tasks";
import { buildPlannerHeader, unavailableText } from "./header";
import { NO_TASKS, type PlannerInternals } from "./internals";
import { buildMonth, buildMonthNavigation } from "./month-view";
import { type PlannerState, readPlannerState, writePlannerState } from "./planner-state";
import { buildSummary } from "./summary-view";
import { buildWeek, buildWeekNavigation } from "./week-view";
import "./calendar-planner.css";

/**
 * Planners that give no `stateKey` share this entry, and so the stored state.
 */
const DEFAULT_STATE_KEY = "tasks-events-state";

const VIEWS: Readonly<Record<PlannerView, (planner: PlannerInternals) => HTMLElement>> = {
  summary: buildSummary,
  week: buildWeek,
  month: buildMonth,
};

/** A calendar for a page: it shows what it is given, and asks for everything else. */
export function createCalendarPlanner(options: CalendarPlannerOptions): CalendarPlanner {
  return new Planner(options);
}

class Planner implements CalendarPlanner, PlannerInternals {
  readonly element: HTMLElement;
  readonly preview: ItemPreview;
  state: PlannerState;
  weekStart: CalendarWeekStart;
  today: DateKey;
  statuses: readonly CalendarImportStatus[] = [];
  private readonly dated: DatedRows;
  private readonly popovers: DayPopovers;
  private eventRecords: readonly unknown[] = [];
  private taskRecords: readonly unknown[] = [];
  private tasks: ReadonlyMap<DateKey, DueTaskDay> = new Map();
  private colors: ReadonlyMap<string, string> = new Map();
  /**
   * Clean-up that belongs to the present drawing alone; `release` runs it and empties the list.
   */
  private drawn: (() => void)[] = [];
  private isRefreshing = false;
  private isDestroyed = false;
  /** Until its first frame. */
  private isNew = true;

  /**
   * The order counts: the time zone comes from `options`, today from the time zone, and the stored
   * state is read against today. Nothing is drawn yet, so the element stays empty until the first
   * `refresh`.
   */
  constructor(readonly options: CalendarPlannerOptions) {
    const { weekStart, ariaLabel = "Calendar", views, stateKey } = options;
    this.weekStart = weekStart;
    this.today = this.findToday();
    this.state = readPlannerState(localStorage, stateKey ?? DEFAULT_STATE_KEY, views, this.today);
    this.element = buildElement("section", { class: "tasks-events-region", "aria-label": ariaLabel });
    // The colours are looked up through `this` at each call, so a map that comes later is used
    // too. Its keys must be built the same way: provider, a null character, then the calendar's
    // id.
    this.dated = new DatedRows(this.timeZone, (provider, id) => this.colors.get(`${provider}\0${id}`));
    this.preview = new ItemPreview({
      name: "tasks-events-preview",
      loadDetails: options.loadEventDetails,
      openNote: ({ noteId }) => options.onOpenNote(noteId),
      openUrl: options.onOpenUrl,
    });
    this.popovers = new DayPopovers(this);
    requestAnimationFrame(() => {
      this.isNew = false;
    });
  }

  // What it is given

  replaceEvents(records: readonly unknown[]): void {
    this.dated.replace(records);
    // Details loaded for an entry may be out of date once notes have changed, so they are loaded
    // again when next needed.
    this.preview.forget();
    this.eventRecords = records;
  }

  replaceTasks(records: readonly unknown[]): void {
    // The raw records are kept because the day a task falls on depends on the time zone: `refresh`
    // groups them again when that changes.
    this.taskRecords = records;
    this.tasks = dueTasksByDay(records, this.timeZone);
  }

  replaceCalendarColors(colors: ReadonlyMap<string, string>): void {
    // They are asked for every minute, and hardly ever others.
    if (jsonEqual([...colors], [...this.colors])) return;
    this.colors = colors;
    this.dated.recolor();
  }

  replaceCalendarImportStatuses(statuses: readonly CalendarImportStatus[]): void {
    this.statuses = statuses;
  }

  replaceWeekStart(weekStart: CalendarWeekStart): void {
    this.weekStart = weekStart;
    this.refresh();
  }

  // What its parts ask

  get hasEvents(): boolean {
    return this.dated.hasAny;
  }

  get hasImport(): boolean {
    return Boolean(this.options.getCalendarStatus?.());
  }

  get hasImported(): boolean {
    // Only what a calendar has written has one.
    return this.eventRecords.some((record) => asPlainObject(record)["calendarManagedBodyValid"] !== undefined);
  }

  /**
   * The newest `updated` among the events. A missing or unreadable date parses to NaN, counts as 0
   * and so never wins; without any readable one the answer is null.
   */
  get latestUpdate(): string | null {
    let latest = 0;
    for (const record of this.eventRecords) {
      const { type, updated } = asPlainObject(record);
      if (type === "event") latest = Math.max(latest, Date.parse(String(updated)) || 0);
    }
    return latest > 0 ? new Date(latest).toISOString() : null;
  }

  rowsForDay(date: DateKey): readonly CalendarDayRow[] {
    return this.dated.onDay(date);
  }

  tasksOn(date: DateKey): DueTaskDay {
    return this.tasks.get(date) ?? NO_TASKS;
  }

  overdueOn(date: DateKey): number {
    // Overdue tasks are counted on today alone; every other day answers 0.
    return date === this.today ? countOverdue(this.tasks, date) : 0;
  }

  own(dispose: () => void): void {
    this.drawn.push(dispose);
  }

  // What people do

  change(state: Partial<PlannerState>, { isPaging = false } = {}): void {
    // Closed before the refresh, which would otherwise find a pinned popover and open it again.
    this.popovers.close();
    // Whoever asks for a day wants to see it. Who pages past the end of the week goes on there.
    const scroller = this.element.querySelector(SCROLLERS);
    // Set on the old drawing, since `refresh` reads the position there and gives it to the new
    // one.
    if (scroller && !isPaging) scroller.scrollLeft = 0;
    this.state = { ...this.state, ...state };
    writePlannerState(localStorage, this.options.stateKey ?? DEFAULT_STATE_KEY, this.state, this.today);
    this.refresh();
  }

  /**
   * Without a date the week goes to today, while the month stays at the one last shown. A date
   * given for the month is cut to its first day: 2026-05-19 is kept as 2026-05-01.
   */
  readonly switchView = (view: PlannerView, date?: DateKey): void => {
    if (!this.options.views.includes(view)) return;
    this.change({
      view,
      collapsed: false,
      ...(view === "week" && { weekDate: date ?? this.today }),
      ...(view === "month" && { monthDate: firstOfMonth(date ?? this.state.monthDate ?? this.today) }),
    });
    // Searched for after `change`, which has replaced the button that was pressed.
    this.element.querySelector<HTMLElement>(`[data-planner-view="${view}"]`)?.focus({ preventScroll: true });
  };

  openDay(date: DateKey, anchor: HTMLElement, isHover = false): void {
    this.preview.hide();
    this.popovers.show("day", date, anchor, isHover);
  }

  openDueTasks(date: DateKey, anchor: HTMLElement, isHover = false): void {
    this.preview.hide();
    this.popovers.show("tasks", date, anchor, isHover);
  }

  closeDay(): void {
    this.preview.hide();
    this.popovers.close();
  }

  leaveDay(): void {
    this.popovers.leave();
  }

  focus(): void {
    const { element, state, today } = this;
    const wanted = state.view === "month" ? '[data-focus-key="month:today"]' : `[data-focus-key="day:${today}"]`;
    const target = element.querySelector<HTMLElement>(wanted) ?? element.querySelector("button");
    const content = element.querySelector<HTMLElement>(".tasks-events-content");
    // The browser lays out the page first. What nobody has seen yet it lays out with the next frame.
    const canWait = this.isNew && content !== null && !content.contains(target);
    // Hidden and shown again within one task, so nobody sees it. A target inside the content
    // couldn't take the focus while hidden, which is why `canWait` leaves that case out.
    if (canWait) content.hidden = true;
    target?.focus({ preventScroll: true });
    if (canWait) content.hidden = false;
  }

  // Drawing

  refresh(): void {
    // An import that was still running may end after `destroy` and call this once more.
    if (this.isDestroyed) return;
    const today = this.findToday();
    if (today !== this.today) this.today = today;
    if (this.dated.moveTo(this.timeZone)) this.replaceTasks(this.taskRecords);
    // Read before `release` closes the popover and before the old scroller is replaced; afterwards
    // both would be lost.
    const { pinned } = this.popovers;
    const scrolled = this.element.querySelector(SCROLLERS)?.scrollLeft ?? 0;
    this.release();
    // What was open has given the focus back to where it was opened.
    const restoreFocus = keepFocusByKey(this.element);

    const { view, collapsed } = this.state;
    // A stored collapsed state doesn't count where the planner can't be collapsed, or there would
    // be no way to open it.
    const isCollapsed = collapsed && this.options.collapsible !== false;
    const status = this.options.getCalendarStatus?.() ?? null;
    const isUnavailable = status?.available === false;
    // Empty means that nothing from today on is still to come or going on; events that are over
    // don't count.
    const isEmpty = !this.dated.someSince(today, (row) => !this.isOver(row));
    const { dataset } = this.element;
    dataset["view"] = view;
    dataset["collapsed"] = String(isCollapsed);
    // Gives one of four values: "events", "empty", "import-unavailable", or
    // "events-import-unavailable" when there are still events to show.
    dataset["state"] = isUnavailable ? `${isEmpty ? "" : "events-"}import-unavailable` : isEmpty ? "empty" : "events";
    const navigation = isCollapsed || view === "summary" ? null : this.buildNavigation(view);
    const header = buildPlannerHeader(
      this,
      { isRefreshing: this.isRefreshing, refresh: this.refreshImports },
      navigation,
    );
    if (isCollapsed) {
      this.element.replaceChildren(header);
      restoreFocus();
      return;
    }
    const calendar = VIEWS[view](this);
    this.own(joinTabStops(calendar, "button"));
    const reason =
      isUnavailable && status.unavailableReason !== "signed-out" && unavailableText(status.unavailableReason);
    this.element.replaceChildren(
      header,
      buildElement(
        "div",
        { class: `tasks-events-content tasks-events-content--${view}` },
        reason && buildElement("p", { class: "tasks-events-status", role: "status", text: reason }),
        calendar,
        status &&
          !isUnavailable &&
          isEmpty &&
          buildElement("p", {
            class: "tasks-events-empty",
            role: "status",
            text: "No active or upcoming imported events. Calendar import is managed in Settings.",
          }),
      ),
    );
    const scroller = this.element.querySelector(SCROLLERS);
    if (scroller) scroller.scrollLeft = scrolled;
    restoreFocus();
    const day = pinned && this.element.querySelector<HTMLElement>(`[data-event-date="${pinned.date}"]`);
    const focused = document.activeElement as HTMLElement | null;
    // The day is a new element, so it is found by its date. If the focus is within it, the popover
    // hangs on the focused element, otherwise on the day. A day no longer drawn leaves it closed.
    if (day) this.popovers.reopen(pinned, day.contains(focused) ? focused! : day);
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.release();
    this.element.remove();
  }

  private buildNavigation(view: PlannerView): HTMLElement {
    return view === "week" ? buildWeekNavigation(this) : buildMonthNavigation(this);
  }

  private release(): void {
    this.preview.hide();
    this.popovers.close();
    // `splice(0)` empties the list before the first call, so each clean-up runs once.
    for (const dispose of this.drawn.splice(0)) dispose();
  }

  /**
   * Draws twice: at once, so that the header can show the work going on, and again when it has
   * ended, whether or not it failed.
   */
  private readonly refreshImports = async (): Promise<void> => {
    this.isRefreshing = true;
    this.refresh();
    try {
      await this.options.onRefreshCalendar?.();
    } catch {
      // How the imports are is told beside the button.
    } finally {
      this.isRefreshing = false;
      this.refresh();
    }
  };

  /**
   * A timed event is over once its end lies before now. One of whole days ends on the day before
   * its exclusive end: with 2026-05-05 there, it is over on 5 May. A point is over on the day
   * after its own. Date keys compare as text because year, month and day stand in that order.
   */
  private isOver({ interval }: CalendarRow): boolean {
    if (interval.kind === "timed") return interval.endMs < this.now().getTime();
    return interval.point ? interval.startDate < this.today : interval.endDateExclusive <= this.today;
  }

  private get timeZone(): string {
    // Asked for at each use, so a changed setting is noticed by the next `refresh`.
    return this.options.timeZone ?? getSearchDateContext().timeZone;
  }

  private findToday(): DateKey {
    return dayKeyInZone(this.now(), this.timeZone);
  }

  private now(): Date {
    return this.options.now?.() ?? new Date();
  }
}

/**
 * Whichever of these the drawing contains. Standing below the class is fine, as it is read only
 * when a method runs.
 */
const SCROLLERS = ".tasks-events-days, .tasks-events-week-scroll";
