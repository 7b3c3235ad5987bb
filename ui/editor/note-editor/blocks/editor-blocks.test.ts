/*
 * Checks how a note is cut into blocks: the real Markdown parser makes a tree of a short text,
 * `detect` hands it to the detector together with the lines, and `show` writes the resulting
 * blocks as one string, so that a whole structure fits into one expectation. The tests behind the
 * table cover what a caller can set, such as kept blocks, skipped lines, units by the line and a
 * tree that ends early. The last two go straight to the helpers for columns and HTML.
 */
import { GFM, parser } from "@lezer/markdown";
import { expect, it } from "vitest";
import { buildColumnsRegionText } from "../../../note/structure/column-edits";
import { splitSourceLines } from "../../../note/text/source-lines";
import { describeColumnsStructure } from "./columns-structure";
import type { DetectBlocksOptions, EditorBlockUnit } from "./contracts";
import { detectEditorBlocks } from "./editor-blocks";
import { htmlEnd } from "./line-kinds";

const markdown = parser.configure(GFM);

/**
 * The options are spread last, so a test can replace the tree, the intervals or any other default.
 */
function detect(text: string, options: Partial<DetectBlocksOptions> = {}): EditorBlockUnit[] {
  let count = 0;
  const lines = splitSourceLines(text);
  return detectEditorBlocks({
    tree: markdown.parse(text),
    lines,
    intervals: [{ fromLine: 0, toLine: lines.length, parentId: "root" }],
    nextId: () => `b${count++}`,
    ...options,
  });
}

/** A tree as text: the label and own text of each block, those below it in brackets. */
const show = (units: readonly EditorBlockUnit[]): string =>
  units
    .map(({ label, text, children }) => {
      const own = text ? `${label} ${JSON.stringify(text)}` : label;
      return children.length > 0 ? `${own} [${show(children)}]` : own;
    })
    .join(", ");

// Brackets show nesting by indent: in the row on code the fence stands at 0 and the indented code
// at 4, so the second becomes a child of the first in spite of the blank line between them.
it.each([
  ["paragraphs", "a\nb\n\nc", 'Paragraph "a\\nb", Paragraph "c"'],
  ["an indented line below another is a block below it", "a\n  b", 'Paragraph "a" [Paragraph "b"]'],
  ["list items", "- a\n  - b\n- [x] c\n  more", 'List item "a" [List item "b"], List item "c\\nmore"'],
  ["a blank line ends an item", "- a\n\n  b", 'List item "a" [Paragraph "b"]'],
  ["words behind the items of an item", "- a\n\t- b\n\n    c", 'List item "a" [List item "b", Paragraph "c"]'],
  ["quotes and what goes on below them", "> a\n> b\nc\n\nd", 'Quote "a\\nb\\nc", Paragraph "d"'],
  ["callouts", "> [!warning]\n> x\n\n> [!tip] Read me", 'Callout: warning "\\nx", Callout: Read me "Read me"'],
  ["code", "```js\na\n\nb\n```\n\n    x\n\n    y", "Code: js [Code]"],
  ["widgets", "```quimbel-my-block\n{}\n```", "Widget: My block"],
  ["tables", "a | b\n--|--\n1 | 2\nafter", "Table"],
  ["HTML", "<div>\na\n</div>\n\nb\n\n<pre>\n\n</pre>", 'HTML, Paragraph "b", HTML'],
  [
    "embeds",
    "![](photo.png)\n![[Some note#Part|alias]]\n![[a.excalidraw]]\n![a](b_(1).png)",
    "Image: photo.png, Embed: Some note, Excalidraw: a.excalidraw, Image: b_(1).png",
  ],
  ["an embed of nothing", "![[ ]]", 'Paragraph "![[ ]]"'],
])("cuts a note into blocks: %s", (_, text, expected) => {
  expect(show(detect(text))).toBe(expected);
});

it("keeps whole what the caller found, and leaves out what belongs to nobody", () => {
  const text = "a\n```\nb\nmarker\nc";
  const kept = { kind: "code", from: 2, to: 7, lineStart: 1, lineEnd: 3, incomplete: true };
  expect(show(detect(text, { protectedBlocks: [kept], skipLines: new Set([3]) }))).toBe(
    'Paragraph "a", Code (incomplete), Paragraph "c"',
  );
});

// The list item stands further right than "one" and is its child, so the children have to be laid
// out as well.
it("tells where each line can be edited in place, without its anchor", () => {
  const text = "one\n  - [ ] two <!--^=abcdefgh-->\n> [!tip]\n> three\n> four";
  const edits = detect(text, { lineUnits: true }).flatMap((unit) => [unit, ...unit.children]);
  expect(edits.map(({ edit }) => edit && [edit.prefix, text.slice(edit.from, edit.to)])).toEqual([
    ["", "one"],
    ["  - [ ] ", "two"],
    ["> ", "three\n> four"],
  ]);
});

// The tree is 3 long and "two" ends at offset 8, so only the second block lies beyond it.
it("marks blocks that the parser hasn't reached", () => {
  const [first, second] = detect("one\n\ntwo", { tree: markdown.parse("one"), lineUnits: true });
  expect([first?.provisional, second?.provisional, second?.edit]).toEqual([undefined, true, null]);
});

it("knows which lines of column regions nobody may change", () => {
  const text = `before\n${buildColumnsRegionText()}\nafter`;
  const structure = describeColumnsStructure(text);
  expect(structure.columnMarkers.map(({ kind }) => kind)).toEqual(["start", "column", "column", "end"]);
});

// Were each of the 300,000 comments searched for its end down to the last line, that would be some
// 90 billion steps.
it("reads a text at once in which thousands of comments are open", () => {
  const lines = splitSourceLines("<!--\n\n".repeat(300_000));
  expect(lines.findIndex((line, at) => line.text !== "" && htmlEnd(lines, at) !== at + 1)).toBe(-1);
});
