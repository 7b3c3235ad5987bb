/*
 * Finds the places where a text names a property, and gives such a property another key throughout
 * a body. The scan joins the ranges it may look in and those it must leave alone, then goes from
 * opener to opener, and each is read either into a token or into a position to go on from.
 * Renaming runs that scan on single lines, which it must take in order, since one fence tracker
 * serves the whole body.
 */
import { FencedCodeTracker } from "./code-blocks";
import type { TextSpan } from "./inline-code";
import { scanInlineRegions } from "./inline-math";

/** A property that a text names, as `{=status}` or `{="what for"}`. */
export interface PropertyToken extends TextSpan {
  readonly key: string;
  /**
   * May differ from the canonical form: {="status"} has the key status, which is written
   * {=status}.
   */
  readonly raw: string;
  /** How the token of this key is written. */
  readonly canonical: string;
}

export interface PropertyTokenOptions {
  readonly from?: number;
  readonly to?: number;
  /** Where to look, in place of `from` and `to`. */
  readonly scanRanges?: readonly TextSpan[];
  /** No token lies in these, wholly or in part. */
  readonly protectedRanges?: readonly TextSpan[];
}

const OPENER = "{=";

/** The token that names a property. Only a key with signs of the token's own needs quotes. */
export function propertyTokenText(key: string): string {
  return /[{}"\\]/.test(key) ? `{=${JSON.stringify(key)}}` : `{=${key}}`;
}

/** A body in which one property has another key wherever it is named. Code, formulas and links stay as they are. */
export function renamePropertyTokens(body: string, from: string, to: string): string {
  if (!body.includes(OPENER)) return body;
  const fences = new FencedCodeTracker();
  const rename = (line: string) => {
    // The tracker is asked first so that it gets every line, even one without an opener.
    if (fences.isCode(line) || !line.includes(OPENER)) return line;
    const { code, math } = scanInlineRegions(line);
    const links = Array.from(line.matchAll(LINK), ({ index, 0: link }) => ({ from: index, to: index + link.length }));
    // Replaces from the last token to the first, because a key of another length shifts all that
    // follows it: in {=a} {=a} the token at 5 goes first, and the one at 0 keeps its offsets.
    return scanPropertyTokens(line, { protectedRanges: [...code, ...math, ...links] })
      .filter(({ key }) => key === from)
      .reduceRight((text, token) => text.slice(0, token.from) + propertyTokenText(to) + text.slice(token.to), line);
  };
  return body.split("\n").map(rename).join("\n");
}

const LINK = /\[\[[^[\]]*\]\]|\[[^[\]]*\]\([^()]*\)/g;

export function scanPropertyTokens(text: string, options: PropertyTokenOptions = {}): PropertyToken[] {
  if (typeof text !== "string" || !text.includes(OPENER)) return [];
  const { from = 0, to = text.length, scanRanges = [{ from, to }], protectedRanges = [] } = options;
  const kept = joinRanges(protectedRanges, text.length);
  const tokens: PropertyToken[] = [];
  // Only moves forward, across scan ranges too: both lists are sorted and the openers come in
  // order, so a protected range that ends before one opener is done with for all later ones.
  let nextKept = 0;
  for (const range of joinRanges(scanRanges, text.length)) {
    let at = text.indexOf(OPENER, range.from);
    while (at >= 0 && at + OPENER.length <= range.to) {
      while (nextKept < kept.length && kept[nextKept]!.to <= at) nextKept++;
      const guard = kept[nextKept];
      let next = at + 1;
      if (guard && guard.from < at + OPENER.length) next = Math.max(guard.to, at + OPENER.length);
      else if (!isEscaped(text, at)) {
        const read = readToken(text, at, range.to);
        const token = typeof read === "number" ? null : read;
        next = typeof read === "number" ? read : read.to;
        // A protected range that begins inside the token rules it out whole, and the search goes
        // on behind that range.
        if (token && guard && guard.from < token.to) next = Math.max(guard.to, at + 1);
        else if (token) tokens.push(token);
      }
      at = text.indexOf(OPENER, next);
    }
  }
  return tokens;
}

/** The token that begins at an opener, or else where to look on. */
function readToken(text: string, from: number, end: number): PropertyToken | number {
  const start = from + OPENER.length;
  const isQuoted = text[start] === '"';
  const closing = isQuoted ? findClosingQuote(text, start + 1, end) : findBrace(text, start, end);
  if (typeof closing !== "number") return closing.resumeAt;
  // A quoted token has its brace behind the closing quote: in {="a"} the quote is at 4 and the
  // token ends at 6.
  const to = isQuoted ? closing + 2 : closing + 1;
  const key = isQuoted ? parseLiteral(text.slice(start, closing + 1)) : text.slice(start, closing);
  if (key === null || !isPropertyKey(key)) return to;
  return { from, to, key, raw: text.slice(from, to), canonical: propertyTokenText(key) };
}

interface NoEnd {
  readonly resumeAt: number;
}

function findBrace(text: string, start: number, end: number): number | NoEnd {
  for (let at = start; at < end; at++) {
    const sign = text[at];
    if (sign === "}") return at;
    if (sign === "\n" || sign === "\r") return { resumeAt: at + 1 };
    // Another opener ends the attempt, so {=a {=b} yields the key b.
    if (text.startsWith(OPENER, at) && !isEscaped(text, at)) return { resumeAt: at };
  }
  return { resumeAt: end };
}

function findClosingQuote(text: string, start: number, end: number): number | NoEnd {
  for (let at = start; at < end; at++) {
    const sign = text[at];
    if (sign === "\n" || sign === "\r") return { resumeAt: at + 1 };
    if (sign === "\\") at++;
    else if (sign === '"') return text[at + 1] === "}" && at + 1 < end ? at : { resumeAt: start };
  }
  // Goes on right behind the opening quote, so that a token further along the line is still found.
  return { resumeAt: start };
}

function parseLiteral(literal: string): string | null {
  try {
    return JSON.parse(literal) as string;
  } catch {
    return null;
  }
}

function isPropertyKey(key: string): boolean {
  // A quoted key can hold a line break as an escape, which shows only once it is parsed.
  return key !== "" && key === key.trim() && !/[\r\n]/.test(key);
}

function isEscaped(text: string, at: number): boolean {
  let backslashes = 0;
  while (text[at - 1 - backslashes] === "\\") backslashes++;
  // Two backslashes are one escaped backslash and leave the opener in force; one or three disarm
  // it.
  return backslashes % 2 === 1;
}

/** In order, none touching another, and all within the text. */
function joinRanges(ranges: readonly TextSpan[], length: number): TextSpan[] {
  const joined: { from: number; to: number }[] = [];
  const fitted = ranges
    .map(({ from, to }) => ({ from: Math.max(0, from), to: Math.min(length, to) }))
    .filter(({ from, to }) => from < to)
    .sort((a, b) => a.from - b.from || a.to - b.to);
  for (const range of fitted) {
    const last = joined.at(-1);
    // Ranges that merely touch are joined too. The caller's ranges stay unchanged, as the map
    // above made new objects.
    if (last && range.from <= last.to) last.to = Math.max(last.to, range.to);
    else joined.push(range);
  }
  return joined;
}
