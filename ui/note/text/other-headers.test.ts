/*
 * Checks reading and patching of headers as other programs write them: YAML in many styles, JSON,
 * TOML and maps in braces. Tables of examples name the one piece of text that a change may touch
 * and what it becomes. A few very long or deep inputs follow, where the danger is time or the
 * depth of calls. At the end random headers are patched and then read by the yaml package, so that
 * the result is judged by a second reader and not only by the one under test.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { parse } from "yaml";
import { parseFrontmatter } from "./frontmatter-reader";
import { patchNoteFile } from "./note-file";
import type { FrontmatterMap, FrontmatterValue } from "./records";

type Changes = Readonly<Record<string, FrontmatterValue | undefined>>;

function read(header: string): FrontmatterMap {
  // The dashes have to be added, as the examples hold only the lines between them.
  return parseFrontmatter(`---\n${header}\n---\n`).data;
}

/** The lines of a header once some of its properties have other values; undefined removes one. */
function save(header: string, changes: Changes, lineEnd = "\n"): string {
  const next = { ...read(header), ...changes };
  for (const key of Object.keys(changes)) if (changes[key] === undefined) delete next[key];
  // The header passed in must already have the line ends named here; only the frame around it gets
  // them.
  const [start, end] = [`---${lineEnd}`, `${lineEnd}---${lineEnd}Text`];
  // Cuts the frame off by its length. This works because the opening line, the closing line and
  // the body are the same before and after.
  return patchNoteFile(start + header + end, next, "Text").slice(start.length, -end.length);
}

