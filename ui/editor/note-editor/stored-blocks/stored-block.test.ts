// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { expect, it } from "vitest";
import { findBlockAnchors } from "../../../records/editor/block-anchors";
import { noteText, openTestVault } from "../../../vault/data-layer/test-vault";
import { editorSourceNoteId, editorVault } from "../../kit/state-values";
import { openMarkedEditor, readMarked } from "../../kit/test-editor";
import { insertRegionBlock } from "../slash-menu/block-insertion";
import { isSameSetup, revertSettings } from "./settings-step";
import { changeStoredBlock, copyIdOf, readStoredBlock } from "./stored-block";
import { storedBlocks } from "./stored-blocks";

/**
 * Settings for a new region block. The first test only needs them to be storable, since what it
 * checks is the order of writing and what is left alone.
 */
const layout = { columns: 2, stackOnNarrow: true, maxHeight: null };
/**
 * An entry of a type that this program doesn't know. Its `id` equals the key "b" it is stored
 * under, and it has to come through every write unchanged.
 */
const later = { id: "b", type: "of a later version", props: { x: 1 } };

/**
 * Opens a vault with one note, "n", whose blocks file holds `stored`. `read` parses the file anew
 * on each call, so the tests compare what was really written and not an object that is still in
 * memory.
 */
async function openVault(stored: unknown) {
  const { data, fs } = await openTestVault({
    "Plan.md": noteText("n", "Plan"),
    "Plan.blocks.json": JSON.stringify(stored),
  });
  return { data, read: async () => JSON.parse(new TextDecoder().decode(await fs.read("Plan.blocks.json"))) };
}

it("stores a block before the text names it, and leaves a file alone that can't be read", async () => {
  const { data, read } = await openVault({ version: 1, blocks: { b: later } });
  const view = openMarkedEditor("text|", editorSourceNoteId.of("n"), editorVault.of(data));
  await insertRegionBlock(view, layout);
  const { blocks } = await read();
  // Keys keep the order in which they were added, so the entry that was there comes first and the
  // new one second.
  const [kept, added] = Object.keys(blocks);
  expect(blocks[kept!]).toEqual(later);
  expect(readMarked(view)).toBe(`text\n\`\`\`quimbel-region\n{"id":"${added}"}\n\`\`\`\n|`);

  // Here the whole file has a version that can't be read, not just one entry. The insertion has to
  // reject before it touches anything: an anchor in the text would otherwise name a block that was
  // never stored.
  const newer = { version: 2, blocks: {} };
  const { data: other, read: readNewer } = await openVault(newer);
  const text = readMarked(view);
  const newerView = openMarkedEditor(text, editorSourceNoteId.of("n"), editorVault.of(other));
  await expect(insertRegionBlock(newerView, layout)).rejects.toThrow("can't be read");
  expect(readMarked(newerView)).toBe(text);
  expect(await readNewer()).toEqual(newer);
});

it("keeps what several blocks of a note write at once", async () => {
  const search = (id: string) => ({ id, type: "search-widget", props: { query: id } });
  // `more` stands beside `blocks` and means nothing to the program. It is there to show that a
  // write keeps unknown keys of the document as well as unknown entries.
  const { data, read } = await openVault({ version: 1, more: 1, blocks: { one: search("one"), b: later } });
  // None of the three waits for another. The first changes an entry, the second creates one
  // because its callback ignores the null it gets, and the third hands that null back, which
  // writes nothing.
  await Promise.all([
    changeStoredBlock(
      data,
      "n",
      "one",
      (stored) => stored && { ...stored, props: { ...stored.props, query: "changed" } },
    ),
    changeStoredBlock(data, "n", "two", () => search("two")),
    changeStoredBlock(data, "n", "gone", (stored) => stored),
  ]);
  expect(await read()).toMatchObject({
    more: 1,
    blocks: { one: { props: { query: "changed" } }, b: later, two: { props: { query: "two" } } },
  });
});

it("takes a block along to another note, where it is a block of its own", async () => {
  const block = { id: "one", type: "search-widget", props: { query: "first" } };
  const { data, text } = await openTestVault({
    "Plan.md": noteText("n", "Plan"),
    "Plan.blocks.json": JSON.stringify({ version: 1, blocks: { one: block } }),
    "Other.md": noteText("o", "Other"),
  });
  // Adopting is allowed here, but no note is known yet as the home of "one". The homes live in a
  // map of the module that all tests of this file share, so this holds only while no earlier test
  // has read or drawn a block with that id.
  expect(await readStoredBlock(data, "o", "one", true)).toBeNull();
  // Reading the block where it stands records "n" as its home. Without `mayAdopt` the other note
  // still gets null. With it, the entry is copied into that note's own file and read back from
  // there.
  await readStoredBlock(data, "n", "one");
  expect(await readStoredBlock(data, "o", "one")).toBeNull();
  expect(await readStoredBlock(data, "o", "one", true)).toMatchObject({ props: { query: "first" } });
  // From here the two entries differ under the same id: "first" in Plan, "second" in Other.
  await changeStoredBlock(data, "o", "one", (stored) => stored && { ...stored, props: { query: "second" } });
  expect(await text("Plan.blocks.json")).toContain("first");
  expect(await text("Other.blocks.json")).toContain("second");
  // The other note was read last.
  expect(await readStoredBlock(data, "n", copyIdOf("one"), true)).toMatchObject({ props: { query: "first" } });
});

