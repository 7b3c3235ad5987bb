/*
 * Checks with fake timers when `DiskRetry` calls back: not while the disk refuses files, soon
 * after it takes them, and at growing intervals if the work itself keeps failing.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestVault } from "../test-vault";
import { installActiveDataLayer } from "../workspace-scope";
import { DiskRetry } from "./disk-retry";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  installActiveDataLayer(null);
});

it("waits until the disk takes a small file, and leaves none there", async () => {
  const { fs, data, paths } = await openTestVault();
  installActiveDataLayer(data);
  fs.beforeStep = ({ operation }) => {
    if (operation === "write" || operation === "rawWrite") throw new Error("The disk is full");
  };
  const retry = vi.fn();
  new DiskRetry(retry).wait();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(retry).not.toHaveBeenCalled();
  fs.beforeStep = null;
  // Looks come 1500 ms apart, so one falls within these two seconds.
  await vi.advanceTimersByTimeAsync(2000);
  expect(retry).toHaveBeenCalledOnce();
  expect(await paths()).not.toContain(".quimbel/state/trial");
});

it("tries less and less often what fails although the disk takes files", async () => {
  let tries = 0;
  const retry = new DiskRetry(() => {
    tries += 1;
    retry.wait();
  });
  retry.wait();
  await vi.advanceTimersByTimeAsync(2000);
  expect(tries).toBe(1);
  // The waits double from 1.5 s up to 15 s: tries fall at about 1.5, 4.5, 10.5, 22.5, 37.5 and
  // 52.5 s, six in all.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tries).toBeLessThan(8);
  retry.stop();
  expect(vi.getTimerCount()).toBe(0);
});
