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

/**
 * Where accounts were signed in lately. Tries count there by themselves, or strangers who guess could keep somebody out
 * of an account for ever. Devices renew their sessions each hour, so that nothing of it has to be stored.
 */
export class KnownPlaces {
  private readonly places = new Set<string>();

  has(userId: string, from: string): boolean {
    return this.places.has(`${userId} ${from}`);
  }

  add(userId: string, from: string): void {
    const place = `${userId} ${from}`;
    this.places.delete(place);
    this.places.add(place);
    if (this.places.size > MAX_KEYS) this.places.delete(this.places.keys().next().value ?? "");
  }
}
