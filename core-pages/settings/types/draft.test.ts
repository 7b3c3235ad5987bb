/*
 * Checks the pure functions behind the type editor, without a vault. A stored type becomes a draft
 * and then a stored type again, and nothing may be lost or added on the way; names, property
 * options and the order of properties are checked on drafts alone.
 */
import { expect, it } from "vitest";
import {
  definitionFromDraft,
  makeNoteTypeDraft,
  moveDraftProperty,
  overrideFromDraft,
  patchDraftProperty,
  typeNameOf,
} from "./draft";

// An absent folder, null and "" are three different settings, and each has to survive the way
// there and back.
it.each([
  [{ label: "Book", properties: [] }, "inherit", "inherit"],
  [{ label: "Book", properties: [], folder: null, template: null }, "general", "none"],
  [{ label: "Book", properties: [], folder: "", template: "t1" }, "choose", "choose"],
  [
    { label: "Book", properties: [{ key: "a", header: false }], extends: "work", propertiesOpen: false },
    "inherit",
    "inherit",
  ],
])("gives a type back as it was stored: %j", (definition, folderMode, templateMode) => {
  const draft = makeNoteTypeDraft("book", definition, false, {});
  expect(draft).toMatchObject({ folderMode, templateMode });
  expect(definitionFromDraft(draft)).toEqual(definition);
});

// Leading characters that aren't letters are cut, so "3-wishes" ends as "wishes"; a word without
// Latin letters leaves nothing.
it.each([
  ["Book", "book"],
  ["Café & bar!", "cafe-bar"],
  ["3 Wishes", "wishes"],
  ["Вино", ""],
])("names a type after its words: %s", (label, name) => {
  expect(typeNameOf(label)).toBe(name);
});

it("keeps of a built-in type only what differs", () => {
  const draft = makeNoteTypeDraft("task", null, true, { task: { folder: null, icon: "sun" } });
  expect(draft).toMatchObject({ label: "Task", folderMode: "general" });
  expect(overrideFromDraft(draft)).toEqual({ folder: null, icon: "sun" });
  // With the built-in folder and no icon nothing differs any more, which gives null and not an
  // empty object.
  expect(overrideFromDraft({ ...draft, folderMode: "builtin", icon: "" })).toBeNull();
  expect(makeNoteTypeDraft("event", null, true, {}).folderMode).toBe("fixed");
});

it("holds an inherited property only for its options, and an own one always", () => {
  const draft = makeNoteTypeDraft("novel", { label: "Novel", properties: [{ key: "own", header: true }] }, false, {});
  const inherited = new Set(["author"]);
  const shown = patchDraftProperty(draft, "author", { header: true }, inherited);
  expect(shown.properties).toEqual([
    { key: "own", header: true },
    { key: "author", header: true },
  ]);
  // Without its option the entry for "author" would hold only its key, so it goes; "own" stays as
  // a bare key.
  const cleared = patchDraftProperty(shown, "author", { header: undefined }, inherited);
  expect(patchDraftProperty(cleared, "own", { header: undefined }, inherited).properties).toEqual([{ key: "own" }]);
});

it("puts a property that comes from above behind its target", () => {
  const properties = ["a", "b", "c"].map((key) => ({ key }));
  const draft = makeNoteTypeDraft("t", { label: "T", properties }, false, {});
  const keys = (next: typeof draft) => next.properties.map(({ key }) => key).join("");
  // Without "a" the order is "bc"; "a" goes in at 2, the old place of "c", which makes "bca".
  expect(keys(moveDraftProperty(draft, ["a", "b", "c"], "a", "c"))).toBe("bca");
  expect(keys(moveDraftProperty(draft, ["a", "b", "c"], "c", "a"))).toBe("cab");
});
