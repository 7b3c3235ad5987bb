/*
 * Pins down two ways of reading a card: a lenient one that repairs settings, and a strict one that
 * gives null for a record differing from its own normalized form. Targets come first because both
 * ways rest on them. The last test ties writing to strict reading with generated records.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { normalizeItemCard, readStoredItemCard, toStoredItemCard } from "./item-card";
import { canvasTargetKey, normalizeItemCardTarget } from "./targets";

/** As drawings have held it since the first version: a change that no longer reads this breaks people's files. */
const STORED = {
  version: 1,
  target: { kind: "meta", id: "n1" },
  displayMode: "card",
  cardProperties: ["status", "custom:Author"],
  showFieldLabels: false,
  previewParagraphs: 2,
  backgroundColor: "#AABBCC",
};

describe("targets", () => {
  // Different spellings of one path must come out alike, here without extra slashes and with the
  // accent composed, because the path becomes part of the target's key.
  it.each([
    [
      { kind: "meta", id: " n1 ", more: 1 },
      { kind: "meta", id: "n1" },
    ],
    [{ kind: "meta", id: " " }, null],
    [{ kind: "block", id: "n1" }, null],
    [
      { kind: "asset", path: "/Pictures//cafe\u0301.png" },
      { kind: "asset", path: "Pictures/caf\u00e9.png" },
    ],
    [{ kind: "asset", path: "../secret.png" }, null],
    [{ kind: "asset", path: "a\\b.png" }, null],
    [{ kind: "constructor" }, null],
    [["meta"], null],
  ])("reads %j", (value, expected) => {
    expect(normalizeItemCardTarget(value)).toEqual(expected);
  });

  it("has a key of its own for every target", () => {
    const keys = [
      canvasTargetKey({ kind: "meta", id: "a" }),
      canvasTargetKey({ kind: "asset", path: "a" }),
      canvasTargetKey({ kind: "block", id: "a", blockId: "b" }),
      canvasTargetKey({ kind: "block", id: "a", blockId: "c" }),
    ];
    // The kind in front parts note "a" from file "a": "meta:a" and "asset:a".
    expect(new Set(keys).size).toBe(4);
  });
});

describe("settings", () => {
  it("repairs what is stored and keeps what belongs to others", () => {
    const stored = {
      noteId: 42,
      displayMode: "Preview",
      cardProperties: [" due ", "due", "", 3],
      previewParagraphs: 1e9,
      backgroundColor: "red",
      mindmapState: { a: 1 },
    };
    // With no target stored, the numeric `noteId` becomes the text id "42", yet stays in the
    // record unchanged.
    expect(normalizeItemCard(stored)).toEqual({
      noteId: 42,
      target: { kind: "meta", id: "42" },
      displayMode: "card",
      cardProperties: ["due"],
      showFieldLabels: true,
      previewParagraphs: 20,
      backgroundColor: "",
      mindmapState: { a: 1 },
    });
  });
});

describe("stored form", () => {
  it("reads what drawings hold", () => {
    expect(readStoredItemCard(STORED)).toEqual(STORED);
    // A web address is a valid target, but drawings store only notes and files.
    expect(toStoredItemCard({ target: { kind: "url", url: "https://example.org" } })).toBeNull();
  });

  // Setting `backgroundColor` to undefined keeps its name, so the member count still matches; the
  // comparison with the repaired "" is what rejects it.
  it.each([
    ["another version", { ...STORED, version: 2 }],
    ["a member too many", { ...STORED, note: "" }],
    ["a member too few", { ...STORED, backgroundColor: undefined }],
    ["an unknown mode", { ...STORED, displayMode: "grid" }],
    ["a target with more to it", { ...STORED, target: { kind: "meta", id: "n1", block: "b" } }],
    ["a property named twice", { ...STORED, cardProperties: ["status", "status"] }],
    ["a count as text", { ...STORED, previewParagraphs: "2" }],
  ])("leaves alone a record with %s", (_, value) => {
    expect(readStoredItemCard(value)).toBeNull();
  });

  it("reads back whatever it wrote", () => {
    fc.assert(
      fc.property(fc.dictionary(fc.constantFrom(...Object.keys(STORED)), fc.jsonValue()), fc.string(), (card, id) => {
        // The target comes last so that it replaces a generated one; only a blank id can then
        // prevent storing.
        const stored = toStoredItemCard({ ...card, target: { kind: "meta", id } });
        if (stored) expect(readStoredItemCard(JSON.parse(JSON.stringify(stored)))).toEqual(stored);
        else expect(id.trim()).toBe("");
      }),
    );
  });
});
