/*
 * Attaches pointer and focus listeners to calendar entries and shows a small popover with time,
 * description, attendees and actions after a short delay. When the options bring a hover float,
 * entries are handed to that float and the popover here stays unused. Otherwise `show` waits,
 * draws what is known at once, and draws again when the details have been read. Two timers and a
 * request number shared by all entries decide which of them may still draw, so moving to another
 * entry or hiding cancels what was pending.
 */
import { buildElement } from "../../kit/build-element";
import { anchorRectOf, createNoteOpenButton } from "../../kit/note-open-button";
import { openPopover, type PopoverHandle } from "../../kit/popover";
import type { PageContext } from "../../records/workspace/page-context";
import { MAX_PREVIEW_ATTENDEES, PREVIEW_FOCUS_MS, PREVIEW_HOVER_MS, PREVIEW_LEAVE_MS } from "./constants";
import type { CalendarDayRow } from "./day-rows";
import "./item-preview.css";

export interface CalendarItemDetails {
  readonly description: string;
}

export interface ItemPreviewOptions extends Partial<Pick<PageContext, "openHoverFloat" | "scheduleTopHoverDismiss">> {
  /** Its classes begin with this. */
  readonly name: string;
  /**
   * May reject: `load` turns a failure into an empty description.
   */
  loadDetails(row: CalendarDayRow): Promise<CalendarItemDetails>;
  openNote(row: CalendarDayRow): void;
  openUrl(url: string): void;
}

/** Shows what is behind an entry of a calendar, while the pointer rests on it or it has the focus. One at a time. */
export class ItemPreview {
  private shown: { readonly anchor: HTMLElement; readonly popover: PopoverHandle } | null = null;
  /**
   * By note id: the promise while a note is being read, then its details.
   */
  private readonly details = new Map<string, CalendarItemDetails | Promise<CalendarItemDetails>>();
  private opening: ReturnType<typeof setTimeout> | undefined;
  private leaving: ReturnType<typeof setTimeout> | undefined;
  /**
   * Goes up with each new `show` and each `hide`; a timer or read that holds an older number no
   * longer draws.
   */
  private request = 0;

  constructor(private readonly options: ItemPreviewOptions) {}

  /** Has the entry show its details beside `anchor`. */
  wire(element: HTMLElement, row: CalendarDayRow, anchor: HTMLElement): void {
    const { openHoverFloat, scheduleTopHoverDismiss } = this.options;
    // With a float, focus shows nothing and neither `show` nor `leave` is ever reached from this
    // entry.
    if (openHoverFloat) {
      element.addEventListener("pointerenter", ({ pointerType, buttons }) => {
        // An entry that is drawn anew under a press is entered, too.
        if (pointerType !== "mouse" || buttons !== 0) return;
        clearTimeout(this.opening);
        this.opening = setTimeout(() => {
          // The entry may have been redrawn during the delay, and a detached anchor has no place
          // on the screen.
          if (anchor.isConnected) openHoverFloat(row.title, anchorRectOf(anchor), { noteId: row.noteId });
        }, PREVIEW_HOVER_MS);
      });
      element.addEventListener("pointerleave", ({ pointerType }) => {
        clearTimeout(this.opening);
        if (pointerType === "mouse" || !pointerType) scheduleTopHoverDismiss?.();
      });
      // It would lie over the days to which the entry is dragged, and take the drop.
      element.addEventListener("pointerdown", () => {
        clearTimeout(this.opening);
        scheduleTopHoverDismiss?.();
      });
      return;
    }
    element.addEventListener("pointerenter", ({ pointerType }) => {
      if (pointerType !== "touch") this.show(row, anchor, PREVIEW_HOVER_MS);
    });
    element.addEventListener("pointerleave", () => this.leave());
    element.addEventListener("focusin", () => {
      // Focus that comes from a mouse press usually doesn't match, so this serves those who move
      // by keyboard.
      if (anchor.matches(":focus-visible")) this.show(row, anchor, PREVIEW_FOCUS_MS);
    });
    element.addEventListener("focusout", ({ relatedTarget }) => {
      const next = relatedTarget as Node | null;
      // Focus that moves within the entry or into its popover, such as to the join button, keeps
      // the preview open. Without a next element both checks fail and it leaves.
      if (!element.contains(next) && !this.shown?.popover.element.contains(next)) this.leave();
    });
    // Whoever opens or drags it has seen enough.
    element.addEventListener("pointerdown", () => this.hide());
  }

  /** Notes have changed: what is behind them is read again. */
  forget(): void {
    this.details.clear();
  }

  hide(): void {
    // Clearing timers can't stop a read that is under way; the new number keeps its result from
    // opening the preview again.
    this.request += 1;
    clearTimeout(this.opening);
    clearTimeout(this.leaving);
    this.shown?.popover.close();
    this.shown = null;
  }

  private leave(): void {
    clearTimeout(this.opening);
    clearTimeout(this.leaving);
    // The delay leaves time to cross the gap to the popover, whose own pointerenter stops this
    // timer.
    this.leaving = setTimeout(() => this.hide(), PREVIEW_LEAVE_MS);
  }

