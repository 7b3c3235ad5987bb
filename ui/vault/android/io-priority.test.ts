/*
 * Tests in which order a semaphore with two slots admits waiting work. `ask` notes each name on
 * admission, and fake timers set how long each has waited.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { BACKGROUND_ADMISSION_GRACE_MS, IoPrioritySemaphore } from "./io-priority";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const semaphore = new IoPrioritySemaphore(2);
  const admitted: string[] = [];
  const ask = async (name: string, priority: number) => {
    const release = await semaphore.acquire(priority);
    admitted.push(name);
    return release;
  };
  return { ask, admitted };
}

it("lets background work in alone, and only after a person's work has paused", async () => {
  const { ask, admitted } = setUp();
  const [first, second] = await Promise.all([ask("first", 0), ask("second", 0)]);
  const background = ask("background", -1);
  void ask("more background", -1);
  first();
  // Repeats the same release; the order expected below must hold all the same.
  first();
  await ask("person", 0);
  expect(admitted).toEqual(["first", "second", "person"]);
  second();
  await vi.advanceTimersByTimeAsync(BACKGROUND_ADMISSION_GRACE_MS);
  expect(admitted).toEqual(["first", "second", "person", "background"]);
  // The person's slot is still held, so the second background task needs this one, and it gets in
  // without another pause.
  (await background)();
  await vi.advanceTimersByTimeAsync(0);
  expect(admitted.at(-1)).toBe("more background");
});

// Waiting makes up for priority: 2.5 seconds outweigh a lead of 9 but not one of 11. For
// background work, even a minute isn't enough.
it.each([
  ["what waited longer goes before what is a little more urgent", [0, 9], 2500, "early"],
  ["what is much more urgent goes first", [0, 11], 2500, "late"],
  ["equals go in the order in which they came", [3, 3], 0, "early"],
  ["background work gains nothing on a person's", [-5, 0], 60_000, "late"],
])("%s", async (_, [early, late], waitMs, expected) => {
  const { ask, admitted } = setUp();
  const [release] = await Promise.all([ask("a", 0), ask("b", 0)]);
  void ask("early", early ?? 0);
  vi.advanceTimersByTime(waitMs);
  void ask("late", late ?? 0);
  // Frees a single slot, so just one of the two waiting tasks is admitted.
  release();
  await vi.advanceTimersByTimeAsync(0);
  expect(admitted).toEqual(["a", "b", expected]);
});
