import { localDateKey } from "../../routines/records/completion-inputs";
import type { NoteMeta } from "../../vault/index/records";
import type { NavBadge } from "./nav-badge";

/** The open tasks that are due today or were before, with those that are late said apart. */
export function deriveTaskBadge(tasks: readonly Pick<NoteMeta, "status" | "due">[], today: string): NavBadge | null {
  const due = tasks.filter(({ status, due: day }) => {
    return status !== "done" && status !== "cancelled" && typeof day === "string" && day.slice(0, 10) <= today;
  });
  if (due.length === 0) return null;
  const overdue = due.filter(({ due: day }) => day!.slice(0, 10) < today).length;
  const parts = [due.length > overdue && `${due.length - overdue} due today`, overdue > 0 && `${overdue} overdue`];
  return { count: due.length, tone: overdue > 0 ? "attention" : "neutral", label: parts.filter(Boolean).join(", ") };
}

export interface NavigationStatusPorts {
  setBadge(pageId: string, badge: NavBadge | null): void;
  watchTasks(listener: (tasks: readonly NoteMeta[]) => void): () => void;
}

const AFTER_MIDNIGHT_MS = 1000;

/** Keeps the numbers on the sidebar's icons true, also past midnight. The answer takes them away. */
export function showNavigationStatus({ setBadge, watchTasks }: NavigationStatusPorts): () => void {
  let tasks: readonly NoteMeta[] = [];
  let shown: string | null = null;
  let midnight: ReturnType<typeof setTimeout> | undefined;
  const show = () => {
    const badge = deriveTaskBadge(tasks, localDateKey(Date.now()));
    const signature = JSON.stringify(badge);
    if (signature === shown) return;
    shown = signature;
    setBadge("tasks", badge);
  };
  const waitForMidnight = () => {
    const now = new Date();
    const next = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1).getTime();
    midnight = setTimeout(
      () => {
        show();
        waitForMidnight();
      },
      next - now.getTime() + AFTER_MIDNIGHT_MS,
    );
  };
  // A window that was asleep over midnight has missed it.
  const showAgain = () => document.visibilityState === "visible" && show();
  document.addEventListener("visibilitychange", showAgain);
  const stop = watchTasks((next) => {
    tasks = next;
    show();
  });
  waitForMidnight();
  return () => {
    stop();
    clearTimeout(midnight);
    document.removeEventListener("visibilitychange", showAgain);
    setBadge("tasks", null);
  };
}
