import { unquote } from "./header-texts";

// The lines of a header, one by one: what each of them is, whatever stands around it.

/** A line that gives a key its value. */
export interface KeyLine {
  readonly key: string;
  /** Where the key begins and ends in the line, with its quotes. */
  readonly from: number;
  readonly to: number;
  /** What follows the colon. */
  readonly valueFrom: number;
}

/** A word or several before a colon, none of which begins like Markdown. */
export const PLAIN_KEY = /^(?:[^\s\-?:,[\]{}#&*!|>'"%@`]|[-?:](?=\S))/;

/**
 * Takes `key: value` apart, or gives null. A key may hold colons (`og:title: Sea`) and stand in quotes. Where no
 * blank follows a colon, the first one will do.
 */
export function splitKeyLine(line: string): KeyLine | null {
  const from = indentOf(line);
  if (line[from] === "#") return null;
  const quoted = splitQuotedKey(line, from);
  if (quoted) return quoted;
  let colon = line.indexOf(":", from);
  if (colon < 0) return null;
  if (!isColonOfKey(line, colon)) {
    const later = findColon(line, colon + 1);
    // An address or a time among the words of a value doesn't make the words before it a key.
    if (later >= 0 && !/\s/.test(line.slice(from, later))) colon = later;
  }
  return keyBefore(line, from, colon);
}

/**
 * The key and value of a line, or of a list item, that is surely a map: an address, a time of day and text in quotes or
 * brackets have colons too, so the one that counts stands outside quotes and before a blank or the line's end.
 */
export function splitMapLine(line: string, from = indentOf(line)): KeyLine | null {
  const opener = line[from];
  if (opener === "{" || opener === "[") return null;
  const quoted = splitQuotedKey(line, from);
  if (quoted) return quoted;
  const start = opener === '"' || opener === "'" ? findClosingQuote(line, from) : from;
  // A text whose quote closes further down, or that only begins with one.
  if (start < 0) return null;
  const colon = findColon(line, start);
  return colon < 0 || colon >= endOfPlain(line, from) ? null : keyBefore(line, from, colon);
}

function splitQuotedKey(line: string, from: number): KeyLine | null {
  if (line[from] !== '"' && line[from] !== "'") return null;
  const closing = findClosingQuote(line, from);
  if (closing < 0) return null;
  const to = closing + 1;
  const colon = skipBlanks(line, to);
  if (line[colon] !== ":" || !isColonOfKey(line, colon)) return null;
  return { key: unquote(line.slice(from, to)), from, to, valueFrom: colon + 1 };
}

function keyBefore(line: string, from: number, colon: number): KeyLine {
  const key = line.slice(from, colon).trim();
  return { key, from, to: from + key.length, valueFrom: colon + 1 };
}

function findColon(line: string, from: number): number {
  for (let colon = line.indexOf(":", from); colon >= 0; colon = line.indexOf(":", colon + 1)) {
    if (isColonOfKey(line, colon)) return colon;
  }
  return -1;
}

function isColonOfKey(line: string, colon: number): boolean {
  return colon === line.length - 1 || isBlank(line, colon + 1) || /\s/.test(line[colon + 1]!);
}

/** Whether a comment stands where a value could. `#f00` and `#home` are values. */
export function isComment(line: string, at: number): boolean {
  return line[at] === "#" && (at + 1 >= line.length || isBlank(line, at + 1));
}

/**
 * Where a value without quotes ends that begins at `from`. A number sign after a blank begins a comment. In a value that
 * begins with one itself, as in `tags: #home #garden`, a blank has to follow, too.
 */
export function endOfPlain(line: string, from: number): number {
  let end = line.length;
  for (let sign = line.indexOf("#", from + 1); sign >= 0; sign = line.indexOf("#", sign + 1)) {
    if (!isBlank(line, sign - 1) || (line[from] === "#" && !isComment(line, sign))) continue;
    end = sign;
    break;
  }
  return from + line.slice(from, end).trimEnd().length;
}

/** Whether nothing but a comment stands behind a value that ends at `at`. */
export function isRestEmpty(line: string, at: number): boolean {
  const rest = skipBlanks(line, at);
  return rest >= line.length || (rest > at && line[rest] === "#");
}

export function isCommentOrBlank(line: string): boolean {
  const text = line.trim();
  return text === "" || text.startsWith("#");
}

export function isItem(line: string, at = indentOf(line)): boolean {
  return line[at] === "-" && (at + 1 >= line.length || isBlank(line, at + 1));
}

export function indentOf(line: string): number {
  return skipBlanks(line, 0);
}

export function skipBlanks(line: string, from: number): number {
  let at = from;
  while (isBlank(line, at)) at += 1;
  return at;
}

function isBlank(line: string, at: number): boolean {
  return line[at] === " " || line[at] === "\t";
}

/** The quote that closes the one at `start`, or -1. */
export function findClosingQuote(text: string, start: number, limit = text.length): number {
  const quote = text[start];
  for (let at = start + 1; at < limit; at += 1) {
    if (quote === '"' && text[at] === "\\") at += 1;
    else if (text[at] === quote) {
      if (quote === '"' || text[at + 1] !== quote) return at;
      at += 1;
    }
  }
  return -1;
}
