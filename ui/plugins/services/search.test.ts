/*
 * Tries the search and asset methods as a plug-in calls them, and the check of what a viewer may
 * be given. Most tests get a small vault from `openVault`, call the methods of the test plug-in,
 * then change the vault through `data` to see what the plug-in learns of it. Much of it concerns
 * what must stay out of rows and totals, and when a cursor stops being valid. What arrives by
 * observing or watching comes later than the change, hence the waiting.
 */
import { IDBFactory } from "fake-indexeddb";
import { afterEach, describe, expect, it, vi } from "vitest";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import type { PluginAssetDto } from "../../records/plugin-api/method-values";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { admitViewerAssetContent } from "./asset-content";
import { PluginStorage } from "./storage";
import { activateTestPlugin, createTestServices } from "./test-services";

afterEach(() => installActiveDataLayer(null));

/**
 * Each call has a database of its own, so nothing stored by one test is found by the next. The
 * result joins the vault, the services and the activated plug-in in one object.
 */
async function openVault(files: Readonly<Record<string, string>>) {
  const vault = await openTestVault(files, { personalVaultIdentity: "vault" });
  installActiveDataLayer(vault.data);
  const { services } = createTestServices(new PluginStorage(new IDBFactory()));
  return { ...vault, services, ...activateTestPlugin(services, {}) };
}

/**
 * The title is the id in capitals: "a" is titled "A", which the expected rows rely on.
 */
const note = (id: string, header = "", body = "") => noteText(id, id.toUpperCase(), body, header);

describe("a search of a plug-in", () => {
  // Four of the six may be known: A.md, B.md, Loose.md and Plan.pdf. The private and the locked
  // note must be missing from the total as well, as a higher number would give them away.
  const files = {
    "A.md": note("a", "area: x\n"),
    "B.md": note("b"),
    "Hidden.md": note("hidden", "private: true\n"),
    "Locked.md": "---\nid: locked\ntitle: Locked\nlocked: 1\nlockedKey: k\n---\nAAAA",
    "Loose.md": "just words",
    "Plan.pdf": "%PDF-",
  };

  it("gives pages of all that it may know of, and counts nothing else", async () => {
    const { methods } = await openVault(files);
    const first = await methods["search.query"]("", { limit: 3 });
    expect(first).toMatchObject({ total: 4, diagnostics: [], dateContext: { weekStart: "sunday" } });
    expect(first.rows).toMatchObject([
      { kind: "note", id: "a", title: "A", path: "A.md", properties: { area: "x" } },
      { kind: "note", id: "b" },
      { kind: "bare-file", id: null, path: "Loose.md", propertiesRevision: null },
    ]);
    const known = await methods["metadata.get"]("a");
    expect(first.rows[0]?.propertiesRevision).toBe(known?.propertiesRevision);
    const { cursor } = first;
    // The page size belongs to what a cursor is bound to, so 2 in place of 3 is refused. The
    // refusal doesn't use the cursor up: the next call still succeeds with it.
    const other = methods["search.query"]("", { limit: 2, cursor });
    await expect(other).rejects.toMatchObject({ code: "cursor-invalid" });
    const last = await methods["search.query"]("", { limit: 3, cursor });
    expect(last).toMatchObject({ rows: [{ kind: "asset", path: "Plan.pdf" }], total: 4, cursor: null });
    // Both pages must report the same clock, or a relative date could mean another day halfway
    // through the results.
    expect(last.dateContext).toEqual(first.dateContext);
    // A cursor that has given its page is spent, even for the very same request.
    await expect(methods["search.query"]("", { limit: 3, cursor })).rejects.toMatchObject({ code: "cursor-invalid" });
  });

  it("says what is wrong with a query", async () => {
    const { methods } = await openVault(files);
    // A query that can't be parsed is still answered, with no rows and an error among the
    // diagnostics. Only one that is too long, by a single character below, makes the call fail.
    const { rows, total, diagnostics } = await methods["search.query"]("(a");
    expect([rows, total, diagnostics[0]?.severity]).toEqual([[], 0, "error"]);
    await expect(methods["search.query"]("x".repeat(8_193))).rejects.toMatchObject({ code: "invalid-input" });
  });

  it("follows the vault, in which a note that is hidden has gone", async () => {
    const { methods, data } = await openVault(files);
    // Without bare files and assets only the notes A and B are left, so pages of one give a total
    // of 2 and a next page.
    const store = methods["search.observe"]({ query: "", includeBare: false, includeAssets: false, pageSize: 1 });
    const seen: string[][] = [];
    store.subscribe(({ rows }) => seen.push(rows.map(({ title }) => title)));
    await vi.waitFor(() => expect(seen.at(-1)).toEqual(["A"]));
    expect([store.hasNextPage, store.snapshot.total]).toEqual([true, 2]);
    expect((await store.nextPage()).rows).toMatchObject([{ id: "b" }]);
    await data.update("b", { private: true });
    await vi.waitFor(() => expect(seen.at(-1)).not.toContain("B"));
    store.destroy();
    // Made after `destroy`, so its title must never reach the listener.
    await data.create("note", { title: "C" }, "", "");
    expect(seen.flat()).not.toContain("C");
  });
});

