/*
 * Checks with fake timers when the sweep runs and what it spares.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { scheduleLeftoverSweep } from "./leftover-sweep";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("clears what a crash left a moment before the vault was opened again", async () => {
  const fs = new MemoryVaultFs({ "notes/a.md": "a", "notes/.a.md.tmp-0123456789a1": "old" });
  scheduleLeftoverSweep(fs);
  await vi.advanceTimersByTimeAsync(30_000);
  // This one is 30 seconds younger than the timer, so it is still below the minimum age when the
  // single sweep runs, and stays.
  await fs.rawWrite("notes/.b.md.tmp-0123456789a2", new Uint8Array(1));
  await vi.advanceTimersByTimeAsync(600_000);
  expect(Object.keys(fs.texts())).toEqual(["notes/.b.md.tmp-0123456789a2", "notes/a.md"]);
});

it("leaves a vault alone that was closed meanwhile", async () => {
  const fs = new MemoryVaultFs({ ".a.md.tmp-0123456789a1": "a" });
  // The second pair of parentheses calls the sweep off at once, before its timer can fire.
  scheduleLeftoverSweep(fs)();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(fs.steps).toBe(0);
});
