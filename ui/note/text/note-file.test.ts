/*
 * Checks that saving a note changes only the lines it has to. Most tests go through `save`, which
 * reads a file, lays changes over its properties, and hands the result with the whole old text to
 * patchNoteFile; what comes out is compared character by character. Fixed examples cover keys,
 * lists, nested maps, `private`, tags and bodies. Random headers at the end check that an
 * unchanged save gives the same text, and that a changed one reads back with the values asked for.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { parseFrontmatter, parseProperties } from "./frontmatter-reader";
import { noteFileText, patchNoteFile } from "./note-file";
import type { FrontmatterValue, NoteFrontmatter } from "./records";

/**
 * Holds what would get lost if the header were written anew from its values: comments, both kinds
 * of quotes, a folded text, two blanks before a value, 1.50 and 007, a key without a value, and an
 * empty line before the last comment. The body ends in two blanks.
 */
const imported = `---
# Where it comes from
sources:
  - https://a.b/c   # read twice
  - "x: y"
summary: >
  Folded text
  with a colon: here
author: 'O''Neill'
# Its name
title:   "A Book"
geo:
  lat: 1.50
  # east
  lng: 2
tags:
  - one
  - two
rating: 007
empty:

# The end
---

Body  
`;

/** Saves `text` with some properties changed; a value of undefined removes the key. */
function save(text: string, changes: Record<string, FrontmatterValue | undefined>, body?: string): string {
  // The reader gets the text without its byte-order mark, but patchNoteFile below gets all of it,
  // since it has to put the mark back.
  const { data, content } = parseFrontmatter(text.replace(/^\ufeff/, ""));
  const next: NoteFrontmatter = { ...data, ...changes };
  // Laying the changes over the data leaves such a key in place with undefined. It has to be
  // absent to count as removed.
  for (const key of Object.keys(changes)) if (changes[key] === undefined) delete next[key];
  return patchNoteFile(text, next, body ?? content);
}

