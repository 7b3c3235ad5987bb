/*
 * Drives the gate on fake time against a storage whose state the test changes by hand. Probes are
 * logged as milliseconds since the storage was made, so the expected numbers are points in time,
 * not delays. Time is advanced asynchronously because a probe has to settle before it arms the
 * next timer.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { StorageAvailability } from "../../../shared/fs/types";
import { createStorageAvailabilityGate } from "./storage-availability-gate";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function storage(kind: StorageAvailability["kind"]) {
  const state = { kind, probes: [] as number[] };
  const availability = (): StorageAvailability =>
    state.kind === "available" ? { kind: "available" } : { kind: state.kind, since: 0 };
  const start = Date.now();
  return {
    state,
    storageAvailability: availability,
    probeStorageAvailability: async () => {
      state.probes.push(Date.now() - start);
      return availability();
    },
  };
}

it("asks on a growing delay, calls back once the storage is there, and starts over at the next outage", async () => {
  const fs = storage("temporarily-unavailable");
  const back = vi.fn();
  const gate = createStorageAvailabilityGate(fs, back);
  gate.schedule();
  // Changes nothing, because a timer is already armed.
  gate.schedule();
  await vi.advanceTimersByTimeAsync(77_000);
  // Delays of 2, 5, 10 and 30 seconds added up, with the last one repeating.
  expect(fs.state.probes).toEqual([2_000, 7_000, 17_000, 47_000, 77_000]);
  fs.state.kind = "available";
  await vi.advanceTimersByTimeAsync(100_000);
  expect(back).toHaveBeenCalledTimes(1);
  expect(fs.state.probes.at(-1)).toBe(107_000);
  fs.state.kind = "temporarily-unavailable";
  gate.schedule();
  await vi.advanceTimersByTimeAsync(2_000);
  // The clock stood at 177 s, and the success had set the delay back to 2 s.
  expect(fs.state.probes.at(-1)).toBe(179_000);
  // Clears the timer that the failed probe at 179 s armed for 184 s.
  gate.dispose();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(fs.state.probes.at(-1)).toBe(179_000);
});

// A storage with lost permission is asked once, but schedule arms nothing for it.
it.each([
  ["recovery-required", 0, 0],
  ["permission-lost", 1, 0],
  ["available", 1, 1],
] as const)("in the foreground, with a storage that is %s", async (kind, probes, calls) => {
  const fs = storage(kind);
  const back = vi.fn();
  await createStorageAvailabilityGate(fs, back).foreground();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(fs.state.probes).toHaveLength(probes);
  expect(back).toHaveBeenCalledTimes(calls);
});
