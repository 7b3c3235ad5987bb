/*
 * Runs SaveRetry on fake timers against a session whose answer the test swaps, to see that it
 * keeps trying in silence and reports once the failure is gone.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { NotePersistenceView } from "../../note-session/records";
import { SaveRetry } from "./save-retry";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("saves by itself once the disk takes the text again, and only then says so", async () => {
  const full = new Error("The disk is full.");
  let view: NotePersistenceView = { status: "error", dirty: true, revision: 1, error: full, lastSaveFailed: true };
  const flushPersistence = vi.fn(async () => view);
  const changes: string[] = [];
  const retry = new SaveRetry({ flushPersistence, getPersistence: () => view }, ({ status }) => changes.push(status));
  retry.start(full);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(flushPersistence.mock.calls.length).toBeGreaterThan(2);
  expect(changes).toEqual([]);

  // The next try finds no error with the old message, so it reports the view and starts no further
  // wait, which leaves no timer behind.
  view = { status: "idle", dirty: false, revision: 1, error: null, lastSaveFailed: false };
  await vi.advanceTimersByTimeAsync(60_000);
  expect(changes).toEqual(["idle"]);
  expect(vi.getTimerCount()).toBe(0);
});
