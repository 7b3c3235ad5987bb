/*
 * Shows due reminders as cards and keeps them in step with the tasks, the clock and the settings.
 * Whatever happens ends in refresh, which redraws from the last rows, hands the notification plan
 * to the sender and sets the next timer. Presses on a card go through its actions to change, which
 * locks that task, does the writing and remembers the value until the rows show it. Cards live
 * from the refresh that finds their task due to the one that doesn't.
 */
import { DateInput } from "../../editor/properties/controls/date-input";
import { buildElement, shownText } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { rememberFocus } from "../../kit/focus-place";
import { openMenu } from "../../kit/menu";
import { addBelowToasts, type ToastOptions } from "../../kit/toast";
import { buildReminderNotificationPlan, createReminderPlanSender, type ReminderNotifier } from "./notification-plan";
import {
  fromLocalDateTimeInput,
  postponeMenuPresets,
  postponeTime,
  remindAtKey,
  reminderDetailText,
  reminderTime,
  resolvePostponePreset,
  splitReminders,
  type TaskRow,
  toLocalDateTimeInput,
} from "./reminders";
import "./reminder-tray.css";

export interface ReminderTrayOptions {
  readonly parent?: HTMLElement;
  readonly openNote: (noteId: string) => void;
  /** Hands over the tasks, at once and after each change. */
  readonly subscribeTasks: (listener: (rows: readonly TaskRow[]) => void) => () => void;
  /**
   * Gets a time as ISO text, or an empty text to end the reminder. A rejection shows up as a toast
   * and leaves the reminder as it was in the tray.
   */
  readonly writeRemindAt: (noteId: string, value: string) => Promise<unknown>;
  readonly completeTask: (row: TaskRow) => Promise<unknown>;
  /**
   * The id of a preset. One that is unknown counts as "1h".
   */
  readonly readDefaultPostpone: () => string;
  readonly showToast: (options: ToastOptions) => unknown;
  /**
   * With null the tray works as usual and sends no plans.
   */
  readonly notifier: ReminderNotifier | null;
  readonly isPublic: (noteId: string) => boolean;
  readonly now?: () => number;
}

export interface ReminderTray {
  readonly element: HTMLElement;
  /**
   * Can be called at any time and does nothing once the tray is destroyed.
   */
  refresh(): void;
  destroy(): void;
}

/** With more reminders than this, the tray is one line until somebody unfolds it. */
export const MAX_VISIBLE_REMINDERS = 3;
/** Timers stand still while the machine sleeps, and a window that keeps the focus hears nothing of that. */
const LONGEST_WAIT_MS = 60_000;

/** The tasks whose time has come, at the window's edge: open, do, dismiss or put off. */
export function createReminderTray(options: ReminderTrayOptions): ReminderTray {
  return new Tray(options);
}

class Tray implements ReminderTray {
  private readonly now: () => number;
  /**
   * Holds a card for each due task by its id, also for those hidden while the tray is folded.
   * postponeAll relies on that.
   */
  private readonly cards = new Map<string, ReminderCard>();
  /**
   * Ids with a change under way. A further press for one of them is ignored until it ends.
   */
  private readonly busy = new Set<string>();
  /** What was written and isn't in the index yet. */
  private readonly written = new Map<string, string>();
  private rows: readonly TaskRow[] = [];
  private isExpanded = false;
  /**
   * Its signal removes the listeners on document and window, and being aborted marks the tray as
   * destroyed.
   */
  private readonly life = new AbortController();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly sender: ReturnType<typeof createReminderPlanSender> | null;
  private readonly unsubscribe: () => void;

  private readonly count = buildElement("span", { class: "reminder-tray-count" });
  private readonly toggle = createButton({
    label: "Show",
    small: true,
    onClick: () => {
      this.isExpanded = !this.isExpanded;
      this.refresh();
    },
    attributes: { class: "kit-button kit-button--secondary kit-button--small reminder-tray-toggle" },
  });
  private readonly all = createButton({
    label: "",
    small: true,
    onClick: () => this.postponeAll(),
    attributes: { class: "kit-button kit-button--secondary kit-button--small reminder-tray-all" },
  });
  private readonly summary = buildElement(
    "div",
    { class: "kit-raised reminder-tray-summary", hidden: true },
    this.count,
    this.toggle,
    this.all,
  );
  private readonly list = buildElement("div", { class: "reminder-tray-list" });
  readonly element = buildElement(
    "section",
    {
      class: "reminder-tray",
      "aria-label": "Reminders",
      "aria-live": "polite",
      hidden: true,
      // Whoever is writing goes on in their text after a press here.
      onMousedown: (event: MouseEvent) => {
        // Preventing the press keeps the focus where it is. An input is let through, since it
        // needs the press to get the focus and place its caret.
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
      },
    },
    this.summary,
    this.list,
  );

