/*
 * Checks under fake timers that waits begun at different moments run out separately and leave no
 * timer behind.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { searchErrorCode, withSearchTimeout } from "./errors";

it("ends each wait at its own time, whatever becomes of those that began with it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ended: unknown[] = [];
  const wait = (name: string, work = new Promise<unknown>(() => {})) =>
    withSearchTimeout(work, undefined, 1000).then(
      () => ended.push(name),
      (error) => ended.push(`${name} ${searchErrorCode(error)}`),
    );
  void wait("quick", Promise.resolve());
  void wait("stuck");
  await vi.advanceTimersByTimeAsync(500);
  void wait("later");
  await vi.advanceTimersByTimeAsync(500);
  // The stuck wait began at 0 and runs out at 1000; the later one began at 500 and has until 1500,
  // so it is still missing here.
  expect(ended).toEqual(["quick", "stuck search-timeout"]);
  await vi.advanceTimersByTimeAsync(500);
  await wait("last", Promise.resolve());
  expect([ended.slice(2), vi.getTimerCount()]).toEqual([["later search-timeout", "last"], 0]);
});
