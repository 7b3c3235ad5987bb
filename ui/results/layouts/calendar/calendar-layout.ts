/*
 * Shows dated results as a list, as seven days or as a month, where entries can be opened, created
 * and moved. Rows become entries in an index by day; the mode builders ask the calendar for them.
 * Each drawing replaces the element's content: it first releases what the last one registered
 * through own(), then restores scroll position and focus. Where somebody has gone is kept by view,
 * outside the calendar, so a new calendar goes on from there. Data attributes on entries and days
 * let drags, key presses and focus find their targets.
 */
import { countOf } from "../../../../shared/count-of";
import { dayKeyInZone } from "../../../../shared/day-keys";
import { buildEntryLine, buildEntryRow, keepFocusByKey, startTimeOf } from "../../../calendar/views/calendar-entries";
import { type CalendarEventIndex, createCalendarEventIndex } from "../../../calendar/views/calendar-event-index";
import { isCancelled } from "../../../calendar/views/calendar-rows";
import type { CalendarDayRow, CalendarListRow } from "../../../calendar/views/day-rows";
import { loadItemDetails } from "../../../calendar/views/item-details";
import { ItemPreview } from "../../../calendar/views/item-preview";
import { formatCalendarDayLabels } from "../../../calendar/views/labels";
import { openExternalLink } from "../../../editor/kit/external-links";
import { buildElement } from "../../../kit/build-element";
import { createIconButton } from "../../../kit/controls";
import { joinTabStops } from "../../../kit/joined-stops";
import { openMenu } from "../../../kit/menu";
import { openPopover, type PopoverHandle } from "../../../kit/popover";
import { addDaysToDateKey, type DateKey } from "../../../records/routines/date-keys";
import { isTaskDone } from "../../../records/routines/task-state";
import type { SearchViewDefinition } from "../../../records/search/search-config";
import type { CalendarMode } from "../../../records/search/view-options";
import type { ViewRow } from "../../contract/columns";
import type { ResultLayout } from "../../contract/layouts";
import type { SearchView } from "../../contract/view";
import { calendarOptionsOf, calendarRowMaker } from "./calendar-fields";
import { buildListMode } from "./list-mode";
import type { SearchCalendar } from "./mode";
import { buildMonthMode } from "./month-mode";
import { canMoveItem, moveItem } from "./move-item";
import { buildWeekMode } from "./week-mode";
import "./calendar-layout.css";

const NAME = "calendar-search";
const MODES: readonly (readonly [CalendarMode, string])[] = [
  ["list", "List"],
  ["week", "7 days"],
  ["month", "Month"],
];

/** Where somebody has gone in a view's calendar. It outlives a new drawing of the view. */
interface Place {
  /**
   * The definition that the place belongs to. Under another one it is disregarded.
   */
  readonly viewId: string;
  /**
   * Null stands for today, whichever day that is when it is asked for.
   */
  readonly anchor: DateKey | null;
  /** For views that can't be changed. */
  readonly mode: CalendarMode | null;
}

/**
 * The element that scrolls in each mode, whose position draw() carries over.
 */
const SCROLLERS = `.${NAME}-month, .${NAME}-list, .${NAME}-week-scroll`;

const places = new WeakMap<SearchView, Place>();
const calendars = new WeakMap<Element, CalendarLayout>();

/** Results by their dates: as a list of what comes, as seven days, or as a month. */
export const calendarLayout: ResultLayout<SearchView> = {
  render(container, rows, definition, view) {
    const calendar = new CalendarLayout(view, definition, rows);
    calendars.set(calendar.element, calendar);
    container.append(calendar.element);
    // Drawn after the append, since scrolling to today and focusing have no effect on an element
    // outside the document.
    calendar.draw();
    return calendar;
  },
  // Any rows and any definition can be taken in, as the calendar draws itself anew. False means
  // that there is no calendar in the container.
  update(container, rows, definition) {
    const element = container.querySelector(`:scope > .${NAME}-view`);
    const calendar = element && calendars.get(element);
    calendar?.update(definition, rows);
    return Boolean(calendar);
  },
  // Puts the settled options into the definition, a suggested start field among them. With that
  // field stored, the rows are no longer counted.
  adopt(definition, view) {
    return { ...definition, options: { ...definition.options, calendar: calendarOptionsOf(definition, view.rows) } };
  },
};

