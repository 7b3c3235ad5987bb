import { CallError } from "../call-error";
import type { World } from "../ports";

export interface TryLimit {
  readonly most: number;
  readonly withinMs: number;
}

const MAX_KEYS = 100_000;

/** Counts what may only be tried so often: passwords, codes, e-mails. */
export class Tries {
  private readonly times = new Map<string, readonly number[]>();

  constructor(
    private readonly limit: TryLimit,
    private readonly world: World,
  ) {}

  /** Counts one more, unless there were too many. */
  take(key: string): boolean {
    if (this.recent(key).length >= this.limit.most) return false;
    this.count(key);
    return true;
  }

  /** Refuses when there were too many. */
  check(key: string): void {
    const recent = this.recent(key);
    if (recent.length < this.limit.most) return;
    const wait = recent[0]! + this.limit.withinMs - this.world.now();
    throw new CallError("rate_limited", "That was tried too often. Please wait a little.", Math.max(1, wait));
  }

  count(key: string): void {
    const recent = this.recent(key);
    this.times.delete(key);
    this.times.set(key, [...recent, this.world.now()].slice(-this.limit.most));
    // Who comes from very many places makes us forget the oldest of them, and takes no more memory.
    if (this.times.size > MAX_KEYS) this.times.delete(this.times.keys().next().value ?? "");
  }

  private recent(key: string): readonly number[] {
    const now = this.world.now();
    // After the clock was set back, nobody waits for what it said before.
    return (this.times.get(key) ?? []).filter((time) => time > now - this.limit.withinMs && time <= now);
  }
}