describe("headers as people and other programs write them", () => {
  // Lists in brackets with blanks and comments around them, a link in quotes, and one without,
  // which YAML alone would take for a list in a list.
  const zettel = `id: 20210304153012
aliases: [ "Second brain", 'Zettel''s box' ]   # how others call it
tags: [alpha, beta] # mine
cssclasses:
up: "[[Method]]"
related: [[Ann]]`;
  const post = `layout:   post
title:    "Welcome to: the blog!"
date:     2015-11-17 16:16:01 -0600
categories: news update  # two of them
permalink: /blog/:year/:title   # as before
published: yes
colour: #f00`;
  // Has an anchor and a reference to it, a number with a zero before it, and a folded text in
  // which a link comes twice.
  const site = `# Managed by hand
title: 'It''s a long way'
draft: false
menu:
  main:
    weight: 010  # octal once
    parent: &top docs
  footer: *top
params: { toc: true, "images": ["a.png"] }

description: >-
  Everything about [[Old Road]] that
  we have ever known,
  and of [[Old Road]] some more.

  Really.
# The end`;
  // Lists in three styles: items at the margin, items set in deep with comments between them, and
  // brackets over several lines. The abstract is a plain text that goes on in a second line.
  const paper = `title: |
  On Roads
  and Ways
author:
- name: Ann O'Neill   # corresponding
  affiliation: [1, 2]
- name: "Ben"
  email: ben@a.b
keywords:
    - roads    # main one
    # those below are new
    - 'ways'
bibliography: [a.bib,
  b.bib, # second
  c.bib]
abstract: This goes on
  in the next line # so far
output:
  html_document:
    toc: yes`;
  const imported = `title: Kitchen
latitude: 52.52000000
completed?: no
due: 2024-05-01T10:00:00Z
source url: "https://a.b/c?d=1#e"
Rating: !!int "5"
history: {to: "[[Old Road]]", at: 7}`;

  // Each row has the header, the changes, and the piece that is replaced by another. Quotes,
  // blanks before a value and comments stay. In the list over several lines b.bib goes but its
  // comment "# second" stays, and d.bib gets a line of its own because c.bib has one. In the
  // abstract only "goes on" becomes "ends": the line break that follows stays where it was.
  it.each<[string, string, Changes, string, string]>([
    ["a tag before a comment", zettel, { tags: ["alpha", "beta", "new"] }, "beta]", "beta, new]"],
    ["a tag less", zettel, { tags: ["beta"] }, "[alpha, beta]", "[beta]"],
    ["another name in quotes", zettel, { aliases: ["Second brain", "Zettel's den"] }, "''s box", "''s den"],
    ["a value where there was none", zettel, { cssclasses: ["wide"] }, "cssclasses:", "cssclasses: [wide]"],
    ["a link without quotes", zettel, { related: "[[Ben]]" }, "[[Ann]]", "[[Ben]]"],
    ["a text in double quotes", post, { title: "Welcome to: my blog!" }, "the blog", "my blog"],
    ["aligned values", post, { layout: "page" }, "  post", "  page"],
    ["a path with colons", post, { permalink: "/:title" }, "/blog/:year/:title ", "/:title "],
    ["a checkbox", post, { published: false }, "yes", "false"],
    ["a colour", post, { colour: "#0f0" }, "#f00", '"#0f0"'],
    ["a text that needs quotes now", post, { layout: "a: b" }, "post", '"a: b"'],
    ["an apostrophe", site, { title: "It's a short way" }, "long", "short"],
    ["a key that also stands within a map", site, { weight: 20 }, "# The end", "weight: 20\n# The end"],
    ["a line of a map", site, { toc: "x", draft: true }, "false", "true"],
    [
      "a list of people",
      paper,
      {
        author: [
          { name: "Ann O'Neill", affiliation: ["1", "2"] },
          { name: "Bea", email: "ben@a.b" },
        ],
      },
      '"Ben"',
      '"Bea"',
    ],
    [
      "an item between comments",
      paper,
      { keywords: ["roads", "paths", "ways"] },
      "main one\n",
      "main one\n    - paths\n",
    ],
    ["an item in quotes", paper, { keywords: ["roads", "rails"] }, "'ways'", "'rails'"],
    [
      "a list over several lines",
      paper,
      { bibliography: ["a.bib", "c.bib", "d.bib"] },
      "b.bib, # second\n  c.bib]",
      "# second\n  c.bib,\n  d.bib]",
    ],
    ["a text that goes on below", paper, { abstract: "This ends in the next line" }, "goes on\n  in", "ends\n  in"],
    ["a text in lines", paper, { title: "On Roads\nand Rails" }, "Ways\n", "Rails\n"],
    ["a number with zeros", imported, { latitude: 48.1 }, "52.52000000", "48.1"],
    ["a key with blanks", imported, { "source url": "https://a.b/c?d=2#e" }, "d=1", "d=2"],
    ["a key that goes", imported, { due: undefined }, "due: 2024-05-01T10:00:00Z\n", ""],
  ])("%s", (_, header, changes, from, to) => {
    // The piece must occur exactly once, or the expected text would be changed in a place that the
    // row doesn't mean.
    expect(header.split(from)).toHaveLength(2);
    // Leaves out changes to names that the header doesn't read as keys, such as `toc` within
    // braces, since saving would add them as new lines. `weight` is read although it stands in a
    // map, so it stays and becomes a line of its own.
    const known = Object.fromEntries(Object.entries(changes).filter(([key]) => Object.hasOwn(read(header), key)));
    // The replacement is a function, because a dollar sign in a plain string would have a special
    // meaning to `replace`.
    expect(save(header, known)).toBe(header.replace(from, () => to));
    const windows = header.replaceAll("\n", "\r\n");
    expect(save(windows, known, "\r\n")).toBe(
      windows.replace(from.replaceAll("\n", "\r\n"), () => to.replaceAll("\n", "\r\n")),
    );
  });

  it("lets links follow in every form of value, and touches nothing else", () => {
    for (const header of [zettel, post, site, paper, imported]) {
      // Renames the link in the values alone, wherever they are nested. The next line asks for the
      // same text as a plain replacement in the source, so the folded text in `site` and the
      // braces in `imported` must keep their form, and headers without the link must stay as they
      // are.
      const follow = (value: unknown) => JSON.parse(JSON.stringify(value).replaceAll("Old Road", "New Way")) as Changes;
      expect(save(header, follow(read(header)))).toBe(header.replaceAll("Old Road", "New Way"));
    }
  });
});

