/*
 * A guest writes a link to c.png into a shared note before any such picture exists. Later another
 * device has a picture of that name which its private note shows, and the guest's link must not
 * bring it to the guest. This is checked three times: with the note open, while it is private, and
 * once it is open again.
 */
import { expect, it } from "vitest";
import { guestSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { onStillPlatform } from "./still-platform";

it.each([1, 2, 3, 4])("a link of the guest's ends no privacy %s", async (seed) => {
  const friends = new Friends(guestSync, seed, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, , guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const rest = async () => {
      for (let count = 0; count < 2; count += 1) await friends.rest();
    };
    const edit = (device: ModelDevice, from: string, to: string) => {
      const text = device.disk.texts()["F/n.md"]!;
      // A replace that finds nothing would change nothing silently, and the run would test less
      // than it seems to.
      expect(text).toContain(from);
      device.disk.put("F/n.md", text.replace(from, to));
    };
    const guestHas = () => Object.values(guest.disk.texts()).some((text) => text.includes("red"));
    one.disk.put("F/n.md", "---\nid: n\n---\n# One\nopen\n");
    await rest();
    edit(guest, "open\n", "open\n![[c.png]]\n");
    await rest();
    // The guest's link has to have arrived here, or the checks below would prove nothing.
    expect(one.disk.texts()["F/n.md"]).toContain("c.png");
    one.disk.put("F/p.md", "---\nid: p\nprivate: true\n---\nhush\n");
    await rest();
    // Picture and private link are put together, with no turn between them.
    one.onceSecret("F/c.png", "red\n", () => {
      one.disk.put("F/c.png", "red\n");
      one.disk.put("F/p.md", "---\nid: p\nprivate: true\n---\nhush\n![[c.png]]\n");
    });
    await rest();
    expect(one.disk.texts()["F/c.png"]).toBe("red\n");
    expect(guestHas(), "before").toBe(false);
    edit(one, "id: n\n", "private: true\nid: n\n");
    await rest();
    expect(guestHas(), "while private").toBe(false);
    edit(one, "private: true\n", "");
    await rest();
    // Shows that the note itself is with the guest again, so that the missing red isn't due to
    // nothing having arrived.
    expect(guest.disk.texts()["F/n.md"]).toContain("open");
    expect(guestHas(), "once published").toBe(false);
  });
});
