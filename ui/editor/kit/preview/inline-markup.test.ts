/*
 * Checks the inline scanner by printing its result as a compact string and comparing that with the
 * expected one. One table covers finished text, a second covers text that is still being written,
 * and a last set of long repeated pieces guards the running time. The printer works from the
 * ranges in the result, so a wrong start or end shows up as lost or doubled characters.
 */
import { expect, it } from "vitest";
import { type InlineMarkup, type InlineScanOptions, type MarkedText, scanInlineMarkup } from "./inline-markup";

/**
 * The key is in capitals while the cases write `name` and `Name`, so they also check that case
 * doesn't matter in a lookup.
 */
const definitions = new Map([["NAME", "x.md"]]);

/** A text with its constructs in angle brackets. */
function shown(text: string, options: InlineScanOptions = { definitions }): string {
  // Copies the plain text before each construct, then the construct itself. It and `show` call
  // each other, so nested formatting is printed to its full depth.
  const showAll = ({ from, to, markup }: MarkedText): string => {
    let at = from;
    const parts = markup.map((part) => {
      const before = text.slice(at, part.from);
      at = part.to;
      return before + show(part);
    });
    // The text after the last construct ends at the range's own end, which for nested content lies
    // before the closing signs.
    return parts.join("") + text.slice(at, to);
  };
  // The range is taken out so that only the construct's own fields are printed, in the order the
  // scanner set them: a formula gives `<math x**y | false>`, its source and then whether it is
  // displayed.
  const show = ({ type, from: _from, to: _to, ...rest }: InlineMarkup): string => {
    // A color follows the type directly, as in `<highlight#ff0000 b>`; null adds nothing. Escapes
    // print as bare text, the way a reader would see them.
    if ("content" in rest) return `<${type}${rest.color ?? ""} ${showAll(rest.content)}>`;
    return type === "escape" ? (rest as { text: string }).text : `<${type} ${Object.values(rest).join(" | ")}>`;
  };
  return showAll(scanInlineMarkup(text, options));
}

// The rows pair constructs that compete for the same signs: code, formulas and addresses keep
// theirs, and signs that find no partner stay plain text.
it.each([
  ["**a *b* c** *d*", "<strong a <em b> c> <em d>"],
  ["***a*** ***b* c** ***d** e*", "<em <strong a>> <strong <em b> c> <em <strong d> e>"],
  ["**[[Plan]] `a**b` $x**y$ [c](d)**", "<strong <wikilink Plan> <code a**b> <math x**y | false> <link c | d>>"],
  ["~~==__a__==~~ ==b==<!--quimbel-highlight:#ff0000--> c", "<strike <highlight <strong a>>> <highlight#ff0000 b> c"],
  ["**Name:**value、**「a」**b", "<strong Name:>value、<strong 「a」>b"],
  ["*a *b**, a**, b c** (**d**)e", "<em a <em b>>, a**, b c** (<strong d>)e"],
  ["*a**b* ~~a *b~~ c*", "<em a**b> <strike a *b> c*"],
  ["snake_case_name and _snake_case_", "snake_case_name and <em snake_case>"],
  ["2 * 3 * 4 and *a * b*", "2 * 3 * 4 and <em a * b>"],
  ["==b=c== `` d`e `` $5 and $6", "<highlight b=c> <code d`e> $5 and $6"],
  ["**https://a.org/__x__/b_c** _d_", "<strong https://a.org/__x__/b_c> <em d>"],
  ['![a](b.png "c") ![[d.png|300]] [[e|f]]', "<image a | b.png> <embed d.png|300> <wikilink e|f>"],
  ["<https://x.org/_a_> <b>", "<link https://x.org/_a_ | https://x.org/_a_> <b>"],
  ["[a](https://x.org/b_(c)) [`d`](<e f>)", "<link a | https://x.org/b_(c)> <link `d` | e f>"],
  [
    "[a][name] ![b][Name] [name][] [name] [a][b] [sic]\n[name]: x.md",
    "<link a | x.md> <image b | x.md> <link name | x.md> <link name | x.md> [a][b] [sic]\n[name]: x.md",
  ],
  ["#tag/x, @me a#b a@b.c #1", "<tag tag/x>, <mention me> a#b a@b.c #1"],
  ["\\*a\\* `\\*`", "*a* <code \\*>"],
  ["**open *open ~~open [[open [open](open", "**open *open ~~open [[open [open](open"],
])("finds the markup of %j", (text, markup) => {
  expect(shown(text)).toBe(markup);
});

// Signs at the very end are held back because more may follow: `so **bold*` loses its last
// asterisk and shows bold words. An open link shows only its words, while a lone `*` or `==`
// between blanks stays as written.
it.each([
  ["so **bold and *both", "so <strong bold and <em both>>"],
  ["so **bold*", "so <strong bold>"],
  ["run `npm i", "run <code npm i>"],
  ["see [**the** plan](https://a.o", "see the plan"],
  ["see [[Plan|the pl", "see the pl"],
  ["so $\\frac{a_1}{b_1", "so $\\frac{a_1}{b_1"],
  ["2 * 3 costs $5 if a == b", "2 * 3 costs $5 if a == b"],
])("shows what is still open as it will be: %j", (text, markup) => {
  expect(shown(text, { isUnfinished: true })).toBe(markup);
});

/**
 * The bar separates the pieces, so none can contain one. Repeated, they leave signs and brackets
 * open or force the same search again and again.
 */
const PIECES = "<a:|**a |*a |_a |~~a |==a|[[|[a](|![|`a``|\\[|* |a](b |[a][|[a]|*|**a*|$a|a://|*a **a ~~a ".split("|");

it.each(PIECES)("reads a long text of %j in a moment", (piece) => {
  // repeat() rounds its count down, so a piece of three characters is repeated 66,666 times and
  // gives 199,998 characters.
  const text = piece.repeat(200_000 / piece.length);
  const start = performance.now();
  // Definitions are passed because the lookup of named links is skipped when there are none. The
  // second scan adds the work of closing what is still open, and both share one time limit.
  scanInlineMarkup(text, { definitions });
  scanInlineMarkup(text, { isUnfinished: true });
  // Linear work takes some milliseconds, quadratic work minutes.
  expect(performance.now() - start).toBeLessThan(15_000);
});