describe("headers in other formats", () => {
  // `rating` stands at the top and again in the table below; only the first may change. `Private`
  // has a capital letter, and its value is a text.
  const toml = `+++
title = 'Sea # One' # a name
rating = 5 # of ten
tags = [ "a", # first
  'b',
]
Private = "yes"

[params]
rating = 1
+++
Text`;
  const json = `{
  "title": "Sea",
  "tags": [ "a", "#b" ], "rating" : 5,
  "params": { "rating": 1 }
}

Text`;

  const line = '---\n{"dg-publish":true,"tags":["x"],"rating":5}\n---\nText';
  // The frame has Windows line ends while the lines between have line feeds, and a comment stands
  // before the brace.
  const flow = `---\r\n# By hand
{ title: Sea, tags: [a, # first
    b], up: [[Plan]],
  zip: 01234, Private: yes, # mine
}\r\n---\r\nText`;

  // A new id goes first, and a new title behind it. A key or item that goes takes one comma along,
  // so that the rest can still be read; a comment behind it stays. Changes name `private` in small
  // letters, also where the file has a capital.
  it.each<[string, string, Changes, string, string]>([
    ["what a note gets first, in a line of JSON", line, { id: "n", title: "Sea" }, "{", '{"id":"n", "title":"Sea", '],
    ["a tag more in a line of JSON", line, { tags: ["x", "y"] }, '"x"', '"x", "y"'],
    ["a key that goes from a line of JSON", line, { "dg-publish": undefined }, '"dg-publish":true,', ""],
    ["a link in braces", flow, { up: "[[Road]]" }, "[[Plan]]", '"[[Road]]"'],
    ["a note in braces that isn't private any more", flow, { private: undefined }, ", Private: yes", ""],
    ["a key more in braces", flow, { id: "n" }, "{ ", '{ id: "n", '],
    ["a number", toml, { rating: 8 }, "5 #", "8 #"],
    ["a name", toml, { title: "Lake" }, "'Sea # One'", '"Lake"'],
    ["a tag more", toml, { tags: ["a", "b", "c"] }, "'b',", "'b',\n  \"c\","],
    ["a key that goes", toml, { rating: undefined }, "rating = 5 # of ten", "# of ten"],
    ["a note that isn't private any more", toml, { private: false }, '"yes"', "false"],
    ["a number in JSON", json, { rating: 8 }, "5", "8"],
    ["a tag less in JSON", json, { tags: ["a"] }, ', "#b"', ""],
  ])("%s", (_, text, changes, from, to) => {
    const { data, content } = parseFrontmatter(text);
    expect(content).toBe("Text");
    // A key with the value undefined stays in this object and must still go from the file.
    expect(patchNoteFile(text, { ...data, ...changes }, content)).toBe(text.replace(from, to));
  });

  // Braces alone make no header: words, template signs, text behind the closing brace or a missing
  // brace leave the whole text as content.
  it.each(["{a word}", "{{title}}", '{% set a = "b: c" %}', '{"a": 1}\nand words', "{a: b"])(
    "takes a text in braces for none: %j",
    (words) => {
      const text = `---\n${words}\n---\n`;
      expect(parseFrontmatter(text).content).toBe(text);
    },
  );

  it.each([
    '---\n{"private":true,"tags":["x"}\n---\n',
    '---\n{"tags":["x","private": true}\n---\n',
    '{"private":true}\n',
  ])("keeps a note private whose header is damaged, or says nothing else: %j", (text) =>
    expect(parseFrontmatter(text).data["private"]).toBe(true),
  );

  it("begins a line of its own below a header that ends the file", () => {
    // Each header now ends the file without a line break. "New" written straight behind it would
    // spoil the closing line, and the header would no longer be read.
    for (const header of [toml, json, line, flow].map((text) => text.slice(0, -"Text".length).trimEnd())) {
      const { data } = parseFrontmatter(header);
      expect(parseFrontmatter(patchNoteFile(header, data, "New"))).toEqual({ data, content: "New" });
    }
  });
});

// The time isn't measured. Work that grows with the square of the length would show only as a test
// that takes too long.
it.each([
  ["a list", `[\n${"1, # one\n".repeat(100_000)}]`],
  ["a text", `"""\n${"# one\n".repeat(100_000)}"""`],
])("reads and changes a header at once that holds %s of a hundred thousand lines", (_, long) => {
  const text = `+++\nlong = ${long}\nrating = 5 ${"#".repeat(100_000)}\n+++\nText`;
  const { data, content } = parseFrontmatter(text);
  // Compares to a boolean first, so that a failure doesn't print two texts of hundreds of
  // thousands of characters.
  expect(patchNoteFile(text, { ...data, rating: 4 }, content) === text.replace("rating = 5", "rating = 4")).toBe(true);
});

