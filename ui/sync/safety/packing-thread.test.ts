/*
 * Checks when packing moves to a worker and when that worker ends. TestWorker replies in a
 * microtask with its task's id as the packed bytes, or reports an error.
 */
import { afterEach, expect, it, vi } from "vitest";
import { gunzipWithLimit } from "./gzip";
import { PackingThread } from "./packing-thread";

/** Answers as the real one does, or not at all. */
class TestWorker {
  onmessage: ((event: unknown) => void) | null = null;
  onerror: (() => void) | null = null;
  isEnded = false;
  packed = 0;

  constructor(private readonly works: boolean) {}

  postMessage({ id }: { readonly id: number }): void {
    this.packed += 1;
    queueMicrotask(() =>
      this.works ? this.onmessage?.({ data: { id, result: new Uint8Array([id]) } }) : this.onerror?.(),
    );
  }

  terminate(): void {
    this.isEnded = true;
  }
}

afterEach(() => void vi.useRealTimers());

const bytes = new TextEncoder().encode("A note.");
const times = (count: number) => Array.from({ length: count });

it("packs a whole vault in a thread that ends afterwards, and a few notes without one", async () => {
  // Only these two timers are faked, so the promises and microtasks that the packing waits for
  // still run by themselves.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const workers: TestWorker[] = [];
  const thread = new PackingThread(() => workers[workers.push(new TestWorker(true)) - 1] as unknown as Worker);
  for (const _ of times(50)) await thread.gzip(bytes);
  expect(workers).toHaveLength(0);
  // These are calls 51 to 70 without a rest, all above the limit of 50, and they share one worker.
  expect(await Promise.all(times(20).map(() => thread.gzip(bytes)))).toHaveLength(20);
  expect(workers.map(({ packed, isEnded }) => [packed, isEnded])).toEqual([[20, false]]);
  vi.advanceTimersByTime(5000);
  expect(workers[0]!.isEnded).toBe(true);
  await thread.gzip(bytes);
  // The rest set the count back to zero, so this call is the first of a new row and needs no
  // second worker.
  expect(workers).toHaveLength(1);
});

it("packs in the window where no thread can be had", async () => {
  const thread = new PackingThread(() => new TestWorker(false) as unknown as Worker);
  // Calls 51 to 60 go to the failing worker and must fall back to packing here.
  const packed = await Promise.all(times(60).map(() => thread.gzip(bytes)));
  for (const each of packed) expect(await gunzipWithLimit(each)).toEqual(bytes);
});
