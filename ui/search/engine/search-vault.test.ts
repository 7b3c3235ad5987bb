/*
 * Runs searches against a small vault that is built from `FILES` before each test, and checks ids,
 * order, snippets, totals and warnings. The local `searchVault` hands over whichever vault `vault`
 * holds at the time of the call, so a test may open another one first. Notes are read through the
 * vault's own data layer. Where a test needs an index, a failing read or a change in the middle of
 * a search, it passes a plain object as the index or spies on `readNoteBody`.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { noteText, openTestVault, type TestVault } from "../../vault/data-layer/test-vault";
import type { SearchIndexPort } from "../index-port";
import { createFormulaRowView } from "../matching/formula-row";
import type { SearchRecord } from "../result";
import { evaluateDerived, whenDerivedReady } from "./derived";
import type { SearchOptions, SearchReply } from "./options";
import { listMatchingNotes, searchVault as searchAnyVault } from "./search-vault";

const note = (id: string, title: string, header: string, body = "") => noteText(id, title, body, `${header}\n`);
/**
 * The tests count on these words: "sea" stands in the title of Water, in the text of Garden and as
 * a tag in Trip, and "roses" also in a private note and in a file without a header.
 */
const FILES = {
  "Trip.md": note("trip", "Trip", "type: note", "To [[Garden]], see [[Map.pdf]] #sea\nand back"),
  "Home/Garden.md": note("garden", "Garden", "type: note", "Roses and a sea of tulips"),
  "Home/Water.md": note(
    "water",
    "Water the sea roses",
    "type: task\nstatus: todo\ndue: 2026-05-01\ntags: ['#home']\nroom: [blue, red]\npriority: 1",
  ),
  "Home/Secret.md": note("secret", "Secret roses", "type: note\nprivate: true", "hidden"),
  "Party.md": note(
    "party",
    "Party",
    "type: event\nstart: 2026-05-03T18:00\nend: 2026-05-03T22:00",
    "A **quick\n> brown** fox",
  ),
  "Loose roses.md": "no header, but petals",
  "Map.pdf": "%PDF",
};

let vault: TestVault;
beforeEach(async () => {
  vault = await openTestVault(FILES);
  await vault.data.index.rescanVaultAssets(vault.fs);
});
// The vault is replaced before each test anyway, but a spy on `console` would outlast its test.
afterEach(() => void vi.restoreAllMocks());

/**
 * The options are spread last, so a test can also replace the scope.
 */
const searchVault = (query: string, options: SearchOptions = {}) =>
  searchAnyVault(query, { workspaceScope: { dataLayer: vault.data }, ...options });

const ids = ({ results }: SearchReply) => results.map(({ id }) => id);

it.each([
  ['status:"To do"', "status:todo"],
  ["Status:Todo", "Status:todo"],
  ["#Home", "#home"],
  ["Tags:home", "tag:home"],
  ["path:home", "path:Home"],
  ['path:"Home › Sheds"', "path:Home/Sheds"],
  ["source:Road", "source:~Road"],
])("says what to write in place of %s, which finds nothing", async (query, meant) => {
  vault = await openTestVault({ ...FILES, "Home/Sheds/Old.md": note("old", "Old", 'source: "[[Places/Road]]"') });
  // The prefix `type:note ` is ten characters long, which is why the warning starts at 10.
  const { total, parsed } = await searchVault(`type:note ${query}`);
  expect(total).toBe(0);
  expect(parsed?.diagnostics).toMatchObject([
    { severity: "warning", message: `${query} finds nothing. Write ${meant}`, start: 10 },
  ]);
  // The proposed form must find something by itself, or the advice would be worthless.
  expect((await searchVault(meant)).total).toBeGreaterThan(0);
});

it("says nothing of values that nothing has, and of searches that find something", async () => {
  // Each query stays silent for its own reason: `in-progress` is already written as it is stored,
  // no note has an `area`, the third finds notes through "roses", and the conditions of the last
  // are negated apart from a plain word.
  for (const query of ["status:in-progress", "area:none", "status:Todo OR roses", "-type:note -#Home tulips"]) {
    expect((await searchVault(query)).parsed?.diagnostics, query).toEqual([]);
  }
  // No note here is in progress. The form comes from the built-in task statuses, which are tried
  // before the records.
  const [warning] = (await searchVault('status:"In progress"')).parsed!.diagnostics;
  expect(warning?.message, "though nothing is just now").toContain("Write status:in-progress");
});

