/*
 * Tests the preview cache against a fake source whose readings stay open until the test answers
 * them. The maps by key hold the pending readings and the change listeners, and a list records
 * closed sources, so a test can choose when a reading ends, when its note changes and what has
 * been let go. The cache starts its readings a little later than the call, which is why the tests
 * wait before they look or answer.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createEmptyInkSheet } from "../../records/ink/ink-document";
import { createInkPreviewCache, type InkPreviewRead } from "./preview-cache";

const sheet = createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "s" });
/**
 * The cache counts eight bytes of memory for each of these, so 20 bytes weigh 160.
 */
const ready = (size = 10): InkPreviewRead => ({
  status: "ready",
  bytes: new Uint8Array(size),
  sheet,
  revision: "r",
});

/** The readings that go on, by key, each waiting for its answer. */
const reading = new Map<string, { answer(read: InkPreviewRead): void; signal: AbortSignal }>();
const changed = new Map<string, () => void>();
const closed: string[] = [];

/**
 * The source is simply the key here, hence acquire calls that name it twice.
 */
const open = (key: string) => ({
  read: ({ signal }: { readonly signal: AbortSignal }) =>
    new Promise<InkPreviewRead>((answer) => reading.set(key, { answer, signal })),
  watch(listener: () => void) {
    changed.set(key, listener);
    return () => void changed.delete(key);
  },
  close: () => void closed.push(key),
});

const settled = () => vi.waitFor(() => Promise.resolve());
/**
 * Waits until the reading has begun, and removes it before answering, so that a following reading
 * under the same key isn't deleted by mistake.
 */
async function answer(key: string, read: InkPreviewRead): Promise<void> {
  await vi.waitFor(() => expect(reading.has(key)).toBe(true));
  const { answer: give } = reading.get(key)!;
  reading.delete(key);
  give(read);
  await settled();
}

beforeEach(() => {
  reading.clear();
  changed.clear();
  closed.length = 0;
});

describe("previews of handwriting", () => {
  it("read a note once for all who show it, and anew after a change", async () => {
    const cache = createInkPreviewCache({ open });
    const seen: string[] = [];
    const first = cache.acquire("a", "a");
    const second = cache.acquire("a", "a");
    second.subscribe(({ status }) => seen.push(status));
    await answer("a", ready());
    expect(first.state()).toMatchObject({ status: "ready", sheet });
    changed.get("a")!();
    await answer("a", { status: "deleted", reason: "gone" });
    await vi.waitFor(() => expect(first.state()).toEqual({ status: "deleted", reason: "gone" }));
    // The first "loading" is the state told on subscribing; the second comes from the change,
    // before the new answer.
    expect(seen).toEqual(["loading", "ready", "loading", "deleted"]);
  });

  it("never read more than four at once, nor one that was let go at once", async () => {
    const cache = createInkPreviewCache({ open });
    // It takes a slot for a moment but is gone before its source is asked, so d moves up and only
    // e still waits.
    cache.acquire("passed", "passed").release();
    for (const key of ["a", "b", "c", "d", "e"]) cache.acquire(key, key);
    await vi.waitFor(() => expect([...reading.keys()]).toEqual(["a", "b", "c", "d"]));
    expect(cache.stats()).toMatchObject({ loading: 4, queued: 1 });
    await answer("b", ready());
    await vi.waitFor(() => expect(reading.has("e")).toBe(true));
  });

  it("drop a reading that a change has overtaken", async () => {
    const cache = createInkPreviewCache({ open });
    const handle = cache.acquire("a", "a");
    await vi.waitFor(() => expect(reading.has("a")).toBe(true));
    const overtaken = reading.get("a")!;
    changed.get("a")!();
    expect(overtaken.signal.aborted).toBe(true);
    // This answers the overtaken reading. The cache begins the second one only after the first has
    // ended, so the next answer goes to that.
    await answer("a", { status: "late" });
    expect(handle.state().status).toBe("loading");
    await answer("a", ready());
    await vi.waitFor(() => expect(handle.state().status).toBe("ready"));
  });

  it("cost memory only while somebody looks, and make room for those who do", async () => {
    // Room for one sheet of 160 but not for two, which would need 320.
    const cache = createInkPreviewCache({ open, maxEntries: 2, maxBytes: 200 });
    const old = cache.acquire("old", "old");
    await answer("old", ready(20));
    await vi.waitFor(() => expect(cache.stats().retainedBytes).toBe(160));
    old.release();
    expect(closed).toEqual(["old"]);
    expect(changed.size).toBe(0);
    const next = cache.acquire("next", "next");
    await answer("next", ready(20));
    // The released sheet kept its memory until this one needed it, and then its entry went too.
    await vi.waitFor(() => expect(cache.stats()).toMatchObject({ entries: 1, retainedBytes: 160 }));
    const large = cache.acquire("large", "large");
    await answer("large", ready(20));
    // The other sheet is still in use and can't be evicted, so the newcomer gets no room.
    await vi.waitFor(() => expect(large.state().status).toBe("capacity"));
    expect(next.state().status).toBe("ready");
    expect(() => cache.acquire("third", "third")).toThrow("Ink preview capacity reached");
  });

  it("end with their cache", async () => {
    const cache = createInkPreviewCache({ open });
    const handle = cache.acquire("a", "a");
    cache.close();
    expect(handle.state().status).toBe("unavailable");
    expect(() => cache.acquire("a", "a")).toThrow("Ink preview cache closed");
  });
});