  private show(row: CalendarDayRow, anchor: HTMLElement, delay: number): void {
    clearTimeout(this.leaving);
    clearTimeout(this.opening);
    // Coming back to the entry that is shown only cancels the pending close. The timers therefore
    // have to be cleared before this return.
    if (this.shown?.anchor === anchor) return;
    const request = ++this.request;
    const isCurrent = () => request === this.request && anchor.isConnected;
    this.opening = setTimeout(() => {
      if (!isCurrent()) return;
      const known = this.details.get(row.noteId);
      // Draws without waiting: a note still being read shows the loading text, one already read
      // its description.
      this.draw(row, anchor, known instanceof Promise ? null : (known ?? null));
      if (known && !(known instanceof Promise)) return;
      void this.load(row).then((details) => {
        if (isCurrent()) this.draw(row, anchor, details);
      });
    }, delay);
  }

  /** Each note is read once, however many entries ask. */
  private load(row: CalendarDayRow): Promise<CalendarItemDetails> {
    const known = this.details.get(row.noteId);
    if (known) return Promise.resolve(known);
    const loading: Promise<CalendarItemDetails> = this.options.loadDetails(row).then(
      (details) => {
        // After `forget`, or once a newer read has begun, the map no longer holds this promise, so
        // an outdated result isn't stored.
        if (this.details.get(row.noteId) === loading) this.details.set(row.noteId, details);
        return details;
      },
      () => {
        // A failure isn't remembered, so the next preview of the note tries again.
        if (this.details.get(row.noteId) === loading) this.details.delete(row.noteId);
        return { description: "" };
      },
    );
    this.details.set(row.noteId, loading);
    return loading;
  }

  private draw(row: CalendarDayRow, anchor: HTMLElement, details: CalendarItemDetails | null): void {
    const isSame = this.shown?.anchor === anchor && !this.shown.popover.isClosed();
    if (isSame) {
      // The second draw refills the open popover, so it doesn't flicker and keeps its listeners;
      // its height may change, hence the new position.
      this.shown!.popover.element.replaceChildren(...this.content(row, details));
      this.shown!.popover.reposition();
      return;
    }
    this.shown?.popover.close();
    const { name } = this.options;
    const kind = row.itemType === "event" ? "Event" : "Calendar item";
    const popover = openPopover(
      {
        anchor,
        label: `${kind} details: ${row.title}`,
        class: `calendar-item-preview ${name}`,
        passive: true,
        isBeside: true,
      },
      ...this.content(row, details),
    );
    // Characters outside the set become hyphens: "month" and "a/b c" give "month-a-b-c".
    popover.element.id = `${name}-${row.stableKey.replace(/[^A-Za-z0-9_-]/g, "-")}`;
    anchor.removeAttribute("aria-expanded");
    anchor.setAttribute("aria-controls", popover.element.id);
    popover.element.addEventListener("pointerenter", () => clearTimeout(this.leaving));
    popover.element.addEventListener("pointerleave", () => this.leave());
    this.shown = { anchor, popover };
  }

  private content(row: CalendarDayRow, details: CalendarItemDetails | null): HTMLElement[] {
    const { name, openNote, openUrl } = this.options;
    const { title, timeLabel, statusLabel, noteId, displayFields = [], attendees, joinUrl, itemType } = row;
    const fields = displayFields.map(({ value }) => value).filter(Boolean);
    // Display fields win over the loaded text: "Open" and "Anna" read "Open · Anna", even while
    // details are still null.
    const description = fields.join(" · ") || details?.description || "";
    const part = (suffix: string) => `calendar-item-preview-${suffix} ${name}-${suffix}`;
    // Eight attendees give six names and "+2 more"; exactly six give no extra line.
    const list = [
      ...attendees.slice(0, MAX_PREVIEW_ATTENDEES),
      ...(attendees.length > MAX_PREVIEW_ATTENDEES ? [`+${attendees.length - MAX_PREVIEW_ATTENDEES} more`] : []),
    ];
    // Hides first, so no preview or pending timer outlasts the move to the note.
    const open = () => {
      this.hide();
      openNote(row);
    };
    return [
      buildElement(
        "header",
        { class: part("header") },
        buildElement(
          "div",
          { class: part("heading") },
          buildElement("strong", { class: part("title"), text: title }),
          buildElement("span", {
            class: part("time"),
            text: [timeLabel, statusLabel].filter(Boolean).join(" · "),
          }),
        ),
        createNoteOpenButton({ noteId, title, onOpen: open, className: part("open") }),
      ),
      buildElement("p", {
        class: `${part("description")}${description === "" ? " is-empty" : ""}`,
        text: description || (details ? "No description" : "Loading description…"),
      }),
      (itemType === "event" || list.length > 0) && buildElement("strong", { class: part("label"), text: "Attendees" }),
      list.length > 0
        ? buildElement(
            "ul",
            { class: part("attendees") },
            list.map((text) => buildElement("li", { text })),
          )
        : itemType === "event" && buildElement("p", { class: part("empty"), text: "No attendees" }),
      joinUrl !== null &&
        buildElement("button", {
          type: "button",
          class: `kit-button kit-button--secondary kit-button--small ${part("join")}`,
          text: "Join meeting",
          onClick: () => openUrl(joinUrl),
        }),
    ].filter((element): element is HTMLElement => element !== false);
  }
}
