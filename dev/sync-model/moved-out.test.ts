import { expect, it } from "vitest";
import { createRandom } from "../sample-vault/sample-vault";
import { guestSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { visibleFiles } from "./people";
import { onStillPlatform } from "./still-platform";
import { idIn, wordsIn } from "./words";

const NOTE = "---\nid: n\n---\n# One\nw1_\n\n# Two\n\n# Three\n";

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
    const present = state.flatMap((texts) => Object.values(texts).flatMap(wordsIn));
    const lost = words.filter((word) => !present.includes(word));
    if (lost.length > 0) return problem(`lost ${lost}`);
    if (owner.disk.texts()["b.md"] !== other.disk.texts()["b.md"]) return problem("the owner's devices differ");
    return null;
  });
}

it("goes on with a note where its owner has moved it, with what a guest wrote until they heard of that", async () => {
  for (let seed = 1; seed <= 25; seed += 1) expect(await play(seed), `seed ${seed}`).toBeNull();
});
