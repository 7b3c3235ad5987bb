// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { NoteMeta } from "../../vault/index/records";
import { HabitRefreshController } from "./refresh-controller";

it("goes on to the new day soon after the machine has slept, also in a window that kept the focus", async () => {
  vi.useFakeTimers();
  // The controller gets this clock instead of the faked one, so the test can move the time of day
  // and the timers apart.
  let now = Date.parse("2026-03-04T18:00Z");
  const onChange = vi.fn();
  const refresher = new HabitRefreshController({ onChange, refresh: async () => {}, now: () => now });
  refresher.update([{ habitTimezone: "UTC", habitRecent: { to: "2026-03-08" } } as NoteMeta]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onChange).not.toHaveBeenCalled();
  // Fourteen hours pass on the clock but one minute on the timers, as after a sleep.
  now = Date.parse("2026-03-05T08:00Z");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onChange).toHaveBeenCalledTimes(1);
  refresher.destroy();
  vi.useRealTimers();
});
