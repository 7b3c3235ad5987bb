/*
 * Checks the live query together with the paged search, the patching of rows, the shaping of
 * results and the store that pages by cursors. All of it runs on a fake clock. Most live tests
 * open a query through `openLive`, advance by 0 ms so that the first run finishes, send changes by
 * hand, then advance by the debounce time and count the calls of `execute`. That first run is part
 * of most counts.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { VaultChange, VaultIndexChangeEvent } from "../../vault/index/changes";
import type { NoteMeta } from "../../vault/index/records";
import type { SearchResult } from "../result";
import { LIVE_DEBOUNCE_MS, MAX_POSTPONED_MS, RELATIVE_DATE_INTERVAL_MS } from "./limits";
import { createLiveQuery, type LiveQueryOptions } from "./live-query";
import { runPagedSearch, searchPage } from "./paged-search";
import { createQueryResultStore } from "./result-store";
import { patchRowFromMeta } from "./row-changes";
import { normalizeSearchResult, resultDiagnostic } from "./search-result";

// Vitest takes a function returned from this hook as its clean-up; `void` makes sure that nothing
// is returned.
beforeEach(() => void vi.useFakeTimers());
// The data layer is shared by the whole module, so a vault that one test installs must not reach
// the next.
afterEach(() => {
  vi.useRealTimers();
  installActiveDataLayer(null);
});

interface Row {
  readonly id: string;
  title: string;
}

/**
 * Opens a query over two fixed rows. `hear` is the query's own handler while it is subscribed and
 * does nothing otherwise, so changes sent to a hidden query get lost, as they would in use. The
 * given options come last and can replace any default, even `execute`; the returned `execute` is
 * then not the one called.
 */
function openLive(options: Partial<LiveQueryOptions<Row>> = {}) {
  const shown: string[][] = [];
  let hear: (changes: VaultChange[]) => void = () => {};
  const execute = vi.fn(
    async (): Promise<Partial<SearchResult<Row>>> => ({
      rows: [
        { id: "a", title: "A" },
        { id: "b", title: "B" },
      ],
    }),
  );
  const live = createLiveQuery<Row>({
    query: "type:task status:todo",
    execute,
    subscribe: (handler) => {
      hear = handler;
      return () => {
        hear = () => {};
      };
    },
    // No subscription at all is a permitted answer, and the query has to cope with null when it
    // ends.
    subscribeWeekStart: () => null,
    onRows: (rows) => shown.push(rows.map(({ title }) => title)),
    ...options,
  });
  const change = (kind: VaultChange["kind"], id: string, rest: Partial<VaultChange> = {}) =>
    hear([{ kind, id, meta: null, ...rest }]);
  return { live, execute, shown, change };
}

const meta = (fields: Partial<NoteMeta>) =>
  ({ id: "a", type: "task", title: "New", subdir: "", ...fields }) as NoteMeta;

// The last column counts runs beyond the first. "Status" differs in case from the query's `status`
// and must still match. Row "a" is shown, yet `due` is neither in the query nor watched, so its
// change costs no run.
it.each<[string, VaultChange["kind"], string, Partial<VaultChange>, runs: number]>([
  ["a field that the query asks for", "updated", "x", { changedKeys: ["Status"] }, 1],
  ["another field", "updated", "a", { changedKeys: ["due"] }, 0],
  ["one that its owner has changed", "updated", "a", { changedKeys: ["status"], origin: "me" }, 1],
  ["a new note that fits", "created", "n", { meta: meta({ type: "task" }) }, 1],
  ["a new note of another type", "created", "n", { meta: meta({ type: "note" }) }, 0],
  ["a note that isn't shown goes", "deleted", "x", {}, 0],
])("runs again only for what can change the result: %s", async (_, kind, id, rest, runs) => {
  const { execute, change } = openLive({ originToken: "me" });
  await vi.advanceTimersByTimeAsync(0);
  // The same change is sent twice to show that both share one run.
  change(kind, id, rest);
  change(kind, id, rest);
  await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS);
  expect(execute).toHaveBeenCalledTimes(1 + runs);
});

it("searches once for a burst of changes, and not only when it has ended", async () => {
  const dependencies = vi.fn(() => ({ arrangement: { groupBy: "priority" } }));
  const { execute, change } = openLive({ dependencies });
  await vi.advanceTimersByTimeAsync(0);
  for (let at = 0; at < 1000; at++) change("updated", `x${at}`, { changedKeys: ["priority"], meta: meta({}) });
  await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS);
  // Two runs: the first one and one for the burst. The first of the 1000 changes asks for the
  // dependencies and sets the timer; the other 999 find a search ahead and skip the question.
  expect([execute.mock.calls.length, dependencies.mock.calls.length]).toEqual([2, 1]);
  // A change every 75 ms keeps restarting the wait of 150 ms. Only the limit of 3000 ms lets a
  // search through within the 6000 ms of this loop.
  for (let waited = 0; waited < 2 * MAX_POSTPONED_MS; waited += LIVE_DEBOUNCE_MS / 2) {
    change("updated", "x", { changedKeys: ["status"] });
    await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS / 2);
  }
  expect(execute.mock.calls.length).toBeGreaterThan(2);
});

