/*
 * Holds the parsing of very long lines to a time limit, and checks that the tree still covers the
 * text.
 */
import { expect, it } from "vitest";
import { noteMarkdown } from "./language";

it.each(["[[a]] ", "[", "$x$ ", "![a](b) ", "http://a.b ", "a@b.c ", '{"a":[1,2]},'])(
  "parses a line of a megabyte of %j in a moment",
  (piece) => {
    // `repeat` drops the fraction: a piece of six characters goes in 166,666 times, which makes
    // 999,996.
    const text = piece.repeat(1_000_000 / piece.length);
    const start = performance.now();
    const tree = noteMarkdown.language.parser.parse(text);
    // Linear work takes less than a second, and what grows with the square takes minutes.
    expect(performance.now() - start).toBeLessThan(20_000);
    expect(tree.length).toBe(text.length);
  },
);

it("parses many blanks within a line in a moment", () => {
  const start = performance.now();
  // Stays below the 200,000 characters beyond which `LongText` takes all as plain.
  const tree = noteMarkdown.language.parser.parse(`a${" ".repeat(190_000)}b  \nc`);
  expect(performance.now() - start).toBeLessThan(5_000);
  expect(tree.toString()).toBe("Document(Paragraph(HardBreak))");
});
