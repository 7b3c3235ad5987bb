/*
 * Stops a device while two requests wait on it and checks that the later one is refused.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";

it("refuses what somebody asks for just as sync ends, instead of leaving them without an answer", async () => {
  const device = await new BenchServer().connect("a", new MemoryVaultFs({ "a.md": "a" }));
  await exchanged(device);
  // allSettled takes the rejection while stop is still awaited, so it never counts as unhandled.
  const asked = Promise.allSettled(["a.md", "b.md"].map((path) => device.retryQuarantinedRevision(path)));
  await device.stop();
  expect((await asked)[1]).toMatchObject({ status: "rejected", reason: { message: "Sync has ended." } });
});
