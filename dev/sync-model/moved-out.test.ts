/*
 * Moves one note with an id out of a shared folder and around it, while others write in it, move
 * it too or have trouble with their storage, and checks that it stays, with its words. Three
 * seeded plays do the random part and hand back a problem, the places of the note or the lost
 * words; one more case follows a fixed list of acts. The plays find the note by its id, since the
 * devices may have it at different paths.
 */
import { expect, it } from "vitest";
import { createRandom } from "../sample-vault/sample-vault";
import { folderSync, guestSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { visibleFiles } from "./people";
import { onStillPlatform } from "./still-platform";
import { idIn, wordsIn, wordsInFile } from "./words";

const NOTE = "---\nid: n\n---\n# One\nw1_\n\n# Two\n\n# Three\n";

/**
 * Returns null when all is well, otherwise the first problem it finds. The guest tries to write in
 * each round, so their words come before, during and after the move; the owner's two computers
 * write now and then under headings of their own.
 */
async function play(seed: number): Promise<string | null> {
  const friends = new Friends(guestSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [owner, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    owner.disk.put("F/a.md", NOTE);
    await friends.rest();
    await friends.rest();
    if (guest.disk.texts()["F/a.md"] !== NOTE) return `the guest has ${JSON.stringify(guest.disk.texts())}`;
    const random = createRandom(seed);
    const words: string[] = [];
    // From 0 to 7 in twelve rounds, so at least four rounds follow the one with the move, and the
    // guest goes on writing as long as they have the note.
    const movesAt = Math.floor(random() * 8);
    const write = (device: ModelDevice, section: string) => {
      const path = visibleFiles(device).find((name) => idIn(device.disk.texts()[name]!) === "n");
      if (path === undefined) return;
      const word = `w${words.length + 2}_`;
      words.push(word);
      device.disk.put(path, device.disk.texts()[path]!.replace(`${section}\n`, `${section}\n${word}\n`));
    };
    for (let count = 0; count < 12; count += 1) {
      if (count === movesAt) await owner.disk.rename("F/a.md", "b.md");
      // In the round of the move, this comes right after the rename with no work between, so the
      // guest writes in a copy that hasn't heard of it.
      write(guest, "# One");
      if (random() < 0.3) write(owner, "# Two");
      if (random() < 0.2) write(other, "# Three");
      if (random() < 0.1) friends.devices[Math.floor(random() * 3)]!.disconnect();
      if (random() < 0.3) for (const device of friends.devices) device.connect();
      await friends.work(Math.floor(random() * 60));
    }
    await friends.rest();
    const state = friends.devices.map(({ disk }) =>
      Object.fromEntries(Object.entries(disk.texts()).filter(([path]) => !path.startsWith("."))),
    );
    const problem = (what: string) => `${what}: ${JSON.stringify(state, null, 1)}`;
    for (const device of friends.devices) {
      if (device.engine!.conflicts().length > 0) return problem(`${device.name} asks`);
    }
    for (const device of [owner, other]) {
      const notes = visibleFiles(device).filter((path) => idIn(device.disk.texts()[path]!) === "n");
      if (notes.join() !== "b.md") return problem(`${device.name} has the note at ${notes}`);
    }
    // Looks through all three disks: a word that the guest wrote too late for the owner counts as
    // kept even when only the guest has it.
    const present = state.flatMap((texts) => Object.values(texts).flatMap(wordsIn));
    const lost = words.filter((word) => !present.includes(word));
    if (lost.length > 0) return problem(`lost ${lost}`);
    if (owner.disk.texts()["b.md"] !== other.disk.texts()["b.md"]) return problem("the owner's devices differ");
    return null;
  });
}

/**
 * One computer moves a note out of the folder, and back into it. Another one has both for a moment, and there somebody moves the
 * older one out. All that while, storages fail.
 */
async function placesAfterCrossing(seed: number): Promise<readonly string[][]> {
  const friends = new Friends(folderSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [one, other] = friends.devices as [ModelDevice, ModelDevice];
    const notesOf = (device: ModelDevice) =>
      visibleFiles(device).filter((path) => idIn(device.disk.texts()[path]!) === "n");
    one.disk.put("F/a.md", NOTE);
    await friends.rest();
    await friends.rest();
    await other.disk.rename("F/a.md", "G/a.md");
    const random = createRandom(seed);
    const [backAt, outAt] = [60, 30].map((turns) => Math.floor(random() * turns)) as [number, number];
    // Stays infinite until the first computer has the note twice, so no turn equals the sums below
    // and neither move happens. Then it keeps the first such turn: with 20 and a delay of 5, the
    // note leaves in turn 25, if it is still at that path.
    let since = Number.POSITIVE_INFINITY;
    for (let turn = 0; turn < 120; turn += 1) {
      if (random() < 0.15) other.failStorageIn(1 + Math.floor(random() * 3));
      if (random() < 0.05) other.setTrouble(random() < 0.5 ? "full" : null);
      if (random() < 0.05) one.setTrouble(random() < 0.5 ? "busy" : null);
      if (notesOf(one).length > 1) since = Math.min(since, turn);
      if (turn === since + outAt && notesOf(one).includes("F/a.md")) await one.disk.rename("F/a.md", "b.md");
      if (turn === since + backAt && !notesOf(other).includes("F/a.md")) await other.disk.rename("G/a.md", "F/a.md");
      await friends.work(1 + Math.floor(random() * 8));
    }
    for (const device of friends.devices) device.setTrouble(null);
    await friends.rest();
    return friends.devices.map(notesOf);
  });
}