class CalendarLayout implements SearchCalendar {
  readonly element = buildElement("div", { class: `${NAME}-view` });
  readonly preview: ItemPreview;
  private options: ReturnType<typeof calendarOptionsOf>;
  private index: CalendarEventIndex;
  /**
   * The handle stays here after the popover has closed, so redrawDay asks it before drawing.
   */
  private popover: PopoverHandle | null = null;
  /** The day that the popover lists. */
  private openedDay: DateKey = "";
  /**
   * Whether any row got an entry. When there are rows but none did, draw() shows the hint about
   * choosing another date field.
   */
  private hasEntries = false;
  /** How many results have no date, and so no place here. */
  private undated = 0;
  /**
   * Set from the start of a drag to its end. Days ignore whatever else is dragged over them,
   * because this is null then.
   */
  private dragged: { readonly row: CalendarDayRow; readonly sourceDate: DateKey } | null = null;
  /** An entry that keys have moved to a day where only the button to all others stands for it. */
  private carried: { readonly noteId: string; readonly date: DateKey } | null = null;
  /**
   * What the current drawing has to undo, emptied before the next one.
   */
  private endings: (() => void)[] = [];

  constructor(
    readonly view: SearchView,
    private definition: SearchViewDefinition,
    rows: readonly ViewRow[],
  ) {
    const { openHoverFloat, scheduleTopHoverDismiss } = view.options;
    this.preview = new ItemPreview({
      name: `${NAME}-preview`,
      loadDetails: (row) => loadItemDetails(this.view.data, row, this.view.options.includePrivate === true),
      openNote: (row) => this.open(row),
      openUrl: (url) => void openExternalLink(url),
      ...(openHoverFloat && { openHoverFloat }),
      ...(scheduleTopHoverDismiss && { scheduleTopHoverDismiss }),
    });
    this.options = calendarOptionsOf(definition, rows);
    // After the options, which indexOf reads from the calendar.
    this.index = this.indexOf(rows);
    this.element.addEventListener("keydown", (event) => this.moveWithKeys(event));
    // A carried entry is bound to the "more" button of its day. As soon as the focus goes anywhere
    // else it is let go, or a later press on that button would move an entry nobody is thinking
    // of.
    this.element.addEventListener("focusin", ({ target }) => {
      if ((target as HTMLElement).dataset["focusKey"] !== `more:${this.carried?.date}`) this.carried = null;
    });
  }

  // What its modes ask

  get today(): DateKey {
    // Worked out at each call in the view's time zone, so a calendar that stays open past midnight
    // has the new day at its next drawing.
    return dayKeyInZone(new Date(), this.view.dateContext.timeZone);
  }

  get anchor(): DateKey {
    return this.place.anchor ?? this.today;
  }

  get weekStart() {
    return this.view.dateContext.weekStart;
  }

  get mode(): CalendarMode {
    // A mode in the place goes before the one in the options. It is set where the view isn't being
    // edited.
    return this.place.mode ?? this.options.mode;
  }

  rowsForDay(date: DateKey): readonly CalendarDayRow[] {
    return this.index.rowsForDay(date);
  }

  rowsForList(date?: DateKey): readonly CalendarListRow[] {
    return this.index.rowsForList(date);
  }

  /**
   * For builders of a mode: the function runs before the next drawing, or when the calendar is
   * disposed of.
   */
  own(dispose: () => void): void {
    this.endings.push(dispose);
  }

  /**
   * Keeps the mode of the place and changes its anchor alone.
   */
  goTo(anchor: DateKey): void {
    this.closePopover();
    places.set(this.view, { ...this.place, anchor });
    this.draw();
  }

  closePopover(): void {
    this.popover?.close();
  }

  open({ noteId }: CalendarDayRow): void {
    // An entry may outlast its row in the view; then nothing opens.
    const row = this.view.rowOf(noteId);
    if (row) this.view.openRow(row);
  }

  openDay(date: DateKey, anchor: HTMLElement): void {
    this.preview.hide();
    const { full } = formatCalendarDayLabels(date);
    this.popover = openPopover(
      { anchor, label: `Calendar items for ${full}`, class: `${NAME}-day-popover` },
      ...this.buildDay(date),
    );
    this.openedDay = date;
    // A day without items has no button to focus, so the popover itself takes the focus.
    (this.popover.element.querySelector("button") ?? this.popover.element).focus({ preventScroll: true });
  }

