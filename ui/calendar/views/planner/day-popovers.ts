/*
 * Keeps at most one list of a day open beside its anchor, either pinned by a press or shown for as
 * long as a pointer rests there. `show` and `leave` decide with one shared timer when `build` or
 * `close` runs, and `build` always closes the former list first. As drawing the planner anew
 * replaces the anchors, `pinned` has to be read before that and handed to `reopen` with the new
 * anchor afterwards.
 */
import { countOf } from "../../../../shared/count-of";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { openPopover, type PopoverHandle } from "../../../kit/popover";
import type { DateKey } from "../../../records/routines/date-keys";
import { POPOVER_HOVER_MS, POPOVER_LEAVE_MS } from "../constants";
import { formatCalendarDayLabels } from "../labels";
import { buildEventRow, buildTaskRow } from "./entries";
import type { PlannerInternals } from "./internals";

type Kind = "day" | "tasks";

/**
 * Holds no elements, since those of the old drawing are of no use in the new one.
 */
interface PinnedPopover {
  readonly kind: Kind;
  readonly date: DateKey;
  readonly focusKey: string | undefined;
  readonly scrollTop: number;
}

/** The list of a day beside what opened it: a press, or a pointer that rests there. */
export class DayPopovers {
  /**
   * May still name a popover that has closed without `close`, which is why readers ask `isClosed`
   * as well.
   */
  private open: {
    readonly kind: Kind;
    readonly date: DateKey;
    readonly isHover: boolean;
    handle: PopoverHandle;
  } | null = null;
  /**
   * Waits either to open or to close, never both: whoever sets it has cleared the one before.
   */
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly planner: PlannerInternals) {}

  /**
   * A press builds at once, even over a hover list of the same day, which turns it into a pinned
   * one that takes the focus. A hover waits, and only cancels a pending close if its list is
   * already there.
   */
  show(kind: Kind, date: DateKey, anchor: HTMLElement, isHover: boolean): void {
    clearTimeout(this.timer);
    const isShown = this.open?.kind === kind && this.open.date === date && !this.open.handle.isClosed();
    if (isHover) {
      // What somebody opened on purpose stays.
      const isPinned = this.open && !this.open.isHover && !this.open.handle.isClosed();
      if (!isShown && !isPinned) this.timer = setTimeout(() => this.build(kind, date, anchor, true), POPOVER_HOVER_MS);
      return;
    }
    this.build(kind, date, anchor, false);
  }

  /**
   * Also cancels a list that was about to open. A pinned one stays.
   */
  leave(): void {
    clearTimeout(this.timer);
    // The delay lets the pointer cross from the anchor into the list, where `pointerenter` stops
    // the timer.
    if (this.open?.isHover) this.timer = setTimeout(() => this.close(), POPOVER_LEAVE_MS);
  }

  close(): void {
    clearTimeout(this.timer);
    this.open?.handle.close();
    this.open = null;
  }

  /** What somebody opened on purpose, and where they are in it: to `reopen` once the planner is drawn anew. */
  get pinned(): PinnedPopover | null {
    if (!this.open || this.open.isHover || this.open.handle.isClosed()) return null;
    const { kind, date, handle } = this.open;
    const focused = document.activeElement?.closest<HTMLElement>("[data-focus-key]");
    // Focus outside the list is not ours to restore, so it leaves no key.
    const focusKey = focused && handle.element.contains(focused) ? focused.dataset["focusKey"] : undefined;
    return { kind, date, focusKey, scrollTop: listIn(handle)?.scrollTop ?? 0 };
  }

  /**
   * `build` puts the focus on the first button; this moves it on to the entry that had it, if that
   * is still there. Scrolling comes last, so that the list ends up where it was.
   */
  reopen({ kind, date, focusKey = "", scrollTop }: PinnedPopover, anchor: HTMLElement): void {
    this.build(kind, date, anchor, false);
    // Nothing opens if, say, the last task of a "tasks" list is done by now.
    if (!this.open) return;
    const { handle } = this.open;
    handle.element
      .querySelector<HTMLElement>(`[data-focus-key="${CSS.escape(focusKey)}"]`)
      ?.focus({ preventScroll: true });
    listIn(handle)?.scrollTo({ top: scrollTop });
  }

  /**
   * The old list goes even if no new one follows, as happens for a day without tasks when "tasks"
   * is asked for.
   */
  private build(kind: Kind, date: DateKey, anchor: HTMLElement, isHover: boolean): void {
    this.close();
    const hasTasks = this.planner.tasksOn(date).total > 0;
    // Who presses a day hears that nothing is planned; who only points at it reads that on the day itself.
    const isShown = hasTasks || (kind === "day" && (!isHover || this.planner.rowsForDay(date).length > 0));
    // The timer of a hover may fire after its anchor has left the page.
    if (!anchor.isConnected || !isShown) return;
    const { full } = formatCalendarDayLabels(date);
    const handle = openPopover(
      {
        anchor,
        label: `${kind === "day" ? "Events for" : "Tasks due"} ${full}`,
        class: `tasks-events-day-popover${kind === "tasks" ? " tasks-events-task-popover" : ""}`,
        passive: isHover,
      },
      ...(kind === "day" ? this.dayContent(date) : this.taskContent(date)),
    );
    handle.element.id = `tasks-events-${kind}-popover-${date}`;
    handle.element.addEventListener("pointerenter", () => clearTimeout(this.timer));
    handle.element.addEventListener("pointerleave", () => this.leave());
    this.open = { kind, date, isHover, handle };
    // A list that merely appears under the pointer must not take the focus from where somebody is
    // typing.
    if (!isHover)
      (handle.element.querySelector<HTMLElement>("button") ?? handle.element).focus({ preventScroll: true });
  }

  private dayContent(date: DateKey): HTMLElement[] {
    const { planner } = this;
    const rows = planner.rowsForDay(date);
    const { items } = planner.tasksOn(date);
    // Gives, for example, "3 events · 2 tasks". Without events or an import, the number of events
    // is left out instead of reading as zero.
    const counts = [
      (planner.hasEvents || planner.hasImport) && countOf(rows.length, "event"),
      items.length > 0 && countOf(items.length, "task"),
    ];
    const list = [
      ...rows.map((row) => buildEventRow(planner, row, "popover", date)),
      ...items.map((task) => buildTaskRow(planner, task, "popover", date)),
    ];
    const content = [
      header(date, counts.filter(Boolean).join(" · ")),
      list.length > 0
        ? buildElement("div", { class: "tasks-events-popover-list", role: "list" }, list)
        : buildElement("p", {
            class: "tasks-events-popover-empty",
            text: planner.hasImport ? "No calendar events planned." : "Nothing planned.",
          }),
    ];
    // The other views get no such link, nor does a planner that has no week.
    if (planner.state.view === "summary" && planner.options.views.includes("week")) {
      content.push(this.footer("Open in 7 day view", () => planner.switchView("week", date)));
    }
    return content;
  }

  private taskContent(date: DateKey): HTMLElement[] {
    const { planner } = this;
    const { items, total } = planner.tasksOn(date);
    // Tasks without an id are listed but can't be handed on, so they drop out here.
    const taskIds = items.flatMap(({ id }) => id ?? []);
    return [
      header(date, `${countOf(total, "task")} due`),
      buildElement(
        "div",
        { class: "tasks-events-popover-list tasks-events-task-list", role: "list" },
        items.map((task) => buildTaskRow(planner, task, "popover", date)),
      ),
      this.footer("Show in Tasks", () => planner.options.onOpenTasks?.({ date, taskIds })),
    ];
  }

  private footer(label: string, act: () => void): HTMLElement {
    const button = createButton({
      label,
      kind: "quiet",
      small: true,
      onClick: () => {
        // The list closes first, because the action may draw the planner anew or lead away from
        // it.
        this.close();
        act();
      },
    });
    button.classList.add("tasks-events-popover-footer");
    return button;
  }
}

/**
 * Null for a day with nothing planned, which has a paragraph in place of the list.
 */
function listIn({ element }: PopoverHandle): Element | null {
  return element.querySelector(".tasks-events-popover-list");
}

function header(date: DateKey, count: string): HTMLElement {
  return buildElement(
    "header",
    { class: "tasks-events-popover-header" },
    buildElement("h3", { text: formatCalendarDayLabels(date).full }),
    buildElement("span", { text: count }),
  );
}
