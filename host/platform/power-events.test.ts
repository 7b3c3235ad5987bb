/*
 * Drives the wake detection with fake timers and a clock that can run ahead of them.
 */
import { afterEach, expect, it, vi } from "vitest";
import { createPowerEvents } from "./power-events";

afterEach(() => vi.useRealTimers());

it("tells a wake from sleep, and not a busy moment", () => {
  vi.useFakeTimers();
  let slept = 0;
  const power = createPowerEvents(() => Date.now() + slept);
  const woke = vi.fn();
  power.onResume(woke);
  vi.advanceTimersByTime(10_000);
  // The next tick sees 2,000 + 1,000 = 3,000 ms, under the limit of 3,500.
  slept += 2_000;
  vi.advanceTimersByTime(1_000);
  expect(woke).not.toHaveBeenCalled();
  slept += 3_600_000;
  vi.advanceTimersByTime(5_000);
  expect(woke).toHaveBeenCalledOnce();
  power.stop();
});
