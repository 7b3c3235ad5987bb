import { calendarDayNumber } from "../../shared/day-keys";

/** Timers stand still while the machine sleeps, and a window that stays in front hears nothing of that. */
const LOOK_AGAIN_MS = 60_000;

/** Calls soon after another day has begun here. The answer ends that. */
export function whenDayChanges(listener: () => void): () => void {
  let day = calendarDayNumber(new Date());
  const clock = setInterval(() => {
    const today = calendarDayNumber(new Date());
    if (today === day) return;
    day = today;
    listener();
  }, LOOK_AGAIN_MS);
  return () => clearInterval(clock);
}
