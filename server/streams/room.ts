import type { World } from "../ports";
import type { StreamRecords } from "../records/stream-records";
import type { RoomFor } from "./revision-rules";

const GIB = 1024 ** 3;
const SECOND = 1000;

/** What an account may hold, all its vaults and shares together. */
const ACCOUNT_BYTES = 20 * GIB;
/** Beyond that, for moves and deletions. */
const SPARE_BYTES = GIB;
/** Left free on the disk: some for moves, deletions and whoever signs in, and the rest for other programs. */
const DISK_RESERVE = GIB;
const LAST_RESERVE = GIB / 4;

export interface RoomOptions {
  readonly records: StreamRecords;
  readonly world: World;
  /** What is free on the disk of the records and blobs. */
  freeBytes(): number;
}

export function createRoom({ records, world, freeBytes }: RoomOptions): RoomFor {
  let free = 0;
  let lookedAt = Number.NEGATIVE_INFINITY;
  return (stream, bytes) => {
    if (Math.abs(world.now() - lookedAt) >= SECOND) {
      free = freeBytes();
      lookedAt = world.now();
    }
    const used = records.usedBytes(stream) + bytes;
    if (used > ACCOUNT_BYTES + SPARE_BYTES || free - bytes < LAST_RESERVE) return "none";
    return used > ACCOUNT_BYTES || free - bytes < DISK_RESERVE ? "little" : "enough";
  };
}
