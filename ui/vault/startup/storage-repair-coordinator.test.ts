/*
 * Runs the coordinator on fake time, with repairs that the tests hold open or fail by hand. The
 * times checked are sums of its own constants: each run begins 200 ms after a request, and waits
 * are polled every 250 ms. Date is faked along with the timers, which the end of a poll relies on.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  createStorageRepairCoordinator,
  type RepairCheck,
  type StorageRepairPorts,
} from "./storage-repair-coordinator";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp(ports: Partial<StorageRepairPorts> = {}) {
  const localRepair = vi.fn(async (_: RepairCheck) => {});
  const failed = vi.fn();
  const coordinator = createStorageRepairCoordinator({
    available: () => true,
    // Without sync, and with syncExpected left out, the wait for sync ends at its first poll, so a
    // repair goes local right after the start delay.
    syncRepair: () => null,
    localRepair,
    failed,
    ...ports,
  });
  return { coordinator, localRepair, failed };
}

describe("StorageRepairCoordinator", () => {
  it("runs one repair for requests that come together, and one more for those during it", async () => {
    let finish = () => {};
    // Each call replaces finish, so it ends the repair that started last.
    const localRepair = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
    const { coordinator } = setUp({ localRepair });
    coordinator.request();
    coordinator.request();
    await vi.advanceTimersByTimeAsync(200);
    // The first repair is still open, so these two only set rerun, which leads to a single new
    // request when the job ends.
    coordinator.request();
    coordinator.request();
    await vi.advanceTimersByTimeAsync(1_000);
    expect(localRepair).toHaveBeenCalledTimes(1);
    finish();
    await vi.advanceTimersByTimeAsync(200);
    expect(localRepair).toHaveBeenCalledTimes(2);
    finish();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(localRepair).toHaveBeenCalledTimes(2);
  });

  it("waits for sync no longer than its grace", async () => {
    const { coordinator, localRepair } = setUp({ syncExpected: () => true });
    coordinator.request();
    // 200 ms of start delay and 20,000 ms of grace, which is 80 polls: the local repair begins at
    // 20,200 ms.
    await vi.advanceTimersByTimeAsync(20_199);
    expect(localRepair).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(localRepair).toHaveBeenCalledTimes(1);
  });

  it("repairs locally too when the watcher still misses files after a repair by sync", async () => {
    const syncRepair = vi.fn(async () => {});
    const { coordinator, localRepair } = setUp({ syncRepair: () => syncRepair, covered: () => false });
    coordinator.request();
    // The repair by sync ends at once at 200 ms, then the watcher gets 8,000 ms to cover the
    // vault.
    await vi.advanceTimersByTimeAsync(8_199);
    expect([syncRepair.mock.calls.length, localRepair.mock.calls.length]).toEqual([1, 0]);
    await vi.advanceTimersByTimeAsync(1);
    expect(localRepair).toHaveBeenCalledTimes(1);
  });

  it("hands a local repair over at its next check and starts anew", async () => {
    const errors: unknown[] = [];
    let step = () => {};
    const localRepair = vi.fn(async (check: RepairCheck) => {
      await new Promise<void>((resolve) => (step = resolve));
      try {
        check();
      } catch (error) {
        errors.push(error);
        throw error;
      }
    });
    const { coordinator, failed } = setUp({ localRepair });
    coordinator.request();
    await vi.advanceTimersByTimeAsync(200);
    // Not awaited yet: it waits for the job, which can't end before step lets the repair reach its
    // check.
    const handed = coordinator.handoff();
    step();
    await handed;
    expect(errors).toEqual([expect.objectContaining({ name: "AbortError", message: "Repair ownership transferred" })]);
    await vi.advanceTimersByTimeAsync(200);
    // The abort set rerun, and the new repair took the raised handoff count as its own, so its
    // check passes.
    expect(localRepair).toHaveBeenCalledTimes(2);
    step();
    await vi.advanceTimersByTimeAsync(1_000);
    expect(localRepair).toHaveBeenCalledTimes(2);
    expect(failed).not.toHaveBeenCalled();
  });

  it("reports a failed repair once and ends at once when disposed during its wait", async () => {
    const failing = setUp({ localRepair: () => Promise.reject(new Error("disk full")) });
    failing.coordinator.request();
    await vi.advanceTimersByTimeAsync(1_000);
    expect(failing.failed).toHaveBeenCalledTimes(1);

    const waiting = setUp({ syncExpected: () => true });
    waiting.coordinator.request();
    await vi.advanceTimersByTimeAsync(300);
    // The pause would last until 450 ms and no time is advanced here, so this await returns only
    // because dispose wakes the poll.
    await waiting.coordinator.dispose();
    expect(waiting.localRepair).not.toHaveBeenCalled();
  });
});
