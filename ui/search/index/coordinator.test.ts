/*
 * Drives the coordinator against a store and a list of notes kept in memory, under fake timers, so
 * that delayed refreshes and retries wait until the clock is moved. A write to this world raises
 * the note's revision and invalidates the coordinator, which catches up when its timer fires or a
 * search needs it. The tests then look at what the store holds and at the logs of reads, restored
 * tags and statuses.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SearchIndexCoordinator } from "./coordinator";
import { REFRESH_DELAY_MS, SEARCH_BATCH_SIZE, SEARCH_DOCUMENT_MAX_BYTES } from "./limits";
import type { SearchTextStore } from "./ports";
import type { SearchDocument, SearchIndexStatus, SearchSource } from "./records";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** An index over notes in memory. Each entry is a text; an error is what reading it fails with. */
function createWorld(texts: Record<string, string | Error>) {
  const held = new Map<string, SearchDocument>();
  const notes = new Map(Object.entries(texts));
  const revisions = new Map<string, number>();
  const statuses: SearchIndexStatus[] = [];
  const reads: string[] = [];
  const restored: string[] = [];
  let sources: readonly SearchSource[] | null = null;
  // Pages are sorted by id and begin after the given one, because loading goes on from the last id
  // and takes a page shorter than SEARCH_BATCH_SIZE for the end.
  const port = {
    manifest: vi.fn(async (after: string) =>
      [...held.values()]
        .filter(({ id }) => id > after)
        .sort((a, b) => (a.id < b.id ? -1 : 1))
        .slice(0, SEARCH_BATCH_SIZE),
    ),
    apply: vi.fn(async (documents: readonly SearchDocument[], removed: readonly string[]) => {
      for (const id of removed) held.delete(id);
      for (const document of documents) held.set(document.id, document);
    }),
    query: vi.fn(async (expression: string, rows: readonly SearchSource[]) =>
      rows
        .filter(({ id }) => held.get(id)?.content.includes(expression))
        .map(({ id }) => ({ noteId: id, rank: 0, snippet: "" })),
    ),
    clear: vi.fn(async () => held.clear()),
    dispose: vi.fn(),
  } satisfies SearchTextStore;
  const coordinator = new SearchIndexCoordinator({
    port,
    active() {},
    // The coordinator compares lists by identity to see that nothing has changed, so the same
    // array must come back until a write drops it.
    sources: () => (sources ??= [...notes.keys()].map((id) => ({ id, revision: String(revisions.get(id) ?? 0) }))),
    async read({ id, revision }) {
      reads.push(id);
      const text = notes.get(id);
      if (text instanceof Error) throw text;
      return text === undefined ? null : { id, revision, title: id, content: text, tags: [] };
    },
    restore: ({ id }) => restored.push(id),
    changed: (status) => statuses.push(status),
  });
  return {
    coordinator,
    port,
    held,
    reads,
    restored,
    statuses,
    write(id: string, text: string | Error | null) {
      if (text === null) notes.delete(id);
      else notes.set(id, text);
      revisions.set(id, (revisions.get(id) ?? 0) + 1);
      sources = null;
      coordinator.invalidate();
    },
    search: async (text: string, signal?: AbortSignal) =>
      (await coordinator.query(text, new Set(notes.keys()), signal)).map(({ noteId }) => noteId),
  };
}

const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, at) => [`n${at}`, "text"]));

it("reads what changed and nothing else", async () => {
  const { coordinator, held, reads, restored, write, search } = createWorld({ a: "apple", b: "pear", c: "plum" });
  await coordinator.refresh();
  expect(coordinator.getStatus()).toEqual({ state: "ready", indexed: 3, pending: 0 });
  reads.length = 0;
  // Both writes share one timer, since scheduling does nothing while one is set. By then only b is
  // stale; c is missing from the list and is removed without a read.
  write("b", "apple pie");
  write("c", null);
  await vi.advanceTimersByTimeAsync(REFRESH_DELAY_MS);
  expect(reads).toEqual(["b"]);
  expect(restored).toEqual(["a", "b", "c", "b"]);
  expect([...held.keys()]).toEqual(["a", "b"]);
  expect(await search("apple")).toEqual(["a", "b"]);
});

it("goes on without notes that are too long or can't be read, and tries them again when they change", async () => {
  const long = "x".repeat(SEARCH_DOCUMENT_MAX_BYTES / 2);
  const { coordinator, held, restored, write } = createWorld({ a: long, b: new Error("disk"), c: "plum" });
  await coordinator.refresh();
  expect(coordinator.getStatus()).toMatchObject({ state: "ready", indexed: 1, skipped: 2 });
  expect([...coordinator.unindexed.keys()]).toEqual(["a", "b"]);
  expect(restored, "The tags of the long note are known all the same").toEqual(["a", "c"]);
  // Skipping is remembered by revision: b goes from 0 to 1 and is read again, while a stays at 0
  // and is left alone.
  write("b", "pear");
  await vi.advanceTimersByTimeAsync(REFRESH_DELAY_MS);
  expect([...held.keys()].sort()).toEqual(["b", "c"]);
});

