/*
 * Runs each text through the search for code spans and then the one for highlights, and compares
 * the words cut out between the signs.
 */
import { expect, it } from "vitest";
import { findHighlights } from "./highlights";
import { findCodeSpans } from "./inline-code";

// In the last case the escaped signs are passed over, so those after `a` open the highlight, and
// its words keep their blank.
it.each([
  ["==one== and ==two==", ["one", "two"]],
  ["==a=b==", ["a=b"]],
  ["a == b, then ==this== and ==that==", ["this", "that"]],
  ["if x == 1 or y == 2", []],
  ["A title\n=====\n==words==", ["words"]],
  ["==never closed\n==words==", ["words"]],
  ["a === b ==c==", ["c"]],
  ["==word ==", ["word "]],
  ["==word == more", ["word "]],
  ["`a`==`b`==", ["`b`"]],
  ["`a==b` and ==c==", ["c"]],
  ["https://a.example/?x==1 ==c==", ["c"]],
  ["==https://a.example/==", ["https://a.example/"]],
  ["\\==a== b==", [" b"]],
])("finds what is highlighted in %j", (text, expected) => {
  const found = findHighlights(text, findCodeSpans(text)).map((span) => text.slice(span.contentFrom, span.contentTo));
  expect(found).toEqual(expected);
});
