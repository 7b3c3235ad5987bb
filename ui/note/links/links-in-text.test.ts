/*
 * Hand-written tables and random bodies check how links are found in note text, first wikilinks
 * alone and then links of every syntax. Small helpers boil many of the results down to plain
 * strings, so that a case reads as a body and what it should give. The random bodies need no
 * expected list: one test takes its answer from Lezer's Markdown parser, the other from rules that
 * hold whatever is found, such as offsets that cut out just the link. Both have a fixed seed, so a
 * failure comes back on the next run.
 */
import { parser } from "@lezer/markdown";
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { extractLinkDestinations, parseEmbedTarget, parseLocalLinkDestination } from "./link-destinations";
import {
  collectLinkSpecSummaries,
  extractWikilinks,
  parseWikilinkTarget,
  rewriteWikilinks,
  shortestFolderQualifier,
} from "./wikilinks";

describe("wikilinks", () => {
  it.each([
    ["Note", { target: "Note" }],
    [" a/Note |x|y", { target: " a/Note ", alias: "x|y" }],
    ["Note\\|x", { target: "Note", alias: "x", escapedAlias: true }],
    ["Note#Head^b1", { target: "Note", heading: "Head", block: "b1" }],
    ["Note^b1#x", { target: "Note^b1", heading: "x" }],
    ["Note^b1", { target: "Note", block: "b1" }],
    ["#Head|", { target: "", heading: "Head", alias: "" }],
    ["a|b#c^d", { target: "a", alias: "b#c^d" }],
  ])("takes %s apart", (inner, expected) => {
    // toEqual passes over undefined properties, so a case lists only what its link has. A caret
    // before "#" belongs to the target: "Note^b1#x" has the target "Note^b1", while "Note^b1"
    // alone names block b1 of "Note".
    expect(parseWikilinkTarget(inner)).toEqual(expected);
  });

  const raws = (body: string) => extractWikilinks(body).map(({ raw }) => raw);

  // Code wins by where it begins: a code span wholly inside a link leaves the link whole, but one
  // that opens before the link or closes after it swallows the brackets. Blank links and those
  // broken by a line feed don't count.
  it.each([
    ["[[a]] ![[b|c]] [[]] [[ ]] [x] [[d\n]]", ["a", "b|c"]],
    ["[[Plan [draft]]] [see [[x]]] [[[y]]]", ["Plan [draft]", "x", "y"]],
    ["[[[Draft] Plan]] [[[a]], [[b]]]", ["[Draft] Plan", "a", "b"]],
    ["[[日本語]] [[Größe]] [[😀]] [[مرحبا]]", ["日本語", "Größe", "😀", "مرحبا"]],
    ["`[[a]]` ``[[b]]` [[c]]`` \\`[[d]]\\`", ["d"]],
    ["```\n[[a]]\n``` x\n[[b]]\n````\n[[c]]", ["c"]],
    ["````\n```\n[[a]]\n~~~~\n````\r[[b]]", ["b"]],
    ["- item\n  - ```js\n    [[a]]\n    ```\n    [[b]]", ["b"]],
    ["> ~~~\n> [[a]]\n[[b]]", ["b"]],
    ["[[a#The `x` call]] [[b|`y`]] `[[c` d]] [[e `f]]`", ["a#The `x` call", "b|`y`"]],
    ["\\[[a]] \\\\[[b]]", ["b"]],
    ["```md\n- item\n    ```js\n    [[a]]\n    ```\n> ```\n[[b]]\n```\n[[c]]", ["c"]],
    ["- ```\n  [[a]]\n- [[b]]\n\n[[c]]", ["b", "c"]],
    ["- > ```\n  > [[a]]\n  > ```\n  > [[b]]", ["b"]],
    ["- item\n\t- ```\n\t  [[a]]\n\n\t  [[b]]\n\t  ```\n\t- [[c]]", ["c"]],
    ["Type\n\n    ```\n\nand see [[a]]", ["a"]],
    ["Since\n2020. ```\n      [[a]]", ["a"]],
    ["```x``` [[a]]\n    [[b]]", ["a", "b"]],
  ])("finds those outside code: %j", (body, expected) => {
    expect(raws(body)).toEqual(expected);
  });

  it("takes a link after an escaped exclamation mark for no embed", () => {
    // The backslash is at 0 and the exclamation mark at 1, so the link starts at its brackets, at
    // 2. The start of an embed would be its exclamation mark.
    expect(extractWikilinks("\\![[a]]")).toMatchObject([{ start: 2, isTransclusion: false }]);
  });

  it("finds the links that Markdown has outside fenced code, in lists and quotes of any kind", () => {
    const signs = fc.constantFrom("", "", "- ", "1. ", "  ", "   ", "> ", "> > ", "- > ", "  > ", "> - ", "  - ");
    // Fences are tildes only, since backticks could also form inline code, which the filter below
    // doesn't leave out.
    const rest = fc.constantFrom("~~~", "~~~~", "~~~js", "[[a]]", "[[a]]", "# h", "---");
    const line = fc.oneof(
      { arbitrary: fc.tuple(signs, rest).map((parts) => parts.join("")), weight: 6 },
      fc.constant(""),
    );
    fc.assert(
      fc.property(fc.array(line, { maxLength: 8 }), (lines) => {
        const body = lines.join("\n");
        const tree = parser.parse(body);
        // Lezer gives the text of a fenced block as a child of FencedCode, so the parent's name
        // tells whether the brackets at this offset are code.
        const outside = Array.from(body.matchAll(/\[\[/g), ({ index }) => index).filter(
          (at) => tree.resolveInner(at, 1).parent?.name !== "FencedCode",
        );
        expect(extractWikilinks(body).map(({ start }) => start)).toEqual(outside);
      }),
      { numRuns: 3000, seed: 1 },
    );
  });

  it("gives offsets in the body as it is, and changes nothing but the links", () => {
    // The emoji takes two UTF-16 units, and line ends come in three kinds, so offsets counted in
    // characters or in a body with unified line ends would cut in the wrong place.
    const pieces = [
      "[[a]]",
      "![[b#c|d]]",
      "`[[x]]`",
      "```",
      "text ",
      "é😀",
      "\r\n",
      "\n",
      "\r",
      "[",
      "]",
      "!",
      "\\",
      "`",
    ];
    fc.assert(
      fc.property(fc.array(fc.constantFrom(...pieces), { maxLength: 25 }), (parts) => {
        const body = parts.join("");
        const links = extractWikilinks(body);
        for (const link of links) {
          expect(body.slice(link.start, link.end)).toBe(`${link.isTransclusion ? "!" : ""}[[${link.raw}]]`);
        }
        // The same links as in a body with line feeds only.
        expect(raws(body.replace(/\r\n?/g, "\n"))).toEqual(links.map(({ raw }) => raw));
        const marked = rewriteWikilinks(body, ({ raw }) => `<${raw}>`);
        expect(marked.rewriteCount).toBe(links.length);
        // Taking the marks off again must give back the very same body, which fails if rewriting
        // touched anything between the links or if a marked link were no longer found.
        expect(rewriteWikilinks(marked.newBody, ({ raw }) => raw.slice(1, -1)).newBody).toBe(body);
      }),
      { numRuns: 2000, seed: 1 },
    );
    const same = "[[a]] b";
    // Only links whose text changes are counted, so handing back the same text gives 0.
    expect(rewriteWikilinks(same, ({ raw }) => raw)).toEqual({ newBody: same, rewriteCount: 0 });
  });

  it("sums up the distinct targets of a note", () => {
    // Both links to "b" become one entry, which keeps the raw text of the first and has both
    // flags. "a#h" comes first though it stands last in the body, so the order isn't that of the
    // text.
    expect(collectLinkSpecSummaries("[[b|x]] ![[b]] [[a#h]]")).toEqual([
      { raw: "a#h", spec: { target: "a", heading: "h" }, hasWikilink: true, hasTransclusion: false },
      { raw: "b|x", spec: { target: "b" }, hasWikilink: true, hasTransclusion: true },
    ]);
  });

  it.each([
    ["projects/2024", ["archive/2024"], "projects/2024"],
    ["projects/2024", ["other/x", "y"], "2024"],
    ["a", ["b/a"], null],
    ["x/a", ["x/a"], "x/a"],
    ["", ["a"], null],
    ["a", [], null],
  ])("tells %s from %j", (subdir, others, expected) => {
    // As few folders from the end as tell the note apart: "2024" will do beside "other/x", but
    // beside "archive/2024" it takes "projects/2024". Null means that no qualifier helps, as for
    // "a" beside "b/a", or that none is needed.
    expect(
      shortestFolderQualifier(
        { subdir },
        others.map((other) => ({ subdir: other })),
      ),
    ).toBe(expected);
  });
});

describe("links of every syntax", () => {
  const found = (body: string) =>
    extractLinkDestinations(body).map(({ kind, destination, from, to }) => {
      // Checked for whatever is found: the range holds the bare destination, without blanks, angle
      // brackets or title. For a reference link it lies in the definition.
      expect(body.slice(from, to)).toBe(destination);
      return `${kind} ${destination}`;
    });

  it.each<[string, string[]]>([
    [
      "[a](b.md 't') ![c](<d e.png>) <https://f.g>",
      ["markdown-link b.md", "markdown-image d e.png", "markdown-link https://f.g"],
    ],
    ["[[ Note |x]] ![[p.png]] [[a]](b)", ["wikilink Note", "wiki-image p.png", "wikilink a"]],
    [
      "[x][L  l] [l L][] [l l] [no]\n\n[l l]: u.md\n[L L]: v.md",
      ["markdown-link u.md", "markdown-link u.md", "markdown-link u.md"],
    ],
    ["    [[a]] [b](c)\n\n[d](e)", ["markdown-link e"]],
    ["```\n[a](b)\n```\n[c](d)", ["markdown-link d"]],
    ["`[a](b)` [c](d) `x\n[[e]]`", ["markdown-link d"]],
    ["<div>\n[[a]]\n</div>\n\n<!--\n[[b]]\n-->\n[[c]]", ["wikilink a", "wikilink c"]],
    ["<br>\n![](p.png) [a](b.md)\n<pre>\n[c](d.md)\n</pre>", ["markdown-image p.png", "markdown-link b.md"]],
    ["[![a](b.png)](c.md)", ["markdown-link c.md", "markdown-image b.png"]],
    ["# é\r\n\r\n[a](b.md)\r\n\r\n[r]\r\n\r\n[r]: c.md\r\n", ["markdown-link b.md", "markdown-link c.md"]],
    ["a\r[b](c)\r", ["markdown-link c"]],
  ])("%j", (body, expected) => {
    // Labels match whatever their case and blanks, and the first definition wins, hence "u.md"
    // three times. Wikilinks count inside a div but not inside an HTML comment.
    expect(found(body)).toEqual(expected);
  });

  it("finds the links of a paragraph as long as a book", () => {
    // No blank line comes between, so all 3000 lines are a single paragraph.
    const links = found("and [so on](b.md), `[no](c.md)`\n".repeat(3000));
    expect(links).toEqual(Array(3000).fill("markdown-link b.md"));
  });

  it("gets through a line of endlessly nested lists", () => {
    // A function that called itself for each of the 100,000 levels would run out of stack here.
    expect(found(`${"- ".repeat(100_000)}[a](b.md)`)).toEqual(["markdown-link b.md"]);
  });

  it.each([
    ['```quimbel-region\n{"id":"a"}\n```', false],
    ['```quimbel-region\n{"id":"a","b":1}\n```', true],
    ["```quimbel-region\nnull\n```", true],
    ["```js\nnull\n```", false],
  ])("says when it can't read a region: %j", (body, unsupported) => {
    // Only blocks marked as regions matter: a field besides the id makes one unreadable, while the
    // same "null" in a js block is plain code.
    expect(extractLinkDestinations(body).unsupported).toBe(unsupported);
  });

  it.each([
    ["a%20b.md?x%20#y", { path: "a b.md", suffix: "?x%20#y", root: false }],
    ["/a\\(b\\).md", { path: "/a(b).md", suffix: "", root: true }],
    ["#a", null],
    ["//a/b", null],
    ["https://a.b", null],
    ["C:/a", null],
    ["a%zz", null],
  ])("reads %s as a path", (destination, expected) => {
    // The path is decoded but the suffix stays as written, so "%20" becomes a blank only before
    // the "?". Null stands for what isn't a path in the vault, or can't be decoded.
    expect(parseLocalLinkDestination(destination)).toEqual(expected);
  });

  it.each([
    [" ![[a.png | b]] ", { target: "a.png", alias: "b", embed: true }],
    ["a.png|b", { target: "a.png|b", alias: "", embed: false }],
    ["![[|b]]", null],
    [null, null],
  ])("reads the value of an image property: %j", (value, expected) => {
    // Without brackets the bar is part of the target, not the start of an alias.
    expect(parseEmbedTarget(value)).toEqual(expected);
  });
});
