/*
 * Pins down how Markdown is cut into lines, which lines open or end a raw HTML block, and which
 * headings and code fences a scan finds. The tests build on one another in that order: single
 * lines first, then whole texts in which comments and code hide headings, then the reach and
 * nesting of the headings that are left. Line numbers count from 0.
 */
import { describe, expect, it } from "vitest";
import {
  computeHeadingExtents,
  type HeadingOutlineNode,
  headingFinder,
  parseAtxHeadingLine,
  parseHeadingOutline,
  scanFencesAndHeadings,
} from "./headings";
import { continuesRawBlock, openRawBlock } from "./raw-blocks";
import { splitSourceLines } from "./source-lines";

it("splits lines at line feeds and leaves a lone carriage return where it is", () => {
  expect(splitSourceLines("")).toEqual([{ number: 0, start: 0, contentEnd: 0, end: 0, text: "" }]);
  // A carriage return before a line feed belongs to the line's end, so "a" has its content end at
  // 1 and its end at 3. The last line feed opens one more line, which is empty.
  expect(splitSourceLines("a\r\nb\rc\n")).toEqual([
    { number: 0, start: 0, contentEnd: 1, end: 3, text: "a" },
    { number: 1, start: 3, contentEnd: 6, end: 7, text: "b\rc" },
    { number: 2, start: 7, contentEnd: 7, end: 7, text: "" },
  ]);
});

// Undefined stands for no block: four blanks make the first tag code, a comment or script that
// closes on its own line leaves nothing open, and "divider" only begins like "div".
it.each([
  ["   <!-- note", "comment"],
  ["    <!-- note", undefined],
  ["<!-- a --> b", undefined],
  ["<?php", "processing-instruction"],
  ["<![CDATA[ >", "cdata"],
  ["<!DOCTYPE", "declaration"],
  ["<div class='x'>", "html-block"],
  ["<SCRIPT>", "raw-tag"],
  ["<script>x</script >", undefined],
  ["<span>", undefined],
  ["<divider>", undefined],
])("opens a raw block: %s", (line, kind) => {
  expect(openRawBlock(line)?.kind).toBe(kind);
});

it("leaves a raw block on the line that ends it", () => {
  const script = openRawBlock("<script>")!;
  expect(["x </script>", "", "  </Script>"].map((line) => continuesRawBlock(script, line))).toEqual([
    true,
    true,
    false,
  ]);
  const block = openRawBlock("<div>")!;
  expect(["</div>", "  "].map((line) => continuesRawBlock(block, line))).toEqual([true, false]);
});

it.each([
  ["## Title ##", 2, "Title"],
  ["# C#", 1, "C#"],
  ["### ###", 3, ""],
  ["   #\tA  \r", 1, "A"],
  ["#tag", undefined, undefined],
  ["    # code", undefined, undefined],
  ["####### seven", undefined, undefined],
])("reads a heading line: %s", (line, level, text) => {
  const heading = parseAtxHeadingLine(line);
  expect([heading?.level, heading?.text]).toEqual([level, text]);
  // The range has to cut out just the text, without the closing hashes and the blanks around it.
  if (heading) expect(line.slice(heading.contentFrom, heading.contentTo)).toBe(heading.text);
});

// Whichever opens first wins: a fence within a comment opens no code, and a comment sign within
// code opens no comment. A comment that isn't closed hides nothing.
it.each([
  ["<!--\n# B\n\n```\n-->\n# C", ["A", "C"]],
  ["<!-- not closed yet\n# B", ["A", "B"]],
  ["```\n<!--\n```\n# B\n-->", ["A", "B"]],
])("hides headings in comments: %j", (text, expected) => {
  expect(scanFencesAndHeadings(`# A\n${text}`).headings.map((heading) => heading.text)).toEqual(expected);
});

it("hides headings in fenced code, also when the fence stays open", () => {
  const scan = scanFencesAndHeadings("# A\r\n````js\r\n# B\r\n```\r\n```` \r\n~~~\n# C\n```");
  expect(scan.headings.map(({ text, lineStart }) => [text, lineStart])).toEqual([["A", 0]]);
  expect(scan.fences.map(({ lineStart, lineEnd, closed }) => [lineStart, lineEnd, closed])).toEqual([
    [1, 5, true],
    [5, 8, false],
  ]);
  expect([...scan.fenced]).toEqual([0, 1, 1, 1, 1, 1, 1, 1]);
});

// Code that opens behind a list marker isn't counted among the fences. In the third case the one
// fence is the later line of backticks, which hides the last heading.
it.each([
  ["closed", "- ```js\n  # code\n\n  ```\n# A", ["A"], 0],
  ["below a number", "1. ~~~\n   # code\n   ~~~\n# A", ["A"], 0],
  ["left open, which ends with the item", "- ```\n  # code\n# A\n```\n# code", ["A"], 1],
  ["in a line", "- ``` a```\n# A", ["A"], 0],
])("reads on behind code that begins on a list item's own line: %s", (_, body, texts, fences) => {
  const scan = scanFencesAndHeadings(body);
  expect([scan.headings.map(({ text }) => text), scan.fences.length]).toEqual([texts, fences]);
});

it("knows how far a heading reaches", () => {
  const headings = [1, 2, 2, 1].map((level, index) => ({ level, lineStart: index * 2 }));
  expect(computeHeadingExtents(headings, 9)).toEqual({ bodyEnd: [1, 3, 5, 8], sectionEnd: [5, 3, 5, 8] });
});

describe("the outline", () => {
  const shape = (nodes: readonly HeadingOutlineNode[]): unknown[] =>
    nodes.map((node) => [node.text, node.lineEnd, ...shape(node.children)]);

  it("nests headings by level", () => {
    const body = "# A\n### B\n- ## C\n## D\n# E\n";
    expect(shape(parseHeadingOutline(body))).toEqual([
      ["A", 0, ["B", 2], ["D", 3]],
      ["E", 5],
    ]);
    expect(shape(parseHeadingOutline(body, { includeBulleted: true }))).toEqual([
      ["A", 0, ["B", 1], ["C", 2], ["D", 3]],
      ["E", 5],
    ]);
  });

  it.each(["# Plan <!--^=abcd1234-->", "# Plan ^x-1", "# Plan <!--mm:ab12 bg=#00ff00-->", "x\n## Plan\n# Plan ^b"])(
    "finds a heading by its text: %s",
    (body) => {
      const heading = { text: "Plan", lineStart: body.startsWith("x") ? 1 : 0 };
      // Anchors and comments behind the title don't count as its text, nor do blanks around the
      // name sought. Of two headings with that text only the first is found, whatever their
      // levels.
      expect(headingFinder(body)(" Plan ")).toMatchObject([heading]);
      expect(headingFinder(body)("plans")).toEqual([]);
    },
  );
});