it("hears of files without an id also when notes change at the same time", async () => {
  let hear: (event: Partial<VaultIndexChangeEvent>) => void = () => {};
  const { execute } = openLive({
    subscribe(handler) {
      hear = handler as typeof hear;
      return () => {};
    },
  });
  await vi.advanceTimersByTimeAsync(0);
  // A change without changed keys calls for no run of its own, so each count below comes from
  // `files` alone.
  const typed = { kind: "updated", id: "x", meta: null, changedKeys: [] } as const;
  const runsAfter = async (files: VaultIndexChangeEvent["files"]) => {
    // Starts each count from zero, without the first run.
    execute.mockClear();
    hear({ indexChanged: true, changes: [typed], files });
    await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS);
    return execute.mock.calls.length;
  };
  const file = meta({ id: "bare:N.md" });
  expect(await runsAfter([])).toBe(0);
  expect(await runsAfter([{ kind: "created", id: file.id, meta: file }])).toBe(1);
  expect(await runsAfter([{ kind: "adopted", from: file.id, id: "n", meta: meta({ id: "n" }) }])).toBe(1);
});

it("follows what goes from other pages than the one that is shown", async () => {
  // One row out of 60 makes this a page. A deleted note that isn't on it can still shift the rows
  // or the total, if its type fits the query.
  const page = { rows: [{ id: "a", title: "A" }], total: 60 };
  const execute = vi.fn(async () => page);
  const { change } = openLive({ execute });
  await vi.advanceTimersByTimeAsync(0);
  change("deleted", "x", { meta: meta({ type: "note" }) });
  await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS);
  expect(execute).toHaveBeenCalledTimes(1);
  change("deleted", "x", { meta: meta({ type: "task" }) });
  await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS);
  expect(execute).toHaveBeenCalledTimes(2);
});

it("changes a shown row where it stands", async () => {
  const { execute, shown, change } = openLive({
    watchedProps: ["title"],
    originToken: "me",
    // Gives a new object, so the query has to put it in the old row's place.
    patchRow: (row, note) => ({ ...row, title: note?.title ?? "" }),
  });
  await vi.advanceTimersByTimeAsync(0);
  // Its owner's row may show a newer one by now.
  change("updated", "a", { changedKeys: ["title"], meta: meta({ title: "Older" }), origin: "me" });
  change("updated", "a", { changedKeys: ["title"], meta: meta({}) });
  // The first entry comes from the first run, the second from the patch. The owner's own change to
  // "Older" adds none. No time passes between the change and this check, so a patch shows at once.
  expect(shown).toEqual([
    ["A", "B"],
    ["New", "B"],
  ]);
  expect(execute).toHaveBeenCalledOnce();
});

it("follows a property whose letters another computer has put together", async () => {
  const { execute, change } = openLive({ query: "größe:>4" });
  await vi.advanceTimersByTimeAsync(0);
  // In NFD the "ö" is an "o" followed by a combining mark, so the key differs from the query's
  // both in its characters and in its capital letter.
  change("updated", "x", { changedKeys: ["Größe".normalize("NFD")] });
  await vi.advanceTimersByTimeAsync(LIVE_DEBOUNCE_MS);
  expect(execute).toHaveBeenCalledTimes(2);
});