  private buildDay(date: DateKey): HTMLElement[] {
    const rows = this.rowsForDay(date);
    return [
      buildElement(
        "header",
        { class: `${NAME}-popover-header` },
        buildElement("h3", { text: formatCalendarDayLabels(date).full }),
        buildElement("span", { text: countOf(rows.length, "item") }),
      ),
      rows.length > 0
        ? buildElement(
            "div",
            { class: `${NAME}-popover-list`, role: "list" },
            rows.map((row) => this.buildItem(row, "popover", date)),
          )
        : buildElement("p", { class: `${NAME}-empty`, text: "No calendar items." }),
    ];
  }

  /** Whoever reads the list of a day goes on there when something changes elsewhere. */
  private redrawDay(): void {
    const { popover } = this;
    if (!popover || popover.isClosed()) return;
    const { element } = popover;
    const { scrollTop } = element;
    // Noted before the content is replaced, because the focus is lost together with the element
    // that had it.
    const hadFocus = element.contains(document.activeElement);
    const restoreFocus = keepFocusByKey(element);
    element.replaceChildren(...this.buildDay(this.openedDay));
    // The new list may be longer or shorter, so the popover is placed again before its scroll
    // position is put back.
    popover.reposition();
    element.scrollTop = scrollTop;
    restoreFocus();
    // The entry that had the focus may be gone from the day. The popover then takes it, or the
    // keyboard would be back at the page.
    if (hadFocus && !element.contains(document.activeElement)) element.focus({ preventScroll: true });
  }

  buildItem(row: CalendarDayRow, layout: "list" | "week" | "popover", date: DateKey, dateLabel = ""): HTMLElement {
    const { title, timeLabel, continuationLabel, displayFields, calendarLabel, location, statusLabel } = row;
    const time = [dateLabel, timeLabel].filter(Boolean).join(" · ");
    const isWeek = layout === "week";
    const isAllDay = timeLabel === "All day";
    // The popover puts the day where the other layouts put the mode. An entry k on day D is
    // "week:D:k" in the week and "D:D:k" in the popover, so the focus returns to the right one of
    // the two.
    const key = `${layout === "popover" ? date : this.mode}:${date}:${row.stableKey}`;
    const { element, main } = buildEntryRow(row, {
      name: `${NAME}-event`,
      layout,
      label: `Open ${kindOf(row)}: ${title}`,
      ...(!isWeek && { time }),
      meta: displayFields
        ? [isWeek && !isAllDay ? time : "", continuationLabel, ...displayFields.map(({ value }) => value)]
        : [...(isWeek ? [time, continuationLabel] : [continuationLabel, calendarLabel]), location, statusLabel],
      focusKey: key,
      actions: this.buildActions(row, key),
      onOpen: () => this.open(row),
    });
    // Entries of the list are given no day, which leaves them without dragging and without moves
    // by keys.
    this.wire(element, main, row, layout === "list" ? null : date);
    return element;
  }

  /**
   * The line is a single button, so it serves both as the entry and as the anchor of its preview.
   */
  buildLine(row: CalendarDayRow, date: DateKey, name = `${NAME}-month-event`): HTMLButtonElement {
    const line = buildEntryLine(row, {
      class: name,
      label: `Open ${kindOf(row)}: ${row.title}, ${row.timeLabel}`,
      focusKey: `${date}:${row.stableKey}`,
      time: startTimeOf(row),
      onOpen: () => this.open(row),
    });
    line.dataset["eventDate"] = date;
    this.wire(line, line, row, date);
    return line;
  }

  wireDay(element: HTMLElement, date: DateKey): void {
    const { view } = this;
    // Read back by dayUnder during a drag, and by moveWithKeys to see whether a day is on show.
    element.dataset["calendarDay"] = date;
    element.addEventListener("dragover", (event) => {
      if (!this.dragged) return;
      // An element takes drops only if the default of dragover is prevented.
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "move";
      element.classList.add("is-drop-target");
    });
    element.addEventListener("dragleave", ({ relatedTarget }) => {
      // dragleave also comes when the pointer passes onto something inside the day. The mark stays
      // in that case.
      if (!element.contains(relatedTarget as Node | null)) element.classList.remove("is-drop-target");
    });
    element.addEventListener("drop", (event) => {
      // Taken out first, since endDrag sets it to null before the move needs it.
      const { dragged } = this;
      if (!dragged) return;
      event.preventDefault();
      event.stopPropagation();
      this.endDrag();
      void this.move(dragged.row, date, dragged.sourceDate);
    });
    if (!view.parts.newRows.canCreate()) return;
    element.title = "Double-click to create a calendar item on this day";
    element.addEventListener("dblclick", ({ target }) => {
      // Double-clicks on entries and buttons have a meaning of their own and create nothing.
      if (target instanceof Element && target.closest(`button, .${NAME}-event`)) return;
      // The new item gets this day in the field that the calendar goes by, so it has its place
      // here.
      void view.parts.newRows.openDialog({ groupDefaults: { [this.options.startField]: date } });
    });
  }

