import type { SourceRange } from "../contracts/source";

const BLANK = /\s/;

/** Whether a stretch of a note holds more than blanks and comments. Column markers are comments. */
export function hasBodyText(content: string, { from, to }: Pick<SourceRange, "from" | "to">): boolean {
  for (let at = from; at < to; at += 1) {
    if (BLANK.test(content[at]!)) continue;
    if (!content.startsWith("<!--", at)) return true;
    const end = content.indexOf("-->", at + 4);
    if (end < 0 || end + 3 > to) return true;
    at = end + 2;
  }
  return false;
}
