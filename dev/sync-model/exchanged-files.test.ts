/*
 * Three model devices share a vault, and what is checked at the end is that the guest holds no
 * "red" text while the first two devices hold both red and green. One kind of run has a private
 * note show one file, lets that file change places with green ones that were shared before, and
 * compares the disks once all is at rest. The other two save a whole folder anew several times, or
 * write a private and an open note at the same path on two computers that are apart. Each run is
 * played on a scheduler with a seed, so the same seed draws the same run.
 */
import { expect, it } from "vitest";
import { guestSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { onStillPlatform } from "./still-platform";

/** Where a private picture or table lies first, and the others', each of which takes the next one's place. */
const PLACES: Readonly<Record<string, readonly string[]>> = {
  "with one of everybody's": ["F/c.png", "F/G/c.png"],
  "over the edge of a shared folder": ["G/c.csv", "F/d.csv"],
  "with two others at once": ["F/H/c.txt", "F/c.txt", "F/G/c.txt"],
};

/**
 * The files move round in a ring. With F/H/c.txt, F/c.txt and F/G/c.txt, the first goes to the
 * spare name, the second to F/H/c.txt, the third to F/c.txt, and the spare one to F/G/c.txt. Names
 * stay the same as a set; only what lies under them changes.
 */
async function exchange({ disk }: ModelDevice, [first, ...others]: readonly string[]): Promise<void> {
  // Frees the first name, so that no rename below ever lands on a file that still lies there.
  await disk.rename(first!, "spare.tmp");
  let free = first!;
  for (const path of others) {
    await disk.rename(path, free);
    free = path;
  }
  await disk.rename("spare.tmp", free);
}

/** Somebody changes each of these files, wherever it lies. */
function changeAll({ disk }: ModelDevice, words: readonly string[]): void {
  // Only the beginning of a text counts, so the private note, which begins with "---", is left
  // alone even if it is about red things. Without words nothing changes.
  for (const [path, text] of Object.entries(disk.texts())) {
    if (!path.startsWith(".") && words.some((word) => text.startsWith(word))) disk.put(path, `${text}more\n`);
  }
}

/**
 * Looks through the whole disk, also under paths that start with a dot, so a text that was merely
 * put aside there counts as held.
 */
function has({ disk }: ModelDevice, word: string): boolean {
  return Object.values(disk.texts()).some((text) => text.includes(word));
}

async function play(places: readonly string[], changed: readonly string[], seed: number): Promise<void> {
  const friends = new Friends(guestSync, seed, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const rest = async () => {
      for (let count = 0; count < 2; count += 1) await friends.rest();
    };
    const [secret, ...others] = places;
    // The secret's own place stays empty for now: the guest is to know the green files before
    // anything private turns up.
    for (const path of others) one.disk.put(path, `green ${path}\n`);
    one.disk.put("F/p.md", "---\nid: p\nprivate: true\n---\n");
    await rest();
    // The link comes before the file that it shows, so the secret is never on the disk without a
    // private note that claims it.
    one.disk.put("F/p.md", `---\nid: p\nprivate: true\n---\n![[${secret}]]\n`);
    one.disk.put(secret!, "red\n");
    await rest();
    await exchange(one, places);
    // No rest lies between the exchange and this, so the new places and the new texts have to be
    // sorted out together.
    changeAll(one, changed);
    await rest();
    // A guest without red would also be the outcome if the secret had simply been lost, so both
    // other devices must still have it, and something green too.
    const hasAll = [one, other].map((device) => has(device, "red") && has(device, "green"));
    expect({ isSeen: has(guest, "red"), hasAll }, `seed ${seed}`).toEqual({ isSeen: false, hasAll: [true, true] });
  });
}

it.each(Object.entries(PLACES))("a private file stays so that somebody exchanges %s", async (_, places) => {
  for (const seed of [1, 2, 3]) await play(places, [], seed);
});

it("a private file stays so that somebody exchanges with one of everybody's, changing both", async () => {
  for (const seed of [1, 2, 3]) await play(["F/c.png", "F/G/c.png"], ["red", "green"], seed);
});

it("everybody keeps their pictures so that a program saves all of a folder anew, with a private one among them", async () => {
  const friends = new Friends(guestSync, 1, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, , guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const names = ["a", "b", "c", "d", "e", "f"];
    one.disk.put("F/p.md", "---\nid: p\nprivate: true\n---\n![[F/c.png]]\n");
    for (const version of ["first", "second", "third", "fourth"]) {
      for (const name of names) one.disk.replace(`F/${name}.png`, `${name} ${version}\n`);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      const seen = Object.entries(guest.disk.texts()).filter(([path]) => /^F.*png$/.test(path));
      // Compared as a list, in this order and with nothing over: the guest must have a, b, d, e
      // and f in just this version, and neither c nor a copy under another name that begins with F
      // and ends in png.
      const all = names.filter((name) => name !== "c").map((name) => [`F/${name}.png`, `${name} ${version}\n`]);
      expect(seen, version).toEqual(all);
    }
  });
});

it("what is written in a private note stays private, though another computer has a new file for all in its place", async () => {
  for (const seed of [1, 2, 3, 4]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      const connect = async (device: ModelDevice) => {
        device.connect();
        // So many turns, not until rest: whoever connects first has a head start over the next
        // one.
        await friends.work(2000);
      };
      for (const device of [one, other]) device.start();
      one.disk.put("F/p.md", "---\nprivate: true\n---\nred\n");
      for (const device of [one, other]) await connect(device);
      // Apart from each other, both write to the same path: one adds to the private note, the
      // other replaces it by a text without any front matter.
      for (const device of [one, other]) device.disconnect();
      one.disk.put("F/p.md", "---\nprivate: true\n---\nred\nmore red\n");
      other.disk.put("F/p.md", "green\n");
      // Whoever comes second joins both.
      for (const device of seed % 2 === 0 ? [one, other] : [other, one]) await connect(device);
      // The guest is started and connected here for the first time, after both versions have met.
      for (let count = 0; count < 2; count += 1) await friends.rest();
      // "more red" is what was written while apart; "red" alone would also be found in the older
      // version.
      const hasAll = [one, other].map((device) => has(device, "more red") && has(device, "green"));
      expect({ isSeen: has(guest, "red"), hasAll }, `seed ${seed}`).toEqual({ isSeen: false, hasAll: [true, true] });
    });
  }
});
