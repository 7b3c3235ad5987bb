import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { readBracedHeader } from "./braced-header";
import { indentOf, isCommentOrBlank, PLAIN_KEY, splitKeyLine } from "./header-lines";
import { HeaderReader } from "./header-reader";
import { saysPrivate } from "./own-keys";
import { type SourceLine, splitSourceLines } from "./source-lines";

/** Where the header of a note stands in its text. */
export interface HeaderLayout {
  /** Offset of the first line after the opening `---`. */
  readonly linesStart: number;
  /** Offset of the three characters that close the header: `---`, or `...` in the files of some programs. */
  readonly closingStart: number;
  /** Offset of the body, past the line breaks that follow the header. */
  readonly bodyStart: number;
  /** What stands between, with its line breaks. */
  readonly source: string;
  readonly lines: readonly SourceLine[];
  /** Whether it is a map in braces, whose keys have no lines of their own. */
  readonly isBraced: boolean;
}

const OPENING = /^---[ \t]*\r?\n/;
const DOTS = /\n\.\.\.[ \t]*(?=\r?\n|\r?$)/g;
const AFTER_CLOSING = /(?:[ \t]*(?:\r?\n|$))?(?:\r?\n)*/y;

/** Null for a text without a header, also when it begins with a rule and has another one further down. */
export function locateHeader(text: string): HeaderLayout | null {
  if (!text.startsWith("---")) return null;
  const linesStart = OPENING.exec(text)?.[0].length;
  if (linesStart === undefined) return null;
  const dashes = text.indexOf("\n---", linesStart - 1);
  DOTS.lastIndex = linesStart - 1;
  const dots = DOTS.exec(dashes < 0 ? text : text.slice(0, dashes))?.index ?? -1;
  const lastBreak = dots < 0 ? dashes : dots;
  if (lastBreak < 0) return null;
  const closingStart = lastBreak + 1;
  AFTER_CLOSING.lastIndex = closingStart + 3;
  const bodyStart = closingStart + 3 + AFTER_CLOSING.exec(text)![0].length;
  const source = text.slice(linesStart, closingStart);
  const lines = splitHeaderLines(source);
  const isBraced = readBracedHeader(source, new HeaderReader(source, lines)) !== null;
  return isBraced || isHeader(lines) ? { linesStart, closingStart, bodyStart, source, lines, isBraced } : null;
}

/**
 * Whether a text is a header that has no end yet: another program may save each word as somebody types it. What is still to
 * come may make the note private.
 */
export function isHeaderBegun(text: string): boolean {
  if (/^--?\s*$/.test(text)) return true;
  if (!/^---[ \t]*(?:\r?\n|$)/.test(text) || locateHeader(text)) return false;
  // Of the last key, half the name may stand there.
  const ends = ["\n---", ":\n---"].map((end) => text + end);
  return ends.some((whole) => locateHeader(whole)?.bodyStart === whole.length);
}

/** The lines of a header, each of which ends with a line break. */
export function splitHeaderLines(source: string): readonly SourceLine[] {
  return splitSourceLines(source).slice(0, -1);
}

/** What may stand at the outer level of a header beside its keys. */
const PART_OF_VALUE = /^(?:[-?:](?:\s|$)|[\]}])/;

/**
 * Whether lines between two rules are a header and no text. A header has keys, and nothing else at their level. With
 * the keys of a note among them, it may be damaged: its note must neither lose its id nor become public by that.
 */
function isHeader(lines: readonly SourceLine[]): boolean {
  let outerIndent = -1;
  let hasKey = false;
  let hasText = false;
  let isEmpty = true;
  for (const { text: line } of lines) {
    if (line.trim() === "") continue;
    isEmpty = false;
    if (isCommentOrBlank(line)) continue;
    const indent = indentOf(line);
    if (outerIndent < 0) outerIndent = indent;
    const split = splitKeyLine(line);
    if (saysPrivate(line)) return true;
    if (indent > outerIndent) continue;
    if (split && CANONICAL_FRONTMATTER_KEYS.includes(split.key)) return true;
    const text = line.trim();
    if (PART_OF_VALUE.test(text)) continue;
    if (split && isKey(text)) hasKey = true;
    else hasText = true;
  }
  return isEmpty || (hasKey && !hasText);
}

function isKey(text: string): boolean {
  return /^(?:"[^"]*"|'[^']*')\s*:(?:\s|$)/.test(text) || (PLAIN_KEY.test(text) && /:(?:\s|$)/.test(text));
}
