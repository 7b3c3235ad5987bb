/*
 * Plays runs of three modelled devices and checks that files which were deleted, renamed or moved
 * away don't come back with a device that missed it. In each run the files first reach the device
 * that will be away, which is then killed with its old copies. After that a disk changes, the
 * remaining devices rest, and a last rest without a list comes before all devices are compared.
 * The order of the rests matters, since it settles who shares the folder first and who hears of it
 * late.
 */
import { expect, it } from "vitest";
import { guestSync, stoppingSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { onStillPlatform } from "./still-platform";

/**
 * The id stays the same when only the text changes, so "changed" with "second" is an edit of one
 * note, while two ids make two notes even at the same path.
 */
const noteWith = (id: string, text: string) => `---\nid: ${id}\n---\n# One\n${text}\n`;

/**
 * One file for each fate, with and without an id. Nobody touches same.png, which shows that a file
 * left alone survives.
 */
const FILES = {
  "F/changed.md": noteWith("changed", "first"),
  "F/deleted.md": noteWith("deleted", "gone"),
  "F/moved.md": noteWith("moved", "along"),
  "F/text.txt": "first\n",
  "F/old.txt": "gone\n",
  "F/old.png": "a picture\n",
  "F/same.png": "another picture\n",
};

it.each([
  ["while the share still is", false],
  ["after the share is gone", true],
])("a device that was away as its owner stopped sharing a folder brings back nothing, %s", async (_, isGone) => {
  const friends = new Friends(stoppingSync, 1);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, away] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    for (const [path, text] of Object.entries(FILES)) one.disk.put(path, text);
    await friends.rest();
    await friends.work(200);
    expect(away.files()).toEqual(one.files());
    away.kill();
    for (let count = 0; count < 3; count += 1) await friends.rest([one, other]);
    // The document of each device becomes "ended" here. The one that is away keeps its older
    // document, but its next engine finds "ended" among the others, opens no share, and forgets
    // the folder once its vault has settled.
    if (isGone) for (const { engine } of [one, other]) engine!.endSharing!();
    for (const path of ["F/deleted.md", "F/old.txt", "F/old.png"]) await other.disk.delete(path);
    await other.disk.rename("F/moved.md", "there.md");
    other.disk.put("F/changed.md", noteWith("changed", "second"));
    other.disk.put("F/text.txt", "second\n");
    await friends.rest([one, other]);
    const files = other.files();
    expect(Object.keys(files).sort()).toEqual(["F/changed.md", "F/same.png", "F/text.txt", "there.md"]);
    // Compared before the third device returns, so that a failure here can't be its doing.
    expect(one.files()).toEqual(files);
    await friends.rest();
    for (const device of friends.devices) expect(device.files()).toEqual(files);
  });
});

it.each([
  ["deleted", "the device that shares it"],
  ["deleted", "one that was away"],
  ["renamed", "the device that shares it"],
  ["renamed", "one that was away"],
])(
  "a file without an id stays %s that %s had changed so before its folder was shared, also beside an equal one",
  async (change, who) => {
    const friends = new Friends(guestSync, 1);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, away, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      // Equal bytes and no id: content alone can't tell which of the two files was deleted or
      // renamed.
      for (const name of ["first.txt", "kept.txt"]) one.disk.put(`F/${name}`, "the same");
      for (const device of [one, away]) {
        device.start();
        device.connect();
      }
      await friends.work(400);
      // Without both files on its disk, the device would have nothing to bring back and the test
      // would prove nothing.
      expect(Object.keys(away.files())).toHaveLength(2);
      away.kill();
      // The device that was away is already killed, so in its case the change happens while no
      // engine of it runs.
      const { disk } = who === "one that was away" ? away : one;
      await (change === "deleted" ? disk.delete("F/first.txt") : disk.rename("F/first.txt", "F/new.txt"));
      await friends.rest([one]);
      await friends.rest([one, guest]);
      await friends.rest();
      const left = change === "deleted" ? ["F/kept.txt"] : ["F/kept.txt", "F/new.txt"];
      for (const device of friends.devices) expect(Object.keys(device.files()).sort()).toEqual(left);
    });
  },
);

it.each(
  ["note.md", "text.txt", "picture.png"].flatMap((name) => [
    [name, "the device that was away", true] as const,
    [name, "another one", false] as const,
  ]),
)("%s stays deleted whose name a new file has by the time %s shares the folder", async (name, _, isByAway) => {
  for (const seed of [1, 5, 23]) {
    const friends = new Friends(guestSync, seed);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, away, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      const contentOf = (text: string) => (name === "note.md" ? noteWith(text, text) : text);
      one.disk.put(`F/${name}`, contentOf("old"));
      for (const device of [one, away]) {
        device.start();
        device.connect();
      }
      await friends.work(400);
      expect(Object.keys(away.files())).toHaveLength(1);
      away.kill();
      await one.disk.delete(`F/${name}`);
      // Gives the deletion time of its own. Otherwise deleting and putting could pass for one edit
      // of the same path.
      await friends.work(400);
      one.disk.put(`F/${name}`, contentOf("new"));
      await friends.work(400);
      // Leaves the device with the old copy to share the folder alone, before the one that knows
      // the new file is back.
      if (isByAway) one.kill();
      const first = isByAway ? away : one;
      await friends.rest([first]);
      await friends.rest([first, guest]);
      await friends.rest();
      for (const device of friends.devices) expect(device.files()).toEqual({ [`F/${name}`]: contentOf("new") });
    });
  }
});

it.each([
  ["with its first look", false],
  ["after the rest of the vault", true],
])(
  "files that left a shared folder stay out of it, though a device hears of the folder only later, %s",
  async (_, isLate) => {
    const friends = new Friends(guestSync, 1);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, away, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      for (const name of ["scan.png", "keep.txt"]) one.disk.put(`F/${name}`, name);
      for (const device of [one, away]) {
        device.start();
        device.connect();
      }
      await friends.work(400);
      expect(Object.keys(away.files())).toHaveLength(2);
      away.kill();
      await friends.rest([one]);
      await one.disk.rename("F/scan.png", "scan.png");
      await friends.rest([one, guest]);
      expect(Object.keys(guest.files())).toEqual(["F/keep.txt"]);
      // Here the vault catches up first, and the folder follows with the rest below. Otherwise
      // both come in that one rest.
      if (isLate) {
        away.start();
        away.connect();
        await friends.work(400);
      }
      await friends.rest();
      for (const device of [one, away]) expect(Object.keys(device.files()).sort()).toEqual(["F/keep.txt", "scan.png"]);
      // The old F/scan.png of the returning device must not reach the guest, who has just the
      // folder and so never sees scan.png beside it.
      expect(Object.keys(guest.files())).toEqual(["F/keep.txt"]);
    });
  },
);
