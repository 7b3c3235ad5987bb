import { compareNames } from "../../../shared/name-order";
import { readFlashcardDueTime } from "../../records/routines/flashcard-schedule";
import { type TaskState, taskState } from "../../records/routines/task-state";
import type { PageId } from "../../records/workspace/core-pages";
import { HabitViewModel, isHabitOpenToday } from "../../routines/habits/view-model";
import { normalizeSearchDateContext } from "../../search/dates/context";
import type { NoteMeta } from "../../vault/index/records";
import type { NavBadge } from "./nav-badge";

/** The open tasks that are due today or were before, with those that are late said apart. */
export function deriveTaskBadge(tasks: readonly Pick<NoteMeta, "status" | "due">[], now: number): NavBadge | null {
  const context = normalizeSearchDateContext({ now });
  const states = tasks.map((task) => taskState(task, context));
  const count = (sought: TaskState) => states.filter((state) => state === sought).length;
  const [due, overdue] = [count("due"), count("late")];
  if (due + overdue === 0) return null;
  const parts = [due > 0 && `${due} due today`, overdue > 0 && `${overdue} overdue`];
  return { count: due + overdue, tone: overdue > 0 ? "attention" : "neutral", label: parts.filter(Boolean).join(", ") };
}

/** The names that a tooltip lists. */
const MAX_NAMES = 12;

/** The habits that are still to do today. */
export function deriveHabitBadge(habits: readonly NoteMeta[], now: number): NavBadge | null {
  const open = habits.map((habit) => new HabitViewModel(habit, { now, weeks: 1 })).filter(isHabitOpenToday);
  const count = open.length;
  if (count === 0) return null;
  const names = open.map(({ title }) => title).sort(compareNames);
  return { count, tone: "neutral", label: `${count} still to do today`, items: names.slice(0, MAX_NAMES) };
}

/** The cards that are to be asked now. Locked ones can't be. */
export function deriveFlashcardBadge(cards: readonly NoteMeta[], now: number): NavBadge | null {
  const count = cards.filter((card) => !card.locked && (readFlashcardDueTime(card) ?? now) <= now).length;
  return count === 0 ? null : { count, tone: "neutral", label: `${count} due now` };
}

export interface NavigationStatusPorts {
  setBadge(pageId: PageId, badge: NavBadge | null): void;
  /** Hands over all notes of a type, now and after each change. */
  watchNotes(type: string, listener: (notes: readonly NoteMeta[]) => void): () => void;
}

/** The pages with a number, the notes it counts, and how. */
const BADGES: readonly (readonly [
  pageId: PageId,
  type: string,
  derive: (notes: readonly NoteMeta[], now: number) => NavBadge | null,
])[] = [
  ["tasks", "task", deriveTaskBadge],
  ["habits", "habit", deriveHabitBadge],
  ["flashcards", "flashcard", deriveFlashcardBadge],
];

/** Cards fall due at any minute, and habits of other time zones begin their day at any hour. */
const LOOK_AGAIN_MS = 60_000;

/** Keeps the numbers on the sidebar's icons true, also past midnight. The answer takes them away. */
export function showNavigationStatus({ setBadge, watchNotes }: NavigationStatusPorts): () => void {
  const counts = BADGES.map(([pageId, type, derive]) => {
    let notes: readonly NoteMeta[] = [];
    let shown: string | null = null;
    const show = () => {
      const badge = derive(notes, Date.now());
      const signature = JSON.stringify(badge);
      if (signature === shown) return;
      shown = signature;
      setBadge(pageId, badge);
    };
    const stop = watchNotes(type, (next) => {
      notes = next;
      show();
    });
    return { pageId, show, stop };
  });
  const showAll = () => {
    if (document.visibilityState === "visible") for (const { show } of counts) show();
  };
  // A window that was asleep over midnight has missed it.
  document.addEventListener("visibilitychange", showAll);
  const timer = setInterval(showAll, LOOK_AGAIN_MS);
  return () => {
    clearInterval(timer);
    document.removeEventListener("visibilitychange", showAll);
    for (const { pageId, stop } of counts) {
      stop();
      setBadge(pageId, null);
    }
  };
}