it("lets a search in between, and takes indexing up again when that one couldn't wait for it", async () => {
  const { coordinator, held, search } = createWorld(many(3 * SEARCH_BATCH_SIZE));
  // The catch is attached at once because this refresh fails while the test still awaits the
  // search. The search counts itself before its turn comes, so indexing gives way at its first
  // note. All 3 batches are stale then, and a search catches up with one at most.
  const indexing = coordinator.refresh().catch((error) => error.code);
  await expect(search("text")).rejects.toMatchObject({ code: "search-not-ready" });
  expect(await indexing).toBe("search-query-priority");
  // waitFor moves the fake clock itself, which fires the refresh scheduled when indexing gave way.
  await vi.waitFor(() => expect(coordinator.getStatus().state).toBe("ready"));
  expect(held.size).toBe(3 * SEARCH_BATCH_SIZE);
});

it("tells what it holds already, without catching up first", async () => {
  const { coordinator, port, write } = createWorld({ a: "apple", b: "apple", c: "pear" });
  await coordinator.refresh();
  // The coordinator's record of a keeps revision 0 while the list now says 1, so a is neither
  // searched nor told as held. The note c is held without being a hit, which spares the caller
  // reading it.
  write("a", "plum");
  const { hits, held } = await coordinator.queryHeld("apple", new Set(["a", "b", "c"]));
  expect([hits.map(({ noteId }) => noteId), [...held]]).toEqual([["b"], ["b", "c"]]);
  expect(port.apply).toHaveBeenCalledOnce();
});

it("stays ready when somebody calls a search off", async () => {
  const { coordinator, port, search } = createWorld({ a: "apple" });
  await coordinator.refresh();
  const stop = new AbortController();
  port.query.mockImplementationOnce(() => new Promise((_, reject) => stop.signal.addEventListener("abort", reject)));
  const searching = search("apple", stop.signal);
  // Lets the search get as far as the store. Called off sooner, it would end before asking, and
  // the mocked answer would be left for the next search.
  await vi.advanceTimersByTimeAsync(0);
  stop.abort();
  await expect(searching).rejects.toMatchObject({ name: "AbortError" });
  expect(await search("apple")).toEqual(["a"]);
  expect(coordinator.getStatus()).toMatchObject({ state: "ready" });
});

it("tries again by itself after a failure", async () => {
  const { coordinator, port } = createWorld({ a: "apple" });
  port.manifest.mockRejectedValueOnce(new Error("in use by another window"));
  await expect(coordinator.refresh()).rejects.toThrow("another window");
  expect(coordinator.getStatus().state).toBe("error");
  // The first retry waits RETRY_DELAY_MS times 2 to the power of 0; further failures double that
  // up to a limit.
  await vi.advanceTimersByTimeAsync(2_000);
  expect(coordinator.getStatus()).toEqual({ state: "ready", indexed: 1, pending: 0 });
});

it("stops while it is paused", async () => {
  const { coordinator, held, write } = createWorld({ a: "apple" });
  await coordinator.refresh();
  coordinator.pause(true);
  // Invalidating sets no timer during a pause, so even a minute brings no refresh. Ending the
  // pause invalidates again, and that one is scheduled.
  write("b", "pear");
  await vi.advanceTimersByTimeAsync(60_000);
  expect([held.size, coordinator.getStatus().state]).toEqual([1, "paused"]);
  coordinator.pause(false);
  await vi.advanceTimersByTimeAsync(REFRESH_DELAY_MS);
  expect([held.size, coordinator.getStatus().state]).toEqual([2, "ready"]);
});

it("takes notes out at once, also while it is paused or has just read them", async () => {
  const last = `n${SEARCH_BATCH_SIZE}`;
  const { coordinator, port, held } = createWorld(many(SEARCH_BATCH_SIZE + 1));
  // The last one waits for its turn meanwhile.
  port.apply.mockImplementationOnce(async (documents) => {
    for (const document of documents) held.set(document.id, document);
    // Withdrawing doesn't queue behind the running refresh; if it did, this await inside the
    // refresh's own write would never end. The last note has been read by now, and the filter
    // before the second write drops it.
    await coordinator.withdraw([last]);
  });
  await coordinator.refresh();
  expect([held.size, held.has(last)]).toEqual([SEARCH_BATCH_SIZE, false]);
  coordinator.pause(true);
  await coordinator.withdraw(["n0"]);
  expect(held.has("n0")).toBe(false);
});