  constructor(private readonly options: ReminderTrayOptions) {
    const { parent, now = Date.now, notifier } = options;
    this.now = now;
    this.sender =
      notifier &&
      createReminderPlanSender(notifier, {
        onError: (error) => console.warn("[reminders] system notifications unavailable:", error),
      });
    if (parent) parent.append(this.element);
    else addBelowToasts(this.element);
    const { signal } = this.life;
    const refresh = () => this.refresh();
    const showAgain = () => {
      if (document.visibilityState === "visible") refresh();
    };
    document.addEventListener("visibilitychange", showAgain, { signal });
    window.addEventListener("focus", refresh, { signal });
    window.addEventListener("quimbel:settings-changed", refresh, { signal });
    // Comes last because the listener may run at once, within this call, and its refresh needs the
    // clock, the sender and the element in place.
    this.unsubscribe = options.subscribeTasks((next) => {
      this.rows = next;
      this.refresh();
    });
  }

  destroy(): void {
    if (this.life.signal.aborted) return;
    this.life.abort();
    this.unsubscribe();
    // An empty plan replaces the last one, so that the notifier isn't left with reminders of a
    // tray that is gone.
    this.sender?.update({ due: [], upcoming: [] });
    clearTimeout(this.timer);
    this.element.remove();
  }

  /**
   * Read anew at each use, so a changed setting or an evening that has passed shows at the next
   * refresh.
   */
  private primary() {
    return resolvePostponePreset(this.options.readDefaultPostpone(), this.now());
  }

  private postponed(): string {
    return new Date(postponeTime(this.primary().id, this.now())).toISOString();
  }

  private postponeAll(): void {
    // Worked out once, so all the cards get the very same moment. Each is then written on its own,
    // and one that fails doesn't stop the others.
    const value = this.postponed();
    for (const id of this.cards.keys()) void this.change(id, value, () => this.options.writeRemindAt(id, value));
  }

  /**
   * Lays the values just written over rows that don't have them yet. Without that, a card that was
   * dismissed or put off would come back until the index has caught up.
   */
  private currentRows(): readonly TaskRow[] {
    return this.rows.map((row) => {
      const value = this.written.get(row.id);
      if (value === undefined) return row;
      const stored = row.custom?.[remindAtKey];
      // A missing value equals an empty one, and two spellings of the same moment are equal too.
      // NaN equals nothing, so an empty value that was written isn't taken for stored just because
      // neither text gives a time.
      if ((stored ?? "") === value || reminderTime(stored) === (reminderTime(value) ?? Number.NaN)) {
        this.written.delete(row.id);
        return row;
      }
      return { ...row, custom: { ...row.custom, [remindAtKey]: value } };
    });
  }

