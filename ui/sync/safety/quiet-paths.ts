/*
 * Gathers changed paths and hands over those that have rested, together in one call. look() notes
 * the first and last change of a path and sets the one timer. When that fires, wake() passes on
 * the paths that are due and sets the timer again for the earliest of the others. takeAll() and
 * dispose() forget the paths and stop the timer, so onQuiet hears no more of them.
 */
import { SETTLE_MAX_MS, SETTLE_MIN_MS } from "../../records/sync/constants";

export interface QuietPathsOptions {
  /** Gets the paths that have rested, all at once. */
  readonly onQuiet: (paths: readonly string[]) => void;
  now(): number;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
  readonly minMs?: number;
  readonly maxMs?: number;
}

/** Waits until nobody changes a file any more, but never long: somebody may type without a pause. */
export class QuietPaths {
  private readonly changes = new Map<string, { readonly first: number; readonly last: number }>();
  private timer: { readonly handle: unknown; readonly due: number } | null = null;

  constructor(private readonly options: QuietPathsOptions) {}

  get size(): number {
    return this.changes.size;
  }

  has(path: string): boolean {
    return this.changes.has(path);
  }

  look(paths: readonly string[]): void {
    const now = this.options.now();
    // The first time survives later changes, or the longest wait would begin anew with each of
    // them.
    for (const path of paths) this.changes.set(path, { first: this.changes.get(path)?.first ?? now, last: now });
    // A timer that is set is never put off by a change: wake() works out afresh what is due.
    if (paths.length > 0) this.wakeAt(Math.min(now + this.minMs, this.timer?.due ?? Number.POSITIVE_INFINITY));
  }

  /** Takes the paths without waiting, as before a window closes. */
  takeAll(): string[] {
    const paths = [...this.changes.keys()];
    this.dispose();
    return paths;
  }

  dispose(): void {
    this.changes.clear();
    this.stopTimer();
  }

  private get minMs(): number {
    return this.options.minMs ?? SETTLE_MIN_MS;
  }

  private dueOf({ first, last }: { readonly first: number; readonly last: number }): number {
    // With minMs 2 and maxMs 10, a path first changed at 0 and last at 9 is due at 10, not at 11.
    return Math.min(last + this.minMs, first + (this.options.maxMs ?? SETTLE_MAX_MS));
  }

  private wakeAt(due: number): void {
    if (this.timer?.due === due) return;
    this.stopTimer();
    const work = () => {
      this.timer = null;
      this.wake();
    };
    const ms = Math.max(0, due - this.options.now());
    this.timer = { handle: (this.options.setTimer ?? setTimeout)(work, ms), due };
  }

  private wake(): void {
    const now = this.options.now();
    const quiet: string[] = [];
    let next = Number.POSITIVE_INFINITY;
    for (const [path, change] of this.changes) {
      const due = this.dueOf(change);
      if (due <= now) quiet.push(path);
      else next = Math.min(next, due);
    }
    // Removed before onQuiet runs, so that a path looked at in there starts a new wait.
    for (const path of quiet) this.changes.delete(path);
    if (next < Number.POSITIVE_INFINITY) this.wakeAt(next);
    if (quiet.length > 0) this.options.onQuiet(quiet);
  }

  private stopTimer(): void {
    const { clearTimer } = this.options;
    if (this.timer && clearTimer) clearTimer(this.timer.handle);
    else if (this.timer) clearTimeout(this.timer.handle as ReturnType<typeof setTimeout>);
    this.timer = null;
  }
}
