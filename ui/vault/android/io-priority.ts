import { metrics } from "../fs/metrics";

/** Work that nobody waits for. Every negative priority is background work. */
export const IO_PRIORITY_BACKGROUND = -10;
export const IO_PRIORITY_DEFAULT = 0;
/** What somebody looks at until it is there. */
export const IO_PRIORITY_FOREGROUND = 10;

/** How long a person's work is waited for before background work goes on. */
export const BACKGROUND_ADMISSION_GRACE_MS = 50;
/** A waiting call gains one point of priority in this time. */
const AGEING_MS = 250;
const MAX_AGEING = 20;

interface Waiter {
  readonly resolve: (release: () => void) => void;
  readonly priority: number;
  readonly queuedAt: number;
}

/** Lets a few calls run at once, the more urgent ones first, and at most one of background work among them. */
export class IoPrioritySemaphore {
  private active = 0;
  private activeBackground = 0;
  /** When a call that somebody waited for ended last. */
  private lastUrgentAt = Number.NEGATIVE_INFINITY;
  private graceTimer: ReturnType<typeof setTimeout> | null = null;
  /** In the order in which they came. */
  private readonly waiters: Waiter[] = [];

  constructor(private readonly limit: number) {}

  /** Resolves once the call may run, with what must be called when it has ended. */
  acquire(priority = IO_PRIORITY_DEFAULT): Promise<() => void> {
    const isOvertaking = this.waiters.every((waiter) => waiter.priority < priority);
    if (this.active < this.limit && this.mayRun(priority) && isOvertaking) return Promise.resolve(this.admit(priority));
    if (!this.mayRun(priority)) metrics.counter("fs.saf_background_single_permit_deferrals").inc();
    return new Promise((resolve) => this.waiters.push({ resolve, priority, queuedAt: Date.now() }));
  }

  private mayRun(priority: number): boolean {
    return priority >= 0 || this.activeBackground === 0;
  }

  private admit(priority: number): () => void {
    this.active += 1;
    if (priority < 0) this.activeBackground += 1;
    let isReleased = false;
    return () => {
      if (isReleased) return;
      isReleased = true;
      this.active -= 1;
      if (priority < 0) this.activeBackground -= 1;
      else this.lastUrgentAt = Date.now();
      this.goOn();
    };
  }

  private goOn(): void {
    const onlyBackground = this.waiters.length > 0 && this.waiters.every(({ priority }) => priority < 0);
    // What a person does comes in several calls, one after the other. Between its own, background work never waits: it
    // reads every note when a vault is opened first.
    const isPersonBusy = Date.now() - this.lastUrgentAt < BACKGROUND_ADMISSION_GRACE_MS;
    if (!onlyBackground || this.activeBackground > 0 || !isPersonBusy) {
      this.drain();
      return;
    }
    metrics.counter("fs.saf_background_admission_grace").inc();
    this.graceTimer ??= setTimeout(() => {
      this.graceTimer = null;
      this.drain();
    }, BACKGROUND_ADMISSION_GRACE_MS);
  }

  private drain(): void {
    while (this.active < this.limit) {
      const next = this.nextWaiter();
      if (!next) return;
      this.waiters.splice(this.waiters.indexOf(next), 1);
      next.resolve(this.admit(next.priority));
    }
  }

  private nextWaiter(): Waiter | null {
    const now = Date.now();
    let best: Waiter | null = null;
    let bestScore = Number.NEGATIVE_INFINITY;
    for (const waiter of this.waiters) {
      const score = scoreOf(waiter, now);
      if (!this.mayRun(waiter.priority) || score <= bestScore) continue;
      best = waiter;
      bestScore = score;
    }
    return best;
  }
}

/** Who waits gains on the others, but background work never on a person's. */
function scoreOf({ priority, queuedAt }: Waiter, now: number): number {
  const highest = priority < 0 ? Math.max(0, -priority - 1) : MAX_AGEING;
  return priority + Math.min(highest, Math.floor((now - queuedAt) / AGEING_MS));
}
