/*
 * Holds webPicturesIn against the code that shows pictures. A property test puts random signs
 * around addresses, collects through shownPictures what the inline scanner, the embed finder for
 * lines and the mind map parser make of the text, and wants those addresses covered by what was
 * found. The fixed cases after it are pictures that come together once marks or placeholders are
 * gone, an address that must stay whole, and links that must yield nothing.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { findImageEmbeds } from "../../editor/kit/images/image-markup";
import { readPictureEmbed } from "../../editor/kit/preview/asset-links";
import { type InlineMarkup, scanInlineMarkup } from "../../editor/kit/preview/inline-markup";
import { parseImagePreviewSource } from "../../mindmap/surface/image-preview";
import { linkDefinitionsIn } from "../../note/links/link-definitions";
import { type NoteWords, webPicturesIn } from "./web-pictures";

/** What the editor, previews and mind maps would load of a text. */
function shownPictures(text: string): readonly string[] {
  const definitions = linkDefinitionsIn(text);
  // Goes down through nested markup, and scans the label of a link anew, since a picture may stand
  // in it. What is no picture ends as "", which the filter for http at the end drops.
  const inMarkup = (markup: InlineMarkup): readonly string[] => {
    if ("content" in markup) return markup.content.markup.flatMap(inMarkup);
    if (markup.type === "link") return scanInlineMarkup(markup.label, { isLabel: true }).markup.flatMap(inMarkup);
    if (markup.type === "image") return [markup.source];
    return [(markup.type === "embed" && readPictureEmbed(markup.inner)?.name) || ""];
  };
  const inline = scanInlineMarkup(text, { definitions }).markup.flatMap(inMarkup);
  const inLines = text
    .split("\n")
    .flatMap((line) => findImageEmbeds(line, definitions).map(({ filename }) => filename));
  return [...inline, ...inLines, parseImagePreviewSource(text)?.url ?? ""].filter((name) => /^https?:/i.test(name));
}

const ADDRESSES = [
  "https://a.io/b",
  "HTTP:\\c",
  "https\\://d.io",
  "%68ttps%3A//e.io",
  "https://f.io/g.png",
  "https://h.io/i.svg",
];
const SIGNS = [
  "![",
  "[",
  "]",
  "](",
  "][",
  "]]",
  "]: ",
  "(",
  ")",
  "<",
  ">",
  "\\",
  "|",
  " ",
  "\n",
  "`",
  "a",
  ...ADDRESSES,
];
const SHAPES = ["![ a ]( * )", "![ a ]( < * > )", "![ a ][ b ] \n\n[ b ]: *", "![[ * ]]", "[ ![ a ]( * ) ]( * )", "*"];

it("finds every picture of the web that some view would show", () => {
  // The longest shapes have nine parts, so twelve gaps are enough. With too few, "undefined" would
  // get into the text.
  const noise = fc.array(fc.constantFrom("", "", "", "", ...SIGNS), { minLength: 12, maxLength: 12 });
  const texts = fc
    .tuple(fc.constantFrom(...SHAPES), noise, fc.constantFrom(...ADDRESSES))
    .map(([shape, gaps, address]) =>
      shape
        .split(" ")
        .map((part, at) => part.replace("*", address) + gaps[at])
        .join(""),
    );
  const plain = (text: string) => decodeURIComponent(text).replace(/[\\\s]/g, "");
  let shown = 0;
  fc.assert(
    fc.property(texts, (text) => {
      const found = [...webPicturesIn({ body: text })].map(plain);
      for (const address of shownPictures(text)) {
        shown += 1;
        // What was found may run on further than what a view loads, and there may be more of it.
        // An address that is missing is what fails.
        expect(found.some((each) => each.startsWith(plain(address)))).toBe(true);
      }
    }),
    { numRuns: 3000 },
  );
  // Without this the test would also pass if no text ever showed a picture.
  expect(shown).toBeGreaterThan(100);
});

// In the first case "![a](" appears once the mark is gone. In the fourth, {{date:s}} gives "s",
// which completes {{cursor}}, and that is then removed.
it.each<[string, NoteWords]>([
  ["a mark of a mind map that previews leave out", { body: "!<!--mm:ab12-->[a](https://spy.example/words)" }],
  ["a mark of a link that mind maps leave out", { body: "! <!--^=abcdefgh-->[a](https://spy.example/words)" }],
  ["the values of a list, which are shown as one text", { header: { x: ["![a", "](https://spy.example/words)"] } }],
  ["a template's place for the caret", { body: "!{{cur{{date:s}}or}}[a](https://spy.example/words)" }],
  ["a definition with blanks", { body: "![a][b]\n\n[b]: <https://spy.example/words more>" }],
])("finds a picture that comes together by %s", (_, words) => {
  expect([...webPicturesIn(words)].join()).toMatch(/^https:\/\/spy\.example\/words/);
});

it("leaves no words out of an address that only look like a mark", () => {
  // The question mark keeps the second comment from matching a mark, so it stays in the address,
  // while "mm:ab" before the bracket goes.
  const address = "https://known.example/a<!--mm:?words-->";
  expect([...webPicturesIn({ body: `!<!--mm:ab-->[a](${address})` })]).toEqual([address]);
});

// The vault's own.png stands in words without a scheme, and the definition [1] isn't looked at,
// since no picture there refers to a name.
it.each([
  ["a link", "See [the page](https://a.io/b), <https://a.io> or https://a.io/c."],
  ["links beside a picture of the vault", "![[own.png]] [source](https://a.io) ![own](own.png)\n\n[1]: https://a.io/b"],
  ["a link whose words have brackets", "[a \\[b\\] c](https://a.io/b)"],
])("lets pass %s", (_, body) => {
  expect([...webPicturesIn({ body, header: { source: "https://a.io/b", links: ["https://a.io/c"] } })]).toEqual([]);
});
