import { expect, it } from "vitest";
import { scanInlineMarkup } from "./inline-markup";

const DEFINITIONS = new Map([["NAME", "x.md"]]);

function shown(text: string): string[] {
  return scanInlineMarkup(text, DEFINITIONS).map((markup) => {
    const { type, from, to, ...content } = markup;
    return `${type}:${Object.values(content).join("|")}`;
  });
}

it.each([
  ["**a *b* c** *d*", ["strong:a *b* c", "em:d"]],
  ["***a***", ["strong:*a*"]],
  ["snake_case_name and _snake_case_", ["em:snake_case"]],
  ["2 * 3 * 4 and *a * b*", ["em:a * b"]],
  ["~~a~~ ==b=c== `` d`e ``", ["strike:a", "highlight:b=c", "code:d`e"]],
  ['![a](b.png "c") ![[d.png|300]] [[e|f]]', ["image:a|b.png", "embed:d.png|300", "wikilink:e|f"]],
  ["[a](https://x.org/b_(c)) [d](<e f>)", ["link:a|https://x.org/b_(c)", "link:d|e f"]],
  [
    "[a][name] ![b][Name] [name][] [name] [a][b] [sic]\n[name]: x.md",
    ["link:a|x.md", "image:b|x.md", "link:name|x.md", "link:name|x.md"],
  ],
  ["#tag/x, @me a#b a@b.c #1", ["tag:tag/x", "mention:me"]],
  ["\\*a\\* `\\*`", ["escape:*", "escape:*", "code:\\*"]],
  ["**open *open ~~open [[open [open](open", []],
])("finds the markup of %j", (text, markup) => {
  expect(shown(text)).toEqual(markup);
});

it.each(["**a ", "*a ", "_a ", "~~a ", "==a", "[[", "[a](", "![", "`a``", "\\[", "* ", "a](b ", "[a][", "[a]"])(
  "reads a long text of %j in a moment",
  (piece) => {
    const text = piece.repeat(200_000 / piece.length);
    const start = performance.now();
    scanInlineMarkup(text, DEFINITIONS);
    // Linear work takes some milliseconds, quadratic work minutes.
    expect(performance.now() - start).toBeLessThan(15_000);
  },
);
