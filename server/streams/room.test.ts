/*
 * Checks the answers of `createRoom` with made-up records, clock and disk. Each "enough" takes its
 * bytes from what the last look found, so the order of the calls within a test matters.
 */
import { expect, it } from "vitest";
import { createRoom } from "./room";

const MIB = 1024 ** 2;
const ACCOUNT = 20 * 1024 * MIB;
const confirmed = { awaitsConfirmation: () => false, unconfirmedBytes: () => 0 };

it("refuses nothing while room is being made in a full account, and makes some only now and then", () => {
  // Nothing is left from the start. The spare part is 1024 MiB and half of it may be borrowed:
  // after two grants of 200 MiB, stream 1 has 112 of 512 left.
  let [now, used] = [0, ACCOUNT];
  const ends: (() => void)[] = [];
  const roomFor = createRoom({
    records: { ...confirmed, usedBytes: () => used, accountOf: () => "anna", isNext: () => false },
    world: { now: () => now },
    freeBytes: () => Number.MAX_SAFE_INTEGER,
    // Room stays in the making until the test calls the collected callback.
    makeRoom: (_, onEnd) => ends.push(onEnd),
  });
  // The account has two vaults.
  expect([roomFor(1, 200 * MIB), roomFor(2, 200 * MIB), roomFor(1, 200 * MIB)]).toEqual(["enough", "enough", "enough"]);
  // Some has to be left for deletions.
  expect(roomFor(1, 200 * MIB)).toBe("little");
  expect(ends).toHaveLength(1);

  used -= 300 * MIB;
  // This also drops the old looks, so the next call sees the 300 MiB although the clock stands
  // still.
  ends[0]!();
  expect([roomFor(1, 200 * MIB), roomFor(1, 200 * MIB)]).toEqual(["enough", "little"]);
  now += 50_000;
  expect([roomFor(1, 400 * MIB), ends.length]).toEqual(["little", 1]);
  // A full minute since the callback lets making room start again, and with it borrowing.
  now += 10_000;
  expect([roomFor(1, 400 * MIB), ends.length]).toEqual(["enough", 2]);
});

it("takes no more long files while the disk still has room for notes, but for a share's new key", () => {
  let free = 3 * 1024 * MIB;
  const isNext = (stream: number) => stream === 2;
  const records = { ...confirmed, usedBytes: () => 0, accountOf: () => "anna", isNext };
  // The clock runs on `free` too, so changing it makes the earlier look outdated.
  const roomFor = createRoom({ records, world: { now: () => free }, freeBytes: () => free, makeRoom: () => {} });
  expect(roomFor(1, 200 * MIB, "blobs")).toBe("enough");
  free = 2 * 1024 * MIB;
  expect([roomFor(1, MIB, "blobs"), roomFor(2, MIB, "blobs"), roomFor(1, MIB)]).toEqual(["little", "enough", "enough"]);
});

it("takes a hundred megabytes from an account that nobody has confirmed, and no long files", () => {
  const isMine = (stream: number) => stream === 1;
  const records = { ...confirmed, awaitsConfirmation: isMine, accountOf: () => "anna", isNext: () => false };
  const freeBytes = () => Number.MAX_SAFE_INTEGER;
  const roomFor = createRoom({
    ...{ records: { ...records, usedBytes: () => 0 }, world: { now: () => 0 }, freeBytes },
    makeRoom: () => {},
  });
  // About 102 MiB less 90 leaves 12, and the spare 5 can't make that 90.
  expect([roomFor(1, 90 * MIB), roomFor(1, 90 * MIB), roomFor(2, 90 * MIB)]).toEqual(["enough", "none", "enough"]);
  expect([roomFor(1, 1, "blobs"), roomFor(2, 1, "blobs")]).toEqual(["little", "enough"]);
});