it("reads a header of maps that stand in each other without end", () => {
  // Each line is set in one blank further than the one before, which makes 3000 levels. A reader
  // that calls itself once for each level could run out of stack here.
  const lines = Array.from({ length: 3000 }, (_, depth) => `${" ".repeat(depth)}k${depth}:`);
  const text = `---\n${lines.join("\n")} x\n---\n`;
  expect(parseFrontmatter(text).data["k2999"]).toBe("x");
  // The slice takes off the opening dashes and their line break, so the id must be the only line
  // that is added.
  expect(patchNoteFile(text, { ...parseFrontmatter(text).data, id: "a" }, "") === `---\nid: a\n${text.slice(4)}`).toBe(
    true,
  );
});

it("reads tags at once among which a hundred thousand brackets are open", () => {
  const { data } = parseFrontmatter(`---\ntags: ${"[a, ".repeat(100_000)}\n---\n`);
  // None of the brackets is ever closed, and still each "a" has to come out as a tag.
  expect(data["tags"]).toHaveLength(100_000);
});

it("looks at once through a text that only begins like a header", () => {
  // Each quote is escaped, so the text never ends and the search for its end runs through 400,000
  // characters. What isn't closed is no header.
  const text = `{"title": "${'\\"'.repeat(200_000)}`;
  expect(parseFrontmatter(text).content === text).toBe(true);
});

