/*
 * Renames tags and properties in test vaults that are opened from a map of file names to texts,
 * then compares what the data layer and the files hold afterwards. Parsed values show that the
 * rename arrived, and raw text shows that its neighbours kept every character. Property renames
 * also need a record of unfinished ones: a map holds it where a second run has to find it, and a
 * store that forgets everything stands in elsewhere. The cases on names, formulas and former keys
 * need no vault and work on plain values.
 */
import { expect, it, vi } from "vitest";
import { testRoutine } from "../../import/routines/test-routine";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { renamedProperties } from "../../note/properties/former-keys";
import { formulasWithOptions, formulasWithProperty, formulasWithTag } from "../../search/formulas/holders";
import type { DataLayerInternals } from "../../vault/data-layer/internals";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { propertyRenameProblem, renameProperty } from "./rename-property";
import { notesToRenameIn, renameTag, tagNameProblem } from "./rename-tag";
import { keptRenames } from "./unfinished-renames";

/**
 * The header has to end with its own line break, or be empty, because the closing dashes follow it
 * directly.
 */
const note = (id: string, header: string, body = "") => `---\nid: ${id}\ntitle: ${id}\n${header}---\n${body}`;

it("renames a tag in lists and text, and nothing that only looks like it", async () => {
  // Three places are the tag: the first word, the one in brackets and the one after End. A longer
  // word, a nested tag, a capital letter, code within a line and a fenced block all stay.
  const body = "#work (#work). #workshop #work/x #Work `#work`\n```\n#work\n```\nEnd #work\n";
  const { data, text } = await openTestVault({
    "A.md": note("a", "tags: [work, job, home]\n", body),
    "B.md": note("b", 'tags: "#work, home"\n'),
    "C.md": note("c", "tags: [workshop]\n", "No `#work` here\n"),
    "Theirs.md": "---\ntags: [work]\nown: 1\n---\nAt #work\n",
    "Diary.md": note("d", "private: true\n", "Tired of #work\n"),
  });
  const before = await text("C.md");
  // Four notes change: a, b, Theirs.md and the private diary, which isn't in the list of ids and
  // is renamed all the same. An id that no note has is reported as failed and doesn't end the run.
  const result = await renameTag(
    data,
    notesToRenameIn(data, ["a", "b", "c", "gone", "bare:Theirs.md"]),
    { from: "work", to: "job" },
    {},
  );
  expect(result).toMatchObject({ changed: 4, failedIds: ["gone"], isStopped: false });
  expect(await text("Diary.md")).toContain("Tired of #job\n");
  const a = (await text("A.md"))!;
  // The note had both names before, so work and job fall together into one entry instead of two.
  expect((await data.get("a"))?.tags).toEqual(["job", "home"]);
  expect(a).toContain("#job (#job). #workshop #work/x #Work `#work`\n```\n#work\n```\nEnd #job\n");
  expect((await data.get("b"))?.tags).toEqual(["job", "home"]);
  // Its only #work stands in code and its tag is workshop, so the file must stay the same to the
  // last character.
  expect(await text("C.md")).toBe(before);
  // A file without an id gets none by that.
  expect(await text("Theirs.md")).toBe("---\ntags: [job]\nown: 1\n---\nAt #job\n");
});

it.each([
  ["job", "work", true],
  ["a/b-c", "work", true],
  ["two words", "work", false],
  ["2026", "work", false],
  ["@ann", "work", false],
  ["@ann", "@bob", true],
])("takes %s for a name of %s: %s", (name, from, isFine) => {
  expect(tagNameProblem(name, from) === "").toBe(isFine);
});

// The signal is raised from within the progress call, when five notes are done. The test expects
// no fixed number, only that the result agrees with the vault: if it says 6, then 6 notes have b
// and the other 24 still have a.
it("stops between two notes, and tells how far it came", async () => {
  const files = Object.fromEntries(
    Array.from({ length: 30 }, (_, index) => [`${index}.md`, note(`n${index}`, "tags: [a]\n")]),
  );
  const { data } = await openTestVault(files);
  const stop = new AbortController();
  const result = await renameTag(
    data,
    Object.keys(files).map((_, index) => `n${index}`),
    { from: "a", to: "b" },
    { signal: stop.signal, onProgress: (done) => done === 5 && stop.abort() },
  );
  expect(result.isStopped).toBe(true);
  const renamed = data.listFiles().filter(({ tags }) => tags?.includes("b"));
  expect(renamed).toHaveLength(result.changed);
  expect(data.listFiles().filter(({ tags }) => tags?.includes("a"))).toHaveLength(30 - result.changed);
});