  // Drawing

  draw(): void {
    const { element, mode } = this;
    // Has to look for the focused key before the content is replaced.
    const restoreFocus = keepFocusByKey(element);
    const before = element.querySelector(SCROLLERS);
    // The element's class still names the mode of the last drawing. The position is kept if the
    // mode is the same, as a place in the month means nothing in the list.
    const scrolled = before && element.matches(`.${NAME}-view--${mode}`) && [before.scrollLeft, before.scrollTop];
    // Before the mode is built, because the builders register their own endings through own();
    // released later, those would be undone at once.
    this.release();
    element.className = `${NAME}-view ${NAME}-view--${mode}`;
    const modes = buildElement(
      "div",
      { class: `kit-segmented ${NAME}-mode-toggle`, role: "group", "aria-label": "Calendar view" },
      MODES.map(([value, text]) =>
        buildElement("button", {
          type: "button",
          class: `${NAME}-mode-button${value === mode ? " is-active" : ""}`,
          text,
          "data-calendar-mode": value,
          "data-focus-key": `mode:${value}`,
          "aria-pressed": String(value === mode),
          onClick: () => this.switchMode(value),
        }),
      ),
    );
    const build = { list: buildListMode, week: buildWeekMode, month: buildMonthMode }[mode];
    const { navigation, content } = build(this);
    element.replaceChildren(
      buildElement("div", { class: `${NAME}-head` }, navigation, modes),
      ...(this.hasEntries || this.view.rows.length === 0
        ? []
        : [
            buildElement("p", {
              class: `${NAME}-setup`,
              text: "None of the results has a date here. “Calendar fields” in the view's menu chooses another date/time field.",
            }),
          ]),
      content,
    );
    const scroller = element.querySelector(SCROLLERS);
    // Without a position to restore, as at the first drawing or after a change of mode, the
    // current day is brought into sight instead.
    if (scroller && scrolled) [scroller.scrollLeft, scroller.scrollTop] = scrolled as [number, number];
    else element.querySelector('[aria-current="date"]')?.scrollIntoView({ block: "nearest" });
    this.own(joinTabStops(content, "button"));
    restoreFocus();
    // An open popover stands outside the content replaced here and would otherwise go on showing
    // the entries of the old index.
    this.redrawDay();
  }

  /**
   * The order counts: the options depend on definition and rows, the index on the options, and the
   * drawing on the index. An open popover stays open and is filled again by draw().
   */
  update(definition: SearchViewDefinition, rows: readonly ViewRow[]): void {
    this.definition = definition;
    this.options = calendarOptionsOf(definition, rows);
    this.index = this.indexOf(rows);
    this.preview.forget();
    this.draw();
  }

  describeLeftOut(): string {
    return this.undated > 0 ? `${this.undated} without a date` : "";
  }

  /**
   * The place is left in `places`, for the next calendar of the same view.
   */
  dispose(): void {
    this.closePopover();
    this.release();
    this.element.remove();
  }

  /**
   * A view has one place at a time. Under another definition a fresh one is given back without
   * removing the old, so returning before anything is changed finds the old anchor and mode again.
   */
  private get place(): Place {
    const { id } = this.definition;
    const place = places.get(this.view);
    return place?.viewId === id ? place : { viewId: id, anchor: null, mode: null };
  }

  /**
   * Builds the index and counts on the way, so both counts are reset first. They rest on
   * normalizeRow being called once for each row: of five rows, two without a date, make returns
   * null twice, `undated` ends at 2, and describeLeftOut says "2 without a date".
   */
  private indexOf(rows: readonly ViewRow[]): CalendarEventIndex {
    const { view, options } = this;
    const make = calendarRowMaker(view, options);
    this.hasEntries = false;
    this.undated = 0;
    const index = createCalendarEventIndex({
      timeZone: view.dateContext.timeZone,
      normalizeRow: (record) => {
        const row = make(record);
        if (row) this.hasEntries = true;
        else this.undated += 1;
        return row;
      },
    });
    index.rebuild(rows);
    return index;
  }

