import { expect, it } from "vitest";
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { SharedPlaces } from "./shared-places";

it("moves the files of a shared folder to where another device has moved it, and nothing that comes to its old name", async () => {
  const fs = new MemoryVaultFs({ "Garden/Roses.md": "r", "Garden/Beds/Plan.md": "p", "Diary.md": "d" });
  const options = { vault: new PlainVault(fs), records: new MemorySyncStateStore(), localStateId: "here" };
  const released: string[] = [];
  const follow = (sourcePath: string) => {
    const roots = { root: { sourcePath, name: "Garden", route: "shared" as const } };
    const document = { spaces: { share: { name: "Garden", roots, people: {} } }, trustedKeys: {} };
    // Begun anew each time, as after a start.
    return new SharedPlaces(options).follow(document, async (id) => void released.push(id));
  };
  await follow("Garden");
  expect(released).toEqual([]);

  // What the vault itself carries may have come first.
  fs.put("Park/Map.canvas", "m");
  await follow("Park");
  expect(released).toEqual(["share"]);
  const moved = { "Park/Roses.md": "r", "Park/Beds/Plan.md": "p", "Park/Map.canvas": "m", "Diary.md": "d" };
  expect(fs.texts()).toEqual(moved);
  expect(await fs.stat("Garden")).toBeNull();

  fs.put("Garden/New.md", "mine");
  await follow("Park");
  expect(fs.texts()).toEqual({ ...moved, "Garden/New.md": "mine" });
});
