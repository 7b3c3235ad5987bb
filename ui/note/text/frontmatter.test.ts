/*
 * Checks how a note's text is split into header data and body, how values in a header are read,
 * and how a header is written or patched. The tables feed literal text to `parseFrontmatter`,
 * either whole or through `read`, which puts the rules around the given lines. The writing tests
 * compare `serializeFrontmatter` with literal text, and the tests of private notes also send
 * parsed data through `patchNoteFile` and read the result again. The last test joins both
 * directions: generated values are written, parsed and compared with what went in, so the quoting
 * of the writer and the rules of the reader have to change together.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { parseFrontmatter } from "./frontmatter-reader";
import { serializeFrontmatter } from "./frontmatter-writer";
import { patchNoteFile } from "./note-file";
import type { FrontmatterValue, NoteFrontmatter } from "./records";

/**
 * The last, empty item gives the closing rule a line break of its own. Spreading copies the own
 * keys into an ordinary object that can be compared with a literal.
 */
const read = (...lines: string[]) => ({ ...parseFrontmatter(["---", ...lines, "---", ""].join("\n")).data });

describe("splitting a note", () => {
  // Each row holds a name, the text, the expected data and the expected body. In `---\na: 1\n----
  // b` the closing dashes are found at offset 9 and the body starts three characters later, at 12,
  // which leaves `- b`. For an empty header the search starts at the line break of the opening
  // rule itself, so that one break serves both rules. After the closing rule only line breaks are
  // skipped, so the indentation of `  Hello` stays.
  it.each([
    ["an empty header", "---\n---\nHello\n", {}, "Hello\n"],
    ["blank lines before the body", "---\na: 1\n---\n\r\n\n  Hello", { a: 1 }, "  Hello"],
    ["no header", "Hello\n---\n", {}, "Hello\n---\n"],
    ["a header that never closes", "---\na: 1\n", {}, "---\na: 1\n"],
    ["text after the opening dashes", "--- x\na: 1\n---\n", {}, "--- x\na: 1\n---\n"],
    ["blanks after the dashes", "--- \na: 1\n---  \n\nHello", { a: 1 }, "Hello"],
    ["three dots at its end", "---\na: 1\n...\nHello\n---\n", { a: 1 }, "Hello\n---\n"],
    ["text after the closing dashes", "---\na: 1\n---- b", { a: 1 }, "- b"],
    ["a rule further down", "---\n---\na\n---\n", {}, "a\n---\n"],
    ["Windows line ends", "---\r\na: 1\r\nb: x\r\n---\r\nHello\r\n", { a: 1, b: "x" }, "Hello\r\n"],
    ["a byte-order mark", "\ufeff---\na: 1\n---\n", {}, "\ufeff---\na: 1\n---\n"],
    ["dashes only", "---", {}, "---"],
  ])("with %s", (_, text, data, content) => {
    const parsed = parseFrontmatter(text);
    expect({ ...parsed.data }).toEqual(data);
    expect(parsed.content).toBe(content);
  });
});

describe("text between two rules", () => {
  // One line of plain text at the outer level is enough to refuse a header, even beside a line
  // that looks like a key. A heading reads as a comment and a dash as part of a value, so neither
  // counts as a key. The `id: 5` in the code sample is set in deeper than the first line and is
  // passed over before its name is looked at.
  it.each([
    ["a heading and a paragraph", "# My holiday\n\nWe went to the sea."],
    ["a heading alone", "# My holiday"],
    ["a paragraph with a colon and another", "Note: this was long ago.\nWe drove for hours."],
    ["times and addresses", "At 12:30 we left, see https://a.b/c"],
    ["a list", "- milk\n- call: Ann"],
    ["a quote and a table", "> Note: x\n\n| a: | b |"],
    ["code", "Like this:\n\n    id: 5\n\nor not"],
  ])("is no header: %s", (_, lines) => {
    const text = `---\n${lines}\n---\nMore`;
    expect(parseFrontmatter(text).content).toBe(text);
  });

  // A canonical key at the outer level settles the matter before the stray words are reached. A
  // line that says private does so at any depth, because it is tested before the indentation is.
  it.each([
    ["keys alone", "a: 1\n\n# why\n'b c':\n- x\n- y: 2\nog:title: Sea"],
    ["a list in brackets over several lines", "a: [\n  x,\n  y\n]"],
    ["the keys of a note, though damaged", "id: n1\nstray words"],
    ["a private note, though damaged", "a: 1\n private: true\nstray words"],
  ])("is a header: %s", (_, lines) => {
    expect(parseFrontmatter(`---\n${lines}\n---\nMore`).content).toBe("More");
  });
});

