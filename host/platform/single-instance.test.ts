import { mkdir } from "node:fs/promises";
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
