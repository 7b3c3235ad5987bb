/*
 * Runs the index against a test vault and a store that is a plain map, so that each test can look
 * at what was written. The vault has to be the active one before the index opens, because the
 * index takes its vault from the active workspace. Changes reach the store later than the tags,
 * which is why the tests wait for the store, by polling or by a retry, but often read the tags
 * right away. Two tests use 120 notes to get beyond the 100 whose texts are taken at once.
 */
import { afterEach, expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { createIndexChangeBatch } from "../../vault/index/change-batch";
import type { SearchTextStore } from "./ports";
import { buildPreviewText } from "./preview-text";
import { loadNotePreviewTexts } from "./previews";
import type { SearchDocument } from "./records";
import { SearchIndex } from "./search-index";

// The active vault is shared by the whole module and would otherwise stay open for the next test.
afterEach(() => installActiveDataLayer(null));

async function openWorld() {
  const held = new Map<string, SearchDocument>();
  const dispose = vi.fn();
  const store: SearchTextStore = {
    // Answers in the order of ids and only with those beyond the given one, so asking again from
    // the last id gives an empty list.
    manifest: async (after) => [...held.values()].filter(({ id }) => id > after).sort((a, b) => (a.id < b.id ? -1 : 1)),
    async apply(documents, removed) {
      // Removals go first, so a note named in both lists is held afterwards.
      for (const id of removed) held.delete(id);
      for (const document of documents) held.set(document.id, document);
    },
    query: async () => [],
    clear: async () => held.clear(),
    dispose,
  };
  const vault = await openTestVault(
    {
      "A.md": noteText("a", "A", "Milk for #home"),
      "B.md": noteText("b", "B", "Call @ann"),
      "Sealed.md": noteText("c", "C", "x", "encrypted: true\n"),
    },
    { personalVaultIdentity: "vault-1" },
  );
  installActiveDataLayer(vault.data);
  const createStore = vi.fn(() => store);
  const index = new SearchIndex({ createStore });
  // Waits for the first refresh, so the tests begin with the notes already in the store.
  await index.open();
  return { ...vault, index, held, createStore, dispose };
}

it("follows the notes, and knows the tags in their texts at once", async () => {
  const { data, index, held, createStore } = await openWorld();
  expect(createStore).toHaveBeenCalledWith("vault-1", "personal");
  expect([index.ready, held.get("a")?.content.trim()]).toEqual([true, "Milk for #home"]);
  const keys: unknown[] = [];
  data.onVaultChange(({ changes }) => keys.push(...changes.map(({ id, bodyChangedKeys }) => [id, bodyChangedKeys])));
  await data.update("a", {}, "Milk for #work");
  await data.update("b", {}, "Call @ann soon");
  expect(keys).toEqual([
    ["a", ["tags"]],
    ["b", undefined],
  ]);
  expect([...(index.getInlineTags("a") ?? [])]).toEqual(["work"]);
  await vi.waitFor(() => expect(held.get("a")?.content).toBe("Milk for #work"));
  await data.delete_("b");
  // The tags go with the change of the vault itself, while the store follows later.
  expect(index.getInlineTags("b")).toBeUndefined();
  await vi.waitFor(() => expect(held.has("b")).toBe(false));
});

it("holds the texts and tags of files without an id, until they get one", async () => {
  const { data, fs, index, held } = await openWorld();
  const write = async (text: string) => {
    // Written past the data layer and then indexed by path, like a file that something else has
    // changed. The retry at the end brings the store up to date before the helper returns.
    await fs.write("in/Theirs.md", new TextEncoder().encode(text));
    const batch = createIndexChangeBatch();
    await data.index.reindexVaultPath(fs, "in/Theirs.md", "modified", batch);
    data.index.commitIndexChanges(batch);
    await index.retry();
  };
  const id = "bare:in/Theirs.md";
  await write("Boats at #sea");
  expect([held.get(id)?.content, [...(index.getInlineTags(id) ?? [])]]).toEqual(["Boats at #sea", ["sea"]]);
  expect(await loadNotePreviewTexts(data, [id], {}, index)).toEqual({ [id]: "Boats at #sea" });
  await write("Boats at #lake");
  expect([...(index.getInlineTags(id) ?? [])]).toEqual(["lake"]);
  // With its own id the note is another one for the index: the entry under the path has to go, and
  // the same text has to come back under the new id.
  const noteId = await data.ensureId("bare:in/Theirs.md");
  await index.retry();
  expect([held.has(id), held.get(noteId)?.content]).toEqual([false, "Boats at #lake"]);
});

it("lets everybody look again once it knows the tags of many new notes", async () => {
  const { data, fs, index } = await openWorld();
  const events: boolean[] = [];
  // True only for an event that names no single note, which is how the index announces that its
  // tags are there.
  data.onVaultChange(({ changes, indexChanged }) => events.push(indexChanged && changes.length === 0));
  const batch = createIndexChangeBatch();
  for (let at = 0; at < 120; at++) {
    await fs.write(`N${at}.md`, new TextEncoder().encode(noteText(`n${at}`, "N", "#new")));
    await data.index.reindexVaultPath(fs, `N${at}.md`, "created", batch);
  }
  data.index.commitIndexChanges(batch);
  // With 120 notes in the batch the texts aren't looked through at once, and the index holds no
  // earlier record to take tags from.
  expect(index.getInlineTags("n7")).toBeUndefined();
  await vi.waitFor(() => expect(events.at(-1)).toBe(true));
  expect([...(index.getInlineTags("n7") ?? [])]).toEqual(["new"]);
});

it("keeps the tags of many notes that are read again, and has those of their new texts afterwards", async () => {
  const { data, fs, index } = await openWorld();
  const writeAll = async (textOf: (at: number) => string) => {
    const batch = createIndexChangeBatch();
    for (let at = 0; at < 120; at++) {
      await fs.write(`N${at}.md`, new TextEncoder().encode(noteText(`n${at}`, "N", textOf(at))));
      await data.index.reindexVaultPath(fs, `N${at}.md`, "modified", batch, { authoritative: true });
    }
    data.index.commitIndexChanges(batch);
  };
  const tags = () => ["n0", "n1"].map((id) => [...(index.getInlineTags(id) ?? [])]);
  await writeAll(() => "#old");
  await index.retry();
  // While paused, the index can't read the new texts, so the tags seen next must be the ones from
  // before.
  index.pause(true);
  await writeAll((at) => (at === 0 ? "#old" : "#newer"));
  // The second note already says "#newer" on the disk. Its old tags stay until it is read again,
  // so that it doesn't seem to have none in between.
  expect(tags()).toEqual([["old"], ["old"]]);
  index.pause(false);
  await index.retry();
  expect(tags()).toEqual([["old"], ["newer"]]);
});

it("closes with the vault", async () => {
  const { index, dispose } = await openWorld();
  // The index is open already, so this only adds the listening. Without it, the closing of the
  // vault would go unnoticed here.
  const stop = index.follow();
  installActiveDataLayer(null);
  // Nothing is awaited before this, so the closing has to be done by the time the active vault is
  // gone.
  expect(dispose).toHaveBeenCalledOnce();
  expect([index.ready, index.owner, index.getStatus().state]).toEqual([false, null, "opening"]);
  stop();
});

it("gives the first words of notes, of private ones only when asked", async () => {
  const { data, index } = await openWorld();
  await data.create("note", { title: "P", private: true }, "Between us", "");
  const privateId = data.listFiles().find(({ title }) => title === "P")!.id;
  // The id given twice yields one entry, and the private note is missing without an error.
  expect(await loadNotePreviewTexts(data, ["a", "a", privateId], {}, index)).toEqual({ a: "Milk for #home" });
  expect(await loadNotePreviewTexts(data, [privateId], { includePrivate: true }, index)).toEqual({
    [privateId]: "Between us",
  });
  // The first fence is closed inside its list item and its code is dropped. The second is never
  // closed, but "below" isn't indented and so no longer belongs to the item, which ends the fence.
  // The fence also began a new block, hence the dot.
  expect(buildPreviewText("- ```js\n  code\n  ```\nWords\n- ```\n  open\n\nbelow")).toBe("Words · below");
});
