/*
 * Runs the shared contract on the memory storage with exact and with folded letter case, then
 * tests `put` by itself.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "./memory-vault-fs";
import { describeVaultFs } from "./test-contract";

describeVaultFs("memory", async () => ({ fs: new MemoryVaultFs() }), { checksIdentity: true, caseFolding: false });

describeVaultFs("memory without letter case", async () => ({ fs: new MemoryVaultFs({}, { caseFolding: true }) }), {
  checksIdentity: true,
  caseFolding: true,
});

it("has no file in a folder whose name is spelled in another letter case there", async () => {
  const fs = new MemoryVaultFs({}, { caseFolding: true });
  await fs.mkdir("Plans");
  // `put` throws before it stores anything; `texts` leaves out folders, so `Plans` doesn't show.
  expect(() => fs.put("plans/a.md", "a")).toThrow("differs in case");
  expect(fs.texts()).toEqual({});
});
