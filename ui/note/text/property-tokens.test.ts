/*
 * Checks which keys the scanner finds in written texts, and that a key written as a token is read
 * back unchanged.
 */
import { expect, it } from "vitest";
import { propertyTokenText, scanPropertyTokens } from "./property-tokens";

it.each([
  ["{=status}", ["status"]],
  ["\\{=a} \\\\{=b}", ["b"]],
  ["{=a {=b}", ["b"]],
  ['{="a}\\"b"} {="c"\n{="d" {=e}', ['a}"b', "e"]],
  ["{=a\nb} {=} {= c} {=d", []],
])("finds the properties that %j names", (text, keys) => {
  const tokens = scanPropertyTokens(text);
  expect(tokens.map(({ key }) => key)).toEqual(keys);
  for (const { from, to, raw } of tokens) expect(text.slice(from, to)).toBe(raw);
});

it("looks only where it is told to", () => {
  const text = "{=a} {=b} {=c} {=d}";
  // The ranges overlap and stand out of order, so they act as one from 0 to 18. The protected sign
  // at 7 lies inside {=b} and rules it out, and {=d} has its brace at 18, just outside.
  const options = {
    scanRanges: [
      { from: 10, to: 18 },
      { from: 0, to: 12 },
    ],
    protectedRanges: [{ from: 7, to: 8 }],
  };
  expect(scanPropertyTokens(text, options).map(({ key }) => key)).toEqual(["a", "c"]);
});

it.each(["status", "what for?", 'a "b" {=c}', "back\\slash"])("writes %j so that it is found again", (key) => {
  const text = propertyTokenText(key);
  expect(scanPropertyTokens(text)).toMatchObject([{ key, canonical: text, raw: text }]);
});
