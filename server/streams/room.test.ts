import { expect, it } from "vitest";
import { createRoom } from "./room";

const MIB = 1024 ** 2;
const ACCOUNT = 20 * 1024 * MIB;

it("refuses nothing while room is being made in a full account, and makes some only now and then", () => {
  let [now, used] = [0, ACCOUNT];
  const ends: (() => void)[] = [];
  const roomFor = createRoom({
    records: { usedBytes: () => used, accountOf: () => "anna" },
    world: { now: () => now },
    freeBytes: () => Number.MAX_SAFE_INTEGER,
    makeRoom: (_, onEnd) => ends.push(onEnd),
  });
  // The account has two vaults.
  expect([roomFor(1, 200 * MIB), roomFor(2, 200 * MIB), roomFor(1, 200 * MIB)]).toEqual(["enough", "enough", "enough"]);
  // Some has to be left for deletions.
  expect(roomFor(1, 200 * MIB)).toBe("little");
  expect(ends).toHaveLength(1);

  used -= 300 * MIB;
  ends[0]!();
  expect([roomFor(1, 200 * MIB), roomFor(1, 200 * MIB)]).toEqual(["enough", "little"]);
  now += 50_000;
  expect([roomFor(1, 400 * MIB), ends.length]).toEqual(["little", 1]);
  now += 10_000;
  expect([roomFor(1, 400 * MIB), ends.length]).toEqual(["enough", 2]);
});