describe("reading values", () => {
  // Several rows depend on the key or on the form of a list. `007` is the number 7, but stays text
  // as a title or a tag. Items in brackets read as text, so `1` gives "1", while `- 7` below a key
  // gives the number 7. -9007199254740993 stays text because a number would round it. A nested `b:
  // 1` is added to the note, but a nested `id` is not.
  it.each<[string, string[], Record<string, unknown>]>([
    [
      "words and numbers",
      ["a: true", "b: ~", "c: 007", "d: 0x1F", "e: -Infinity"],
      { a: true, b: null, c: 7, d: 31, e: -Infinity },
    ],
    [
      "numbers of many digits, which stay as they are",
      ["a: 1234567890123456", "b: 12345678901234567890", "c: -9007199254740993"],
      { a: 1234567890123456, b: "12345678901234567890", c: "-9007199254740993" },
    ],
    [
      "times and addresses",
      ["at: 12:30", "on: 2026-01-02", "url: https://a.b/c"],
      { at: "12:30", on: "2026-01-02", url: "https://a.b/c" },
    ],
    [
      "links without quotes",
      ["a: [[Ann]]", "b: [[Ann|her]], [[Ben]]", "c:", "- [[Ann]]", "d: [[[Ann]], x]", "tags: [[x]]"],
      { a: "[[Ann]]", b: "[[Ann|her]], [[Ben]]", c: ["[[Ann]]"], d: ["[[Ann]]", "x"], tags: ["[x]"] },
    ],
    [
      "quotes",
      ['a: "say \\"hi\\""', "b: 'it''s'", 'c: "a\\q"', 'd: "'],
      { a: 'say "hi"', b: "it's", c: "a\\q", d: '"' },
    ],
    ["inline lists", ['a: [x, "y, z", 1, true, ]', "b: []"], { a: ["x", "y, z", "1", "true"], b: [] }],
    [
      "texts with colons in a list",
      ["a:", "  - https://a.b", "  - 12:30", '  - "k: v"'],
      { a: ["https://a.b", "12:30", "k: v"] },
    ],
    [
      "maps in a list",
      ["a:", "  - k: 1", "    t: |", "      x", "       y", "    l:", "      - z", "  - b: 2"],
      { a: [{ k: 1, t: "x\n y", l: ["z"] }, { b: 2 }] },
    ],
    [
      "a dash with nothing behind it",
      ["tags:", "  -", "  - x", "  - # why", "b:", "- ", "- y"],
      { tags: ["x"], b: ["y"] },
    ],
    [
      "items in quotes that go on below",
      ["a:", '  - "One: two,', '    three"', "  - 'tis: x"],
      { a: ["One: two, three", "'tis: x"] },
    ],
    ["tags that look like numbers", ["tags:", "- 2024 # why", "- 007", "b:", "- 7"], { tags: ["2024", "007"], b: [7] }],
    ["a map without a value before the next item", ["a:", "  - k:", "  - b: 2"], { a: [{ k: null }, { b: 2 }] }],
    ["block text", ["a: |+", "  x", "", "b: |", "  y", "   ", "c: |", "d: 1"], { a: "x\n", b: "y", c: "", d: 1 }],
    ["a list that doesn't follow at once", ["a: # why", "", "  # mine", "  - x", "b: 1"], { a: ["x"], b: 1 }],
    ["nested keys", ["a:", "  b: 1", "# c: 2", ": d"], { a: null, b: 1, "": "d" }],
    ["a title that looks like a number", ["title: 007", "number: 007"], { title: "007", number: 7 }],
    [
      "an id of many digits",
      ["id: 20210304153012345678", "'a': 1", '"b: c": 2', "og:title: x", "at: 12:30: y"],
      { id: "20210304153012345678", a: 1, "b: c": 2, "og:title": "x", at: "12:30: y" },
    ],
    ["a named value", ["a: &x Jo", "b: *x", "c: &y", "  d: 1"], { a: "Jo", b: "*x", c: null, d: 1 }],
    ["a list over several lines", ["tags: [", "  x,", '  "y, z",', "]", "b: 1"], { tags: ["x", "y, z"], b: 1 }],
    ["a title that looks like a list", ["title: [Draft]", "list: [Draft]"], { title: "[Draft]", list: ["Draft"] }],
    [
      "what only the note itself can say",
      ["a:", "  id: 7", "  type: x", "  tags: [b]", "  private: false"],
      { a: null },
    ],
    ["a private note with a slip of the space bar", ["a: 1", " private: true"], { a: 1, private: true }],
    [
      "folded text",
      ["title: >-", "  A long", "  type: of name", "b: >", "  x", "", "  y", "   z", "c: >", "d: 1"],
      { title: "A long type: of name", b: "x\ny\n z", c: ">", d: 1 },
    ],
    ["nested keys that repeat the note's own", ["id: me", "a:", "  id: other", "a: 2"], { id: "me", a: 2 }],
  ])("%s", (_, lines, data) => {
    expect(read(...lines)).toEqual(data);
  });

  // In the last row the second line is as near as the first, yet it doesn't count: once a key has
  // made the note private, a later `false` can't undo it.
  it.each([
    "private: yes",
    'private: "true"',
    "Private: true",
    "PRIVATE: On # for now",
    "'private': Y",
    "a:\n  b: 1\n  Private: yes",
    "private: true\nprivate: false",
  ])("takes a note for private in any spelling: %j", (lines) => {
    const text = `---\ntitle: a\n${lines}\n---\n`;
    const { data } = parseFrontmatter(text);
    expect(data["private"]).toBe(true);
    // The file keeps its spelling until somebody switches it off.
    expect(patchNoteFile(text, { ...data, title: "b" }, "")).toBe(text.replace("title: a", "title: b"));
    // The key may be gone or hold another value afterwards; what matters is that reading the
    // patched text no longer gives `true`.
    expect(parseFrontmatter(patchNoteFile(text, { ...data, private: false }, "")).data["private"]).not.toBe(true);
  });

  // Whether `no` is an answer depends on the key: it turns `template` into false but stays text
  // for `country`. A word that is no answer stays text even for `private`.
  it("leaves a text that could be an answer", () => {
    expect(read("country: no", "template: No", "private: maybe")).toEqual({
      country: "no",
      template: false,
      private: "maybe",
    });
  });

  it("takes any key as its own", () => {
    const { data } = parseFrontmatter("---\n__proto__: 1\nconstructor: x\n---\n");
    // `Object.entries` lists own members only, so `__proto__` shows up here only if it was stored
    // as a key and didn't set the prototype.
    expect(Object.entries(data)).toEqual([
      ["__proto__", 1],
      ["constructor", "x"],
    ]);
    // A name inherited from `Object.prototype` would otherwise look like a property of the note.
    expect(data["toString"]).toBeUndefined();
  });
});

