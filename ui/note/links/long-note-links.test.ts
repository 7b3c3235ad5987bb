/*
 * Random edits to a long note check that nothing remembered from an earlier reading leaks into the
 * next: the links found behind a long filler must be those of the short text by itself, once their
 * offsets are moved back.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { extractLinkDestinations, prepareLinks } from "./link-destinations";

const LINES = [
  "",
  "",
  "words ".repeat(30),
  "```",
  "- [[a]]",
  "    [[b]]",
  "> [c](c.md)",
  "<!--",
  "-->",
  "<div>",
  "[d]",
  "[d]: d.md",
  "`[[e]]",
  "# [[f]]",
  "===",
];

it("finds the same links in a long note after an edit as when it is read for the first time", async () => {
  const lines = fc.array(fc.constantFrom(...LINES), { minLength: 20, maxLength: 60, size: "max" });
  const edit = fc.tuple(fc.nat(), fc.nat(3), fc.constantFrom(...LINES));
  const filler = `${"x".repeat(50_000)}\n\n`;
  // Its links are found without a long text, of which something could be remembered.
  const alone = (text: string) => extractLinkDestinations(text).map(({ from, to }) => [from, to]);
  const behindFiller = (text: string) =>
    extractLinkDestinations(filler + text).map(({ from, to }) => [from - filler.length, to - filler.length]);
  await fc.assert(
    fc.asyncProperty(lines, fc.array(edit, { maxLength: 5 }), async (first, edits) => {
      let text = first;
      behindFiller(text.join("\n"));
      for (const [at, removed, line] of edits) {
        // The remainder keeps the place inside the text, which never runs empty since a line goes
        // in with each edit.
        text = text.toSpliced(at % text.length, removed, line);
        // Even numbers prepare the links beforehand and odd ones don't, so both ways get tested.
        if (at % 2 === 0) await prepareLinks(filler + text.join("\n"));
        expect(behindFiller(text.join("\n"))).toEqual(alone(text.join("\n")));
      }
    }),
    { numRuns: 300 },
  );
});
