/*
 * Checks how types and vault items get their label, icon and colour, and that the icon markup
 * holds up against odd input. The type tests pass one small vault map straight in as options, so
 * its names are resolved from that map without a registry. The markup tests share the module-level
 * source of icon drawings, which the test that sets it must put back.
 */
import { describe, expect, it } from "vitest";
import { BUILT_IN_ASSET_VIEWERS } from "../../../shared/asset-viewer-registry/built-in";
import { BUILT_IN_NOTE_TYPES } from "./builtins";
import { parseIconReference } from "./icon-reference";
import { isIconName, provideVectorIcons, renderIconRef } from "./icons";
import { customTypePresentation, itemTypePresentation, noteTypePresentation } from "./presentation";

/**
 * One custom type with its own look, one with neither icon nor colour so that the defaults show,
 * and one override of a built-in type.
 */
const vault = {
  definitions: {
    book: { label: "Book", icon: "emoji:📕", color: "#ABC", properties: [] },
    plain: { label: "Plain", properties: [] },
  },
  builtinOverrides: { task: { color: "#112233", icon: "lucide:hammer" } },
};

describe("how types look", () => {
  it.each([
    ["book", { label: "Book", icon: "emoji:📕", color: "#ABC", custom: true, known: true, behavioralType: "note" }],
    ["plain", { label: "Plain", icon: "note", color: "currentColor" }],
    ["task", { label: "Task", icon: "lucide:hammer", color: "#112233", builtin: true, behavioralType: "task" }],
    ["lost", { label: "lost", icon: "note", unknown: true, known: false }],
    ["", { name: "note", label: "Note", icon: "note" }],
  ])("%s", (name, look) => {
    expect(noteTypePresentation(name, vault)).toMatchObject(look);
  });

  // The two cases with data.xyz differ only in the given type: without one the file is a plain
  // asset, with the unlisted type "weird" it is unknown. "constructor" stands for names found on
  // every ordinary object, which must count neither as an icon nor as a kind.
  it.each([
    [
      "a note of a custom type",
      { type: "note", custom: { type: "book" }, filename: "x.md" },
      { type: "book", label: "Book", color: "#aabbcc", iconType: "emoji:📕" },
    ],
    [
      "a note with its own icon",
      { type: "task", custom: { icon: "lucide:star" } },
      { type: "task", iconType: "lucide:star", color: "#112233" },
    ],
    ["a note whose icon names nothing", { type: "journal", icon: "constructor" }, { iconType: "journal" }],
    ["the name of a custom type", "book", { type: "book", custom: true }],
    ["the name of no type", "constructor", { type: "constructor", unknown: true }],
    ["a file by its extension", { path: "a.b/Scan.PDF" }, { type: "pdf", builtin: false, unknown: false }],
    ["a file of no known kind", { name: "data.xyz" }, { type: "asset", label: "File" }],
    ["a file said to be of no known kind", { type: "weird", name: "data.xyz" }, { type: "unknown", unknown: true }],
    ["nothing", null, { type: "asset" }],
  ])("shows %s", (_, item, look) => {
    expect(itemTypePresentation(item, 14, vault)).toMatchObject(look);
  });

  // An extension missing from the table falls back to "asset", so the filter leaves exactly the
  // missing ones and a failure names them.
  it("knows every kind of file that can be shown", () => {
    const extensions = BUILT_IN_ASSET_VIEWERS.flatMap(({ types }) => types.map(({ extension }) => extension));
    expect(extensions.filter((extension) => itemTypePresentation({ name: `a.${extension}` }).type === "asset")).toEqual(
      [],
    );
  });

  it("follows an override of the type", () => {
    const note = { type: "note", custom: { type: "book" } };
    expect(itemTypePresentation(note, 14, { ...vault, typeOverride: "video" })).toMatchObject({
      type: "video",
      label: "Video",
    });
  });

  // A built-in type's name doubles as its icon name when nothing else is set, so each needs a
  // drawing.
  it("has an icon for every built-in type", () => {
    expect(BUILT_IN_NOTE_TYPES.filter(({ type }) => !isIconName(type))).toEqual([]);
  });
});

describe("icon markup", () => {
  // The hostile text sits in every place an icon or colour is read from. Each icon candidate is
  // refused in turn, the colour isn't hex and becomes currentColor, and a size that is no number
  // becomes 14.
  it("never lets stored data out of its place", () => {
    const evil = '"><img src=x onerror=alert(1)>';
    const item = { type: "note", icon: evil, custom: { type: evil, icon: `emoji:${evil}` } };
    const look = customTypePresentation(item, evil, 14, {
      definitions: { [evil]: { label: "x", color: evil, icon: evil, properties: [] } },
    });
    expect(look.icon).not.toContain("img");
    expect(look.icon).toContain('stroke="currentColor"');
    expect(renderIconRef("note", evil as unknown as number)).not.toContain("img");
  });

  it("draws an icon of the icon set once its shapes are there", () => {
    expect(renderIconRef("lucide:star")).toBe(renderIconRef("asset"));
    provideVectorIcons((name) => (name === "star" ? "<path/>" : undefined));
    expect(renderIconRef("lucide:star", 20, "#ABC")).toMatch(/width="20".* stroke="#aabbcc".*><path\/><\/svg>$/);
    // Puts back the empty source, since the provided one would otherwise stay for the tests that
    // run afterwards.
    provideVectorIcons(() => undefined);
  });

  // Only the form is judged here: "star" parses as a builtin reference although no such drawing is
  // listed.
  it.each([
    ["emoji:👩‍💻", "emoji"],
    ["emoji:❤", "emoji"],
    ["emoji:ab", null],
    ["lucide:arrow-up", "lucide"],
    ["lucide:Arrow", null],
    [" star ", "builtin"],
    ["  ", null],
    [7, null],
  ])("reads %s as %s", (value, kind) => {
    expect(parseIconReference(value)?.kind ?? null).toBe(kind);
  });
});
