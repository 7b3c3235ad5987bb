import { randomFillSync } from "node:crypto";

/** Time and chance, which a test decides. */
export interface World {
  /** In milliseconds. */
  now(): number;
  randomBytes(count: number): Uint8Array;
}

/** Chance comes by the kilobyte: asking the system for a few bytes takes longer than storing a revision. */
const POOL_BYTES = 8192;

export function createRealWorld(): World {
  const pool = Buffer.allocUnsafe(POOL_BYTES);
  let used = POOL_BYTES;
  return {
    now: Date.now,
    randomBytes: (count) => {
      if (used + count > POOL_BYTES) {
        randomFillSync(pool);
        used = 0;
      }
      // A copy, and nothing of it stays here.
      const bytes = Uint8Array.prototype.slice.call(pool, used, used + count);
      pool.fill(0, used, used + count);
      used += count;
      return bytes;
    },
  };
}

/** Unguessable text that may stand in addresses: six bits in each character. */
export function randomText(world: World, bytes: number): string {
  return Buffer.from(world.randomBytes(bytes)).toString("base64url");
}
