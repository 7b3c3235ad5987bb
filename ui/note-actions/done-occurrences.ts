import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";
import type { DoneTaskOccurrence } from "../vault/data-layer/operations/tasks";

/** Nobody ticks two tasks by hand within this time: they were done by one act, and are taken back by one. */
const ONE_ACT_MS = 300;

const dayFormat = new Intl.DateTimeFormat("en-GB", {
  weekday: "long",
  day: "numeric",
  month: "long",
  timeZone: "UTC",
});

let together: readonly DoneTaskOccurrence[] = [];
let lastAt = Number.NEGATIVE_INFINITY;
let dismiss = () => {};

/** A repeating task is open again at once, on another day: without the way back, a wrong tick would stay. */
export function tellOfDoneOccurrence(done: DoneTaskOccurrence): void {
  // What the assistant did is undone where it tells of it.
  if (/^ai(-|$)/.test(done.source)) return;
  const now = performance.now();
  const isSameAct = now - lastAt < ONE_ACT_MS;
  lastAt = now;
  together = isSameAct ? [...together, done] : [done];
  if (isSameAct) dismiss();
  const all = together;
  dismiss = showToast({
    message: describeDoneOccurrences(all),
    action: { label: "Undo", onClick: () => void undoOccurrences(all) },
    duration: 10_000,
  });
}

export function describeDoneOccurrences(all: readonly DoneTaskOccurrence[]): string {
  const [{ nextDue } = { nextDue: null }] = all;
  if (all.length > 1) return `${all.length} repeating tasks are done for this time.`;
  if (nextDue === null) return `${nameOf(all[0])} is done for the last time.`;
  return `${nameOf(all[0])} is done. It comes back on ${dayFormat.format(new Date(`${nextDue}T12:00Z`))}.`;
}

/** Says of each one that can't be reopened why. */
export async function undoOccurrences(all: readonly DoneTaskOccurrence[]): Promise<void> {
  for (const done of all) {
    try {
      await done.undo();
    } catch (error) {
      showToast({ message: `${nameOf(done)} could not be reopened: ${messageOf(error)}` });
    }
  }
}

const nameOf = (done: DoneTaskOccurrence | undefined) => `“${done?.title || "Untitled task"}”`;
