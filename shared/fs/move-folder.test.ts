/*
 * Runs moveFolderByFiles on a storage in memory, first to see a whole move, then with a failure or
 * a stop set at a step number that rises by one each round. A loop ends with the first move that
 * succeeds, so the number of steps is written nowhere. After a failure the files must stand
 * entirely at the old or entirely at the new paths. After a stop only the contents must be
 * complete.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "./memory-vault-fs";
import { moveFolderByFiles } from "./move-folder";

const OLD = { "Work/Plan.md": "plan", "Work/2026/May.md": "may", "Home.md": "home" };
const NEW = { "Past/Work/Plan.md": "plan", "Past/Work/2026/May.md": "may", "Home.md": "home" };

it("moves all that a folder holds, and leaves no empty folder behind", async () => {
  const fs = new MemoryVaultFs(OLD);
  // No file leads to this folder, so it arrives only if folders are moved for themselves.
  await fs.mkdir("Work/Empty");
  await moveFolderByFiles(fs, "Work", "Past/Work");
  expect(fs.texts()).toEqual(NEW);
  expect([await fs.stat("Work"), (await fs.stat("Past/Work/Empty"))?.kind]).toEqual([null, "dir"]);
});

it("changes only the letter case of a name where both mean one folder", async () => {
  const fs = new MemoryVaultFs({ "work/Plan.md": "plan" }, { caseFolding: true });
  await moveFolderByFiles(fs, "work", "Work");
  expect(fs.texts()).toEqual({ "Work/Plan.md": "plan" });
});

it("keeps the name of a folder whose letter case can't be changed", async () => {
  const old = { "work/Plan.md": "plan", "work/May.md": "may" };
  for (let step = 1, isFinished = false; !isFinished; step++) {
    const fs = new MemoryVaultFs(old, { caseFolding: true });
    fs.failAt(step);
    isFinished = await moveFolderByFiles(fs, "work", "Work").then(
      () => true,
      () => false,
    );
    // The move goes through a name in between, so this also fails for files left under that one.
    expect([old, { "Work/Plan.md": "plan", "Work/May.md": "may" }]).toContainEqual(fs.texts());
  }
});

it("takes everything back when a step fails, and loses nothing when it is killed", async () => {
  for (let step = 1, isFinished = false; !isFinished; step++) {
    const failing = new MemoryVaultFs(OLD);
    failing.failAt(step);
    isFinished = await moveFolderByFiles(failing, "Work", "Past/Work").then(
      () => true,
      () => false,
    );
    expect([OLD, NEW]).toContainEqual(failing.texts());

    const killed = new MemoryVaultFs(OLD);
    await Promise.race([killed.stopAt(step), moveFolderByFiles(killed, "Work", "Past/Work")]);
    // Paths aren't compared, as a stopped move may leave files in both folders.
    expect(Object.values(killed.restart().texts()).sort()).toEqual(["home", "may", "plan"]);
  }
});
