import { expect, it } from "vitest";
import { noteMarkdown } from "./language";

it.each(["-", "- ", "---", "=="])("leaves a text as it is while %j is typed below it", (line) => {
  const tree = noteMarkdown.language.parser.parse(`Text\n${line}`);
  expect(tree.topNode.firstChild?.name).toBe("Paragraph");
});
