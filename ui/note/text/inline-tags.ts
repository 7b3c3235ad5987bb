import { FencedCodeTracker } from "./code-blocks";
import { indentOf } from "./header-lines";
import { type TextSpan, touchesSpan } from "./inline-code";
import { classifyDisplayMathLine, matchDisplayMathOpener, scanInlineRegions } from "./inline-math";
import { withoutReturn } from "./source-lines";

/** What names of tags are made of, for a class of a pattern with the flag "u". */
export const TAG_LETTERS = "\\p{L}\\p{M}\\p{N}\\p{Extended_Pictographic}\\u200d\\ufe0f_/-";

/**
 * Finds `#tag` in a text; the first group is its name. A tag stands between blanks or punctuation and is not a
 * mere number. What follows `](` is the address of a link.
 */
export const inlineTagPattern = tagPattern("#");

/** The same for `@name`. */
export const inlineMentionPattern = tagPattern("@");

function tagPattern(sign: string): RegExp {
  return new RegExp(
    `(?<=^|[\\s(,;:])(?<!\\]\\()${sign}(?!\\d+(?![${TAG_LETTERS}]))([${TAG_LETTERS}]+)(?=[\\s.,;:!?)]|$)`,
    "gu",
  );
}

/** The tags and mentions in a body, mentions with their `@`, outside code and math. */
export function collectInlineTagsAndMentions(body: string): Set<string> {
  const found = new Set<string>();
  const fences = new FencedCodeTracker();
  let inMath = false;
  for (const rawLine of body.split("\n")) {
    const line = withoutReturn(rawLine);
    if (inMath) {
      const { kind } = classifyDisplayMathLine(line, indentOf(line));
      inMath = kind === "content";
      if (kind !== "stop") continue;
    }
    if (fences.isCode(line) || MARKUP_LINE.test(line)) continue;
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
  const regions = /[`$\\]/.test(line) ? scanInlineRegions(line) : null;
  const hidden: TextSpan[] = regions ? [...regions.math, ...regions.code].sort((a, b) => a.from - b.from) : [];
  const isVisible = (match: RegExpExecArray) => !touchesSpan(hidden, match.index, match.index + match[0].length);
  for (const match of line.matchAll(inlineTagPattern)) if (isVisible(match)) found.add(match[1]!);
  if (!line.includes("@")) return;
  for (const match of line.matchAll(inlineMentionPattern)) if (isVisible(match)) found.add(`@${match[1]}`);
}

/** Lines of markup alone: comments, in which structure is kept, and the addresses of reference links. */
export const MARKUP_LINE = /^\s*(?:<!--.*-->\s*$|\[[^\]^][^\]]*\]:)/;
