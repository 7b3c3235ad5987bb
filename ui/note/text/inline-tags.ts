import { indentOf } from "./frontmatter-reader";
import { classifyDisplayMathLine, type MathRegion, matchDisplayMathOpener, scanInlineRegions } from "./inline-math";
import { withoutReturn } from "./source-lines";

/**
 * Finds `#tag` in a text; the first group is its name. A tag stands between blanks or punctuation and is not a
 * mere number. What follows `](` is the address of a link.
 */
export const inlineTagPattern = tagPattern("#");

/** The same for `@name`. */
export const inlineMentionPattern = tagPattern("@");

function tagPattern(sign: string): RegExp {
  const letter = "\\p{L}\\p{M}\\p{N}\\p{Extended_Pictographic}\\u200d\\ufe0f_/-";
  return new RegExp(`(?<=^|[\\s(,;:])(?<!\\]\\()${sign}(?!\\d+(?![${letter}]))([${letter}]+)(?=[\\s.,;:!?)]|$)`, "gu");
}

/** The tags and mentions in a body, mentions with their `@`, outside code and math. */
export function collectInlineTagsAndMentions(body: string): Set<string> {
  const found = new Set<string>();
  let fence: string | null = null;
  let inMath = false;
  for (const rawLine of body.split("\n")) {
    const line = withoutReturn(rawLine);
    if (fence !== null) {
      if (closesCode(line, fence)) fence = null;
      continue;
    }
    if (inMath) {
      const { kind } = classifyDisplayMathLine(line, indentOf(line));
      inMath = kind === "content";
      if (kind !== "stop") continue;
    }
    fence = opensCode(line);
    if (fence !== null || UNSEARCHED_LINE.test(line)) continue;
    const indent = indentOf(line);
    const math = indent < 4 ? matchDisplayMathOpener(line, indent) : null;
    if (math) {
      inMath = math.close === null;
      continue;
    }
    if (line.includes("#") || line.includes("@")) collectFromLine(line, found);
  }
  return found;
}

function collectFromLine(line: string, found: Set<string>): void {
  const { math, code } = scanInlineRegions(line);
  const hidden = [...math, ...code].sort((a, b) => a.from - b.from);
  for (const match of line.matchAll(inlineTagPattern)) if (!isHidden(match, hidden)) found.add(match[1]!);
  for (const match of line.matchAll(inlineMentionPattern)) if (!isHidden(match, hidden)) found.add(`@${match[1]}`);
}

function isHidden(match: RegExpExecArray, hidden: readonly Pick<MathRegion, "from" | "to">[]): boolean {
  let low = 0;
  let high = hidden.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (hidden[middle]!.to <= match.index) low = middle + 1;
    else high = middle;
  }
  return low < hidden.length && hidden[low]!.from < match.index + match[0].length;
}

/** Lines of markup alone: comments, in which structure is kept, and the addresses of reference links. */
const UNSEARCHED_LINE = /^\s*(?:<!--.*-->\s*$|\[[^\]^][^\]]*\]:)/;

/** Code may stand in a list or a quote, at any depth. */
function opensCode(line: string): string | null {
  const match = /^[\s>]*(?:(?:[-*+]|\d{1,9}[.)])\s+)*(`{3,}(?=[^`]*$)|~{3,})/.exec(line);
  return match ? match[1]! : null;
}

function closesCode(line: string, fence: string): boolean {
  const run = /^[\s>]*(`{3,}|~{3,})\s*$/.exec(line)?.[1];
  return run !== undefined && run[0] === fence[0] && run.length >= fence.length;
}