describe("saving a note", () => {
  it("changes nothing when nothing changed", () => {
    // Besides the long note these are the edges: Windows line ends, a byte-order mark, an empty
    // file, mixed line ends without a header, and a header that ends the file without a line
    // break.
    for (const text of [
      imported,
      imported.replaceAll("\n", "\r\n"),
      `\ufeff${imported}`,
      "",
      "a\r\nb\n",
      "---\na: 1\n---",
    ]) {
      expect(save(text, {})).toBe(text);
    }
  });

  it("changes the lines of what changed, and moves none", () => {
    // The new id goes to the top, above the first comment, while the rating changes where it
    // stands.
    expect(save(imported, { rating: 8, id: "n1" })).toBe(`---
id: n1
# Where it comes from
sources:
  - https://a.b/c   # read twice
  - "x: y"
summary: >
  Folded text
  with a colon: here
author: 'O''Neill'
# Its name
title:   "A Book"
geo:
  lat: 1.50
  # east
  lng: 2
tags:
  - one
  - two
rating: 8
empty:

# The end
---

Body  
`);
  });

  const small = "---\na: 1\nb:\n  c: 2\n  d: 3\n# List\nl:\n    - x\n    - 'y'\nt: one\n  two: three\n---\nBody\n";
  // The last two columns are a piece of the header and what it becomes; only its first occurrence
  // is replaced. Setting `c` adds a line at the end, because the one within `b` belongs to that
  // map. The key "constructor" would seem to be there already if it were looked up without regard
  // to inherited members.
  it.each<[string, Record<string, FrontmatterValue | undefined>, string, string]>([
    ["no key within a map", { c: 5 }, "three\n", "three\nc: 5\n"],
    ["an item more", { l: ["x", "z: 1", "y"] }, "- x\n", '- x\n    - "z: 1"\n'],
    ["an item less", { l: ["y"] }, "    - x\n", ""],
    ["a text above a key that is set in", { t: "new" }, "t: one", "t: new"],
    ["a removed key", { l: undefined }, "l:\n    - x\n    - 'y'\n", ""],
    ["a key that shares its name with an inherited member", { constructor: "x" }, "three\n", "three\nconstructor: x\n"],
  ])("changes only the lines of %s", (_, changes, from, to) => {
    expect(save(small, changes)).toBe(small.replace(from, to));
    // The same change in a Windows file: lines that are added must end like the others, or the
    // texts differ.
    expect(save(small.replaceAll("\n", "\r\n"), changes)).toBe(small.replace(from, to).replaceAll("\n", "\r\n"));
  });

  it("gives a key another name without writing its value anew", () => {
    // Written anew, these would come out otherwise: the zeros in 0140283331 and 17.50 would go,
    // the long number is beyond what a JavaScript number holds exactly, and the name behind & and
    // the form of the block would be lost.
    const values = ["0140283331", "17.50", "12345678901234567890  # seen", "[01, 1.50]", "&x 007", "|\n  one\n  two"];
    for (const value of values) {
      const text = `---\nid: n1\nold: ${value}\nz: 1\n---\nText`;
      const { old, ...others } = parseFrontmatter(text).data;
      // To patchNoteFile this is one key that went and one that came with an equal value. The new
      // name has a colon and a blank in it, so it needs quotes.
      const renamed = patchNoteFile(text, { ...others, "new: one": old }, "Text");
      expect(renamed).toBe(text.replace("old:", '"new: one":'));
    }
  });

  // A value whose form can't be changed in place is kept as comments above its new line, as with
  // `? one` below `d`. A new id goes before the first key and takes over its indentation; other
  // new keys go to the end, but before a key written with a question mark. Removing `tags` leaves
  // those of a nested map alone, whereas removing `private` takes it out there too. Comments
  // outlive the key they belong to.
  it.each<[string, string, Record<string, FrontmatterValue | undefined>, string]>([
    ["a text without a last line break", "d: |-\n  one\n  two", { d: "one\nthree" }, "d: |-\n  one\n  three"],
    ["a text to which somebody just adds a line", "d: |\n  one", { d: "one\n" }, "d: |+\n  one\n  "],
    ["a tag below one like a number", "tags:\n- 2024", { tags: ["2024", "b"] }, "tags:\n- 2024\n- b"],
    ["an item below a dash that stands alone", "l:\n  - \n  - a", { l: ["a", "b"] }, "l:\n  - \n  - a\n  - b"],
    ["text in an unknown form", "d:\n  ? one", { d: "x" }, "# d:\n#   ? one\nd: x"],
    ["a map that becomes a text", "id: n\nb:\n  id: 7\n  c: 2", { b: "x" }, "id: n\n# b:\n#   id: 7\n#   c: 2\nb: x"],
    ["the tags of an author", "tags: [a]\nby:\n  tags: [b]", { tags: undefined }, "by:\n  tags: [b]"],
    ["privacy below another key", "a:\n  b: 1\n  private: true", { private: undefined }, "a:\n  b: 1"],
    ["a key after a question mark", "title: a\n? long\n: 1", { title: "b", id: "n" }, "id: n\ntitle: b\n? long\n: 1"],
    [
      "the same below a key that stays",
      "tags: [a]\n? long\n: 1",
      { private: true },
      "tags: [a]\nprivate: true\n? long\n: 1",
    ],
    ["a comment after a list", "l:\n- a\n# why\nm: 1", { l: undefined }, "# why\nm: 1"],
    ["a first key that is indented", " title: a\nm: 1", { id: "n" }, " id: n\n title: a\nm: 1"],
    ["tags with their signs", 'tags: "#a"', { tags: ["#a", "b"] }, 'tags: ["#a", b]'],
    ["tags in a map", "tags: {a: 1} # b", { tags: ["x"] }, "# tags: {a: 1} # b\ntags: [x]"],
    ["a comment below a key", "a:\n  # one of three\nc: 1", { a: "x" }, "a: x\n  # one of three\nc: 1"],
    [
      "a key without a value, which has another name now",
      "a: # why\nc: 1",
      { a: undefined, d: null },
      "d: # why\nc: 1",
    ],
    ["comments of a key that goes", "tags:\n  # all\n  - a # b\nc: 1", { tags: undefined }, "# all\n# b\nc: 1"],
    ["the id of an author", "by:\n  id: 7", { id: "n1" }, "id: n1\nby:\n  id: 7"],
    ["the title of a picture", "cover:\n  title: Sea", { title: "x" }, "title: x\ncover:\n  title: Sea"],
  ])("loses nothing that another program wrote: %s", (_, before, changes, after) => {
    expect(save(`---\n${before}\n---\n`, changes)).toBe(`---\n${after}\n---\n`);
  });

  // Both maps have a `year`, so a name alone doesn't tell which one is meant.
  const film = "book:\n  year: 1999\nfilm: # seen\n  cast:\n    by: Ann\n  year: 2003\nzip: 01234";
  it.each<[string, Record<string, FrontmatterValue | undefined>, string]>([
    ["one that goes", { film: undefined }, film.replace(/film.*\n(?: .*\n)*/, "# seen\n")],
    ["a value in it", { film: { cast: { by: "Ben" }, year: 2003 } }, film.replace("Ann", "Ben")],
    ["a name in two of them", { year: undefined }, film],
    ["a property of the same name", { year: 2024 }, `${film}\nyear: 2024`],
    ["digits beside them", { zip: "01235" }, film.replace("01234", "01235")],
  ])("takes a map for one property: %s", (_, changes, after) => {
    const text = `---\n${film}\n---\n`;
    // Here a map is one property with its keys inside. So a change to `film` passes the whole map,
    // and `year` at the top is a new key beside the two nested ones.
    const next = { ...parseProperties(text).own, ...changes };
    for (const key of Object.keys(changes)) if (changes[key] === undefined) delete next[key];
    expect(patchNoteFile(text, next, "")).toBe(`---\n${after}\n---\n`);
  });

  // In these places `private` is no key of its own to a strict reader of YAML, or only a nested
  // one. It still counts for the note, so each such line has to go, also when there are two.
  it.each([
    ["below a value", "a: 1\n private: true", "a: 1"],
    ["below a list", "l:\n  - x\n  private: true", "l:\n  - x"],
    ["amid a text", "t: one\n  private: true\n  two", "t: one\n  two"],
    ["below a value and in its place", "private: true\na: 1\n private: true", "a: 1"],
    ["in a map and in its place", "private: true\na:\n  b: 1\n  private: true", "a:\n  b: 1"],
  ])("makes a note public whose `private` stands %s", (_, before, after) => {
    expect(save(`---\n${before}\n---\n`, { private: undefined })).toBe(`---\n${after}\n---\n`);
  });

  // The note reads as private both before and after, so its indented line must stay, even within
  // quotes or braces.
  it.each(["a: 1\n private: true", 't: "one\n  private: true\n  two"', "m: {\n  private: true\n }"])(
    "leaves an indented `private` in its place when something else changes: %j",
    (lines) => {
      expect(save(`---\ntitle: a\n${lines}\n---\n`, { title: "b" })).toBe(`---\ntitle: b\n${lines}\n---\n`);
    },
  );

  it("keeps a note private when the value above its indented `private` changes", () => {
    const text = "---\ntitle: a\n private: true\n---\n";
    expect(save(text, { title: "b" })).toBe("---\ntitle: b\n private: true\n---\n");
  });

  // Tags written as plain words are split at commas, or at blanks where there is no comma. The
  // form with commas can take one more word as it is; the others turn into a list in brackets, in
  // which a tag with its # needs quotes.
  it.each([
    ["travel, good food", ["travel", "good food"], "travel, good food, new"],
    ["travel food", ["travel", "food"], "[travel, food, new]"],
    ["2020", ["2020"], "[2020, new]"],
    ["#home #garden", ["#home", "#garden"], '["#home", "#garden", new]'],
  ])("keeps the tags of `tags: %s` when one is added", (written, tags, expected) => {
    const text = `---\ntags: ${written}\n---\n`;
    expect(parseFrontmatter(text).data["tags"]).toEqual(tags);
    // A change to another key leaves the loose form as it was.
    expect(save(text, { a: 1 })).toContain(`tags: ${written}\n`);
    expect(save(text, { tags: [...tags, "new"] })).toBe(`---\ntags: ${expected}\n---\n`);
  });

  // Items are read as texts, so their kind has to come from what stands in the file. In the first
  // case 1 becomes a bare 3, 2.5 is equal and stays, and "a, b" gets quotes, since its comma would
  // make two items of it.
  it.each([
    ["numbers stay numbers", "[1, 2.5, true]", ["3", "2.5", "a, b"], '[3, 2.5, "a, b"]'],
    ["texts stay texts", '["1", b]', ["1", "2"], '["1", "2"]'],
  ])("keeps the kind of what a list in brackets holds for other programs: %s", (_, before, items, after) => {
    const text = `---\nid: a\nl: ${before}\n---\n`;
    expect(save(text, { l: items })).toBe(text.replace(before, after));
    expect(parseFrontmatter(save(text, { l: items })).data["l"]).toEqual(items);
  });

  // The body comes with line feeds only, as from an editor. Lines that stay keep their own ends,
  // so in the mixed file "two" still ends in a line feed while the new "3" gets a carriage return
  // as well. The last body would be read as a header, so an empty one is put before it.
  it.each([
    [
      "Windows line ends",
      "---\r\na: 1\r\n---\r\n\r\none\r\ntwo\r\n",
      "one\nnew\ntwo\n",
      "---\r\na: 1\r\n---\r\n\r\none\r\nnew\r\ntwo\r\n",
    ],
    ["mixed line ends", "one\r\ntwo\nthree\r\nfour\r\n", "one\ntwo\n3\nfour\n", "one\r\ntwo\n3\r\nfour\r\n"],
    ["line feeds below a Windows header", "---\r\na: 1\r\n---\r\n1\n2\n", "1\n3\n", "---\r\na: 1\r\n---\r\n1\n3\n"],
    ["a lone carriage return", "a\rb\n c", "a\n\n c", "a\n\n c"],
    ["a body that has its own", "one\r\ntwo\r\n", "one\r\n2\n", "one\r\n2\n"],
    ["blank lines before the body", "---\na: 1\n---\n\n\none", "one two", "---\na: 1\n---\n\n\none two"],
    ["a header at the very end", "---\na: 1\n---", "one", "---\na: 1\n---\none"],
    ["a body that looks like a header", "one", "---\na: 1\n---\n", "---\n---\n---\na: 1\n---\n"],
  ])("writes a new body with %s", (_, text, body, expected) => {
    expect(save(text, {}, body)).toBe(expected);
  });

  it("writes no blank lines that an editor has before the body: they would stay there unseen", () => {
    // The file's own gap counts, not the editor's: both line breaks before "x!" go. In the next
    // line the file has an empty line there already, which stays though the body is now empty.
    expect(save("---\na: 1\n---\nx", {}, "\n\nx!")).toBe("---\na: 1\n---\nx!");
    expect(save("---\na: 1\n---\n\nx", {}, "\n\n")).toBe("---\na: 1\n---\n\n");
  });

  it("gives a foreign file a header and leaves the rest", () => {
    // The mark has to stay first, before the new header, and the header takes its line ends from
    // the file's only line.
    expect(patchNoteFile("\ufeffone\r\n", { id: "n1" }, "one\n")).toBe("\ufeff---\r\nid: n1\r\n---\r\none\r\n");
  });
});

