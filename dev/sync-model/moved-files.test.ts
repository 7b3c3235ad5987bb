/*
 * Plays out on three model devices what becomes of files that cross the edge of a shared folder,
 * or get published, while others change them. Each run makes its own friends from a seed, puts its
 * files and rests, mixes the acts with some work, rests again and only then reads disks and
 * engines. The play functions hand back a verdict or the files they found, which the tests compare
 * for a row of seeds. The seed feeds both the friends and the random choices.
 */
import { expect, it } from "vitest";
import { createRandom } from "../sample-vault/sample-vault";
import { guestSync, twoFoldersSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { visibleFiles } from "./people";
import { onStillPlatform } from "./still-platform";
import { wordsIn } from "./words";

/**
 * Each heading is the place where one device writes: the guest under One, the owner under Two,
 * their other computer under Three. As long as they keep to these, no two of them insert at the
 * same spot. The word w1_ is there from the start, so new words count from w2_.
 */
const TEXT = "# One\nw1_\n\nhere\n\n# Two\n\nthere\n\n# Three\n\nend\n";

/** An owner moves a file over the edge of a folder that they share, while others write in it. Tells what went wrong. */
async function play(seed: number, from: string, to: string): Promise<string | null> {
  const friends = new Friends(to.startsWith("G/") ? twoFoldersSync : guestSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [owner, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    owner.disk.put(from, TEXT);
    await friends.rest();
    await friends.rest();
    const random = createRandom(seed);
    const words: string[] = [];
    // Writes where this device has the file at the moment, which may still be the old path. A
    // device that has it at neither path writes nothing and notes no word, so nothing counts as
    // lost later. The first word turns “# Two” into “# Two” with “w2_” below it. A word is noted
    // even if its heading is gone, and then shows up as lost.
    const write = (device: ModelDevice, section: string) => {
      const path = visibleFiles(device).find((name) => name === from || name === to);
      if (path === undefined) return;
      const word = `w${words.length + 2}_`;
      words.push(word);
      device.disk.put(path, device.disk.texts()[path]!.replace(`${section}\n`, `${section}\n${word}\n`));
    };
    // An application that starts may give a note its id before it looks: then nothing tells which file that was.
    const isKilled = !from.endsWith(".md") && random() < 0.3;
    // Between 1 and 4, so that of the rounds 0 to 6 at least one goes before the move and two come
    // after it.
    const movesAt = 1 + Math.floor(random() * 4);
    for (let count = 0; count < 7; count += 1) {
      if (count === movesAt) {
        // They may write in it at the same moment, too.
        if (random() < 0.3) write(owner, "# Two");
        await owner.disk.rename(from, to);
        if (random() < 0.3) write(owner, "# Two");
      }
      if (random() < 0.5) write(other, "# Three");
      if (random() < 0.3) write(guest, "# One");
      // What it was about to say of the move, it finds out anew.
      if (isKilled && count === movesAt) owner.kill();
      if (random() < 0.05) friends.devices[Math.floor(random() * 3)]!.disconnect();
      if (random() < 0.3) for (const device of friends.devices) device.connect();
      await friends.work(Math.floor(random() * 60));
    }
    await friends.rest();
    // Words from here on are written once the move has come to rest. With 9 words so far, the next
    // two are w11_ and w12_, and the slice from 9 further down picks just these.
    const known = words.length;
    // Both computers of the owner write under the same heading with no work in between, so neither
    // knows the other's word as it writes its own. Both words have to survive.
    for (const device of [owner, other]) write(device, "# Two");
    await friends.rest();
    const asked = friends.devices.filter(({ engine }) => engine!.conflicts().length > 0);
    if (asked.length > 0) return `somebody is asked on ${asked.map(({ name }) => name)}`;
    const places = [owner, other].map((device) => visibleFiles(device).join());
    if (places.some((place) => place !== to)) return `it lies at ${places.join(" and ")}`;
    const [text, same] = [owner, other].map(({ disk }) => disk.texts()[to]!);
    if (text !== same) return "the owner's devices differ";
    // A word that only the guest has isn't lost: what they wrote before they heard of a move out
    // of the folder may stay with them alone.
    const theirs = Object.values(guest.disk.texts()).flatMap(wordsIn);
    const lost = words.filter((word) => !wordsIn(text!).includes(word) && !theirs.includes(word));
    if (lost.length > 0) return `lost ${lost}`;
    // In F or G, the guest shares the file and must have the very text of the owner. Anywhere
    // else, they may keep older words, but none of those written after the rest.
    if (/^[FG]\//.test(to)) return guest.disk.texts()[to] === text ? null : "the guest has something else";
    const leaked = words.slice(known).filter((word) => theirs.includes(word));
    return leaked.length > 0 ? `the guest has ${leaked}` : null;
  });
}

it.each([
  ["a.md", "F/a.md"],
  ["a.csv", "F/a.csv"],
  ["F/a.md", "a.md"],
  ["F/a.csv", "a.csv"],
  ["F/a.md", "G/a.md"],
  ["F/a.csv", "G/a.csv"],
])(
  "a file without an id that its owner moves from %s to %s stays one, with all that was written in it",
  async (...move) => {
    for (let seed = 1; seed <= 25; seed += 1) expect(await play(seed, ...move), `seed ${seed}`).toBeNull();
  },
);

/** Somebody changes a picture just as its owner moves it over the edge of a shared folder. */
async function playPicture(seed: number, from: string, to: string, who: "other" | "guest") {
  const friends = new Friends(to.startsWith("G/") ? twoFoldersSync : guestSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [owner, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    owner.disk.put(from, "old");
    await friends.rest();
    await friends.rest();
    const { disk } = { other, guest }[who];
    const random = createRandom(seed);
    // What a guest writes after the move stays with them.
    const isMovedFirst = who === "other" && random() < 0.5;
    if (isMovedFirst) await owner.disk.rename(from, to);
    await friends.work(Math.floor(random() * 60));
    // After an early move, the writer may have the picture at either path, as the work before this
    // took anything from 0 to 59 turns. Writing to the old path once it is empty would make a
    // second picture.
    disk.put(disk.texts()[from] === undefined ? to : from, "new");
    await friends.work(Math.floor(random() * 60));
    if (!isMovedFirst) await owner.disk.rename(from, to);
    await friends.rest();
    const asked = friends.devices.flatMap(({ engine }) => engine!.conflicts());
    const files = [owner, other].map((device) => visibleFiles(device).map((path) => [path, device.disk.texts()[path]]));
    return { asked, files };
  });
}

it.each([
  ["a.png", "F/a.png", "other"],
  ["F/a.png", "a.png", "other"],
  ["F/a.png", "a.png", "guest"],
  ["F/a.png", "G/a.png", "guest"],
] as const)(
  "a picture that its owner moves from %s to %s stays one that the %s changes just then",
  async (from, to, who) => {
    for (let seed = 1; seed <= 15; seed += 1) {
      const files = [[to, "new"]];
      expect(await playPicture(seed, from, to, who), `seed ${seed}`).toEqual({ asked: [], files: [files, files] });
    }
  },
);

/** An owner moves a file over the edge of a shared folder, and back before their other computer has followed. */
async function playBack(seed: number, from: string, to: string, text: string, isKilled = false) {
  const friends = new Friends(guestSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [{ disk }, other] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    disk.put(from, text);
    await friends.rest();
    await friends.rest();
    const random = createRandom(seed);
    await disk.rename(from, to);
    await friends.work(Math.floor(random() * 150));
    if (isKilled) {
      other.kill();
      await friends.work(Math.floor(random() * 30));
    }
    await disk.rename(to, from);
    await friends.rest();
    const asked = friends.devices.flatMap(({ engine }) => engine!.conflicts());
    return { asked, files: friends.devices.map(visibleFiles) };
  });
}

it.each([
  ["a.png", "F/a.png", "picture"],
  ["F/a.png", "a.png", "picture"],
  ["a.csv", "F/a.csv", "a,b\n1,2\n"],
  ["a.md", "F/a.md", `---\nid: a\n---\n${TEXT}`],
])("a file is everywhere where it was once its owner has moved it from %s to %s and back", async (from, to, text) => {
  // The lists are for the owner, their other computer and the guest. A file that began in F ends
  // there for all three; one that began outside leaves the guest with nothing, although it was
  // shared for a while.
  const files = [[from], [from], from.startsWith("F/") ? [from] : []];
  for (let seed = 1; seed <= 15; seed += 1) {
    expect(await playBack(seed, from, to, text), `seed ${seed}`).toEqual({ asked: [], files });
  }
});

it.each([
  ["a.png", "F/a.png", "picture"],
  ["a.csv", "F/a.csv", "a,b\n1,2\n"],
])(
  "%s is where it was once its owner has taken it back from %s, though their other computer had to start",
  async (...move) => {
    for (let seed = 1; seed <= 15; seed += 1) {
      const files = [[move[0]], [move[0]], []];
      expect(await playBack(seed, ...move, true), `seed ${seed}`).toEqual({ asked: [], files });
    }
  },
);

/** An owner publishes a private note, changes a line and moves the note, before their other computer has followed. */
async function playPublished(seed: number, to: string) {
  const friends = new Friends(guestSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [{ disk }] = friends.devices as [ModelDevice, ...ModelDevice[]];
    // Builds the whole note anew from a header line and a body line. Passing the private line
    // hides the note, and passing an empty string leaves that line out, which is how the note gets
    // published.
    const write = (mark: string, line: string) => disk.put("F/p.md", `---\nid: p\n${mark}---\nw1_\n\n${line}\n\nend\n`);
    write("private: true\n", "old");
    await friends.rest();
    await friends.rest();
    const random = createRandom(seed);
    write("", "old");
    await friends.work(Math.floor(random() * 40));
    write("", "new");
    await friends.work(Math.floor(random() * 60));
    await disk.rename("F/p.md", to);
    await friends.rest();
    return friends.devices.map((device) => visibleFiles(device).map((path) => [path, device.disk.texts()[path]]));
  });
}

