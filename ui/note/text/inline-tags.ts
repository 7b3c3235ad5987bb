import { FencedCodeTracker } from "./code-blocks";
import { indentOf } from "./header-lines";
import { type TextSpan, touchesSpan } from "./inline-code";
import {
  classifyDisplayMathLine,
  leavesDisplayMathOpen,
  matchDisplayMathOpener,
  scanInlineRegions,
} from "./inline-math";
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
  for (const line of linesWithTags(body)) for (const { tag } of tagsOfLine(line.text)) found.add(tag);
  return found;
}

/** A body in which one tag or mention has another name. What only begins with the name, and what is code, stays. */
export function renameInlineTag(body: string, from: string, to: string): string {
  let renamed = "";
  let copied = 0;
  for (const line of linesWithTags(body)) {
    for (const { tag, at, length } of tagsOfLine(line.text)) {
      if (tag !== from) continue;
      renamed += body.slice(copied, line.from + at) + tagToken(to);
      copied = line.from + at + length;
    }
  }
  return copied === 0 ? body : renamed + body.slice(copied);
}

/** The name by which a tag is known. Other programs write the sign in properties, too. */
export function withoutHash(tag: unknown): string {
  return String(tag).replace(/^#/, "");
}

/** A tag or mention as it stands in a text. */
export function tagToken(name: string): string {
  return /^[#@]/.test(name) ? name : `#${name}`;
}

/** Whether a text can be written as `#tag`, or with its sign as `@name`. */
export function isInlineTagName(name: string): boolean {
  const token = tagToken(name);
  const [found] = tagsOfLine(token);
  return found?.tag === name && found.length === token.length;
}

/** The lines that can hold tags: no code, no formula, no markup. */
function* linesWithTags(body: string): Generator<{ readonly text: string; readonly from: number }> {
  if (!body.includes("#") && !body.includes("@")) return;
  const fences = new FencedCodeTracker();
  let inMath = false;
  /** A formula has begun within the text above. */
  let isMathOpen = false;
  let next = 0;
  for (const rawLine of body.split("\n")) {
    const from = next;
    next += rawLine.length + 1;
    const line = withoutReturn(rawLine);
    if (inMath) {
      const { kind } = classifyDisplayMathLine(line, indentOf(line));
      inMath = kind === "content";
      if (kind !== "stop") continue;
    }
    if (fences.isCode(line)) continue;
    const indent = indentOf(line);
    const first = line[indent];
    if ((first === "<" || first === "[") && MARKUP_LINE.test(line)) continue;
    const math = first === "$" && indent < 4 ? matchDisplayMathOpener(line, indent) : null;
    if (math) {
      inMath = math.close === null && !isMathOpen;
      isMathOpen = false;
      continue;
    }
    isMathOpen = first !== undefined && leavesDisplayMathOpen(isMathOpen ? `$$${line}` : line);
    if (line.includes("#") || line.includes("@")) yield { text: line, from };
  }
}

interface FoundTag {
  /** A mention has its sign. */
  readonly tag: string;
  readonly at: number;
  readonly length: number;
}

/** The tags in their order, then the mentions in theirs. */
function tagsOfLine(line: string): FoundTag[] {
  const regions = /[`$\\]/.test(line) ? scanInlineRegions(line) : null;
  const hidden: TextSpan[] = regions ? [...regions.math, ...regions.code].sort((a, b) => a.from - b.from) : [];
  const isVisible = ({ at, length }: FoundTag) => !touchesSpan(hidden, at, at + length);
  return [...matchesAt(line, "#", tagHere, ""), ...matchesAt(line, "@", mentionHere, "@")].filter(isVisible);
}

const tagHere = new RegExp(inlineTagPattern, "uy");
const mentionHere = new RegExp(inlineMentionPattern, "uy");

/** Looks only where the sign stands. To try the pattern at each letter takes ten times as long. */
function matchesAt(line: string, sign: string, pattern: RegExp, prefix: string): FoundTag[] {
  const found: FoundTag[] = [];
  for (let at = line.indexOf(sign); at >= 0; ) {
    pattern.lastIndex = at;
    const match = pattern.exec(line);
    if (match) found.push({ tag: prefix + match[1], at, length: match[0].length });
    at = line.indexOf(sign, match ? pattern.lastIndex : at + 1);
  }
  return found;
}

/** Lines of markup alone: comments, in which structure is kept, and the addresses of reference links. */
export const MARKUP_LINE = /^\s*(?:<!--.*-->\s*$|\[[^\]^][^\]]*\]:)/;
