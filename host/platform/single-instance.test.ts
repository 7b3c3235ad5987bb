import { chmod, mkdir, stat } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { claimInstance } from "./single-instance";
import { temporaryFolder } from "./testing";

it("starts where nothing can be written, as on a full disk", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  // Folders in the places of the files that a start would write.
  for (const name of ["instance.lock-journal", "instance.json.tmp"]) await mkdir(path.join(userData, name));
  const claim = await claimInstance(userData);
  expect(claim).not.toBeNull();
  claim?.release();
});

it("keeps other users out of its folder, also out of one that was open to them", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  await chmod(userData, 0o755);
  for (const folder of [userData, path.join(userData, "new")]) {
    const claim = await claimInstance(folder);
    expect((await stat(folder)).mode & 0o777).toBe(0o700);
    claim?.release();
  }
});

it("leaves its place to a start that comes while it is ending", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  const first = await claimInstance(userData);
  first?.onActivate(() => {
    // After the answer, as the end of the application takes its time.
    setTimeout(() => first.release());
    return false;
  });
  const second = await claimInstance(userData);
  expect(second).not.toBeNull();
  second?.release();
});