it("takes a block along that was never drawn, before it is seen in the other note", async () => {
  const block = { id: "deep", type: "search-widget", props: { query: "first" } };
  const { data, text } = await openTestVault({
    "Plan.md": noteText("n", "Plan"),
    "Plan.blocks.json": JSON.stringify({ version: 1, blocks: { deep: block } }),
    "Other.md": noteText("o", "Other"),
  });
  // 2000 times 7 characters put the anchor 14,000 characters down, far from the part of the
  // document that a view draws.
  const insert = `${"words\n\n".repeat(2000)}\`\`\`quimbel-search\n{"id":"deep"}\n\`\`\``;
  // A bare state is enough to record "n" as the block's home, because the anchors are looked for
  // in the state. There is no view and no vault, so nothing has read the block's settings by then.
  EditorState.create({ doc: insert, extensions: [storedBlocks, editorSourceNoteId.of("n")] });
  const view = openMarkedEditor("|", storedBlocks, editorSourceNoteId.of("o"), editorVault.of(data));
  view.dispatch({ changes: { from: 0, insert }, userEvent: "input.paste" });
  // The paste starts the write without waiting for it, hence the polling. Until then Other has no
  // blocks file, and the failed read counts as empty text.
  await expect.poll(() => text("Other.blocks.json").catch(() => "")).toContain("first");
});

// Both notes have an entry for "one", so finding one in Plan isn't enough: the settings from the
// note that the block was cut from must replace it.
it("has the settings from another note when it comes back from there", async () => {
  const block = (query: string) => ({ one: { id: "one", type: "search-widget", props: { query } } });
  const { data, text } = await openTestVault({
    "Plan.md": noteText("n", "Plan"),
    "Plan.blocks.json": JSON.stringify({ version: 1, blocks: block("old") }),
    "Other.md": noteText("o", "Other"),
    "Other.blocks.json": JSON.stringify({ version: 1, blocks: block("new") }),
  });
  const insert = '```quimbel-search\n{"id":"one"}\n```\n';
  const other = openMarkedEditor(`${insert}|`, storedBlocks, editorSourceNoteId.of("o"), editorVault.of(data));
  const plan = openMarkedEditor("|", storedBlocks, editorSourceNoteId.of("n"), editorVault.of(data));
  // The cut must come before the paste. It makes "o" the home of "one", and the paste then takes
  // "new" from there over the "old" that Plan still holds.
  other.dispatch({ changes: { from: 0, to: insert.length }, userEvent: "delete.cut" });
  plan.dispatch({ changes: { from: 0, insert }, userEvent: "input.paste" });
  await expect.poll(() => text("Plan.blocks.json")).toContain("new");
});

it("sets a copy up apart from its block in the same note, but not one that was cut", async () => {
  const { data, read } = await openVault({
    version: 1,
    blocks: { one: { id: "one", type: "search-widget", props: {} } },
  });
  const anchor = '```quimbel-search\n{"id":"one"}\n```\n';
  const view = openMarkedEditor(`${anchor}|`, storedBlocks, editorSourceNoteId.of("n"), editorVault.of(data));
  const paste = (from: number, to: number) =>
    view.dispatch({ changes: { from, to, insert: anchor }, userEvent: "input.paste" });
  // Pasting over the whole anchor removes the block that it would be a copy of, so the id stays
  // and the text is the same as before.
  paste(0, anchor.length);
  expect(view.state.doc.toString()).toBe(anchor);
  // Now the first anchor stays and the same text comes in behind it, so the pasted id is exchanged
  // for a fresh one in the same step.
  paste(anchor.length, anchor.length);
  const [, copy = ""] = findBlockAnchors(view.state.doc.toString()).map(({ id }) => id);
  expect(copy).toMatch(/^block-/);
  // The copy's entry is written after the paste has returned. It starts with the settings of "one"
  // and is added behind it.
  await expect.poll(async () => Object.keys((await read()).blocks)).toEqual(["one", copy]);
  await changeStoredBlock(data, "n", copy, (stored) => stored && { ...stored, props: { query: "other" } });
  expect((await read()).blocks.one.props.query).not.toBe("other");
});

it("takes back what one has set up in a block, and leaves what others have changed in it since", () => {
  const [before, after] = [{ query: "a", group: "tags" }, { query: "b" }];
  // The arguments are the settings as they are now, as one left them, and as they were before.
  // `query` goes from "b" back to "a", the removed `group` returns, and `name`, which was added
  // since, stays.
  expect(revertSettings({ ...after, name: "Ours" }, after, before)).toEqual({ ...before, name: "Ours" });
  // `query` is neither "a" nor "b" now, so somebody else has set it, and taking it back would
  // overwrite their change.
  expect(() => revertSettings({ query: "theirs" }, after, before)).toThrow("changed since");
  // Which view is open doesn't count as setup: "v1" and "v2" compare as the same, while views [1]
  // and [2] don't.
  const [one, other] = ["v1", "v2"].map((activeView) => ({ views: [1], activeView }));
  expect([isSameSetup(one, other), isSameSetup(one, { ...other, views: [2] })]).toEqual([true, false]);
});