  /**
   * Safe to repeat: cards are reused by id, the sender drops a plan it has already delivered, and
   * the old timer is cleared before a new one is set.
   */
  refresh(): void {
    if (this.life.signal.aborted) return;
    const { due, upcoming, nextAt } = splitReminders(this.currentRows(), this.now());
    this.sender?.update(buildReminderNotificationPlan({ due, upcoming }, { isPublic: this.options.isPublic }));
    const dueIds = new Set(due.map(({ row }) => row.id));
    let hadFocus = false;
    for (const [id, card] of this.cards) {
      if (dueIds.has(id)) continue;
      // Asked before the removal, because an element that leaves the document loses the focus.
      hadFocus ||= card.element.contains(document.activeElement);
      card.element.remove();
      this.cards.delete(id);
    }
    const { action } = this.primary();
    // Back at three or fewer the tray forgets that it was unfolded, so a later fourth reminder
    // folds it again.
    if (due.length <= MAX_VISIBLE_REMINDERS) this.isExpanded = false;
    const isCollapsed = due.length > MAX_VISIBLE_REMINDERS && !this.isExpanded;
    due.forEach(({ row, at }, index) => {
      const card = this.cards.get(row.id) ?? this.createCard(row);
      // The card outlives the row it was made from. complete reads the row from here and so passes
      // on the latest one.
      card.row = row;
      card.title.textContent = shownText(row.title || "Untitled task");
      card.detail.textContent = reminderDetailText(row, at, this.now());
      card.postpone.textContent = action;
      card.element.hidden = isCollapsed;
      // Moving a card that is in its place would take the focus from it.
      if (this.list.children[index] !== card.element)
        this.list.insertBefore(card.element, this.list.children[index] ?? null);
    });
    this.summary.hidden = due.length <= MAX_VISIBLE_REMINDERS;
    this.count.textContent = `${due.length} reminders`;
    this.toggle.textContent = this.isExpanded ? "Hide" : "Show";
    this.toggle.setAttribute("aria-expanded", String(this.isExpanded));
    this.element.classList.toggle("reminder-tray--expanded", this.isExpanded);
    this.all.textContent = `${action} (all)`;
    this.element.hidden = due.length === 0;
    // Whoever worked through the cards by keyboard goes on at the first card that is left.
    if (hadFocus) this.list.querySelector<HTMLElement>(".reminder-action--primary")?.focus();
    clearTimeout(this.timer);
    // A reminder 90 seconds away takes two timers: one of 60 seconds, whose refresh sets another
    // of 30. A time that has just passed gives 0 rather than a negative wait. With nothing to come
    // there is no timer.
    if (nextAt !== null)
      this.timer = setTimeout(() => this.refresh(), Math.min(Math.max(0, nextAt - this.now()), LONGEST_WAIT_MS));
  }

  private createCard(row: TaskRow): ReminderCard {
    // The actions hold on to the id, which stays the same, and not to the other values of this
    // first row.
    const card = new ReminderCard(row, {
      open: () => this.options.openNote(row.id),
      complete: () => void this.complete(row.id),
      remindAt: (value) => void this.change(row.id, value, () => this.options.writeRemindAt(row.id, value)),
      postponed: () => this.postponed(),
      now: this.now,
    });
    this.cards.set(row.id, card);
    return card;
  }

  /** A task that can't be completed keeps its reminder. */
  private async complete(id: string): Promise<void> {
    const row = this.cards.get(id)?.row;
    if (!row) return;
    // The order matters: when completeTask rejects, the reminder isn't cleared and change doesn't
    // record the empty value, so the card stays.
    await this.change(id, "", async () => {
      await this.options.completeTask(row);
      await this.options.writeRemindAt(id, "");
    });
  }

  /**
   * The one way by which a reminder is changed. The value is what the work is going to store, with
   * an empty text for none. Errors end here as a toast, so callers needn't catch anything.
   */
  private async change(id: string, value: string, work: () => Promise<unknown>): Promise<void> {
    if (this.busy.has(id)) return;
    this.busy.add(id);
    // A button that is disabled loses it without a word.
    const restoreFocus = rememberFocus();
    // Looked up again at each call, as a refresh during the work may have removed the card or made
    // a new one.
    const controls = () => this.cards.get(id)?.element.querySelectorAll<HTMLButtonElement>("button, input") ?? [];
    for (const control of controls()) control.disabled = true;
    try {
      await work();
      // Reached after success only. Recorded earlier, a failed write would hide a reminder that is
      // still there.
      this.written.set(id, value);
    } catch (error) {
      const message = error instanceof Error && error.message ? error.message : "The reminder could not be updated.";
      this.options.showToast({ message });
    } finally {
      this.busy.delete(id);
      // Enabled before the refresh, which may want to focus one of these buttons, and a disabled
      // one can't take the focus.
      for (const control of controls()) control.disabled = false;
      this.refresh();
      // The body has the focus when nothing else does. If somebody has moved on to another field
      // meanwhile, they stay there.
      if (document.activeElement === document.body) restoreFocus();
    }
  }
}

/**
 * What a card asks of the tray. The card itself writes nothing and knows neither the options nor
 * the other cards.
 */
