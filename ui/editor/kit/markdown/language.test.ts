/*
 * Parses short texts with the Markdown of notes and looks at the tree: which blocks come out, how
 * deep quotes nest, and which words the signs format.
 */
import { expect, it } from "vitest";
import { noteMarkdown } from "./language";

it.each(["-", "- ", "---", "=="])("leaves a text as it is while %j is typed below it", (line) => {
  const tree = noteMarkdown.language.parser.parse(`Text\n${line}`);
  expect(tree.topNode.firstChild?.name).toBe("Paragraph");
});

it("goes no deeper into quotes than a text can be drawn", () => {
  let depth = 0;
  const tree = noteMarkdown.language.parser.parse(`${">".repeat(5000)} deep\n\nend`);
  for (let node = tree.topNode.firstChild; node?.name === "Blockquote"; node = node.getChild("Blockquote")) depth += 1;
  // Nesting stops near a depth of 50, and the last quote takes in the remaining signs, so 5000 of
  // them stay within these bounds.
  expect(depth).toBeGreaterThan(40);
  expect(depth).toBeLessThan(60);
  expect(tree.topNode.lastChild?.name).toBe("Paragraph");
});

it.each([
  ["**Name:**value", "**Name:**"],
  ["是**「强调」**的", "**「强调」**"],
  ["~~(gone)~~now", "~~(gone)~~"],
  ["snake_(case)_name", undefined],
  ["a**, b c**", undefined],
])("formats words of %s as they are meant", (text, formatted) => {
  const paragraph = noteMarkdown.language.parser.parse(text).topNode.firstChild;
  // In `a**, b c**` the first signs stand between a letter and a comma, so they can't open.
  const node = paragraph?.getChild("StrongEmphasis") ?? paragraph?.getChild("Strikethrough");
  expect(node ? text.slice(node.from, node.to) : undefined).toBe(formatted);
});
