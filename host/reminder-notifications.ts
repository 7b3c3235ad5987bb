/*
 * Turns the reminder plan that the interface sends into system notifications. A plan comes in over
 * IPC, is checked and copied by `parsePlan`, and replaces the scheduler's last one through `sync`.
 * The scheduler holds a single timer for the earliest entry and remembers what it has shown, so
 * that a repeated plan shows nothing twice and a note that leaves the plan loses its notification.
 * `showReminderNotification` decides whether a reminder becomes visible at all.
 */
import { REMINDERS_SYNC_IPC } from "../shared/bridge/channels";
import type { ReminderNotificationPlan, UpcomingReminder } from "../shared/bridge/reminders";
import { isPlainObject } from "../shared/json/values";
import type { AppWindow, ChannelEvent, HostChannels, Notifier, SystemNotification } from "./platform/ports";

type Reminder = Pick<UpcomingReminder, "noteId" | "at" | "title" | "body">;

export interface ReminderNotificationScheduler {
  /** Takes the interface's plan in place of the last one. */
  sync(plan: Pick<ReminderNotificationPlan, "due" | "upcoming">): void;
  /** Shows what is due by now. */
  check(): void;
  dispose(): void;
}

const MAX_ENTRIES = 50;
const MAX_TEXT_LENGTH = 1000;
/** The longest wait that a timer takes. */
const MAX_TIMER_DELAY = 2_147_483_647;

/** Keeps the time of reminders, also while the window sleeps or is gone. */
export function createReminderNotificationScheduler({
  show,
  now = Date.now,
}: {
  readonly show: (reminder: Reminder) => SystemNotification | null;
  readonly now?: () => number;
}): ReminderNotificationScheduler {
  let upcoming: readonly Reminder[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  // By note id, with the time it was shown for: the same id at another time is shown again.
  const shown = new Map<string, { readonly at: number; readonly notification: SystemNotification }>();

  // Shows what is due, then sets the timer for the earliest of the rest. It can be called at any
  // time, since it reads the clock afresh and replaces the timer.
  function check(): void {
    const time = now();
    const due = upcoming.filter(({ at }) => at <= time);
    // Due entries leave the plan before they are shown, so each is offered once, even if `show`
    // returns null.
    upcoming = upcoming.filter(({ at }) => at > time);
    for (const reminder of due) {
      const notification = show(reminder);
      if (notification) shown.set(reminder.noteId, { at: reminder.at, notification });
    }
    clearTimeout(timer);
    if (upcoming.length === 0) return;
    const next = Math.min(...upcoming.map(({ at }) => at));
    // Node fires a timer with a longer delay almost at once, so a long wait is split up. A
    // reminder 90,000,000,000 ms away takes 41 full waits and a shorter one; after each, `check`
    // finds nothing due and sets the next.
    timer = setTimeout(check, Math.min(Math.max(next - time, 0), MAX_TIMER_DELAY));
  }

  return {
    sync(plan) {
      // A note in either list keeps its notification: one that has come due moves from `upcoming`
      // to `due` and must not be closed for that.
      const known = new Set([...plan.due, ...plan.upcoming.map(({ noteId }) => noteId)]);
      for (const [noteId, { notification }] of shown) {
        if (known.has(noteId)) continue;
        notification.close();
        shown.delete(noteId);
      }
      // After a sleep the interface may notice first that a time has come, and lists it no longer.
      const missed = upcoming.filter(({ noteId, at }) => at <= now() && plan.due.includes(noteId));
      // It may also still list what was shown a moment ago.
      upcoming = [...missed, ...plan.upcoming.filter(({ noteId, at }) => shown.get(noteId)?.at !== at)];
      // Shows entries whose time has already passed, and swaps the old plan's timer for one that
      // fits the new plan.
      check();
    },
    check,
    dispose() {
      clearTimeout(timer);
      upcoming = [];
      for (const { notification } of shown.values()) notification.close();
      shown.clear();
    },
  };
}

export interface ReminderIpcOptions {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly scheduler: Pick<ReminderNotificationScheduler, "sync">;
}

export function registerReminderIpc({ channels, isTrustedSender, scheduler }: ReminderIpcOptions): void {
  // Clears an earlier registration, so that registering again replaces the handler.
  channels.removeHandler(REMINDERS_SYNC_IPC);
  channels.handle(REMINDERS_SYNC_IPC, async (event, ...args) => {
    if (!isTrustedSender(event)) throw new Error("Untrusted reminder request.");
    if (args.length !== 1) throw new TypeError("Unexpected reminder arguments.");
    // `parsePlan` throws before `sync` is reached, so a refused plan leaves the current one
    // running.
    scheduler.sync(parsePlan(args[0]));
  });
}

function parsePlan(value: unknown): Pick<ReminderNotificationPlan, "due" | "upcoming"> {
  // Anything but a plain object becomes an empty one, whose missing lists then fail the check
  // below.
  const { due, upcoming } = isPlainObject(value) ? value : {};
  const isValid = Array.isArray(upcoming) && upcoming.length <= MAX_ENTRIES && Array.isArray(due);
  if (!isValid || !due.every((id) => typeof id === "string")) throw new TypeError("Invalid reminder plan.");
  return { due: [...due], upcoming: upcoming.map(parseEntry) };
}

function parseEntry(value: unknown): Reminder {
  const { noteId, at, title, body } = isPlainObject(value) ? value : {};
  // NaN and infinite times are refused because they would spoil the comparisons with the clock and
  // the minimum that sets the timer.
  if (typeof noteId !== "string" || noteId === "" || typeof at !== "number" || !Number.isFinite(at)) {
    throw new TypeError("Invalid reminder entry.");
  }
  // Texts are mended where ids and times are refused: a wrong type gives an empty text, a long one
  // is cut.
  const text = (part: unknown) => (typeof part === "string" ? part.slice(0, MAX_TEXT_LENGTH) : "");
  return { noteId, at, title: text(title), body: text(body) };
}

/** Nothing while somebody looks at the window, which shows its reminders itself. */
export function showReminderNotification(
  { title, body }: Reminder,
  ports: {
    readonly notifier: Notifier;
    readonly mainWindow: Pick<AppWindow, "isFocused"> | null;
    readonly showMainWindow: () => void;
  },
): SystemNotification | null {
  const { notifier, mainWindow, showMainWindow } = ports;
  // Null tells the scheduler that nothing was shown, so it keeps no record to close later. Without
  // a main window the notification is shown.
  if (!notifier.isSupported() || mainWindow?.isFocused()) return null;
  return notifier.show({ title, body, onClick: showMainWindow });
}
