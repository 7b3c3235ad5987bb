/*
 * Plays two devices renaming one folder at nearly the same time, for a vault, a share and a guest
 * of a share. The first rename spreads for a number of turns that depends on the seed, then the
 * second device renames what it sees. After a rest, all devices must agree on one folder with
 * every note.
 */
import { expect, it } from "vitest";
import { createRandom } from "../sample-vault/sample-vault";
import { vaultSync } from "./create-engine";
import { guestSync, shareSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { visibleFiles } from "./people";
import { onStillPlatform } from "./still-platform";

const NAMES = Array.from({ length: 14 }, (_, index) => `${index % 5 === 0 ? "sub/" : ""}n${index}.md`);

/** Somebody renames a folder, and somebody else what they have of it by then. Gives the names that it has at last. */
async function play(seed: number, where: "vault" | "share" | "guest", former: "F/Old" | "F/One") {
  const friends = new Friends({ vault: vaultSync, share: shareSync, guest: guestSync }[where], seed);
  return onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const two = where === "guest" ? guest : other;
    for (const name of NAMES) one.disk.put(`F/Old/${name}`, `---\nid: ${name}\n---\n`);
    await friends.rest();
    await friends.rest();
    await one.disk.renameDir("F/Old", "F/One");
    const isThere = (path: string) => path.startsWith(`${former}/`);
    // Fewer than the 14 notes, so the second rename can hit a folder that has arrived only in
    // part.
    const few = 1 + Math.floor(createRandom(seed)() * 10);
    const isDue = () => former === "F/Old" || visibleFiles(two).filter(isThere).length >= few;
    // Seed 3 gives at least 30 turns. From "F/One" it also waits until enough notes have arrived.
    for (let turn = 0; turn < seed * 10 || !isDue(); turn += 1) await friends.work(1);
    // The old folder may be gone here by now; then only the first rename counts.
    if (visibleFiles(two).some(isThere)) await two.disk.renameDir(former, "F/Two");
    await friends.rest();
    return friends.devices.map((device) => {
      // "F/One/sub/n0.md" counts as "F/One", so a note left behind elsewhere shows up as a second
      // folder.
      const names = visibleFiles(device).map((path) => path.split("/").slice(0, 2).join("/"));
      return { count: names.length, folders: [...new Set(names)] };
    });
  });
}

it.each([
  ["vault", "F/Old"],
  ["vault", "F/One"],
  ["share", "F/Old"],
  ["share", "F/One"],
  ["guest", "F/Old"],
  ["guest", "F/One"],
] as const)("a folder stays one that two devices rename at the same time: %s, from %s", async (where, former) => {
  for (let seed = 1; seed <= 8; seed += 1) {
    const [first, ...others] = await play(seed, where, former);
    expect(first, `seed ${seed}`).toEqual({ count: NAMES.length, folders: [expect.stringMatching(/One|Two/)] });
    // The pattern accepts either name, so this makes sure that the devices chose the same one.
    for (const other of others) expect(other, `seed ${seed}`).toEqual(first);
  }
});
