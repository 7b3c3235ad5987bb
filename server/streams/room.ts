import type { World } from "../ports";
import type { StreamRecords } from "../records/stream-records";
import type { RoomFor, StoragePlace } from "./revision-rules";

const GIB = 1024 ** 3;
const SECOND = 1000;

/** What an account may hold, all its vaults and shares together. */
const ACCOUNT_BYTES = 20 * GIB;
/** Beyond that, for moves and deletions. */
const SPARE_BYTES = GIB;
/** Left free on the disk for other programs, and some of it for moves and deletions. */
const DISK_RESERVE = GIB;
const SPARE_DISK_BYTES = (3 * GIB) / 4;
const MAX_LOOKS = 10_000;

export interface RoomOptions {
  readonly records: StreamRecords;
  readonly world: World;
  /** What is free on the disk. */
  freeBytes(place: StoragePlace): number;
}

export function createRoom({ records, world, freeBytes }: RoomOptions): RoomFor {
  /** What was left for each stream at the last look, but for what was asked for since. */
  const looks = new Map<number, { readonly at: number; account: number; records: number; blobs: number }>();
  return (stream, bytes, place = "records") => {
    const now = world.now();
    let look = looks.get(stream);
    if (!look || Math.abs(now - look.at) >= SECOND) {
      if (looks.size >= MAX_LOOKS) looks.clear();
      const account = ACCOUNT_BYTES - records.usedBytes(stream);
      const [inRecords, forBlobs] = [freeBytes("records"), freeBytes("blobs")];
      look = { at: now, account, records: inRecords - DISK_RESERVE, blobs: forBlobs - DISK_RESERVE };
      looks.set(stream, look);
    }
    if (look.account + SPARE_BYTES < bytes || look[place] + SPARE_DISK_BYTES < bytes) return "none";
    if (look.account < bytes || look[place] < bytes) return "little";
    look.account -= bytes;
    look.records -= bytes;
    look.blobs -= bytes;
    return "enough";
  };
}
