// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { installVaultSchema } from "../../shell/vault-schema";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { canonicalFrontmatterText, cyrb53, frontmatterHash } from "./frontmatter-hash";
import { convertNoteOrTask, noteTaskConversionLabel } from "./note-task-conversion";
import {
  noteFrontmatterRecord,
  planNoteTypeBackfill,
  retryNoteTypeBackfill,
  runNoteTypeBackfill,
} from "./note-type-backfill";
import { createNoteTypeChangeController } from "./note-type-change";
import { noteTypeIdFromName, validateNoteTypeDraft } from "./note-type-draft";

/**
 * Filled by openVault and emptied after each test by `splice(0)`, so that no ending runs twice.
 * They run last in, first out, one after the other.
 */
const endings: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of endings.splice(0).reverse()) await end();
});

/**
 * The given files are spread last, so a test can replace the default definitions. “novel” has no
 * properties of its own: what it asks of a note comes from “book”.
 */
async function openVault(files: Record<string, string>) {
  const vault = await openTestVault({
    ".quimbel/property-defs.json": '{"author":{"type":"text"},"pages":{"type":"number"}}',
    ".quimbel/note-types.json": JSON.stringify({
      book: { label: "Book", properties: [{ key: "author" }, { key: "pages" }] },
      novel: { label: "Novel", extends: "book", properties: [] },
    }),
    ...files,
  });
  // The schema is installed while this line runs, and what the call returns becomes the second
  // ending. In reverse order it runs before the data layer shuts down.
  endings.push(() => vault.data.shutdown(), installVaultSchema(vault.data));
  return vault;
}

it("hashes equal properties alike, whatever their order", () => {
  // Values that are published with the function.
  expect([cyrb53("a"), cyrb53("revenge")]).toEqual([7929297801672961, 4051478007546757]);
  expect(canonicalFrontmatterText({ b: [1, { z: null }], a: "x" })).toBe('{"a":"x","b":[1,{"z":null}]}');
  expect(frontmatterHash({ a: 1, b: 2 })).toBe(frontmatterHash({ b: 2, a: 1 }));
  // A number and the text that looks like it must not hash alike, or a change of kind would pass
  // unnoticed.
  expect(frontmatterHash({ a: 1 })).not.toBe(frontmatterHash({ a: "1" }));
});

it("gives notes of a type the properties they lack, and leaves every value", async () => {
  // A lacks only “pages”, since an empty author counts as present. B is a “novel” and so belongs
  // to “book” by inheritance, but lacks nothing. C has no type and isn't counted, which leaves a
  // total of 2.
  const { data, fs } = await openVault({
    "A.md": '---\nid: a\ntitle: A\ntype: book\nauthor: ""\n---\nText',
    "B.md": "---\nid: b\ntitle: B\ntype: novel\nauthor: Ada\npages: 3\n---\nText",
    "C.md": "---\nid: c\ntitle: C\n---\nText",
  });
  const preview = await planNoteTypeBackfill("book", { data });
  expect(preview).toMatchObject({ total: 2, missingNoteCount: 1, missingKeyCounts: { pages: 1 }, unresolvedIds: [] });

  // Another program changes the note between the reading and the write.
  const get = vi.spyOn(data, "get").mockImplementationOnce(async (id) => {
    // The spy must go first, or the two calls below wouldn't reach the real data layer as they
    // should. The note returned is the one read before the update, so the run works from an
    // outdated copy.
    get.mockRestore();
    const note = await data.get(id);
    await data.update(id, { author: "Grace" });
    return note;
  });
  // A conflicts because it changed after it was read, and B is skipped as complete. The retry
  // takes the unresolved ids from this result and reads A again, now with “Grace” in it.
  const run = await runNoteTypeBackfill("book", { data, candidateIds: ["a", "b"] });
  expect(run).toMatchObject({ conflicted: 1, skipped: 1, unresolvedIds: ["a"] });
  expect(await retryNoteTypeBackfill("book", run, { data })).toMatchObject({ committed: 1, unresolvedIds: [] });
  const text = new TextDecoder().decode(await fs.read("A.md"));
  expect(text).toContain("author: Grace");
  expect(text).toMatch(/^pages:/m);
});

it("changes a type as the person answers, also when the note is saved meanwhile", async () => {
  const { data } = await openVault({
    "A.md": "---\nid: a\ntitle: A\ntype: task\nstatus: todo\ndue: 2026-01-01\nstart: 2026-01-01 10:00\n---\nText",
  });
  // One answer for each call of `apply`: the first cancels, the second agrees to the removals.
  const answers: unknown[] = [false, "remove-all"];
  const controller = createNoteTypeChangeController({
    noteId: "a",
    data,
    getFrontmatter: async () => noteFrontmatterRecord((await data.get("a"))!),
    // Saves the note before it answers, so the change of type has to go on from a note that is
    // newer than the one it began with.
    async chooseRemovals() {
      await data.update("a", {}, "Typed while the question was open");
      return answers.shift();
    },
  });
  expect(await controller.apply("note")).toMatchObject({ status: "cancelled" });
  expect((await data.get("a"))?.type).toBe("task");
  expect(await controller.apply("note")).toMatchObject({ status: "committed" });
  expect(await data.get("a")).toMatchObject({
    type: "note",
    status: null,
    content: "Typed while the question was open",
  });
  // Both answers are used up, so the question was asked once for each `apply`, with no repeat
  // after the save in between.
  expect(answers).toEqual([]);
});

it("makes a task of a note, due today", async () => {
  const { data } = await openVault({
    "A.md": "---\nid: a\ntitle: A\n---\nText",
    "B.md": "---\nid: b\ntitle: B\ntype: book\n---\nText",
  });
  // Only a plain note or a task can be converted. The type that is passed in decides: “recipe”
  // gives null although the note itself is a task by now.
  expect(await convertNoteOrTask({ id: "a", type: "note" }, data)).toBe("task");
  expect(await data.get("a")).toMatchObject({ type: "task", due: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) });
  expect(await convertNoteOrTask({ id: "a", type: "recipe" }, data)).toBeNull();
  expect(noteTaskConversionLabel(data.getFile("b")!)).toBeNull();
});

it.each([
  ["Book Notes", "book-notes"],
  ["Café Menu", "cafe-menu"],
  ["  Reading list!  ", "reading-list"],
  ["3D Prints", "d-prints"],
  ["123", ""],
])("names the type “%s”", (name, id) => expect(noteTypeIdFromName(name)).toBe(id));

it("tells what is wrong with a type before it is saved", () => {
  // The ring runs through the draft: “book” extends “novel” in the definitions, and only the draft
  // makes “novel” extend “book”. The second “due” is reported once, and the blank key gets a
  // message without a name.
  const definitions = { book: { label: "Book", extends: "novel", properties: [] } };
  const properties = [{ key: "due" }, { key: "due" }, { key: "title" }, { key: "unheard" }, { key: " " }];
  expect(validateNoteTypeDraft("novel", { label: "Novel", parent: "book", properties }, { definitions })).toEqual([
    "The types are based on each other in a circle.",
    "Property “due” is listed more than once.",
    "Every note has “title” already.",
    "There is no property “unheard” any more.",
    "Every type property must have a key.",
  ]);
  // A label of spaces is trimmed to nothing and counts as missing.
  expect(validateNoteTypeDraft("ta-sk", { label: " " })).toEqual([
    "Quimbel has a type “ta-sk” already.",
    "A display name is required.",
  ]);
  expect(validateNoteTypeDraft("book2", { label: "Book" })).toEqual([]);
});