it("rests while it is hidden, and catches up once", async () => {
  const { live, execute, change } = openLive({ query: "due:today" });
  // A query with `today` runs again each minute. The extra millisecond leaves room for the timer
  // that the tick sets.
  await vi.advanceTimersByTimeAsync(RELATIVE_DATE_INTERVAL_MS + 1);
  expect(execute).toHaveBeenCalledTimes(2);
  live.setVisible(false);
  // Nobody hears this change, as a hidden query has ended its subscriptions. Coming back into view
  // makes up for it with a single run, however much was missed.
  change("updated", "a", { changedKeys: ["due"] });
  await vi.advanceTimersByTimeAsync(5 * RELATIVE_DATE_INTERVAL_MS);
  expect(execute).toHaveBeenCalledTimes(2);
  live.setVisible(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(execute).toHaveBeenCalledTimes(3);
  live.destroy();
  await vi.advanceTimersByTimeAsync(5 * RELATIVE_DATE_INTERVAL_MS);
  expect(execute).toHaveBeenCalledTimes(3);
});

it("runs at ever longer distances while the vault never rests, and still shows something", async () => {
  const vault = await openTestVault();
  installActiveDataLayer(vault.data);
  let generation = 0;
  // Each look at the generation gives another number, so every result is out of date by the time
  // it is checked.
  vi.spyOn(vault.data, "getSourceGeneration").mockImplementation(() => generation++);
  const { execute, shown } = openLive();
  await vi.advanceTimersByTimeAsync(10_000);
  // The waits between runs are 0, 100, 200, 400, 800 and 1600 ms, then 3000 ms each time. That
  // puts runs at 0, 0, 100, 300, 700, 1500, 3100, 6100 and 9100 ms: nine in ten seconds. From the
  // third on, results are shown although they are out of date.
  expect(execute.mock.calls.length).toBeLessThan(12);
  expect(shown.length).toBeGreaterThan(0);
});

it("says why a query can't run, without running it", async () => {
  const results: SearchResult<Row>[] = [];
  // The open bracket makes the query invalid. It is refused before any search, and the diagnostic
  // carries the place of the error.
  const { execute } = openLive({ query: "(type:task", onResult: (result) => results.push(result) });
  await vi.advanceTimersByTimeAsync(0);
  expect(execute).not.toHaveBeenCalled();
  expect(resultDiagnostic(results[0])).toMatchObject({ severity: "error", start: expect.any(Number) });
});

it("keeps the index's own records as they are when it patches a row", () => {
  const custom = { Size: 1 };
  // The row shares its `custom` object with the index. The patch may change the row itself, but
  // has to give it a new `custom` and leave the shared one at 1.
  const row = { id: "a", title: "A", custom } as never;
  patchRowFromMeta(row, meta({ custom: { Size: 2 } }), ["title", "Size"]);
  expect([row, custom]).toEqual([{ id: "a", title: "New", custom: { Size: 2 } }, { Size: 1 }]);
});

// A custom property may bear the name of a built-in field. The change then belongs in `custom`,
// and the row's own field of that name stays as it was.
it.each(["type", "filename", "date"])("gives a row what its note has got under the name of a field: %s", (name) => {
  const row = { id: "a", type: "note", filename: "A.md", date: "", custom: { [name]: 1938 } };
  patchRowFromMeta(row as never, meta({ type: "note", filename: "A.md", custom: { [name]: 1939 } }), [name]);
  expect(row).toMatchObject({ type: "note", filename: "A.md", date: "", custom: { [name]: 1939 } });
});

it("joins all pages of a search, each row once", async () => {
  const all = ["a", "b", "c", "d", "e"];
  const searchFn = vi.fn(async (_: string, { offset = 0, limit = 0 }) => ({
    results: all.slice(offset, offset + limit).map((id) => ({ id })) as never[],
    total: 5,
    parsed: null,
    generation: 3,
  }));
  const { rows, total, generation } = await runPagedSearch(" x ", { pageSize: 2, searchFn });
  expect([rows.map(({ id }) => id), total, generation]).toEqual([all, 5, 3]);
  // Five results in pages of two take three requests, at offsets 0, 2 and 4, each with the query
  // trimmed.
  expect(searchFn.mock.calls.map(([query, { offset }]) => [query, offset])).toEqual([
    ["x", 0],
    ["x", 2],
    ["x", 4],
  ]);
  // Offset 3 lies in the second page of two, hence index 1, and five results make three pages.
  expect(await searchPage("x", { pageSize: 2, offset: 3, searchFn })).toMatchObject({
    total: 5,
    pagination: { pageIndex: 1, pageSize: 2, pageCount: 3 },
  });
});

// A total that is no number gives way to the number of rows, here 1, and a generation that is no
// whole number is dropped. Null becomes an empty result.
it.each([
  [null, { rows: [], total: 0, generation: undefined }],
  [
    { rows: [1], total: "7" as never, generation: 3.5 },
    { rows: [1], total: 1, generation: undefined },
  ],
])("brings any result into shape", (record, expected) => {
  const { rows, total, generation } = normalizeSearchResult<number>(record);
  expect({ rows, total, generation }).toEqual(expected);
});

it("hands out pages by cursors, and gives each cursor back", async () => {
  const released: string[] = [];
  const pages: Record<string, Partial<SearchResult<Row>>> = {
    first: { rows: [{ id: "a", title: "A" }], cursor: "2" },
    2: { rows: [{ id: "b", title: "B" }], cursor: null },
  };
  const store = createQueryResultStore<Row>({
    queryPage: async (_, { cursor }) => pages[cursor ?? "first"],
    subscribe: () => null,
    getDateContext: () => ({ now: new Date(0), weekStart: "monday", timeZone: "UTC" }),
    subscribeWeekStart: () => null,
    normalizeResult: (raw) => (raw ?? {}) as Partial<SearchResult<Row>>,
    patchRow: () => undefined,
    isSelfOrigin: () => false,
    releaseCursor: (cursor) => released.push(cursor),
  });
  const seen: string[][] = [];
  store.subscribe(({ rows }) => seen.push(rows.map(({ id }) => id)));
  await vi.advanceTimersByTimeAsync(0);
  expect(store.hasNextPage).toBe(true);
  await store.nextPage();
  // A subscriber hears the present state at once, here without rows, then each page. The cursor
  // "2" is given back once its page has come, and the null cursor of that page ends the paging.
  expect([seen, released, store.hasNextPage]).toEqual([[[], ["a"], ["b"]], ["2"], false]);
  // Destroying the store must not leave a caller waiting: the promise still settles, with the one
  // row of the present page.
  const late = store.nextPage();
  store.destroy();
  expect((await late).rows).toHaveLength(1);
});
