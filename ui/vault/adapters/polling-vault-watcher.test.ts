/*
 * Checks the polling watcher against a vault in memory, with fake timers standing in for real
 * waiting. Each test first lets the watcher take its silent baseline, then changes files and moves
 * the clock to just before and after the moment an event is due.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { PollingVaultWatcher, type PollingVaultWatcherOptions } from "./polling-vault-watcher";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function watch(options: PollingVaultWatcherOptions) {
  const fs = new MemoryVaultFs({ "a.md": "a", "b.md": "b", ".quimbel/state/x.json": "{}" });
  const events: string[] = [];
  const stop = new PollingVaultWatcher(fs, options).subscribe("", (event) => {
    events.push(`${event.type} ${"path" in event && event.path}`);
  });
  // Lets the first look finish, so that later changes are compared with the three files above.
  await vi.advanceTimersByTimeAsync(10);
  return { fs, stop, told: () => events.splice(0).sort() };
}

it("tells at the next look what came, changed and went, and never looks too often", async () => {
  // The 1000 ms asked for are raised to 5000, so nothing is told at 4010 ms and everything at
  // 5010.
  const { fs, stop, told } = await watch({ intervalMs: 1000 });
  fs.put("a.md", "longer");
  fs.put("c.md", "c");
  fs.put(".quimbel/state/x.json", "{ }");
  await fs.delete("b.md");
  await vi.advanceTimersByTimeAsync(4000);
  expect(told()).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(told()).toEqual(["created c.md", "deleted b.md", "modified a.md"]);
  await vi.advanceTimersByTimeAsync(5000);
  stop();
  fs.put("a.md", "even longer");
  await vi.advanceTimersByTimeAsync(9000);
  expect(told()).toEqual([]);
});

it("waits until a file has rested, but for one that went", async () => {
  const stability = { stabilityThresholdMs: 500, pollIntervalMs: 100 };
  const { fs, told } = await watch({ intervalMs: 5000, stability });
  fs.put("a.md", "1");
  fs.put("passing.md", "1");
  await fs.delete("b.md");
  await vi.advanceTimersByTimeAsync(5000);
  expect(told()).toEqual(["deleted b.md"]);
  await fs.delete("passing.md");
  for (let size = 2; size < 10; size++) {
    await vi.advanceTimersByTimeAsync(400);
    fs.put("a.md", "1".repeat(size));
  }
  expect(told()).toEqual([]);
  // The last change, at 8210 ms, is noticed by the check at 8500 and delivered at 9000, before the
  // 9310 reached here.
  await vi.advanceTimersByTimeAsync(1100);
  expect(told()).toEqual(["modified a.md"]);
});
