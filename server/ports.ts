import { randomBytes } from "node:crypto";

/** Time and chance, which a test decides. */
export interface World {
  /** In milliseconds. */
  now(): number;
  randomBytes(count: number): Uint8Array;
}

export const realWorld: World = { now: Date.now, randomBytes };

/** Unguessable text that may stand in addresses: six bits in each character. */
export function randomText(world: World, bytes: number): string {
  return Buffer.from(world.randomBytes(bytes)).toString("base64url");
}
