import { expect, it } from "vitest";
import { stoppingSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { onStillPlatform } from "./still-platform";

const noteWith = (id: string, text: string) => `---\nid: ${id}\n---\n# One\n${text}\n`;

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
    if (isGone) for (const { engine } of [one, other]) engine!.endSharing!();
    for (const path of ["F/deleted.md", "F/old.txt", "F/old.png"]) await other.disk.delete(path);
    await other.disk.rename("F/moved.md", "there.md");
    other.disk.put("F/changed.md", noteWith("changed", "second"));
    other.disk.put("F/text.txt", "second\n");
    await friends.rest([one, other]);
    const files = other.files();
    expect(Object.keys(files).sort()).toEqual(["F/changed.md", "F/same.png", "F/text.txt", "there.md"]);
    expect(one.files()).toEqual(files);
    await friends.rest();
    for (const device of friends.devices) expect(device.files()).toEqual(files);
  });
});