describe("writing a header", () => {
  // `private: false` isn't canonical, so it keeps its place after `b`, while `private: true` moves
  // to the front. Tags that are no list are dropped like null, and "b, c" needs quotes because its
  // comma would split it in two.
  it("puts canonical keys first and drops what has no value", () => {
    const text = serializeFrontmatter({ b: "x", private: false, none: null, tags: ["a", "b, c"], title: "T", id: "i" });
    expect(text).toBe('---\nid: i\ntitle: T\ntags: [a, "b, c"]\nb: x\nprivate: false\n---');
    expect(serializeFrontmatter({ z: 1, private: true, tags: "a" })).toBe("---\nprivate: true\nz: 1\n---");
    expect(serializeFrontmatter({})).toBe("---\n---");
  });

  it("writes long texts and lists of maps over several lines", () => {
    // The first item decides the form: as it is a map, the list gets a line per item. The empty
    // map has no keys and so leaves no line at all.
    const items = [{ name: "Flour", steps: [{ text: "a\nb" }] }, 2, {}];
    expect(serializeFrontmatter({ items, note: "a\n\nb" })).toBe(
      "---\nitems:\n  - name: Flour\n    steps:\n      - text: |\n          a\n          b\n  - 2\nnote: |\n  a\n  \n  b\n---",
    );
  });

  // The map comes back as a string, not as an object. Writing that string again adds no quotes, so
  // the line stays the same however often it is read and written.
  it("keeps a map as JSON text", () => {
    const { data } = parseFrontmatter(serializeFrontmatter({ repeat: { every: 2 }, title: "T" }));
    expect(data["repeat"]).toBe('{"every":2}');
    expect(serializeFrontmatter(data)).toBe('---\ntitle: T\nrepeat: {"every":2}\n---');
  });
});