it("renames a property with its values, definition and place, and never onto another one", async () => {
  // Only the first {=mood} in the text of a is a reference. The longer name moody, the code, the
  // link target and the fenced block have to survive.
  const vault = await openTestVault({
    "A.md": note("a", "mood: good\ncolour: red\n", "So {=mood}, {=moody} `{=mood}` [[{=mood}]]\n```\n{=mood}\n```\n"),
    "B.md": note("b", "mood: 0\n"),
  });
  const data = vault.data as DataLayerInternals;
  const store = new PropertyDefinitionStore(data);
  await store.savePropertyDefinition("mood", { type: "text", label: "mood" });
  await data.putPropertyOrder("a", ["colour", "mood", "tags"]);
  // Each is asked anew, as after a restart.
  const stored = new Map<string, string>();
  // Behaves like the storage of a browser, with null for a missing key. The map is all that
  // outlives a call of unfinished(), so a second run can know of the first only through what was
  // written here.
  const device = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const unfinished = () => keptRenames(device);
  // A key that another property uses is refused, and so is one that the application has for
  // itself, each with its own sentence.
  expect(propertyRenameProblem(data, store, { from: "mood", to: "colour" }, unfinished())).toContain("already");
  expect(propertyRenameProblem(data, store, { from: "mood", to: "due" }, unfinished())).toContain("built-in");
  // Watched only from here on, so that the order saved during the preparation isn't counted below.
  const writes = vi.spyOn(data, "reviseDocument");

  // Somebody gives a note the new key after the question was answered.
  await data.update("b", { feeling: "mine" });
  // Note a is renamed. Note b has both keys by now, so it counts as a conflict and is left alone,
  // and the pair mood and feeling stays on record.
  const first = await renameProperty(data, store, { from: "mood", to: "feeling" }, { unfinished: unfinished() });
  expect(first).toMatchObject({ changed: 1, conflicts: 1 });
  // It may go on under the same key, and no other property may join it.
  expect(propertyRenameProblem(data, store, { from: "mood", to: "feeling" }, unfinished())).toBe("");
  expect(propertyRenameProblem(data, store, { from: "colour", to: "feeling" }, unfinished())).toContain("already");
  expect((await data.get("a"))?.customProperties).toMatchObject({ feeling: "good", colour: "red" });
  expect(await vault.text("A.md")).toContain("\nSo {=feeling}, {=moody} `{=mood}` [[{=mood}]]\n```\n{=mood}\n```\n");
  // The 0 counts as a value. Were it taken for empty, the old key could be dropped here without a
  // conflict.
  expect((await data.get("b"))?.customProperties).toMatchObject({ mood: 0, feeling: "mine" });
  // The new key takes the place of the old one, between its neighbours, and the order is written
  // once for that.
  expect(await data.getPropertyOrder("a")).toEqual(["colour", "feeling", "tags"]);
  expect(writes.mock.calls.filter(([path]) => path.includes("order"))).toHaveLength(1);
  // Both definitions have to exist while b still holds the old key, or its value would lose its
  // type.
  expect(Object.keys(store.getPropertyDefinitionsSnapshot()).sort()).toEqual(["feeling", "mood"]);

  // With the new key gone from b, nothing is in the way any more and the same call finishes the
  // rename.
  await data.update("b", { feeling: undefined });
  expect(
    await renameProperty(data, store, { from: "mood", to: "feeling" }, { unfinished: unfinished() }),
  ).toMatchObject({ changed: 1 });
  // The old key is now listed as a former one, and the label that merely repeated it is gone.
  expect(store.getPropertyDefinitionsSnapshot()).toEqual({ feeling: { type: "text", formerKeys: ["mood"] } });
  // Taking the last pair out leaves an empty record, for which the key itself is removed rather
  // than an empty object stored.
  expect(stored.size).toBe(0);
});

it("renames a property also where another computer has put its name together", async () => {
  // NFD writes the ö as an o and a combining mark. It looks the same as the single letter but is
  // another string, so a plain comparison of keys would miss this note.
  const { data } = await openTestVault({ "A.md": note("a", `${"größe".normalize("NFD")}: 4\n`, "So {=größe}\n") });
  const store = new PropertyDefinitionStore(data);
  await store.savePropertyDefinition("größe", { type: "number" });
  // Reads always find nothing here, so the run can't lean on a rename that was begun before.
  const unfinished = keptRenames({ getItem: () => null, setItem() {}, removeItem() {} });
  const result = await renameProperty(data, store, { from: "größe", to: "size" }, { unfinished });
  expect(result).toMatchObject({ changed: 1, conflicts: 0 });
  expect((await data.get("a"))?.customProperties).toEqual({ size: 4 });
  await data.shutdown();
});

