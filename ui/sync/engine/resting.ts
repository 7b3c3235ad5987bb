/** By then, it is more than a new file whose note is yet to be saved. */
export const UNDECIDED_TRIES = 3;

/** What this device's own storage refused a moment ago, and is left alone for a while. */
export class Resting {
  private readonly until = new Map<string, { readonly time: number; readonly ms: number; readonly failures: number }>();

  constructor(
    private readonly now: () => number,
    private readonly wakeIn: (ms: number) => void,
  ) {}

  has(key: string): boolean {
    const rest = this.until.get(key);
    const left = rest ? rest.time - this.now() : 0;
    // More than there was: the clock was set back.
    return rest !== undefined && left > 0 && left <= rest.ms;
  }

  /** Gives how often in a row that has happened, and how long it rests now. */
  add(key: string): { readonly failures: number; readonly ms: number } {
    const failures = (this.until.get(key)?.failures ?? 0) + 1;
    const ms = REST_MS * failures;
    this.until.set(key, { time: this.now() + ms, ms, failures });
    this.wakeIn(ms);
    return { failures, ms };
  }

  /** What was refused so many times in a row, or more often. */
  refused(times: number): readonly string[] {
    return [...this.until].flatMap(([key, { failures }]) => (failures >= times ? key : []));
  }

  /** Something is new since then, and it is tried again at once. How often it was refused still counts. */
  end(key: string): void {
    const rest = this.until.get(key);
    if (!rest) return;
    this.until.set(key, { ...rest, time: this.now() });
    this.wakeIn(0);
  }

  /** It worked after all. */
  delete(key: string): void {
    this.until.delete(key);
  }
}

const REST_MS = 5000;