describe("the files of a vault", () => {
  const files = { "a.txt": "one", "b.JSON": "{", "c.pdf": "%PDF-", "d.txt": "x\u0000", "N.md": note("n") };

  it("are listed page by page, as long as none comes or goes", async () => {
    const { methods, data } = await openVault(files);
    // Case and repetition don't matter: "TXT" and "txt" are one extension, and a.txt, c.pdf and
    // d.txt make the total of 3.
    const first = await methods["assets.list"]({ limit: 2, extensions: ["TXT", "pdf", "txt"] });
    expect(first).toMatchObject({ total: 3, assets: [{ path: "a.txt", mediaType: "text/plain", sizeBytes: 3 }, {}] });
    // The same extensions in another order and spelling, and without the limit, still fit the
    // cursor.
    const next = { cursor: first.cursor, extensions: ["pdf", "txt"] };
    expect(await methods["assets.list"](next)).toMatchObject({ assets: [{ path: "d.txt" }], cursor: null });
    const again = await methods["assets.list"]({ limit: 1 });
    // A new file could shift the places of the others, so a cursor from before it is refused.
    await data.saveAsset("x/new.txt", new Blob(["1"]));
    const late = methods["assets.list"]({ limit: 1, cursor: again.cursor });
    await expect(late).rejects.toMatchObject({ code: "cursor-invalid" });
    // In turn a character that isn't allowed, a name of 33 characters, and a list of 65 entries.
    // The last is refused although all its entries are the same.
    for (const extensions of [["+a"], ["x".repeat(33)], Array(65).fill("a")]) {
      await expect(methods["assets.list"]({ extensions })).rejects.toMatchObject({ code: "invalid-input" });
    }
  });

  // Each row holds a path, the limit in bytes and the expected error, with null for success. The
  // limit is inclusive: "one" has 3 bytes, so 3 is enough and 2 is not.
  it.each([
    ["a.txt", 3, null],
    ["a.txt", 2, "size-limit"],
    ["b.JSON", 9, "invalid-input"],
    ["c.pdf", 9, "invalid-input"],
    ["d.txt", 9, "invalid-input"],
    ["N.md", 999, "invalid-input"],
    ["none.txt", 9, "not-found"],
    [".quimbel/plugin-secrets.json", 9, "invalid-input"],
  ])("are read as text: %s within %i bytes", async (path, maxBytes, code) => {
    const { methods } = await openVault(files);
    const reading = methods["assets.readText"](path, { maxBytes });
    if (code) await expect(reading).rejects.toMatchObject({ code });
    else expect(await reading).toBe("one");
  });

  it("aren't told of by a plug-in that nobody has approved, where they belong to private notes", async () => {
    // The later "N.md" replaces the one from `files`. So a.txt is embedded by the private diary
    // alone and d.txt by an ordinary note.
    const { data, plugin, manifest, scope, services } = await openVault({
      ...files,
      "Diary.md": note("diary", "private: true\n", "![[a.txt]]"),
      "N.md": note("n", "", "![[d.txt]]"),
    });
    const trial = { plugin, manifest, scope, caller: "live-view", preview: true, isTrial: true } as const;
    const methods = services.open(trial).methods as PluginMethods;
    const { assets, total } = await methods["assets.list"]({ extensions: ["txt"] });
    expect([total, assets.map(({ path }) => path)]).toEqual([1, ["d.txt"]]);
    // The same answer as for a file that doesn't exist, so the error doesn't reveal that a.txt is
    // there.
    await expect(methods["assets.readText"]("a.txt", { maxBytes: 9 })).rejects.toMatchObject({ code: "not-found" });
    const found = await methods["search.query"]("type:txt");
    expect([found.total, found.rows.map(({ path }) => path)]).toEqual([1, ["d.txt"]]);
    // The methods opened earlier see the difference at once: the rule is applied at each call, not
    // when the services are opened.
    await data.update("diary", { private: false });
    expect(await methods["assets.readText"]("a.txt", { maxBytes: 9 })).toBe("one");
    expect((await methods["search.query"]("type:txt")).total).toBe(2);
  });

  it("are watched, also while they are gone", async () => {
    const { methods, data } = await openVault(files);
    const told: (PluginAssetDto | null)[] = [];
    const watch = methods["assets.watch"]("a.txt", (asset) => told.push(asset));
    // Three writes at once may be told of in fewer steps, so only the last state is checked:
    // "longer" has 6 bytes.
    await Promise.all([1, 2, 3].map(() => data.writeFile("a.txt", new TextEncoder().encode("longer"))));
    await vi.waitFor(() => expect(told.at(-1)).toMatchObject({ sizeBytes: 6 }));
    await data.deleteVaultFile("a.txt");
    await vi.waitFor(() => expect(told.at(-1)).toBe(null));
    watch.dispose();
  });

  it("reach a viewer only as what it declared", () => {
    // With at most 3 bytes "one" just fits and "four" is one too long. The zero character passes
    // on size and extension but isn't accepted as text.
    const viewer = { extensions: ["txt"], mediaTypes: ["text/plain"], maxBytes: 3, content: "text" } as const;
    const admit = (path: string, text: string) => admitViewerAssetContent(path, new TextEncoder().encode(text), viewer);
    const content = { kind: "text", text: "one" };
    expect(admit("a.txt", "one")).toEqual({ extension: "txt", mediaType: "text/plain", content });
    expect(() => admit("a.csv", "one")).toThrow("not declared");
    expect(() => admit("a.txt", "four")).toThrow("exceeds");
    expect(() => admit("a.txt", "\u0000")).toThrow("do not agree");
  });
});
