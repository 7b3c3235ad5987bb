/*
 * Pins what stored and hashed JSON looks like, which values and texts are refused, and that copies
 * stay apart from their source. Fixed examples hold the exact text and codes, while generated
 * values are compared with what `JSON.stringify` writes. Nesting of 100,000 levels comes back in
 * each group, because a walk that called itself would run out of stack there.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { checkJsonBounds, isPlainJsonValue, readJsonText } from "./bounds";
import { canonicalDocument, canonicalJson } from "./canonical-json";
import { contentRevision } from "./digest";
import { cloneJson, jsonEqual } from "./values";

/**
 * 200,000 bytes, which is under the 300,000 allowed where it is read, so only its depth can get it
 * refused.
 */
const DEEP_TEXT = "[".repeat(100_000) + "]".repeat(100_000);
/**
 * Far above what the generated values reach, so a refusal there must come from a name.
 */
const wide = { maxBytes: 1_000_000, maxDepth: 1_000_000 };

function nested(levels: number): unknown {
  return JSON.parse("[".repeat(levels) + "]".repeat(levels));
}

describe("canonical text", () => {
  it("keeps its stored form", () => {
    // `canonicalJson` sorts names by code unit and drops `gone`.
    const value = { b: [1, { z: "é\n", a: null }], a: {}, "10": true, gone: undefined, e: [] };
    expect(canonicalJson(value)).toBe('{"10":true,"a":{},"b":[1,{"a":null,"z":"é\\n"}],"e":[]}');
    // Members keep the order they were given in, so `b` stays before `a`.
    expect(canonicalDocument({ b: [1], a: { c: "x" }, e: {} })).toBe(
      '{\n  "b": [\n    1\n  ],\n  "a": {\n    "c": "x"\n  },\n  "e": {}\n}',
    );
    // The digest is taken of UTF-8, where this one character is two bytes. Another encoding would
    // change the names of revisions already stored.
    expect(contentRevision("é")).toBe("sha256:4a99557e4033c3539de2eb65472017cad5f9557f7a0625a09f1c3f6e2ba69c4c");
  });

  it("reads back as the same value, and is what the platform writes", () => {
    fc.assert(
      fc.property(fc.jsonValue(), (value) => {
        expect(canonicalDocument(value)).toBe(JSON.stringify(value, null, 2));
        expect(jsonEqual(JSON.parse(canonicalJson(value)), JSON.parse(JSON.stringify(value)))).toBe(true);
      }),
    );
  });

  it.each([
    ["a number that is not finite", { a: Number.NaN }, "not-finite"],
    ["a date", [new Date(0)], "not-json"],
    ["a hole in a list", [undefined], "not-json"],
    ["endless nesting", nested(100_000), "too-deep"],
  ])("refuses %s", (_, value, code) => {
    // Running out of stack would throw as well, but without this code.
    expect(() => canonicalJson(value)).toThrow(expect.objectContaining({ code }));
  });
});

describe("bounds", () => {
  const cycle: unknown[] = [];
  // The list holds itself, and must be called invalid, not too deep.
  cycle.push(cycle);
  const shared = { a: 1 };

  it.each([
    ["scalar root", 1, { ok: true, bytes: 1, depth: 0 }],
    ["empty list", [], { ok: true, bytes: 2, depth: 0 }],
    ["list in a list", [[]], { ok: true, bytes: 4, depth: 1 }],
    ["one object twice", { x: shared, y: shared }, { ok: true, bytes: 25, depth: 2 }],
    ["cycle", cycle, { ok: false, code: "json.invalid" }],
    ["empty name", { "": 1 }, { ok: false, code: "json.invalid" }],
    ["control character in a name", { "a\u0001": 1 }, { ok: false, code: "json.invalid" }],
    ["date", new Date(0), { ok: false, code: "json.invalid" }],
    ["absent member", { a: undefined }, { ok: false, code: "json.invalid" }],
    ["deep and large", [[[["x".repeat(99)]]]], { ok: false, code: "json.depth-limit" }],
    ["100,000 levels", nested(100_000), { ok: false, code: "json.depth-limit" }],
    ["large", ["x".repeat(99)], { ok: false, code: "json.size-limit" }],
  ])("measures %s", (_, value, expected) => {
    // Depth counts the steps down to the innermost value, scalars included. The text in four lists
    // lies at 4 and also takes 109 bytes, and depth is what gets reported.
    expect(checkJsonBounds(value, { maxBytes: 50, maxDepth: 3 })).toEqual(expected);
  });

  it("counts the bytes of the compact text", () => {
    fc.assert(
      fc.property(fc.jsonValue({ stringUnit: "binary" }), (value) => {
        const size = checkJsonBounds({ value }, wide);
        // Bytes, not characters: "é" counts as two. A refused value must show an empty name or a
        // control character in its text.
        if (size.ok) expect(size.bytes).toBe(new TextEncoder().encode(JSON.stringify({ value })).length);
        else expect(JSON.stringify(value)).toMatch(/"":|\\u00|\\[bfnrt]|\u007f/);
      }),
    );
  });

  it("measures what is shared once, however often it is reached", () => {
    let value: unknown = 1;
    // Sixty lists, but 2^60 ways to the innermost 1: a walk that forgot what it had measured would
    // never end.
    for (let level = 0; level < 60; level++) value = [value, value];
    expect(isPlainJsonValue(value)).toBe(true);
  });

  it.each([
    ["no JSON", "{", "not-json"],
    ["100,000 nested brackets", DEEP_TEXT, "too-deep"],
    ["a prototype in disguise", '{"a":{"__proto__":{"b":1}}}', "forbidden-name"],
    ["more bytes than allowed", `"${"é".repeat(200_000)}"`, "too-large"],
  ])("refuses a file with %s", (_, text, code) => {
    // The text of "é" has 200,002 characters, within the limit, but 400,002 bytes.
    expect(readJsonText(text, { maxBytes: 300_000, maxDepth: 20 })).toMatchObject({ ok: false, code });
  });
});

describe("copies", () => {
  it("copies what it is given, without the prototype trick and without a stack", () => {
    // Parsing makes `__proto__` an ordinary member, where an object literal would set the
    // prototype.
    const value = JSON.parse('{"a":[1,{"b":null}],"__proto__":{"polluted":1}}');
    const copy = cloneJson(value);
    expect(copy).toEqual({ a: [1, { b: null }] });
    expect(copy.polluted).toBeUndefined();
    expect(copy.a).not.toBe(value.a);
    expect(jsonEqual(cloneJson(nested(100_000)), nested(100_000))).toBe(true);
  });
});