  private release(): void {
    this.preview.hide();
    // splice empties the list before the functions run, so none of them runs again at the next
    // release.
    for (const dispose of this.endings.splice(0)) dispose();
  }

  private switchMode(mode: CalendarMode): void {
    const { view } = this;
    this.closePopover();
    // A view that isn't being edited keeps its definition. The mode goes into the place, and this
    // calendar draws itself.
    if (!view.isEditing) {
      places.set(view, { ...this.place, mode });
      this.draw();
      return;
    }
    // Changes the mode alone: other calendar options are spread in first, and a view without any
    // gets an object with just the mode.
    view.editActiveView(
      (definition) => ({
        ...definition,
        options: { ...definition.options, calendar: { ...(definition.options?.["calendar"] as object), mode } },
      }),
      { presentationOnly: true, skipRender: true },
    );
    // The edit was told not to render, which leaves bringing the results up to date to this call.
    view.updateRows();
  }

  // Entries

  private wire(element: HTMLElement, anchor: HTMLElement, row: CalendarDayRow, date: DateKey | null): void {
    const { view, options } = this;
    this.preview.wire(element, row, anchor);
    // focusMoved finds an entry by this after a move, in whatever place it then stands.
    element.dataset["noteId"] = row.noteId;
    const result = view.rowOf(row.noteId);
    element.classList.toggle("is-done", result?.type === "task" && isTaskDone(result));
    element.classList.toggle("is-cancelled", isCancelled(row));
    // What follows is for entries that can be moved. Without data-movable-from the keys don't take
    // hold of an entry either.
    if (date === null || !canMoveItem(view, row, options)) return;
    element.draggable = true;
    // The day this element stands for, and not necessarily the first day of the entry, which may
    // be shown on several.
    element.dataset["movableFrom"] = date;
    element.classList.add(`${NAME}-event--draggable`);
    element.addEventListener("dragstart", (event) => {
      this.preview.hide();
      // A bar lies over several days, and moves by as many as the pointer does.
      this.dragged = { row, sourceDate: (element.matches(".calendar-bar") && dayUnder(event)) || date };
      // Some browsers start no drag unless it carries data. The drop itself reads `dragged`.
      event.dataTransfer?.setData("text/plain", row.noteId);
      if (event.dataTransfer) event.dataTransfer.effectAllowed = "move";
      element.classList.add("is-dragging");
      // Bars and the list of a day lie over the days it could be dropped on.
      requestAnimationFrame(() => {
        // The drag may have ended before this frame came, and the classes would then stay for
        // good.
        if (!this.dragged) return;
        this.element.classList.add("is-moving");
        this.popover?.element.classList.add("is-dragged-from");
      });
    });
    element.addEventListener("dragend", () => this.endDrag());
  }

  /**
   * Runs twice for a drop on a day, first from the drop and then from the dragend; the second time
   * there is nothing left to clear.
   */
  private endDrag(): void {
    this.dragged = null;
    this.element.classList.remove("is-moving");
    this.popover?.element.classList.remove("is-dragged-from");
    for (const marked of this.element.querySelectorAll(".is-dragging, .is-drop-target")) {
      marked.classList.remove("is-dragging", "is-drop-target");
    }
  }

  private move(row: CalendarDayRow, target: DateKey, source: DateKey): Promise<void> {
    this.closePopover();
    return moveItem(this.view, row, target, source, this.options);
  }

