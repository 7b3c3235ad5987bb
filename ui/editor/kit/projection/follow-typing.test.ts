/*
 * Holds followTyping against a full rebuild: a fixed seed picks small random edits of one body,
 * and wherever an index is followed rather than refused, it must equal the one built afresh from
 * the new text.
 */
import { expect, it } from "vitest";
import { followTyping } from "./follow-typing";
import { buildProjectionIndex } from "./projection-index";

const body = [
  "# One <!--mm:ab12-->",
  "plain words here <!--^=abcdefgh-->",
  "- item one ^id-1",
  "- [ ] task",
  "```",
  "code ^no",
  "```",
  "a | b",
  "--|--",
  "x | y",
  "",
  "last words ^id-2",
  "## Two",
  "> quoted ^id-3",
].join("\n");

it("knows after any typing what a whole new index would know", () => {
  const pieces = ["a", " ", "-", "1. ", "# ", "^", "word", ".", "|", "`", "\n", "", "- ", "é", "<!--", "["];
  let followed = 0;
  let seed = 7;
  const random = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  for (let run = 0; run < 4000; run += 1) {
    const from = random(body.length + 1);
    const to = Math.min(body.length, from + random(4));
    const next = body.slice(0, from) + pieces[random(pieces.length)] + body.slice(to);
    const index = followTyping(buildProjectionIndex(body), next);
    // Null is a permitted answer and is skipped; the count after the loop keeps the test from
    // passing by refusing nearly everything.
    if (!index) continue;
    followed += 1;
    expect(index, JSON.stringify(next.slice(Math.max(0, from - 20), from + 20))).toEqual(buildProjectionIndex(next));
  }
  expect(followed).toBeGreaterThan(300);
});