it("lets a property be followed by texts that nobody could change, unless its old name is in use again", async () => {
  const mood = (id: string, value: string) => note(id, `mood: ${value}\n`, "So {=mood}\n");
  const files = {
    "A.md": mood("a", "good"),
    "B.md": mood("b", "bad"),
    "C.md": mood("c", "calm"),
    "D.md": mood("d", "x"),
  };
  const { data, text } = await openTestVault(files, {
    derivePasswordKey: async ({ password }) => {
      return new Uint8Array(await crypto.subtle.digest("SHA-256", new TextEncoder().encode(password)));
    },
  });
  const store = new PropertyDefinitionStore(data);
  await store.savePropertyDefinition("mood", { type: "text", defaultValue: "fine" });
  // Each note now keeps the old key out of reach of a rename: b is locked, an older version of a
  // says good, and c and d lie in the trash.
  await data.setupLocker("pass");
  await data.lockNote("b");
  await data.update("a", { mood: "better" });
  for (const id of ["c", "d"]) await data.delete_(id);
  const unfinished = keptRenames({ getItem: () => null, setItem() {}, removeItem() {} });
  // Two renames in a row, so whoever reads an old text has to follow the former keys from mood
  // over humour to feeling.
  for (const [from, to] of [
    ["mood", "humour"],
    ["humour", "feeling"],
  ] as const) {
    await renameProperty(data, store, { from, to }, { unfinished });
  }
  const locked = await data.readLockedNote("b");
  expect(locked).toMatchObject({ frontmatter: { feeling: "bad" }, content: "So {=feeling}\n" });
  expect(locked.frontmatter).not.toHaveProperty("mood");
  // Versions that a rename made are left out. The last of the others is the text from before the
  // update, with good instead of better.
  const [first] = (await data.getVersions("a")).filter(({ source }) => !source.includes("rename")).slice(-1);
  await data.restoreVersion("a", first!.filename);
  expect(await text("A.md")).toMatch(/feeling: good[\s\S]*So {=feeling}/);
  expect(await text("A.md")).not.toContain("mood");
  const restore = async (id: string) => {
    const entry = (await data.listTrash()).find((each) => each.id === id)!;
    return text(await data.restoreTrashEntry(entry));
  };
  expect(await restore("c")).toMatch(/feeling: calm[\s\S]*So {=feeling}/);
  // From here on mood is a property of its own again. That is why c has to be restored before this
  // line and d after it: the same kind of text now keeps its old key.
  await store.savePropertyDefinition("mood", { type: "text" });
  expect(await restore("d")).toMatch(/mood: x[\s\S]*So {=mood}/);
});

it("gives import routines the new key of a property", async () => {
  const { data } = await openTestVault({ "A.md": note("a", "customer: C1\namount: 3\n") });
  const store = new PropertyDefinitionStore(data);
  for (const key of ["customer", "amount"]) await store.savePropertyDefinition(key, { type: "text" });
  // The id, version and revision are taken off, as the vault gives a new routine an id of its own,
  // which is used to read it back.
  const { id: _, version: __, revision: ___, ...input } = testRoutine();
  const { id } = await data.createImportRoutine(input);
  const unfinished = keptRenames({ getItem: () => null, setItem() {}, removeItem() {} });
  const result = await renameProperty(data, store, { from: "customer", to: "client" }, { unfinished });
  expect(result.stoppedRoutines).toEqual([]);
  // The renamed key is followed where the routine identifies its notes, while the mapping to
  // amount stays as it was.
  expect(await data.getImportRoutine(id)).toMatchObject({
    identity: { property: "client" },
    mappings: [{ property: "amount" }],
  });
});

it("knows the formulas that hold a property or a tag", () => {
  const definitions = {
    price: { type: "number" },
    total: { type: "calculated", label: "Total", expression: 'prop("price") * prop("amount")' },
    other: { type: "calculated", expression: 'prop("prices") + 1' },
    spent: { type: "calculated", expression: 'rollup("shop", "price", "sum")' },
    theirs: { type: "lookup", path: ["shop", "price"] },
    most: { type: "rollup", via: { property: "shop" }, calc: "max", field: { key: "price" } },
  };
  const queries = [
    { place: "Dear", query: `price:5 #shop where:"prop('price') > 3"` },
    { place: "Shops", query: `has:shop where:"contains(prop('tags'), '#shop')"` },
  ];
  // The property is found in an expression, a rollup, a lookup path, the field of a rollup object
  // and a where clause. The one on prices is another name. A formula is named by its label, or by
  // its key if it has none.
  expect(formulasWithProperty(definitions, queries, "price")).toEqual(["Total", "spent", "theirs", "most", "Dear"]);
  // Only the where part of a query counts as a formula. So has:shop doesn't put Shops on this
  // list, nor does the #shop of Dear put it on the next one.
  expect(formulasWithProperty(definitions, queries, "shop")).toEqual(["spent", "theirs", "most"]);
  expect(formulasWithTag(definitions, queries, "shop")).toEqual(["Shops"]);
  const cheap = [{ place: "Cheap", query: `where:"prop('price') == 'low'" where:"prop('size') == 'low'"` }];
  // The option has to be compared with the very property that is asked for: low occurs twice, but
  // never with amount.
  expect(formulasWithOptions(definitions, cheap, "price", ["low"])).toEqual(["Cheap"]);
  expect(formulasWithOptions(definitions, cheap, "amount", ["low"])).toEqual([]);
});

it("takes no property of the application for the former name of another one", () => {
  // Neither step may be taken: private isn't an old name of shown, though listed as one, and mood
  // doesn't turn into private.
  const definitions = { shown: { formerKeys: ["private"] }, private: { formerKeys: ["mood"] } };
  expect(renamedProperties({ private: true, mood: "calm" }, definitions as never, () => false)).toEqual([]);
});
