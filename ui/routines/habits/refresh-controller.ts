import { habitTimeZone, habitToday, isHabitRecentStale, systemTimeZone } from "../../records/routines/habit-today";
import type { NoteMeta } from "../../vault/index/records";

export interface HabitRefreshOptions {
  /** It is another day for one of the habits. */
  readonly onChange: () => void;
  /** Works out the habits' recent days anew. */
  readonly refresh: () => Promise<unknown>;
  readonly now?: () => number;
}

const HOUR_MS = 3_600_000;
/** Timers stand still while the machine sleeps, and a window that keeps the focus hears nothing of that. */
const LONGEST_WAIT_MS = 60_000;
const AFTER_MIDNIGHT_MS = 1000;

/** Keeps habits on the present day, in whichever time zones theirs begin. */
export class HabitRefreshController {
  private readonly listening = new AbortController();
  private readonly now: () => number;
  private habits: readonly NoteMeta[] = [];
  private days = "";
  private timer: ReturnType<typeof setTimeout> | undefined;
  private running: Promise<void> | null = null;

  constructor(private readonly options: HabitRefreshOptions) {
    this.now = options.now ?? Date.now;
    const { signal } = this.listening;
    // A window that was asleep over midnight has missed it.
    const wake = () => document.visibilityState === "visible" && void this.refresh();
    document.addEventListener("visibilitychange", wake, { signal });
    window.addEventListener("focus", wake, { signal });
  }

  update(habits: readonly NoteMeta[]): void {
    this.habits = habits;
    this.days = this.dayKey();
    this.wait();
    if (this.isStale()) void this.refresh();
  }

  refresh(): Promise<void> {
    if (this.listening.signal.aborted) return Promise.resolve();
    this.running ??= this.run().finally(() => {
      this.running = null;
    });
    return this.running;
  }

  destroy(): void {
    this.listening.abort();
    clearTimeout(this.timer);
  }

  private async run(): Promise<void> {
    // What fails is tried again with the next look.
    if (this.isStale()) await this.options.refresh().catch(() => {});
    if (this.listening.signal.aborted) return;
    const days = this.dayKey();
    const isAnotherDay = days !== this.days;
    this.days = days;
    if (isAnotherDay) this.options.onChange();
    this.wait();
  }

  private isStale(): boolean {
    const now = this.now();
    return this.habits.some((habit) => isHabitRecentStale(habit, now));
  }

  private zones(): readonly string[] {
    return [...new Set([...this.habits.map(habitTimeZone), systemTimeZone()])].sort();
  }

  private dayKey(): string {
    const now = this.now();
    return this.zones()
      .map((zone) => `${zone}:${habitToday(zone, now)}`)
      .join("|");
  }

  private wait(): void {
    clearTimeout(this.timer);
    if (this.listening.signal.aborted) return;
    const now = this.now();
    const next = Math.min(...this.zones().map((zone) => timeToNextDay(zone, now)));
    this.timer = setTimeout(() => void this.refresh(), Math.min(next, LONGEST_WAIT_MS));
  }
}

/** Days have 23 or 25 hours when clocks change, so the calendar is asked when the next one begins. */
function timeToNextDay(zone: string, now: number): number {
  const today = habitToday(zone, now);
  let [before, after] = [0, 48 * HOUR_MS];
  while (after - before > 500) {
    const middle = (before + after) / 2;
    if (habitToday(zone, now + middle) === today) before = middle;
    else after = middle;
  }
  return after + AFTER_MIDNIGHT_MS;
}