/** Each of three computers moves one note, into the folder, out of it or elsewhere, before it has heard of the others. */
async function wordsLostByMoves(seed: number): Promise<readonly string[]> {
  const friends = new Friends(folderSync, seed);
  return onStillPlatform(friends.scheduler, async () => {
    const random = createRandom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    const places = ["F/a.md", "G/a.md", "b.md", "F/c.md"];
    const notesOf = (device: ModelDevice) =>
      visibleFiles(device).filter((path) => idIn(device.disk.texts()[path]!) === "n");
    friends.devices[0]!.disk.put(places[below(3)]!, NOTE);
    for (let count = 0; count < 2; count += 1) await friends.rest();
    // One pace for the whole run. With 1, the draw that uses it gives 0 each time, so the acts
    // follow each other without any work; with 300, the devices may hear of each other in between.
    const pace = [1, 6, 40, 300][below(4)]!;
    let words = 1;
    for (let count = 0; count < 8; count += 1) {
      const device = friends.devices[below(3)]!;
      const [from] = notesOf(device);
      const to = places[below(4)]!;
      const act = below(8);
      // Of eight acts, 0 and 1 change the connection, 2 and 3 add a word and 4 to 7 move the note,
      // though only to a path that is free on that device. A device without the note skips all but
      // the first two.
      if (act === 0) device.disconnect();
      else if (act === 1) device.connect();
      else if (from !== undefined && act < 4) {
        words += 1;
        device.disk.put(from, device.disk.texts()[from]!.replace("# Two\n", `# Two\nw${words}_\n`));
      } else if (from !== undefined && device.disk.texts()[to] === undefined) await device.disk.rename(from, to);
      await friends.work(below(pace));
    }
    for (let count = 0; count < 2; count += 1) await friends.rest();
    // Of a note about which somebody is asked, the report has both versions.
    const texts = friends.devices.flatMap((device) => Object.values(device.files()));
    const present = new Set(texts.flatMap(wordsInFile));
    // Counts w1_ too, which the note has from the start. After two additions, it looks for w1_,
    // w2_ and w3_ and returns those that no device has.
    return Array.from({ length: words }, (_, index) => `w${index + 1}_`).filter((word) => !present.has(word));
  });
}

it("a note stays that one computer moves out of a shared folder, as another one moves it back in", async () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const places = await placesAfterCrossing(seed);
    // Without this, three devices that have all lost the note would pass as equal.
    expect(places[0], `seed ${seed}`).not.toEqual([]);
    for (const others of places) expect(others, `seed ${seed}`).toEqual(places[0]);
  }
});

it("a note stays that one computer takes out of a shared folder just as another one tells that it is back there", async () => {
  const friends = new Friends(folderSync, 10900);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, third] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    one.disk.put("F/a.md", NOTE);
    for (let count = 0; count < 2; count += 1) await friends.rest();
    // Each act is followed by its number of turns. The second computer is off line from the first
    // act to the last, so its own move to F/c.md and the moves of the others stay unknown to each
    // other until it connects.
    const acts: readonly (readonly [() => unknown, number])[] = [
      [() => other.disconnect(), 6],
      [() => one.disk.rename("F/a.md", "b.md"), 19],
      [() => other.disk.rename("F/a.md", "F/c.md"), 23],
      [() => third.disk.rename("F/a.md", "b.md"), 11],
      [() => one.disk.rename("b.md", "F/a.md"), 57],
      [() => other.connect(), 83],
    ];
    for (const [act, turns] of acts) {
      await act();
      await friends.work(turns);
    }
    await friends.rest();
    for (const { disk } of friends.devices) expect(disk.texts()).toMatchObject({ "b.md": NOTE });
  });
});

it("goes on with a note where its owner has moved it, with what a guest wrote until they heard of that", async () => {
  for (let seed = 1; seed <= 25; seed += 1) expect(await play(seed), `seed ${seed}`).toBeNull();
});

it("no word goes from a note that three computers move at the same moment", async () => {
  for (const seed of [1405, 4276, 4739]) expect(await wordsLostByMoves(seed), `seed ${seed}`).toEqual([]);
});
