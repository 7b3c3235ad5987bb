import { openFence } from "../../../note/text/fences";
import { isRule, readLineStart } from "../../../note/text/line-start";
import { embedOfLine } from "../../../note/text/plain-links";
import { parseCalloutLine } from "./callouts";

/** Where the words of a line begin, behind all of its signs. Whether the line stands in code, it can't tell. */
export function wordsFrom(line: string): number {
  return parseCalloutLine(line)?.markerEnd ?? readLineStart(line).textFrom;
}

/**
 * Where somebody who opens a text begins to write. A letter before the signs of a heading, an item or a quote would make
 * plain text of it, and one beside those of a callout, of code, of a rule or of an embed would end the whole block.
 */
export function firstCaret(text: string): number {
  const [first = "", second] = text.split("\n", 2);
  const isCode = openFence(first) !== null;
  const isFull = isCode || parseCalloutLine(first)?.title === "" || isRule(first) || embedOfLine(first) !== null;
  if (!isFull || second === undefined) return wordsFrom(first);
  return first.length + 1 + (isCode ? 0 : readLineStart(second).textFrom);
}
