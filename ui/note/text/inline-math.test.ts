/*
 * Checks which stretches of a text count as math, and which tags and mentions are left once code,
 * math and markup are set aside. The cases go from single lines, through the lines that open,
 * continue or end a block, to a whole body that mixes them. The scanner of the latest text and end
 * is kept between calls, so a call with another text or end starts afresh.
 */
import { describe, expect, it } from "vitest";
import { classifyDisplayMathLine, findInlineMathRegions, matchDisplayMathOpener, scanInlineMath } from "./inline-math";
import { collectInlineTagsAndMentions, inlineTagPattern } from "./inline-tags";

describe("math in a line", () => {
  it.each([
    ["$a$ and $$b$$ end", ["$a$", "$$b$$"]],
    ["$ a$ $b $ $", []],
    ["$$$a$$$", []],
    ["costs $5 or $10, $5-$10", []],
    ["\\$a$ b \\$", []],
    ["$a\\$b$", ["$a\\$b$"]],
    ["$a `$` b$", ["$a `$` b$"]],
    ["`$a$` ``$b`$``", []],
    ["<a href='$x$'> $y$ <https://a.b/$c$>", ["$y$"]],
    ['[x]($a$) [y](<$a$> "$b$") $c$', ["$c$"]],
    ["[$a](b$) [$c$](d)", ["$c$"]],
    ["$$a $ b$$", ["$$a $ b$$"]],
    ["$$ open $a$", ["$a$"]],
  ])("%s", (text, expected) => {
    expect(findInlineMathRegions(text).map(({ from, to }) => text.slice(from, to))).toEqual(expected);
  });

  it("stays within the range it is given", () => {
    // Reading starts behind the first sign, so the one at 2 could only open. A blank follows it,
    // which leaves the formula from 4 to 7.
    expect(findInlineMathRegions("$a$ $b$", 1, 7)).toEqual([{ from: 4, to: 7, display: false }]);
    expect(scanInlineMath("$ab$", 0, { end: 3 })).toEqual({ math: null, next: 1 });
    expect(scanInlineMath("$a] b$", 0, { inLinkLabel: true }).math).toBeNull();
    expect(scanInlineMath("$$$a", 0)).toEqual({ math: null, next: 3 });
  });

  it("takes a time that grows with the length of the line", () => {
    // Runs of 1 to 600 backticks, no two of one length, so none finds a run that closes it.
    const runs = Array.from({ length: 600 }, (_, length) => "`".repeat(length + 1)).join("a");
    const hostile = [
      "$",
      "$a ",
      "$$a",
      "<!--",
      "[$a](",
      "[](a",
      '[](a "',
      "[](a (",
      "<a b='",
      "`$",
      "\\$",
      "[",
      "<",
      "[$$a",
    ];
    const started = performance.now();
    for (const unit of hostile) findInlineMathRegions(unit.repeat(100_000));
    findInlineMathRegions(runs);
    // Some 50 ms; looking for each closing sign to the end of the line would take minutes.
    expect(performance.now() - started).toBeLessThan(20_000);
  });
});

describe("blocks of display math", () => {
  it.each([
    ["$$", true, null],
    ["$$ a", false, null],
    ["$$a$$ ", true, 3],
    ["$$a$$ b", undefined, undefined],
    ["$$$", undefined, undefined],
  ])("opens with %s", (line, interrupts, closing) => {
    const opener = matchDisplayMathOpener(line);
    expect(opener?.interruptsParagraph).toBe(interrupts);
    // A missing opener and one without a closing sign both give null here. The expectation above
    // tells them apart, as only the missing one is undefined there.
    expect(opener && (opener.close?.from ?? null)).toBe(closing === undefined ? null : closing);
  });

  it.each([
    ["a + b", "content"],
    ["- b", "content"],
    ["c $$", "close"],
    ["c $$ d", "fail"],
    ["  ", "stop"],
    ["# Heading", "stop"],
    ["```js", "stop"],
  ])("goes on with %s: %s", (line, kind) => {
    expect(classifyDisplayMathLine(line).kind).toBe(kind);
  });
});

describe("inline tags and mentions", () => {
  it("collects them outside code, math and addresses", () => {
    // The blank line ends the unclosed block, so `#after` counts. The `$$` behind `so` is still
    // open two lines below, so the sign there closes that formula instead of opening a block, and
    // `#below` is found.
    const body = [
      "# Heading #one, (#two) #one @anna; #größe/маленький #日本語! #7 #7b a#no #no+",
      "`#code` `a #code b` $x #math$ [a](#anchor)",
      "  - ```js",
      "    #fenced",
      "    ```",
      "    - #nested",
      "$$",
      "#math \\\\",
      "$$",
      "$$",
      "unclosed",
      "",
      "#after\r",
      "<!--quimbel:columns #marker -->",
      "[ref]: #anchor",
      "[^1]: #note",
      "",
      "so $$",
      "x",
      "$$",
      "#below",
    ].join("\n");
    expect([...collectInlineTagsAndMentions(body)]).toEqual([
      ..."one two größe/маленький 日本語 7b @anna nested after note below".split(" "),
    ]);
  });

  it("has the tag's sign where the match begins", () => {
    expect([..."a #b".matchAll(inlineTagPattern)].map((match) => [match.index, match[1]])).toEqual([[2, "b"]]);
  });
});
