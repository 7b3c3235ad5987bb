import type { World } from "../ports";
import type { StreamRecords } from "../records/stream-records";
import type { RoomFor, StoragePlace } from "./revision-rules";

const GIB = 1024 ** 3;
const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** What an account may hold, all its vaults and shares together. */
const ACCOUNT_BYTES = 20 * GIB;
/** The same as long as nobody has confirmed it: enough for notes, while anybody can make such accounts by the hundred. */
const UNCONFIRMED_BYTES = GIB / 10;
/** All of those together get no more than this part of what others leave free. */
const UNCONFIRMED_PART = 1 / 10;
/** Beyond its room, an account has this part of it for moves and deletions. */
const SPARE_PART = 1 / 20;
/** What of that people may write into while room is being made. */
const BORROWED_PART = 1 / 2;
/** An account that is still full after that is left alone for so long. */
const PAUSE_MS = MINUTE;
/** Left free on the disk for other programs, and some of it for moves and deletions. */
const DISK_RESERVE = GIB;
const SPARE_DISK_BYTES = (3 * GIB) / 4;
/** Long files stop so much earlier: once they have filled a disk, notes still go on for years. */
const KEPT_FOR_NOTES = GIB;
const MAX_LOOKS = 10_000;

export interface RoomOptions {
  readonly records: Pick<
    StreamRecords,
    "usedBytes" | "accountOf" | "isNext" | "awaitsConfirmation" | "unconfirmedBytes"
  >;
  readonly world: Pick<World, "now">;
  /** What is free on the disk. */
  freeBytes(place: StoragePlace): number;
  /** Takes away what the account of a stream has replaced, while others get their turns. */
  makeRoom(stream: number, onEnd: () => void): void;
}

/** What was left for a stream at the last look, but for what was asked for since. */
interface Look {
  readonly at: number;
  /** What the account may take beyond its room. */
  readonly spare: number;
  account: number;
  records: number;
  blobs: number;
}

export function createRoom({ records, world, freeBytes, makeRoom }: RoomOptions): RoomFor {
  const looks = new Map<number, Look>();
  /** Accounts that were full, with the time at which room was made in them; null while that is under way. */
  const made = new Map<string, number | null>();
  let together = { at: Number.NEGATIVE_INFINITY, bytes: 0 };

  /** What is left for accounts that nobody has confirmed. */
  const leftForUnconfirmed = (now: number, free: number): number => {
    if (Math.abs(now - together.at) >= SECOND) together = { at: now, bytes: records.unconfirmedBytes() };
    return (together.bytes + Math.max(0, free)) * UNCONFIRMED_PART - together.bytes;
  };

  const lookAt = (stream: number): Look => {
    const now = world.now();
    const last = looks.get(stream);
    if (last && Math.abs(now - last.at) < SECOND) return last;
    if (looks.size >= MAX_LOOKS) looks.clear();
    const inRecords = freeBytes("records") - DISK_RESERVE;
    const isUnconfirmed = records.awaitsConfirmation(stream);
    const most = isUnconfirmed ? UNCONFIRMED_BYTES : ACCOUNT_BYTES;
    const left = most - records.usedBytes(stream);
    const account = isUnconfirmed ? Math.min(left, leftForUnconfirmed(now, inRecords)) : left;
    // Nobody can write in a shared folder until all of its files are there under its new key.
    const forBlobs = freeBytes("blobs") - DISK_RESERVE - (records.isNext(stream) ? 0 : KEPT_FOR_NOTES);
    // Long files count only once they are here. Until then, many at once would fill the disk all the same.
    const blobs = isUnconfirmed ? 0 : forBlobs;
    const look = { at: now, spare: most * SPARE_PART, account, records: inRecords, blobs };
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
    const isBorrowing = lookAt(stream).account < bytes && isMakingRoom(stream);
    const look = lookAt(stream);
    const borrowed = isBorrowing ? look.spare * BORROWED_PART : 0;
    if (look.account + look.spare < bytes || look[place] + SPARE_DISK_BYTES < bytes) return "none";
    if (look.account + borrowed < bytes || look[place] < bytes) return "little";
    look.account -= bytes;
    look.records -= bytes;
    look.blobs -= bytes;
    return "enough";
  };
}
