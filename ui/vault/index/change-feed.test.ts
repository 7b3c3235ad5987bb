/*
 * Checks how changes are recorded in a batch and how a commit tells them to listeners, using small
 * vaults opened by `openTestIndex`. The first and last tests commit batches and watch who hears
 * what, in which order. The two between look at the batches themselves, without committing them.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  appendVaultChange,
  createIndexChangeBatch,
  hasIndexChanges,
  recordNoteCreated,
  recordNoteUpdate,
  recordPathChange,
  takeChanges,
} from "./change-batch";
import { noteText, openTestIndex } from "./test-index";

// `void` keeps the mock from being returned, as Vitest would call a function returned by
// `beforeEach` as a cleanup.
beforeEach(() => void vi.spyOn(console, "error").mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

it("tells everybody in the same order, whoever fails", async () => {
  const { index } = await openTestIndex({ "A.md": noteText("a", "A") });
  const log: string[] = [];
  index.onVaultIndexChange((event) => log.push(`event ${event.paths} ${Object.isFrozen(event.changes)}`));
  index.onIndexChangeList((changes) => log.push(`changes ${changes.map(({ bodyChangedKeys }) => bodyChangedKeys)}`));
  index.onNoteTypeChange("task", () => log.push("type"));
  // Prefixes go by whole path segments: "A" must not take in "A.md", while "A.md/" in the next
  // line matches the file itself.
  index.subscribeVaultFilePrefix("A", () => log.push("wrong prefix"));
  index.subscribeVaultFilePrefix("A.md/", (path, kind) => log.push(`prefix ${path} ${kind}`));
  index.subscribeVaultFile("A.md", () => log.push("file"));
  // Registered before the listener that logs the paths, so that the log shows the failure doesn't
  // stop the next one.
  index.onIndexedPaths(() => {
    throw new Error("faulty");
  });
  index.onIndexedPaths((paths) => log.push(`paths ${paths}`));
  index.addIndexedDocumentHook(() => [{ id: "a", changedKeys: ["tags", ""] }]);

  const revision = index.getIndexRevision();
  // An empty batch must not raise the revision.
  index.commitIndexChanges(createIndexChangeBatch());
  expect(index.getIndexRevision()).toBe(revision);

  const before = index.getNoteMeta("a")!;
  const after = { ...before, type: "task", status: "done" };
  const batch = createIndexChangeBatch();
  recordNoteUpdate(batch, before, after);
  // A second change to the same note, of a kind that gets no `bodyChangedKeys` although the hook
  // names its id.
  appendVaultChange(batch, { kind: "deleted", id: "a", meta: after });
  batch.indexedDocuments.set("a", { kind: "upsert", id: "a", title: "A", content: "" });
  index.commitIndexChanges(batch);
  // "tags," is the list of keys for both changes: ["tags"] for the update, without the empty key,
  // and undefined for the deletion, which prints as nothing after the comma.
  expect(log).toEqual(["paths A.md", "file", "prefix A.md modified", "type", "changes tags,", "event A.md true"]);
  expect(index.getIndexRevision()).toBe(revision + 1);
  expect(() => index.subscribeVaultFilePrefix("/", () => {})).toThrow("must be non-empty");
});

it("takes out of a batch what is complete, and leaves a text whose change is still to come", async () => {
  const { index } = await openTestIndex({ "A.md": noteText("a", "A"), "B.md": noteText("b", "B") });
  const [a, b] = [index.getNoteMeta("a")!, index.getNoteMeta("b")!];
  const batch = createIndexChangeBatch("links");
  // Both texts are there before either change is recorded.
  for (const { id, title } of [a, b]) batch.indexedDocuments.set(id, { kind: "upsert", id, title, content: "" });
  // Each call empties the batch of what it returns, so it may run only once per step.
  const told = () => {
    const { paths, changes, indexedDocuments, indexChanged, origin } = takeChanges(batch);
    return [[...paths.keys()], changes.map(({ id }) => id), [...indexedDocuments.keys()], indexChanged, origin];
  };
  recordNoteUpdate(batch, a, a);
  // The text of "b" is held back, since no change to "b" has been recorded yet. The origin stays
  // with the batch.
  expect(told()).toEqual([["A.md"], ["a"], ["a"], true, "links"]);
  recordNoteUpdate(batch, b, b);
  expect(told()).toEqual([["B.md"], ["b"], ["b"], true, "links"]);
  expect(hasIndexChanges(batch)).toBe(false);
});

it("records what became of a note", async () => {
  const { index } = await openTestIndex({ "A.md": noteText("a", "A", "", "project: x\nrank: 1\n") });
  const before = index.getNoteMeta("a")!;
  // `rank` stays 1, so of the custom properties only `project` may show up among the changed keys.
  const after = { ...before, filename: "B.md", title: "B", custom: { project: "y", rank: 1 } };
  const batch = createIndexChangeBatch("sync");
  recordNoteUpdate(batch, before, after, { runId: "run" });
  expect([...batch.paths]).toEqual([
    ["A.md", "deleted"],
    ["B.md", "created"],
  ]);
  expect(batch.changes).toMatchObject([
    {
      origin: "sync",
      runId: "run",
      changedKeys: ["title", "filename", "project"],
      relationChanges: [{ property: "project", oldTarget: "x", newTarget: "y" }],
    },
  ]);
  recordNoteUpdate(batch, before, after, { changedKeys: [] });
  // An empty list counts as given and isn't replaced by the compared fields.
  expect(batch.changes[1]?.changedKeys).toEqual([]);
  recordNoteUpdate(batch, before, after, { recordVaultChange: false });
  // The third update still records paths and types, but adds no change.
  expect(batch.changes).toHaveLength(2);

  const created = createIndexChangeBatch();
  recordNoteCreated(created, after);
  // A note created and then modified within one batch is still a new one to listeners.
  recordPathChange(created, "B.md", "modified");
  expect([...created.paths.values()]).toEqual(["created"]);
});

it("tells the watchers of a settings file of every change, and nobody else", async () => {
  const { index, fs, events, write } = await openTestIndex({ "A.md": noteText("a", "A") });
  const path = ".quimbel/plugins/x.json";
  const kinds: string[] = [];
  const heard = vi.fn();
  const end = index.subscribeVaultFile(path, heard);
  index.subscribeVaultFilePrefix(".quimbel/plugins", (_, kind) => kinds.push(kind));
  const look = async () => {
    const batch = createIndexChangeBatch();
    await index.detectFileFamilyChanges(fs, batch);
    index.commitIndexChanges(batch);
  };
  // Nothing has been written yet, so this look must tell nothing.
  await look();
  await write(path, "1");
  await look();
  // Looks again without a write between. A repeated "modified" would show up in `kinds`.
  await look();
  await write(path, "2");
  await look();
  await fs.delete(path);
  await look();
  expect(kinds).toEqual(["created", "modified", "deleted"]);
  expect(heard).toHaveBeenCalledTimes(3);
  // Settings files reach only those who watch their paths, so no general event may come of them.
  expect(events()).toEqual([]);
  end();
  await write(path, "3");
  await look();
  expect(heard).toHaveBeenCalledTimes(3);
});
