/*
 * Checks whose start failure the joined progress reports, with a working engine and one that fails
 * taking turns as vault and share.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { BenchServer } from "../../../test/bench/vault/synced-device";
import { JoinedEngine } from "./joined-engine";
import type { RunningEngine } from "./sync-source";

it("goes on with the vault while a shared folder can't start", async () => {
  const works = await new BenchServer().connect("a", new MemoryVaultFs());
  // Only progress is given, as the joined engine calls nothing else here.
  const fails = { progress: () => ({ ...works.progress(), startFailure: "The folder isn't there." }) } as RunningEngine;
  const startFailureOf = (vault: RunningEngine, share: RunningEngine) => {
    const shares = { engines: () => [share] as never, health: () => ({}), stop: async () => {} };
    return new JoinedEngine(vault, shares).progress().startFailure;
  };
  // The share's failure is left out in the first case; the vault's own is kept in the second.
  expect([startFailureOf(works, fails), startFailureOf(fails, works)]).toEqual([undefined, "The folder isn't there."]);
  await works.stop();
});