interface CardActions {
  open(): void;
  complete(): void;
  /** An empty text ends the reminder. */
  remindAt(value: string): void;
  /** Until when a press puts a task off. */
  postponed(): string;
  now(): number;
}

/** One task whose time has come. */
class ReminderCard {
  readonly title: HTMLElement;
  readonly detail = buildElement("span", { class: "reminder-detail" });
  readonly postpone: HTMLButtonElement;
  private readonly more: HTMLButtonElement;
  private readonly buttons: HTMLElement;
  readonly element: HTMLElement;

  constructor(
    public row: TaskRow,
    private readonly actions: CardActions,
  ) {
    // Title, detail and the label of the postpone button start empty. The refresh that creates the
    // card fills them right after.
    this.title = buildElement("button", { type: "button", class: "reminder-title", onClick: () => actions.open() });
    // The time is worked out at the press, so "In 1 hour" counts from then and not from when the
    // card appeared.
    this.postpone = this.createAction("", () => actions.remindAt(actions.postponed()), " reminder-action--primary");
    const moreClass = " reminder-action--primary reminder-action--more kit-glyph";
    this.more = this.createAction("▾", () => this.openPostponeMenu(), moreClass);
    this.more.setAttribute("aria-label", "More postpone options");
    this.more.setAttribute("aria-haspopup", "menu");
    this.buttons = buildElement(
      "div",
      { class: "reminder-actions" },
      this.createAction("Done", () => actions.complete()),
      this.createAction("Dismiss", () => actions.remindAt("")),
      buildElement("div", { class: "reminder-split" }, this.postpone, this.more),
    );
    this.element = buildElement(
      "article",
      { class: "kit-raised reminder-card", "data-note-id": row.id },
      this.title,
      this.detail,
      this.buttons,
    );
  }

  private createAction(label: string, onClick: () => void, more = ""): HTMLButtonElement {
    return createButton({
      label,
      small: true,
      onClick,
      attributes: { class: `kit-button kit-button--secondary kit-button--small reminder-action${more}` },
    });
  }

  private openPostponeMenu(): void {
    const { actions } = this;
    const presets = postponeMenuPresets(actions.now()).map(({ label, detail: shortcut, at }) => ({
      label,
      shortcut,
      // Uses the moment worked out when the menu opened, the same one its entry shows, however
      // long the menu stays open.
      onSelect: () => actions.remindAt(new Date(at).toISOString()),
    }));
    openMenu({
      anchor: this.more,
      label: "Postpone until",
      align: "end",
      entries: [...presets, "separator", { label: "Pick a date…", onSelect: () => this.pickDate() }],
    });
  }

  /**
   * Swaps the buttons for a form within the card. A refresh leaves the form alone, so a text half
   * entered survives it for as long as the task is due.
   */
  private pickDate(): void {
    const { actions } = this;
    const now = actions.now();
    const restoreFocus = rememberFocus();
    const close = () => {
      form.remove();
      // The buttons have to be visible again before the focus goes back, since a hidden element
      // can't take it.
      this.buttons.hidden = false;
      restoreFocus();
    };
    // Gives null for a text without a valid time and for one that isn't in the future. The clock
    // is read each time, so a moment that passes while the form is open is refused at the submit.
    const read = () => {
      const value = fromLocalDateTimeInput(input.value);
      return value !== null && Date.parse(value) > actions.now() ? value : null;
    };
    const input = new DateInput({
      hasTime: true,
      value: toLocalDateTimeInput(postponeTime("1h", now)),
      attributes: { class: "kit-input reminder-picker-input", "aria-label": "Remind me at" },
    });
    const set = buildElement("button", {
      type: "submit",
      class: "kit-button kit-button--primary kit-button--small",
      text: "Set",
    });
    const form = buildElement(
      "form",
      {
        class: "reminder-picker",
        onInput: () => {
          set.disabled = read() === null;
        },
        onSubmit: (event) => {
          // Otherwise the browser would submit the form and load a page.
          event.preventDefault();
          const value = read();
          if (value === null) return;
          // Closed first, so that change remembers the focus as it is without the form and
          // disables buttons that are visible again.
          close();
          actions.remindAt(value);
        },
      },
      input.element,
      set,
      this.createAction("Cancel", close),
    );
    this.buttons.hidden = true;
    this.element.append(form);
    input.element.focus();
  }
}
