/*
 * Runs the save scheduler on fake timers against a mocked save. One test covers changes that never
 * pause; the other follows a failing save through its retries to success, and then checks that
 * disposal ends the retrying.
 */
import { afterEach, expect, it, vi } from "vitest";
import { SaveScheduler } from "./save-scheduler";

afterEach(() => vi.useRealTimers());

it("saves also while somebody types without a pause", async () => {
  vi.useFakeTimers();
  const save = vi.fn().mockResolvedValue(undefined);
  const saves = new SaveScheduler({ save, onFailure: () => {}, isBusy: () => false });
  for (let keys = 0; keys < 12; keys += 1) {
    saves.schedule();
    await vi.advanceTimersByTimeAsync(200);
  }
  // The keys come 200 ms apart, so the 400 ms delay by itself would never run out in the loop.
  // Both saves are owed to the maximum wait.
  expect(save).toHaveBeenCalledTimes(2);
});

it("tries a save again that the disk refused, until the board goes", async () => {
  vi.useFakeTimers();
  const onFailure = vi.fn();
  const save = vi.fn().mockRejectedValue(new Error("The disk is full."));
  const saves = new SaveScheduler({ save, onFailure, isBusy: () => false });
  saves.schedule();
  await vi.advanceTimersByTimeAsync(20_000);
  const { length } = save.mock.calls;
  expect(length).toBeGreaterThan(1);
  expect([onFailure.mock.calls.length, saves.isDirty]).toEqual([length, true]);
  save.mockResolvedValue(undefined);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([save.mock.calls.length, saves.isDirty]).toEqual([length + 1, false]);

  save.mockRejectedValue(new Error("The disk is full."));
  saves.schedule();
  saves.dispose();
  await saves.flush().catch(() => {});
  await vi.advanceTimersByTimeAsync(60_000);
  // One call more than `length` was the retry that succeeded, the second is the flush after
  // disposal. Its failure starts no further try.
  expect(save).toHaveBeenCalledTimes(length + 2);
});
