/*
 * Tests the watcher against a fake native side under fake timers. `setUp` starts an observation,
 * finds out its session id and returns `tell`, which sends changes as the native side would. The
 * tests then move the clock by hand and look at the events delivered, the repairs asked for and
 * the calls made.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { AndroidDirectWatcher } from "./direct-watcher";
import { createTestDirect, ROOT_ID } from "./test-direct";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function setUp() {
  const direct = createTestDirect(new MemoryVaultFs());
  const watcher = new AndroidDirectWatcher(direct, ROOT_ID);
  const events: string[] = [];
  const repair = vi.fn();
  watcher.onCoverageLost(repair);
  const leave = watcher.subscribe("", (event) => events.push(`${event.type} ${"path" in event && event.path}`));
  // Lets the pending promises run, so that `startObserving` has been called and its session id can
  // be read.
  await vi.advanceTimersByTimeAsync(0);
  const sessionId = String(direct.calls.find(([name]) => name === "startObserving")?.[1].sessionId);
  const tell = (change: object) => {
    // `change` is spread last, so a test can replace the type or the session id.
    for (const listener of direct.listeners) listener({ rootId: ROOT_ID, sessionId, type: "modified", ...change });
  };
  return { direct, watcher, events, repair, leave, tell };
}

it("tells the latest change of each file, and nothing of other sessions", async () => {
  const { events, tell, leave, direct } = await setUp();
  tell({ type: "created", path: "a.md" });
  tell({ path: "b.md" });
  tell({ type: "deleted", path: "a.md" });
  tell({ path: "c.md", sessionId: "other" });
  await vi.advanceTimersByTimeAsync(40);
  // `a.md` was created and then deleted within the 40 ms, so only the deletion arrives, in the
  // place of the first change.
  expect(events).toEqual(["deleted a.md", "modified b.md"]);
  tell({ path: "d.md" });
  leave();
  await vi.advanceTimersByTimeAsync(40);
  // The change of `d.md` was still waiting when the last subscriber left, so it is dropped and the
  // count stays at 2.
  expect([events.length, direct.listeners.size, direct.calls.at(-1)?.[0]]).toEqual([2, 0, "stopObserving"]);
});

it("asks for a look at everything whenever it may have missed something", async () => {
  const { events, repair, tell, watcher } = await setUp();
  const repairsAfter = async (change: object, waitMs = 0) => {
    repair.mockClear();
    tell(change);
    await vi.advanceTimersByTimeAsync(waitMs);
    return repair.mock.calls.length;
  };
  const coverage = (status: string) => ({ type: "coverage", status });
  // A new session starts out needing a repair, so the first `ready` asks for one and the second
  // doesn't. `registering` brings the need back.
  expect(await repairsAfter(coverage("ready"))).toBe(1);
  expect(await repairsAfter(coverage("ready"))).toBe(0);
  expect(await repairsAfter(coverage("registering"))).toBe(0);
  expect(await repairsAfter(coverage("ready"))).toBe(1);
  expect(await repairsAfter({ path: "a/../b.md" })).toBe(1);
  for (let file = 0; file < 255; file++) tell({ path: `${file}.md` });
  // The 256th waiting file fills the buffer: everything is delivered at once, without the 40 ms,
  // and a repair follows.
  expect(await repairsAfter({ path: "last.md" })).toBe(1);
  expect(events).toHaveLength(256);
  // One repair comes immediately and one after 60 seconds. A further `degraded` adds none while
  // the interval is running.
  expect(await repairsAfter(coverage("degraded"), 60_000)).toBe(2);
  expect(await repairsAfter(coverage("degraded"))).toBe(0);
  await watcher.dispose();
});

it("says that nothing is watched when the observation can't start, and starts anew for the next who asks", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { direct, watcher, repair, leave } = await setUp();
  leave();
  // Replaced after the first session has ended, so only the second one meets the failure.
  direct.startObserving = () => Promise.reject(new Error("no"));
  watcher.subscribe("", () => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(repair).toHaveBeenCalledOnce();
  await watcher.dispose();
});