it.each([
  ["", ["garden", "party", "trip", "water", "asset:Map.pdf", "bare:Loose roses.md"]],
  ["roses", ["garden", "water", "bare:Loose roses.md"]],
  ["petals", ["bare:Loose roses.md"]],
  ["sea roses", ["garden", "water"]],
  ["roses type:task", ["water"]],
  ["type:task status:todo due:2026-05", ["water"]],
  ["-roses type:note", ["trip"]],
  ["tulips OR type:event", ["garden", "party"]],
  ["title:garden", ["garden"]],
  ["occurs:2026-05-03", ["party"]],
  ["occurs:>2026-05-03", []],
  ["where:\"prop('status') == 'todo'\"", ["water"]],
  ["type:pdf", ["asset:Map.pdf"]],
  ["hidden", []],
  ["#home", ["water"]],
  ['tag:"#home"', ["water"]],
  ['"a quick brown fox"', ["party"]],
  ['"quick fox"', []],
  ["room:red", ["water"]],
  ["priority:1", ["water"]],
])("finds by text, fields, dates and formulas: %s", async (query, expected) => {
  // Both sides are sorted, since only membership matters here. Other tests check the order.
  expect(ids(await searchVault(query)).sort()).toEqual([...expected].sort());
});

it("leaves a file where it stood when it becomes a note", async () => {
  const chore = "---\ntype: chore\n---\n";
  vault = await openTestVault({ "Tasks/A.md": chore, "Tasks/B.md": chore, "Tasks/C.md": chore });
  // This search has to come first: the order it saw is where the later ones look up the place of a
  // file that has got an id.
  expect(ids(await searchVault("type:chore"))).toEqual(["bare:Tasks/A.md", "bare:Tasks/B.md", "bare:Tasks/C.md"]);
  const b = await vault.data.ensureId("bare:Tasks/B.md");
  // B now has an id of its own, yet takes place 1 from `bare:Tasks/B.md`, between A at 0 and C at
  // 2. Without that it would move to the front, where notes stand.
  expect(ids(await searchVault("type:chore"))).toEqual(["bare:Tasks/A.md", b, "bare:Tasks/C.md"]);
  const a = await vault.data.ensureId("bare:Tasks/A.md");
  // B is found in the earlier order under its new id this time, and A under its old one.
  expect(ids(await searchVault("type:chore"))).toEqual([a, b, "bare:Tasks/C.md"]);
});

it("shows the pictures of files of other programs", async () => {
  vault = await openTestVault({ "Trip.md": "![[sea.png]]\n", "sea.png": "png" });
  const { results } = await searchVault("type:note");
  expect(results).toMatchObject([{ id: "bare:Trip.md", firstBodyImage: "sea.png" }]);
});

it("puts names before texts and shows the words around a match", async () => {
  const { results, total } = await searchVault("sea");
  expect(total).toBe(3);
  // A match in the title has an empty snippet. In the others, link brackets are dropped and the
  // line break in Trip becomes a space.
  expect(results.map(({ id, snippet }) => [id, snippet])).toEqual([
    ["water", ""],
    ["garden", "Roses and a <mark>sea</mark> of tulips"],
    ["trip", "To Garden, see Map.pdf #<mark>sea</mark> and back"],
  ]);
});

it("follows the links of the note in which the search stands", async () => {
  expect(ids(await searchVault("linkedfrom:this", { contextNoteId: "trip" }))).toEqual(["garden", "asset:Map.pdf"]);
  // Without a context note the search still resolves, with an error in the reply. The range 0 to
  // 15 covers the whole of `linkedfrom:this`.
  expect(await searchVault("linkedfrom:this")).toMatchObject({
    total: 0,
    error: { code: "invalid-query", diagnostics: [{ code: "link-context-missing", start: 0, end: 15 }] },
  });
});

