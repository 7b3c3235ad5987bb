/*
 * Turns the split reminders into the plan a notifier receives, and sends plans without overlap. A
 * caller builds a plan from the due and upcoming lists, then passes it to a sender's update, which
 * compares it as JSON text with the last one delivered or waiting. The notifier itself is kept in
 * one module-wide slot that is null while nobody has registered.
 */
import type { ReminderNotificationPlan } from "../../../shared/bridge/reminders";
import { Slot } from "../../../shared/slot";
import { type Reminder, reminderAlarmKey, reminderNotificationBody } from "./reminders";

/** What shows notifications of the system while the window is elsewhere. */
export interface ReminderNotifier {
  sync(plan: ReminderNotificationPlan): Promise<void>;
}

const registered = new Slot<ReminderNotifier>();

export function registerReminderNotifier(notifier: ReminderNotifier): () => void {
  return registered.put(notifier);
}

export function getReminderNotifier(): ReminderNotifier | null {
  return registered.current;
}

/**
 * The cut keeps the first entries, so upcoming has to arrive soonest first, as splitReminders
 * gives it.
 */
const MAX_UPCOMING = 50;

/** Nothing of a private task reaches the notifications of the system. */
export function buildReminderNotificationPlan(
  { due, upcoming }: { readonly due: readonly Reminder[]; readonly upcoming: readonly Reminder[] },
  { isPublic = () => false }: { readonly isPublic?: (noteId: string) => boolean } = {},
): ReminderNotificationPlan {
  return {
    due: due.map(({ row }) => row.id),
    upcoming: upcoming.slice(0, MAX_UPCOMING).map(({ row, at }) => ({
      noteId: row.id,
      at,
      alarm: row.custom?.[reminderAlarmKey] === true,
      ...(isPublic(row.id)
        ? { title: row.title || "Untitled task", body: reminderNotificationBody(row) }
        : { title: "Task reminder", body: "Open Quimbel to see it" }),
    })),
  };
}

/** Delivers plans one at a time, and of those that wait only the last. */
export function createReminderPlanSender(
  notifier: ReminderNotifier,
  { onError }: { readonly onError: (error: unknown) => void },
): { update(plan: ReminderNotificationPlan): void } {
  let delivered: string | null = null;
  let waiting: { readonly plan: ReminderNotificationPlan; readonly signature: string } | null = null;
  let isSending = false;

  async function deliver(): Promise<void> {
    isSending = true;
    while (waiting) {
      const { plan, signature } = waiting;
      // Emptied before the await, so that an update during the sync can leave a newer plan for the
      // next round.
      waiting = null;
      try {
        await notifier.sync(plan);
        delivered = signature;
      } catch (error) {
        // After a failure the same plan counts as new, so the next update with it tries again.
        delivered = null;
        onError(error);
      }
    }
    isSending = false;
  }

  return {
    update(plan) {
      const signature = JSON.stringify(plan);
      // While a sync runs with nothing waiting, even a plan equal to the delivered one is queued:
      // with A delivered and B on its way, a return to A has to follow B.
      if (signature === (waiting ? waiting.signature : delivered) && (waiting || !isSending)) return;
      waiting = { plan, signature };
      if (!isSending) void deliver();
    },
  };
}