it.each(["F/q.md", "q.md"])(
  "a note has what its owner wrote last once they have published it and moved it to %s",
  async (to) => {
    const files = [[to, "---\nid: p\n---\nw1_\n\nnew\n\nend\n"]];
    for (let seed = 1; seed <= 40; seed += 1) {
      // The guest ends with the note just when it stays in F. Moved to q.md, it has to be gone
      // from them, whatever they received in between.
      expect(await playPublished(seed, to), `seed ${seed}`).toEqual([files, files, to.startsWith("F/") ? files : []]);
    }
  },
);

it.each(["csv", "png"])(
  "two equal .%s files that cross the edge of a shared folder keep their names",
  async (ending) => {
    // The two files trade sides: the one from outside ends in F, and the one from F ends outside.
    // Their content is equal, so it can't tell which of them went where.
    const [inside, outside] = [`F/a.${ending}`, `b.${ending}`];
    for (let seed = 1; seed <= 15; seed += 1) {
      const friends = new Friends(guestSync, seed);
      await onStillPlatform(friends.scheduler, async () => {
        const [owner, other] = friends.devices as [ModelDevice, ModelDevice];
        owner.disk.put(`a.${ending}`, "same");
        owner.disk.put(`F/b.${ending}`, "same");
        await friends.rest();
        await friends.rest();
        await owner.disk.rename(`a.${ending}`, inside);
        await owner.disk.rename(`F/b.${ending}`, outside);
        await friends.work(seed * 10);
        // Marks each file by its name, at the old or the new path, whichever the other computer
        // has by now. Only a path with “a.” in it gets “a”, so a mix-up of the two would show as a
        // letter under the wrong name.
        for (const path of visibleFiles(other)) other.disk.put(path, path.includes("a.") ? "a" : "b");
        await friends.rest();
        const files = { [inside]: "a", [outside]: "b" };
        for (const { disk } of [owner, other]) expect(disk.texts(), `seed ${seed}`).toMatchObject(files);
      });
    }
  },
);

it("what others write in a file as its owner deletes it joins none of that name in another shared folder", async () => {
  for (let seed = 1; seed <= 10; seed += 1) {
    const friends = new Friends(twoFoldersSync, seed);
    await onStillPlatform(friends.scheduler, async () => {
      const [owner, , guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      await friends.rest();
      for (const path of ["F/a.csv", "G/a.csv"]) owner.disk.put(path, `${path}\nsame\n`);
      await friends.rest();
      guest.disk.put("F/a.csv", "F/a.csv\nsame\nw2_\n");
      await friends.work(seed);
      await owner.disk.delete("F/a.csv");
      await friends.rest();
      for (const { disk } of friends.devices) expect(disk.texts()["G/a.csv"], `seed ${seed}`).toBe("G/a.csv\nsame\n");
    });
  }
});
