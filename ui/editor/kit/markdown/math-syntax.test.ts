/*
 * Checks which dollar signs become math and where their marks lie, with the plain Markdown parser
 * and `mathSyntax` alone. A helper flattens the math nodes of a parsed text into strings, which a
 * table of cases compares. The last test looks at the other nodes too, for a block that stays
 * open.
 */
import { parser } from "@lezer/markdown";
import { expect, it } from "vitest";
import { mathSyntax } from "./math-syntax";

const withMath = parser.configure(mathSyntax);

/** The math of a text, its signs in brackets. */
function mathOf(text: string): string[] {
  const found: string[] = [];
  withMath.parse(text).iterate({
    enter({ name, from, to, node }) {
      // Returning nothing lets the walk go on into the children, where the math of quotes and
      // paragraphs stands; `false` would skip them.
      if (name !== "InlineMath" && name !== "BlockMath") return;
      const children: string[] = [];
      for (let child = node.firstChild; child; child = child.nextSibling) {
        children.push(`${child.name}:${text.slice(child.from, child.to)}`);
      }
      found.push(`${name} ${JSON.stringify(text.slice(from, to))} ${children.join(" ")}`);
    },
  });
  return found;
}

it.each([
  ["inline", "a $x$ b", ['InlineMath "$x$" MathMark:$ MathMark:$']],
  ["display inside a line", "a $$x$$ b", ['InlineMath "$$x$$" MathMark:$$ MathMark:$$']],
  ["a block on one line", "$$x$$", ['BlockMath "$$x$$" MathMark:$$ MathMark:$$']],
  ["a block of four lines", "$$\na\nb\n$$\nafter", ['BlockMath "$$\\na\\nb\\n$$" MathMark:$$ MathMark:$$']],
  ["quoted", "> $$\n> a\n> $$", ['BlockMath "$$\\n> a\\n> $$" MathMark:$$ QuoteMark:> QuoteMark:> MathMark:$$']],
  [
    "right below text",
    "a\n$$b\n$$\nc $$\nd\n$$ e",
    ['BlockMath "$$b\\n$$" MathMark:$$ MathMark:$$', 'InlineMath "$$\\nd\\n$$" MathMark:$$ MathMark:$$'],
  ],
  ["begun within a line", "a $$\nb\n$$\nc", ['InlineMath "$$\\nb\\n$$" MathMark:$$ MathMark:$$']],
  ["never closed", "$$\na $x$\nb", ['InlineMath "$x$" MathMark:$ MathMark:$']],
  ["indented code", "    $$x$$", []],
  ["three signs", "a $$$ b $ c", []],
  ["in a link's label", "[a $x](b) y$", []],
  ["in code", "`$x$`", []],
])("finds math in the syntax tree: %s", (_, text, expected) => {
  expect(mathOf(text)).toEqual(expected);
});

it("makes a paragraph of a block that never closes, with all that stands in it", () => {
  const text = "> $$\n> a **b**\n\nafter";
  const names: string[] = [];
  withMath.parse(text).iterate({ enter: ({ name, from, to }) => void names.push(`${name} ${from}-${to}`) });
  // The quote's text starts at 2 and its last line ends at 14. The bold words keep their place in
  // the whole text, 9 to 14, since the second `> ` is replaced by as many blanks.
  expect(names).toContain("Paragraph 2-14");
  expect(names).toContain("StrongEmphasis 9-14");
});
