import type { World } from "../ports";
import type { StreamRecords } from "../records/stream-records";
import type { RoomFor, StoragePlace } from "./revision-rules";

const GIB = 1024 ** 3;
const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** What an account may hold, all its vaults and shares together. */
const ACCOUNT_BYTES = 20 * GIB;
/** Beyond that, for moves and deletions. */
const SPARE_BYTES = GIB;
/** What of it people may write into while room is being made. */
const BORROWED_BYTES = SPARE_BYTES / 2;
/** An account that is still full after that is left alone for so long. */
const PAUSE_MS = MINUTE;
/** Left free on the disk for other programs, and some of it for moves and deletions. */
const DISK_RESERVE = GIB;
const SPARE_DISK_BYTES = (3 * GIB) / 4;
/** Long files stop so much earlier: once they have filled a disk, notes still go on for years. */
const KEPT_FOR_NOTES = GIB;
const MAX_LOOKS = 10_000;

export interface RoomOptions {
  readonly records: Pick<StreamRecords, "usedBytes" | "accountOf" | "isNext">;
  readonly world: Pick<World, "now">;
  /** What is free on the disk. */
  freeBytes(place: StoragePlace): number;
  /** Takes away what the account of a stream has replaced, while others get their turns. */
  makeRoom(stream: number, onEnd: () => void): void;
}

/** What was left for a stream at the last look, but for what was asked for since. */
interface Look {
  readonly at: number;
  account: number;
  records: number;
  blobs: number;
}

export function createRoom({ records, world, freeBytes, makeRoom }: RoomOptions): RoomFor {
  const looks = new Map<number, Look>();
  /** Accounts that were full, with the time at which room was made in them; null while that is under way. */
  const made = new Map<string, number | null>();

  const lookAt = (stream: number): Look => {
    const now = world.now();
    const last = looks.get(stream);
    if (last && Math.abs(now - last.at) < SECOND) return last;
    if (looks.size >= MAX_LOOKS) looks.clear();
    const account = ACCOUNT_BYTES - records.usedBytes(stream);
    const [inRecords, forBlobs] = [freeBytes("records"), freeBytes("blobs")];
    // Nobody can write in a shared folder until all of its files are there under its new key.
    const blobs = forBlobs - DISK_RESERVE - (records.isNext(stream) ? 0 : KEPT_FOR_NOTES);
    const look = { at: now, account, records: inRecords - DISK_RESERVE, blobs };
    looks.set(stream, look);
    return look;
  };

  /** Whether a full account may have room in a moment. */
  const isMakingRoom = (stream: number): boolean => {
    const account = records.accountOf(stream);
    if (account === null) return false;
    const last = made.get(account);
    if (last === undefined || (last !== null && Math.abs(world.now() - last) >= PAUSE_MS)) {
      made.set(account, null);
      makeRoom(stream, () => {
        made.set(account, world.now());
        looks.clear();
      });
    }
    return made.get(account) === null;
  };

  return (stream, bytes, place = "records") => {
    const borrowed = lookAt(stream).account < bytes && isMakingRoom(stream) ? BORROWED_BYTES : 0;
    const look = lookAt(stream);
    if (look.account + SPARE_BYTES < bytes || look[place] + SPARE_DISK_BYTES < bytes) return "none";
    if (look.account + borrowed < bytes || look[place] < bytes) return "little";
    look.account -= bytes;
    look.records -= bytes;
    look.blobs -= bytes;
    return "enough";
  };
}
