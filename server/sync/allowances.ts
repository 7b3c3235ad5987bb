import type { World } from "../ports";

/** How much somebody may do at once, and how fast that comes back. */
export interface Allowance {
  readonly most: number;
  readonly perSecond: number;
}

const MAX_KEYS = 100_000;

/** Bounds what one may ask of everybody else's devices. */
export class Allowances {
  /** What is left for each key, and since when. Whoever took something last is at the end. */
  private readonly left = new Map<string, { readonly count: number; readonly at: number }>();

  constructor(
    private readonly allowance: Allowance,
    private readonly world: World,
  ) {}

  /** Takes one. Gives how many milliseconds to wait when there is none left, else 0. */
  take(key: string): number {
    const { most, perSecond } = this.allowance;
    const now = this.world.now();
    const before = this.left.get(key) ?? { count: most, at: now };
    const count = Math.min(most, before.count + (Math.max(0, now - before.at) / 1000) * perSecond);
    if (count < 1) return Math.ceil(((1 - count) / perSecond) * 1000);
    this.left.delete(key);
    this.left.set(key, { count: count - 1, at: now });
    if (this.left.size > MAX_KEYS) this.left.delete(this.left.keys().next().value ?? "");
    return 0;
  }
}