it("answers with a plain list when asked in the older form", async () => {
  // `type` without `signal` or `limit` selects the older form: the query becomes `type:task sea`,
  // and the reply is the bare array of rows.
  const rows = await searchAnyVault("sea", { type: "task", workspaceScope: { dataLayer: vault.data } });
  expect((rows as readonly { id: string }[]).map(({ id }) => id)).toEqual(["water"]);
});

it("gives any page, and filters and sorts by the rules of a view", async () => {
  const options = {
    includeAssets: false,
    presentationFilters: [{ property: "title", operator: "contains", value: "r" }],
    presentationSortRules: [{ property: "title", direction: "desc" }],
  } as const;
  const page = await searchVault("", { ...options, limit: 2 });
  // All five titles contain an "r". In descending order they are Water, Trip, Party, Loose roses
  // and Garden, so the first page holds two ids while the total stays 5.
  expect([page.total, ...ids(page)]).toEqual([5, "water", "trip"]);
  // Offset 4 leaves only the last of the five, though the limit is 2.
  expect(ids(await searchVault("", { ...options, limit: 2, offset: 4 }))).toEqual(["garden"]);
});

it("goes on when one note can't be read", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Taken before the spy is set, because the mock would otherwise call itself.
  const { readNoteBody } = vault.data;
  vi.spyOn(vault.data, "readNoteBody").mockImplementation((id, options) =>
    id === "trip" ? Promise.reject(new Error("disk")) : readNoteBody(id, options),
  );
  // "back" stands only in Trip, whose text fails to load. That costs this one hit and not the
  // whole search.
  expect(ids(await searchVault("tulips OR back"))).toEqual(["garden"]);
});

it("starts again when the vault changes under it, and gives up when that goes on", async () => {
  // Each new note also matches "roses", so the total shows whether the search saw it.
  const change = () => vault.data.create("note", { title: `New roses ${Math.random()}` }, "", "");
  const { readNoteBody } = vault.data;
  let changes = 1;
  vi.spyOn(vault.data, "readNoteBody").mockImplementation(async (id, options) => {
    // The counter drops each time Garden is read. With 1, only the first attempt is disturbed.
    // With 9, the second one is too, and there is no third.
    if (id === "garden" && changes-- > 0) await change();
    return readNoteBody(id, options);
  });
  // Garden, Water, the file without a header and the new note make four.
  expect((await searchVault("roses")).total).toBe(4);
  changes = 9;
  await expect(searchVault("roses")).rejects.toMatchObject({ code: "search-source-changed" });
});

it("asks the index when there is one, and reads the notes when that fails", async () => {
  // Garden is listed as unindexed, so its text is read although the index is ready. The null
  // snippet of Trip makes the search ask `snippets` for it.
  const index = {
    ready: true,
    owner: vault.data,
    unindexed: new Map([["garden", "1"]]),
    query: vi.fn<SearchIndexPort["query"]>(async () => [{ noteId: "trip", rank: 4, snippet: null }]),
    snippets: vi.fn(async () => [{ id: "trip", text: "cut later" }]),
    getInlineTags: () => undefined,
  };
  const { results } = await searchVault("sea type:note", { index });
  expect(results.map(({ id, snippet }) => [id, snippet])).toEqual([
    ["trip", "cut later"],
    ["garden", "Roses and a <mark>sea</mark> of tulips"],
  ]);
  // The index is asked only about texts that can still match `type:note`: Water is a task, Party
  // an event, and the private note isn't in the search at all.
  expect(index.query).toHaveBeenCalledWith('"sea"', new Set(["garden", "trip", "bare:Loose roses.md"]), undefined);
  index.query.mockRejectedValue(new Error("stopped"));
  // With the index failing, both notes are read directly, and the order now follows the ranks
  // worked out from their texts.
  expect(ids(await searchVault("sea type:note", { index }))).toEqual(["garden", "trip"]);
});

it.each([false, true])("finds a locked note by its title alone, with the index or without: %s", async (ready) => {
  const locked = "---\nid: diary\ntype: note\ntitle: Sea diary\nlocked: 1\nlockedKey: k1\n---\nc2VhbGVk\n";
  vault = await openTestVault({ "Diary.md": locked });
  const query = async () => [];
  const index = { ready, owner: vault.data, query, getInlineTags: () => undefined };
  const options = { index, includePrivate: true };
  expect(ids(await searchVault("title:diary", options))).toEqual(["diary"]);
  // A plain word doesn't find the note even though "diary" is in its title, and neither does
  // `c2Vh`, with which the stored text begins. Only the condition on the title does.
  expect(ids(await searchVault("diary OR c2Vh", options))).toEqual([]);
});