describe("any header", () => {
  // Values that fit in one line, many of which change their meaning when quotes are lost or added:
  // 007, a time of day, "yes", a number that is tagged as text, names that are set with & and used
  // with *.
  const inline = fc.constantFrom(
    ...["word", "two words", "007", "1.50", "2020-01-02", "12:30", "yes", "~", "true", "C#", "a, b; c", '""', "-5"],
    ...['"a: b"', '"say \\"hi\\" \\u00e9"', "'it''s'", "'#x'", "https://a.b/c#d", "&name Jo", "*name", "!!str 5"],
    ...["[]", "[a, b]", "[ a , 'b c' ]", "[1, 2.50, true]", '["x", y]', "[a, [b, c]]", "[x,]", "[*name, b]"],
    ...["{a: 1, b: [2]}", '{to: "[[Road]]"}', '"[[Road]]"', "&n [a, b]"],
  );
  // Values that bring their own line breaks. Those that begin in the key's line start with a
  // blank, the others with a line break, so a key and its colon can be put right before them.
  const long = fc.constantFrom(
    ...[
      "\n  - a\n  - b: 1\n    c: 2",
      "\n- a # first\n- 'b'",
      "\n  # mine\n  - a\n\n  - b",
      "\n  -   wide\n  -   wider",
    ],
    ...[
      "\n  - one\n    and on\n  - x",
      "\n  - |\n    text\n    more\n  - x",
      "\n  -\n    name: x\n    y: 2",
      "\n  - [a, b]\n  - {c: d}",
    ],
    ...["\n  - name: Flour\n    amount: 2 # cups\n    # sifted\n  - name: Milk", "\n  [a, b]", "\n  value below", ""],
    ...[
      " |\n  one\n\n  two # no comment",
      " |-\n    deep\n      deeper\n    back",
      " |+\n  kept\n\n",
      " >-\n  see [[Road]]\n  and on\n\n  again",
    ],
    ...[
      " A long text\n  that goes on",
      ' "A long text\n  in \\"quotes\\""',
      " 'it''s\n  long'",
      " [\n  a, # first\n  b,\n  # last\n]",
      " {\n  a: 1,\n  b: 2\n}",
    ],
  );
  // The empty string stands twice, so half of the values have no comment behind them.
  const behind = fc.constantFrom("", "", " # why", "  # a: b [c]");
  const above = fc.constantFrom("", "", "# above\n", "\n", "  # set in\n");
  const keys = ["name", "tags", '"in quotes"', "author", "og:title", "'due date'", "rating", "long key"];
  const value = fc.oneof(
    fc.tuple(inline, behind).map(([text, comment]) => ` ${text}${comment}`),
    long,
  );
  const braced = fc
    .tuple(
      fc.uniqueArray(fc.tuple(fc.constantFrom(...keys), inline), {
        // Unique by the key alone: the same key with two values would leave open which of them
        // counts.
        selector: ([key]) => key,
        minLength: 1,
        maxLength: 5,
      }),
      fc.constantFrom(", ", ",\n  ", ", # why\n  "),
    )
    .map(([entries, between]) => `{${entries.map(([key, text]) => `${key}: ${text}`).join(between)}}`)
    // Of names that other values refer to, nobody keeps track there.
    .filter((lines) => !/[&*]/.test(lines) && yaml(lines) !== null);
  // Headers that the yaml package can't read are dropped, such as one with *name but no &name
  // before it. For them there would be nothing to compare with.
  const inLines = fc
    .uniqueArray(fc.tuple(fc.constantFrom(...keys), value, above), {
      selector: ([key]) => key,
      minLength: 1,
      maxLength: 5,
    })
    .map((entries) => entries.map(([key, text, lead]) => `${lead}${key}:${text}`).join("\n"))
    .filter((lines) => yaml(lines) !== null);
  const header = fc.oneof({ arbitrary: inLines, weight: 2 }, braced);
  // Texts that need quotes or would turn into something else without them: "5" beside the number
  // 5, "null", "- a", "[x]". The lists add, drop and reorder items.
  const next = fc.constantFrom<FrontmatterValue | undefined>(
    ...[
      "word",
      "two words",
      "a: b",
      "x # y",
      "#x",
      "it's",
      'say "hi"',
      "",
      "5",
      "two\nlines",
      "- a",
      "[x]",
      "[[Lake]]",
      "null",
    ],
    ...[5, 1.5, true, undefined, [], ["a"], ["b", "a"], ["a", "x", "b"], ["c d", "e, f", "#g"], ["1", "3"]],
    ...[[{ name: "Milk" }], [{ name: "Flour", amount: 3 }, { name: "Milk" }, { name: "Egg" }]],
  );

  /** What another program reads; null where it can't. */
  function yaml(lines: string): Record<string, unknown> | null {
    try {
      // An empty header gives null here, which becomes an empty map, so that null is left to mean
      // that reading failed.
      return (parse(`${lines}\n`, { logLevel: "silent" }) as Record<string, unknown> | null) ?? {};
    } catch {
      return null;
    }
  }
  // A text of several lines ends with a line break for others. Items in brackets are texts here.
  const plain = (found: unknown): unknown =>
    Array.isArray(found)
      ? found.map((item) => (isObject(item) ? item : String(item).trimEnd()))
      : typeof found === "string"
        ? found.trimEnd()
        : (found ?? null);
  // True of lists as well, so a nested list is compared as it is and not turned into text.
  const isObject = (found: unknown) => typeof found === "object" && found !== null;

  it("means what was asked for to another program, and else what it meant before", () => {
    fc.assert(
      fc.property(header, fc.nat(), next, (lines, pick, wanted) => {
        // Can't be null, as such headers were filtered out above.
        const before = yaml(lines)!;
        const names = Object.keys(before);
        // Brings any number into the range of the names: 7 with three names picks the second one.
        // There is at least one name, because headers have at least one entry.
        const key = names[pick % names.length]!;
        const known = read(lines);
        // Nothing is told here of a map below a key: its keys read as the note's own.
        fc.pre(!(known[key] === null && before[key] !== null));
        // Tags take only a list of plain items; another value would be read back differently
        // without any fault in the patch.
        fc.pre(key !== "tags" || (Array.isArray(wanted) && !wanted.some(isObject)));
        const saved = save(lines, { [key]: wanted });
        const after = yaml(saved);
        // The saved header is passed along as the message, since the random input alone wouldn't
        // show what went wrong.
        expect(after, saved).not.toBeNull();
        for (const name of names) {
          // Also true of the picked key when it gets the value it had. Then nothing is written,
          // and the other program must find what it found before, even if it reads that value
          // differently.
          const isSame = name !== key || JSON.stringify(known[key]) === JSON.stringify(wanted);
          // Tags may stand as words.
          const isWords = name === "tags" && !isSame && typeof after![name] === "string";
          // Tags left in the form of words are one text to the yaml package, so here the note's
          // own reader splits them.
          const found = isWords ? read(saved)["tags"] : after![name];
          expect([name, plain(found)], saved).toEqual([name, plain(isSame ? before[name] : wanted)]);
        }
        // Collects the comments that stood in the header, to see that each still occurs after
        // saving. The one within a block of text isn't listed, since it is part of the value and
        // goes with it.
        const comments = lines.match(/# (?:why|a: b|above|first$|mine|cups|sifted|last)/gm) ?? [];
        for (const comment of comments) expect(saved).toContain(comment);
      }),
      { numRuns: 1500, seed: 1 },
    );
  });
});
