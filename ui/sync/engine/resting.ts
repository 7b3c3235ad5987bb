/** What this device's own storage refused a moment ago, and is left alone for a while. */
export class Resting {
  private readonly until = new Map<string, { readonly time: number; readonly failures: number }>();

  constructor(
    private readonly now: () => number,
    private readonly wakeIn: (ms: number) => void,
  ) {}

  has(key: string): boolean {
    const rest = this.until.get(key);
    return rest !== undefined && rest.time > this.now();
  }

  /** Gives how often in a row that has happened, and how long it rests now. */
  add(key: string): { readonly failures: number; readonly ms: number } {
    const failures = (this.until.get(key)?.failures ?? 0) + 1;
    const ms = REST_MS * failures;
    this.until.set(key, { time: this.now() + ms, failures });
    this.wakeIn(ms);
    return { failures, ms };
  }

  /** It worked after all. */
  delete(key: string): void {
    this.until.delete(key);
  }
}

const REST_MS = 5000;
