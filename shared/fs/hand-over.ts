import { copyInSlices } from "../slices";
import type { VaultWriteOptions } from "./types";

const LONG_BYTES = 4 * 1024 * 1024;

/** Whether so many bytes hold up the window where they are worked on in one go. */
export function isLong({ length }: Pick<Uint8Array, "length">): boolean {
  return length > LONG_BYTES;
}

/**
 * What to give a storage for bytes that are still needed afterwards. It copies them in one go, and the window waits for
 * that: of long ones it gets a copy, and takes the memory behind it. Good for one write.
 */
export async function toHandOver(
  bytes: Uint8Array,
): Promise<readonly [Uint8Array, Required<Pick<VaultWriteOptions, "handOver">>]> {
  return isLong(bytes) ? [await copyInSlices(bytes), { handOver: true }] : [bytes, { handOver: false }];
}
