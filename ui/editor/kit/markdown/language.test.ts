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
  expect(depth).toBeGreaterThan(40);
  expect(depth).toBeLessThan(60);
  expect(tree.topNode.lastChild?.name).toBe("Paragraph");
});
