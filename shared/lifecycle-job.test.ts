/*
 * Runs jobs on a fake clock and records each call of `onFinish`, to show that a job ends exactly
 * once, whichever of result, failure, deadline or abort comes first.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type LifecycleJobOptions, startLifecycleJob } from "./lifecycle-job";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(run: LifecycleJobOptions<string>["run"], deadlineMilliseconds = 100) {
  const ends: unknown[] = [];
  // The global timers are looked up here, so the fake ones must be in place before `start` is
  // called.
  const job = startLifecycleJob<string>({
    timers: { setTimeout, clearTimeout: (timer) => clearTimeout(timer as number) },
    deadlineMilliseconds,
    run,
    mapFailure: (error) => `mapped ${String(error)}`,
    timeoutError: "too long",
    onFinish: (outcome, error) => void ends.push([outcome, error]),
  });
  // Even work that gives its result at once is reported only after the caller holds the job.
  expect(ends).toEqual([]);
  return { job, ends };
}

it.each([
  ["gives something", () => "done", ["success", null]],
  ["throws", () => Promise.reject("no"), ["failed", "mapped no"]],
  ["never ends", () => new Promise(() => {}), ["timeout", "too long"]],
  ["fails once it is too late", (signal: AbortSignal) => untilAborted(signal), ["timeout", "too long"]],
])("ends once when its work %s", async (_, run, end) => {
  const { job, ends } = start(run);
  // Ten times the deadline, so a timer left running after an early end would have fired.
  await vi.advanceTimersByTimeAsync(1000);
  expect(ends).toEqual([end]);
  // The list is worked out from left to right, so the count is read after both late calls.
  expect([job.finished, job.finish("success"), job.abort("late"), ends.length]).toEqual([true, false, false, 1]);
  // Only the deadline fires the signal here; ending by result or failure leaves it alone.
  expect(job.signal.reason).toBe(end[0] === "timeout" ? "host-job-timeout" : undefined);
});

it("doesn't begin what was stopped before it began", async () => {
  const run = vi.fn();
  const { job, ends } = start(run);
  // `run` waits for a microtask, so this abort comes first and the work is skipped.
  expect(job.abort("window-closed")).toBe(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect([run.mock.calls.length, ends, job.signal.reason]).toEqual([0, [["cancelled", null]], "window-closed"]);
});

it.each([0, -1, 1.5, Number.NaN])("refuses a deadline of %s ms", (deadline) => {
  expect(() => start(() => undefined, deadline)).toThrow(TypeError);
});

function untilAborted(signal: AbortSignal): Promise<never> {
  // Rejects only after the abort, when the job has already ended as a timeout, so this failure
  // must go unheard.
  return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
}