describe("writing and reading back", () => {
  // Mixes arbitrary text with strings built from characters that mean something in a header, and
  // with whole words that would read as another value without quotes.
  const word = fc.oneof(
    fc.string({ unit: "grapheme" }),
    fc.string({
      unit: fc.constantFrom("a", " ", ":", "#", "-", '"', "'", "[", "]", ",", "{", "}", "|", "\t", "\\", "1", "\r"),
    }),
    fc.constantFrom("null", "TRUE", "0x1", "1e3", "Infinity", "---", "__proto__", "- a", ">", "|+", "[[Note]]"),
  );
  const lines = fc.array(fc.oneof(word, fc.constant("")), { minLength: 1, maxLength: 4 }).map((all) => all.join("\n"));
  // NaN is left out because the number and the text "NaN" are both written as the bare word, so
  // they can't be told apart on the way back.
  const scalar = fc.oneof(word, lines, fc.double({ noNaN: true }), fc.boolean());
  // The leading x keeps random keys apart from names with rules of their own, such as `title` or
  // `tags`. `---` is there because it must be quoted.
  const key = fc.oneof(fc.stringMatching(/^x[\w -]{0,6}\w$/), fc.constantFrom("constructor", "__proto__", "7", "---"));
  const mapOf = (value: fc.Arbitrary<FrontmatterValue>, min: number) =>
    fc.uniqueArray(fc.tuple(key, value), { selector: ([name]) => name, minLength: min, maxLength: 5 }).map(
      // Own members even for `__proto__`.
      (entries) => Object.fromEntries(entries) as Record<string, FrontmatterValue>,
    );
  // Each map needs at least one key, since an empty one writes no line and would be missing from
  // the list. Null is allowed here because it is written out within a map, whereas a key of the
  // note with null is dropped.
  const maps = fc.array(mapOf(fc.oneof(scalar, fc.constant(null), fc.array(word)), 1), { minLength: 1, maxLength: 3 });
  // Plain lists hold only words, as items in brackets come back as text. In a mixed list the
  // scalar comes last: with a scalar first, the maps would be written in brackets as JSON text.
  const value = fc.oneof(
    scalar,
    fc.array(word),
    maps,
    fc.tuple(maps, scalar).map(([all, last]) => [...all, last]),
  );

  it("gives every value back", () => {
    fc.assert(
      fc.property(mapOf(value, 0), fc.array(word), fc.oneof(word, lines), (map, tags, title) => {
        // `tags` and `title` are generated apart from the map because the reader keeps them as
        // text, even where they look like numbers.
        const frontmatter: NoteFrontmatter = { ...map, tags, title };
        // The serialized header ends without a line break, so one is added to keep the body off
        // the closing rule.
        const parsed = parseFrontmatter(`${serializeFrontmatter(frontmatter)}\nBody`);
        expect(parsed.content).toBe("Body");
        expect({ ...parsed.data }).toEqual(frontmatter);
      }),
      { numRuns: 1000, seed: 1 },
    );
  });
});
