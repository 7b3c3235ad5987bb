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
  readonly writeRemindAt: (noteId: string, value: string) => Promise<unknown>;
  readonly completeTask: (row: TaskRow) => Promise<unknown>;
  readonly readDefaultPostpone: () => string;
  readonly showToast: (options: ToastOptions) => unknown;
  readonly notifier: ReminderNotifier | null;
  readonly isPublic: (noteId: string) => boolean;
  readonly now?: () => number;
}

export interface ReminderTray {
  readonly element: HTMLElement;
  refresh(): void;
  destroy(): void;
}

interface ReminderCard {
  readonly element: HTMLElement;
  readonly title: HTMLElement;
  readonly detail: HTMLElement;
  readonly postpone: HTMLButtonElement;
  row: TaskRow;
}

/** With more reminders than this, the tray is one line until somebody unfolds it. */
export const MAX_VISIBLE_REMINDERS = 3;
/** Timers stand still while the machine sleeps, and a window that keeps the focus hears nothing of that. */
const LONGEST_WAIT_MS = 60_000;

/** The tasks whose time has come, at the window's edge: open, do, dismiss or put off. */
export function createReminderTray(options: ReminderTrayOptions): ReminderTray {
  const { parent, now = Date.now } = options;
  const cards = new Map<string, ReminderCard>();
  const busy = new Set<string>();
  /** What was written and isn't in the index yet. */
  const written = new Map<string, string>();
  let rows: readonly TaskRow[] = [];
  let isExpanded = false;
  let isDestroyed = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const sender =
    options.notifier &&
    createReminderPlanSender(options.notifier, {
      onError: (error) => console.warn("[reminders] system notifications unavailable:", error),
    });

  const count = buildElement("span", { class: "reminder-tray-count" });
  const toggle = createButton({
    label: "Show",
    small: true,
    onClick: () => {
      isExpanded = !isExpanded;
      refresh();
    },
    attributes: { class: "kit-button kit-button--small reminder-tray-toggle" },
  });
  const all = createButton({
    label: "",
    small: true,
    onClick: () => {
      const value = postponed();
      for (const id of cards.keys()) void change(id, value, () => options.writeRemindAt(id, value));
    },
    attributes: { class: "kit-button kit-button--small reminder-tray-all" },
  });
  const summary = buildElement("div", { class: "kit-raised reminder-tray-summary", hidden: true }, count, toggle, all);
  const list = buildElement("div", { class: "reminder-tray-list" });
  const element = buildElement(
    "section",
    {
      class: "reminder-tray",
      "aria-label": "Reminders",
      "aria-live": "polite",
      hidden: true,
      // Whoever is writing goes on in their text after a press here.
      onMousedown: (event: MouseEvent) => {
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
      },
    },
    summary,
    list,
  );
  if (parent) parent.append(element);
  else addBelowToasts(element);

  const primary = () => resolvePostponePreset(options.readDefaultPostpone());
  const postponed = () => new Date(postponeTime(primary().id, now())).toISOString();

  function currentRows(): readonly TaskRow[] {
    return rows.map((row) => {
      const value = written.get(row.id);
      if (value === undefined) return row;
      const stored = row.custom?.[remindAtKey];
      if ((stored ?? "") === value || reminderTime(stored) === (reminderTime(value) ?? Number.NaN)) {
        written.delete(row.id);
        return row;
      }
      return { ...row, custom: { ...row.custom, [remindAtKey]: value } };
    });
  }

  function refresh(): void {
    if (isDestroyed) return;
    const { due, upcoming, nextAt } = splitReminders(currentRows(), now());
    sender?.update(buildReminderNotificationPlan({ due, upcoming }, { isPublic: options.isPublic }));
    const dueIds = new Set(due.map(({ row }) => row.id));
    let hadFocus = false;
    for (const [id, card] of cards) {
      if (dueIds.has(id)) continue;
      hadFocus ||= card.element.contains(document.activeElement);
      card.element.remove();
      cards.delete(id);
    }
    const { action } = primary();
    if (due.length <= MAX_VISIBLE_REMINDERS) isExpanded = false;
    const isCollapsed = due.length > MAX_VISIBLE_REMINDERS && !isExpanded;
    due.forEach(({ row, at }, index) => {
      const card = cards.get(row.id) ?? createCard(row);
      card.row = row;
      card.title.textContent = shownText(row.title || "Untitled task");
      card.detail.textContent = reminderDetailText(row, at, now());
      card.postpone.textContent = action;
      card.element.hidden = isCollapsed;
      // Moving a card that is in its place would take the focus from it.
      if (list.children[index] !== card.element) list.insertBefore(card.element, list.children[index] ?? null);
    });
    summary.hidden = due.length <= MAX_VISIBLE_REMINDERS;
    count.textContent = `${due.length} reminders`;
    toggle.textContent = isExpanded ? "Hide" : "Show";
    toggle.setAttribute("aria-expanded", String(isExpanded));
    all.textContent = `${action} (all)`;
    element.hidden = due.length === 0;
    if (hadFocus) list.querySelector<HTMLElement>(".reminder-action--primary")?.focus();
    clearTimeout(timer);
    if (nextAt !== null) timer = setTimeout(refresh, Math.min(Math.max(0, nextAt - now()), LONGEST_WAIT_MS));
  }

  function createCard(row: TaskRow): ReminderCard {
    const { id } = row;
    const action = (label: string, onClick: () => void, more = "") =>
      createButton({
        label,
        small: true,
        onClick,
        attributes: { class: `kit-button kit-button--small reminder-action${more}` },
      });
    const put = (value: string) => void change(id, value, () => options.writeRemindAt(id, value));
    const title = buildElement("button", {
      type: "button",
      class: "reminder-title",
      onClick: () => options.openNote(id),
    });
    const detail = buildElement("span", { class: "reminder-detail" });
    const postpone = action("", () => put(postponed()), " reminder-action--primary");
    const more = action("▾", () => openPostponeMenu(), " reminder-action--primary reminder-action--more");
    more.setAttribute("aria-label", "More postpone options");
    more.setAttribute("aria-haspopup", "menu");
    const actions = buildElement(
      "div",
      { class: "reminder-actions" },
      action("Done", () => void complete(id)),
      action("Dismiss", () => put("")),
      buildElement("div", { class: "reminder-split" }, postpone, more),
    );
    const element = buildElement(
      "article",
      { class: "kit-raised reminder-card", "data-note-id": id },
      title,
      detail,
      actions,
    );
    const card = { element, title, detail, postpone, row };
    cards.set(id, card);

    function openPostponeMenu(): void {
      const presets = postponeMenuPresets(now()).map(({ label, detail: shortcut, at }) => ({
        label,
        shortcut,
        onSelect: () => put(new Date(at).toISOString()),
      }));
      openMenu({
        anchor: more,
        label: "Postpone until",
        align: "end",
        entries: [...presets, "separator", { label: "Pick a date…", onSelect: pickDate }],
      });
    }

    function pickDate(): void {
      const restoreFocus = rememberFocus();
      const close = () => {
        form.remove();
        actions.hidden = false;
        restoreFocus();
      };
      const read = () => {
        const value = fromLocalDateTimeInput(input.value);
        return value !== null && Date.parse(value) > now() ? value : null;
      };
      const input = buildElement("input", {
        type: "datetime-local",
        class: "kit-input reminder-picker-input",
        "aria-label": "Remind me at",
        min: toLocalDateTimeInput(now()),
        value: toLocalDateTimeInput(postponeTime("1h", now())),
        onInput: () => {
          set.disabled = read() === null;
        },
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
          onSubmit: (event) => {
            event.preventDefault();
            const value = read();
            if (value === null) return;
            close();
            put(value);
          },
        },
        input,
        set,
        action("Cancel", close),
      );
      actions.hidden = true;
      element.append(form);
      input.focus();
    }
    return card;
  }

  /** A task that can't be completed keeps its reminder. */
  async function complete(id: string): Promise<void> {
    const row = cards.get(id)?.row;
    if (!row) return;
    await change(id, "", async () => {
      await options.completeTask(row);
      await options.writeRemindAt(id, "");
    });
  }

  async function change(id: string, value: string, work: () => Promise<unknown>): Promise<void> {
    if (busy.has(id)) return;
    busy.add(id);
    const controls = () => cards.get(id)?.element.querySelectorAll<HTMLButtonElement>("button, input") ?? [];
    for (const control of controls()) control.disabled = true;
    try {
      await work();
      written.set(id, value);
    } catch (error) {
      const message = error instanceof Error && error.message ? error.message : "The reminder could not be updated.";
      options.showToast({ message });
    } finally {
      busy.delete(id);
      for (const control of controls()) control.disabled = false;
      refresh();
    }
  }

  const showAgain = () => {
    if (document.visibilityState === "visible") refresh();
  };
  document.addEventListener("visibilitychange", showAgain);
  window.addEventListener("focus", refresh);
  window.addEventListener("quimbel:settings-changed", refresh);
  const unsubscribe = options.subscribeTasks((next) => {
    rows = next;
    refresh();
  });
  return {
    element,
    refresh,
    destroy() {
      if (isDestroyed) return;
      isDestroyed = true;
      unsubscribe();
      sender?.update({ due: [], upcoming: [] });
      clearTimeout(timer);
      document.removeEventListener("visibilitychange", showAgain);
      window.removeEventListener("focus", refresh);
      window.removeEventListener("quimbel:settings-changed", refresh);
      element.remove();
    },
  };
}