it("reads only the notes that a growing index doesn't hold yet", async () => {
  const read = vi.spyOn(vault.data, "readNoteBody");
  const index = {
    ready: false,
    owner: vault.data,
    query: vi.fn(),
    // Party is held but has no hit, so it must count as searched and not be read again.
    queryHeld: async () => ({ hits: [{ noteId: "trip", rank: 4, snippet: "" }], held: new Set(["trip", "party"]) }),
    getInlineTags: () => undefined,
  };
  expect(ids(await searchVault("sea", { index }))).toEqual(["water", "trip", "garden"]);
  // The three texts outside `held` are read, once each. They are sorted because the order of
  // reading doesn't matter.
  expect(read.mock.calls.map(([id]) => id).sort()).toEqual(["bare:Loose roses.md", "garden", "water"]);
});

it("shows the lines in which a tag was asked for", async () => {
  // This index reports the tag for every id, so other notes may match as well, and the test picks
  // out Trip.
  const index = { ready: false, owner: vault.data, query: vi.fn(), getInlineTags: () => new Set(["sea"]) };
  const { results } = await searchVault("tag:sea path:/", { index });
  // Lines count from 0 and keep their link brackets, unlike snippets. The second line of the text
  // has no tag and is left out.
  expect(results.find(({ id }) => id === "trip")?.matchLines ?? []).toEqual([
    { lineNumber: 0, text: "To [[Garden]], see [[Map.pdf]] <mark>#sea</mark>" },
  ]);
});

it("sees each change of the vault, whether it brings other notes or only other values", async () => {
  const todo = async () => ids(await searchVault("status:todo"));
  expect(await todo()).toEqual(["water"]);
  // Here the same notes remain and only a value differs. The deletion and creation below change
  // which notes there are.
  await vault.data.update("water", { status: "done" });
  expect(await todo()).toEqual([]);
  await vault.data.delete_("garden");
  const id = await vault.data.create("task", { title: "Weed", status: "todo" }, "", "");
  expect(await todo()).toEqual([id]);
  expect(ids(await searchVault("weed"))).toEqual([id]);
});

it("lists notes alone, also those without an id, and no private ones", async () => {
  const found = await listMatchingNotes("roses", { workspaceScope: { dataLayer: vault.data } });
  // The private note and the PDF are missing, while the file without a header is listed under its
  // `bare:` id.
  expect(found.map(({ id }) => id)).toEqual(["garden", "water", "bare:Loose roses.md"]);
});

it("works out a note's lookups once their module is loaded", async () => {
  const { data } = vault;
  expect(evaluateDerived("trip", {}, { data })).toBeNull();
  await whenDerivedReady();
  // An empty object means a known note without lookups. Null stands for an unknown note, or for a
  // module that isn't loaded yet.
  expect(evaluateDerived("trip", {}, { data })).toEqual({});
  expect(evaluateDerived("nobody", {}, { data })).toBeNull();
});

it("gives, finds and orders a file without a header by the time it was written", async () => {
  const [row] = (await searchVault("petals")).results;
  const written = new Date(row!.fileModified!).toISOString();
  // The file has no header to take a date from, so `updated` is its modification time as an ISO
  // string.
  expect(row!.updated).toBe(written);
  expect(ids(await searchVault(`petals updated:${written.slice(0, 10)}`))).toEqual([row!.id]);
  expect(ids(await searchVault(`petals updated:<${written.slice(0, 10)}`))).toEqual([]);
  const { results } = await searchVault("type:note sort:modified");
  // Compares the order with the same values sorted as text and reversed, so the newest must come
  // first.
  expect(results.map(({ updated }) => updated)).toEqual(
    results
      .map(({ updated }) => updated)
      .toSorted()
      .reverse(),
  );
  expect(createFormulaRowView(row as unknown as SearchRecord).getProp("updated")).toBe(written);
});
