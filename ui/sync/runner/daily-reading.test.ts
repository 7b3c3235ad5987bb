/*
 * Runs `DailyReading` on fake timers through two rounds, with one state store that outlives the
 * first reader, so that the second has to go on from what was stored.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { CONTENT_PARTS } from "../engine/unseen-changes";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { DailyReading } from "./daily-reading";

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => vi.useRealTimers());

const MINUTE = 60_000;

it("has all files read once a day, but neither at the start nor while somebody writes", async () => {
  const state = new MemorySyncStateStore();
  const read: number[] = [];
  const begin = () =>
    new DailyReading({ state, scope: "a", now: Date.now, readPart: async (part) => void read.push(part) });
  const first = begin();
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(read).toEqual([]);
  for (let save = 0; save < 10; save++) {
    // Saves come every 30 seconds, within the quiet minute, so each wake from minute 5 on is put
    // off.
    first.putOff();
    await vi.advanceTimersByTimeAsync(MINUTE / 2);
  }
  expect(read).toEqual([]);
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  const before = read.length;
  expect(before).toBeGreaterThan(10);
  first.dispose();
  // The next start goes on with the rest.
  const second = begin();
  await vi.advanceTimersByTimeAsync(20 * 60 * MINUTE);
  expect(read).toEqual(Array.from({ length: CONTENT_PARTS }, (_, part) => part));
  await vi.advanceTimersByTimeAsync(10 * 60 * MINUTE);
  // About 30 hours have passed by now: more than one day since the first round began, less than
  // two, hence exactly two rounds.
  expect(read.length).toBe(2 * CONTENT_PARTS);
  second.dispose();
});