  /** What a drag does, for whoever has no pointer: Ctrl or Command with Shift and an arrow. */
  private moveWithKeys(event: KeyboardEvent): void {
    // Left and right go by a day, up and down by a week, in whichever mode is shown. Other keys
    // are not in the table and end the method below.
    const steps: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };
    const days = steps[event.key];
    if (!days || !event.shiftKey || !(event.ctrlKey || event.metaKey) || event.altKey) return;
    const from = this.movableAt(event.target as HTMLElement);
    if (!from) return;
    // After an entry has been found, so that the same keys keep their usual effect elsewhere in
    // the calendar.
    event.preventDefault();
    const row = this.rowsForDay(from.date).find(({ noteId }) => noteId === from.noteId);
    if (!row) return;
    const target = addDaysToDateKey(from.date, days);
    void this.move(row, target, from.date);
    // A target outside the days on show, such as a week after the last of them, becomes the new
    // anchor. That draws the calendar anew, so it has to come before the focus is set.
    if (!this.element.querySelector(`[data-calendar-day="${target}"]`)) this.goTo(target);
    this.focusMoved(row.noteId, target);
  }

  private movableAt(element: HTMLElement): { readonly noteId: string; readonly date: DateKey } | null {
    // The focus is on a button within the entry or on the entry itself; closest covers both.
    const { noteId, movableFrom } = element.closest<HTMLElement>("[data-movable-from]")?.dataset ?? {};
    if (noteId !== undefined && movableFrom !== undefined) return { noteId, date: movableFrom };
    // On the "more" button that stands for a carried entry, the keys go on moving that entry from
    // the day it has reached.
    return this.carried && element.dataset["focusKey"] === `more:${this.carried.date}` ? this.carried : null;
  }

  /** Keeps the focus with an entry, or else the next press would move another one. */
  private focusMoved(noteId: string, date: DateKey): void {
    const shown = [
      ...this.element.querySelectorAll<HTMLElement>(
        `[data-movable-from][data-note-id="${CSS.escape(noteId)}"]:not([hidden])`,
      ),
    ];
    // An entry may be shown in several pieces. With pieces from day 3 and day 10, a target of day
    // 12 takes the second and day 8 the first; for day 1 neither begins early enough, and the
    // first piece is used. Comparing the keys as strings requires that they sort like the days.
    const moved = shown.findLast(({ dataset }) => dataset["movableFrom"]! <= date) ?? shown[0];
    // Before the focus is set: the focusin handler compares the button's key with the carried day
    // and would otherwise clear or miss it.
    this.carried = moved ? null : { noteId, date };
    const button = moved?.matches("button") ? moved : moved?.querySelector("button");
    const more = this.element.querySelector<HTMLElement>(`[data-focus-key="more:${date}"]`);
    // An entry that isn't on show leaves the focus to the button for the others of its day, if
    // there is one.
    (button ?? more)?.focus({ preventScroll: true });
  }

  private buildActions(row: CalendarDayRow, key: string) {
    const { joinUrl, providerUrl, itemType, noteId } = row;
    const { view } = this;
    const { onIgnoreEvent } = view.options;
    const result = view.rowOf(noteId);
    // Ignoring a series is offered for results whose start is managed by a calendar, and if the
    // view has a handler for it.
    const isImported = result !== undefined && view.isCalendarManagedField(result, "start");
    const isEvent = itemType === "event";
    const ignore = () => {
      this.closePopover();
      onIgnoreEvent?.(row);
    };
    const entries = [
      { label: isEvent ? "Open event note" : "Open note", onSelect: () => this.open(row) },
      ...(providerUrl ? [{ label: "Open in calendar", onSelect: () => void openExternalLink(providerUrl) }] : []),
      ...(isImported && onIgnoreEvent ? [{ label: "Ignore recurring series", onSelect: ignore }] : []),
    ];
    const join =
      joinUrl !== null &&
      buildElement("button", {
        type: "button",
        class: `kit-button kit-button--quiet kit-button--small ${NAME}-event-action`,
        text: "Join",
        onClick: () => void openExternalLink(joinUrl),
      });
    // A menu that could only do what a press on the entry does would be in the way.
    if (entries.length === 1) return join || null;
    const label = isEvent ? "More event actions" : "More calendar item actions";
    const more = createIconButton({
      label,
      icon: "more",
      onClick: ({ currentTarget }) => openMenu({ anchor: currentTarget as Element, label, align: "end", entries }),
      attributes: { "data-event-menu-key": key, "aria-haspopup": "menu", "aria-expanded": "false" },
    });
    more.classList.add(`${NAME}-event-more`);
    return [join, more];
  }
}

/**
 * Looks through everything stacked at the pointer, since a bar covers the days beneath it.
 * Undefined outside of any day; the drag then starts from the bar's own day.
 */
function dayUnder({ clientX, clientY }: DragEvent): DateKey | undefined {
  const day = document.elementsFromPoint(clientX, clientY).find((element) => element.matches("[data-calendar-day]"));
  return (day as HTMLElement | undefined)?.dataset["calendarDay"];
}

function kindOf({ itemType }: CalendarDayRow): string {
  return itemType === "event" ? "event note" : "note";
}
