/*
 * Checks that waiting on the engine comes to an end when what is awaited can't arrive. The
 * engine's send does nothing, so promises from caughtUp and settled stay open until the line is
 * lost or the engine stops. The last test does the same with a state store that throws.
 */
import { expect, it, vi } from "vitest";
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { createVaultEngine, type FileSyncEngine } from "./file-sync-engine";

/** One whose server never answers. */
function openEngine(state = new MemorySyncStateStore()) {
  return createVaultEngine({
    ...{ vaultId: "v1", deviceId: "a", vaultKey: new Uint8Array(32), state, handwriting: {} as never },
    vault: new PlainVault(new MemoryVaultFs({ "a.md": "a" })),
    transfer: { upload: async () => {}, download: async () => new Uint8Array() },
    ...{ send: async () => {}, onError: () => {}, now: Date.now },
  });
}

const loseLine = (engine: FileSyncEngine) => engine.setConnected(false);
const stop = (engine: FileSyncEngine) => engine.stop();

it.each([
  ["all has come once the line goes", "caughtUp", loseLine],
  ["all has come once sync ends", "caughtUp", stop],
  ["all has left once the line goes", "settled", loseLine],
  ["all has left once sync ends", "settled", stop],
] as const)("lets nobody wait until %s", async (_, wait, end) => {
  const engine = openEngine();
  await engine.started;
  engine.setConnected(true);
  // The test plays the server's answer here, so that catching up is over and what remains open is
  // the wait for a.md to leave.
  if (wait === "settled") {
    engine.handleServerMessage({
      type: "file-sync-ok",
      vaultId: "v1",
      changes: [],
      missingLocal: [],
      capabilities: [],
    });
    await engine.caughtUp();
  }
  const after = vi.fn();
  const waiting = engine[wait]().then(after);
  // Gives a wait that ends too early 20 ms to show itself before the check.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(after).not.toHaveBeenCalled();
  await end(engine);
  await waiting;
  await engine.stop();
});

it("lets nobody wait for what this device doesn't give, once sync ends", async () => {
  const state = new MemorySyncStateStore();
  const reading = vi.spyOn(state, "entries").mockImplementation(() => {
    throw new Error("The database is damaged.");
  });
  const engine = openEngine(state);
  const waiting = engine.settled();
  // Stopping comes after the failed read, so the wait has to survive that failure first.
  await expect.poll(() => reading.mock.calls.length).toBeGreaterThan(0);
  await engine.stop();
  await waiting;
});
