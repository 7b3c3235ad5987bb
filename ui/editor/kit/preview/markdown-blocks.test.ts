/*
 * Pins down where the block parser cuts a text and what it puts into the blocks. Most cases
 * compare only the type and the lines of each block, which shows at once when one block takes a
 * line too many or leaves one out. The others look inside: how list items nest, which blanks code
 * loses, and which signs belong to a heading.
 */
import { expect, it } from "vitest";
import { type MarkdownBlock, parseMarkdownBlocks, readMarkdownBlocks } from "./markdown-blocks";

/**
 * The second number is the line behind the block, so a lone first line reads "0-1" and
 * neighbouring blocks share a number.
 */
function outline(text: string): string[] {
  return parseMarkdownBlocks(text).map((block) => `${block.type} ${block.lineStart}-${block.lineEnd}`);
}

it.each([
  ["blank lines each stand alone", "\n\na", ["blank 0-1", "blank 1-2", "paragraph 2-3"]],
  ["an open fence runs to the end", "```js\na\n\n# b", ["code 0-4"]],
  ["code on an item's own line ends with it", "- a\n- ```js\n  b\n  ```\n# c", ["list 0-1", "code 1-4", "heading 4-5"]],
  [
    "code deep in a list",
    "1. a\n\n      ```js\n      b\n\n    c\n      ```\n2. d",
    ["list 0-1", "blank 1-2", "code 2-7", "list 7-8"],
  ],
  ["and open code there", "- a\n\t```\n\tb\nc", ["list 0-1", "code 1-3", "paragraph 3-4"]],
  ["open code of an item ends with it, too", "- ```js\n  b\n\nc", ["code 0-3", "paragraph 3-4"]],
  ["a formula that never closes is text", "$$\na\n\nb", ["paragraph 0-2", "blank 2-3", "paragraph 3-4"]],
  ["a formula right below text", "a\n$$b\n$$\nc", ["paragraph 0-1", "math 1-3", "paragraph 3-4"]],
  ["a formula within text", "a $$\nb\n$$\nc", ["paragraph 0-4"]],
  ["a formula over lines", "$$\na\n$$\nb", ["math 0-3", "paragraph 3-4"]],
  ["signs together make a rule, apart a list", "---\n- - -", ["hr 0-1", "list 1-2"]],
  ["seven signs make no heading", "####### a\n#tag", ["paragraph 0-2"]],
  ["a list keeps its tasks", "- a\n- [ ] b", ["list 0-2"]],
  ["tasks end at the first plain item", "- [ ] a\n- b", ["tasklist 0-1", "list 1-2"]],
  ["a table ends where its bars end", "a | b\n--- | ---\n1 | 2\nc", ["table 0-3", "paragraph 3-4"]],
  [
    "a heading ends a paragraph",
    "a\n## b\n> c\nd",
    ["paragraph 0-1", "heading 1-2", "blockquote 2-3", "paragraph 3-4"],
  ],
  ["Windows line ends", "# a\r\n\r\n- b\r\n", ["heading 0-1", "blank 1-2", "list 2-3", "blank 3-4"]],
])("%s", (_, text, blocks) => {
  expect(outline(text)).toEqual(blocks);
});

it("cuts a list that is too long to be shown at once before an outermost item", () => {
  // With two lines at most, the cut is due at "- c", but that item lies deeper than "1. a" and
  // stays. The first outermost item behind the limit, "2. d", begins the next list.
  const lists = [...readMarkdownBlocks("1. a\n    - b\n    - c\n2. d\n3. e\n\nf", 0, 2)];
  expect(lists.map(({ type, lineStart, lineEnd }) => [type, lineStart, lineEnd])).toEqual([
    ["list", 0, 3],
    ["list", 3, 5],
    ["blank", 5, 6],
    ["paragraph", 6, 7],
  ]);
});

it("puts each item below the nearest one that is indented less, with its line in the whole text", () => {
  const [block] = parseMarkdownBlocks("- [ ] a\n    - [x] b\n  - [ ] c\n- [ ] d", 10);
  const items = (block as Extract<MarkdownBlock, { type: "tasklist" }>).items;
  expect(items.map(({ text, line }) => [text, line])).toEqual([
    ["a", 10],
    ["d", 13],
  ]);
  // "c" is set in less than "b" and more than "a", so it is a sibling of "b".
  expect(items[0]?.children.map(({ text, checked, line }) => [text, checked, line])).toEqual([
    ["b", true, 11],
    ["c", false, 12],
  ]);
});

it.each([
  ["   ```py\n   def f():\n     x\n  ```", "def f():\n  x"],
  ["- a\n    ```\n    b\n      c\n    ```", "b\n  c"],
  ["- ```\n  b\n  ```", "b"],
  ["```\n  b\n```", "  b"],
])("reads code without what its list sets it in: %j", (text, content) => {
  // Code may follow a list block, so it is looked for among all blocks.
  expect(parseMarkdownBlocks(text)).toContainEqual(expect.objectContaining({ type: "code", content }));
});

it.each([
  ["# Learning C#", "Learning C#"],
  ["## Closed ##", "Closed"],
])("keeps what belongs to a heading's words: %s", (line, content) => {
  expect(parseMarkdownBlocks(line)[0]).toMatchObject({ type: "heading", content });
});