describe("any header", () => {
  // Among ordinary keys there are traps: a second `a`, an `h` at the top and one deep within `f`,
  // a line without a key, comments and blanks that are set in, and a text in brackets that has
  // "inner:" on its second line.
  const pieces = [
    "a: 1",
    "b: 'x'",
    "title: T",
    "tags: [x, 'y, z']",
    "tags: word",
    "private: false",
    "private: true",
    "id: i # note",
    "c:\n- x\n- y: 1\n  z: |\n    long\n\n    text",
    "d: |+\n  text\n\n",
    "e: >-\n  folded: yes\n  and on",
    "f:\n  id: other\n  g:\n    h: 1",
    "h: top",
    "i:",
    "j: [a,\n  inner: 1]",
    "k: ~",
    "a: again",
    "  ",
    "# comment",
    "  # inner",
    "stray",
    "l: {x: 1}",
    "m:\n  - 12:30\n  # c\n  - 5",
  ];
  // Pieces may come twice and in any order, so keys repeat, and a line that is set in can land
  // below any other.
  const header = fc.array(fc.constantFrom(...pieces), { maxLength: 9 }).map((all) => all.join("\n"));
  const values = fc.constantFrom<FrontmatterValue | undefined>(
    "new",
    5,
    "two\nlines",
    ["x", "q: r"],
    [{ n: 1 }],
    true,
    undefined,
    " blank",
  );
  // "new" and "created" stand in none of the pieces, so a change to them adds a key.
  const keys = fc.constantFrom(
    "a",
    "b",
    "c",
    "d",
    "e",
    "f",
    "i",
    "j",
    "m",
    "l",
    "title",
    "private",
    "id",
    "new",
    "created",
  );
  const changes = fc.dictionary(keys, values, { maxKeys: 3 });

  it("stays as it is when its properties are written back as people see them", () => {
    fc.assert(
      fc.property(header, (lines) => {
        const text = `---\n${lines}\n---\nBody`;
        const { own, content } = parseProperties(text);
        // Writing back what was read must not even tidy up a repeated key or a stray line. The
        // fixed seed gives the same 500 headers in each run.
        expect(patchNoteFile(text, own, content)).toBe(text);
      }),
      { numRuns: 500, seed: 1 },
    );
  });

  it("reads back with the changes and nothing else", () => {
    fc.assert(
      fc.property(header, changes, fc.constantFrom("\n", "\r\n"), (lines, changed, lineEnd) => {
        const text = `---\n${lines}\n---\nBody`.replaceAll("\n", lineEnd);
        const before = parseFrontmatter(text).data;
        const after = parseFrontmatter(save(text, changed)).data;
        // What a new file with only these values reads back as. Thus a change that the reader
        // makes to a value, such as its kind, doesn't count as damage done by the patch.
        const wanted = parseFrontmatter(noteFileText(changed, "")).data;
        // A key that is missing and one without a value both become null, and Windows line ends
        // within texts become line feeds, so that only the meaning is compared.
        const plain = (value: unknown) => JSON.parse(JSON.stringify(value ?? null).replaceAll("\\r\\n", "\\n"));
        // Keys from both sides: one that nobody changed but that got lost would go unnoticed if
        // only the changes were looked at.
        for (const key of new Set([...Object.keys(before), ...Object.keys(changed)])) {
          // Text that only looked like a key goes with the text it belongs to.
          if (key === "inner") continue;
          // And what stands in a map goes with it.
          if (Object.hasOwn(changed, "f") && (key === "g" || (key === "h" && before["h"] === 1))) continue;
          // Asks for the key, not for its value: a change to undefined means removal, and the old
          // value must not be expected then.
          const expected = Object.hasOwn(changed, key) ? wanted[key] : before[key];
          expect([key, plain(after[key])]).toEqual([key, plain(expected)]);
        }
      }),
      { numRuns: 1000, seed: 1 },
    );
  });
});
