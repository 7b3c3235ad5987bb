/*
 * Checks on a real temporary folder that looking up a stored name ignores its Unicode form but not
 * its letter case.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { StoredNames } from "./letter-case";

it("takes a file for gone only if its folder lists another name", async () => {
  const root = mkdtempSync(path.join(tmpdir(), "names-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  writeFileSync(path.join(root, "Cafe\u0301.md"), "");
  const stored = new StoredNames(root);
  const isStored = (name: string) => stored.has(name);
  expect(await Promise.all(["Café.md", "CAFÉ.md"].map(isStored))).toEqual([true, false]);
  // This root doesn't exist, so its listing fails, which counts as unknown and not as empty.
  expect(await new StoredNames(path.join(root, "closed")).has("Plan.md")).toBe(true);
});
