import type { SourceLine } from "./source-lines";

// Texts of a header that aren't written as they read: in quotes, with escapes, or over several lines.

/** A stretch of a text with where it stands in the header. What isn't written as it reads, such as an escape, is one piece. */
export interface TextPiece {
  readonly text: string;
  readonly from: number;
  readonly to: number;
}

export function joinPieces(pieces: readonly TextPiece[]): string {
  return pieces.length === 1 ? pieces[0]!.text : pieces.map(({ text }) => text).join("");
}

const LINE_FEED = /\n/g;
const LINE_FEED_OR_QUOTE = /\n|''/g;
const LINE_FEED_OR_ESCAPE = /\n|\\(?:x[\da-fA-F]{2}|u[\da-fA-F]{4}|U[\da-fA-F]{8}|\r?\n[ \t]*|[\s\S])/g;

/** A text without quotes. Lines that go on below are joined by a blank, and empty ones between them are breaks. */
export function plainPieces(source: string, from: number, to: number): readonly TextPiece[] {
  return piecesOf(source, from, to, LINE_FEED)!;
}

/** The text between two quotes, which stand before `from` and at `to`. With an unknown escape, it reads as it stands. */
export function quotedPieces(source: string, from: number, to: number): readonly TextPiece[] {
  const special = source[from - 1] === "'" ? LINE_FEED_OR_QUOTE : LINE_FEED_OR_ESCAPE;
  return piecesOf(source, from, to, special) ?? plainPieces(source, from, to);
}

/** The lines of a text below its key, each without the indentation of the first. */
export function blockPieces(lines: readonly SourceLine[], indent: number, isFolded: boolean): readonly TextPiece[] {
  const pieces: TextPiece[] = [];
  let lastContent = "";
  let breaks = 0;
  for (const { text, start, contentEnd } of lines) {
    const isBlank = text.trim() === "";
    const last = pieces.at(-1);
    if (last) breaks += 1;
    if (isFolded && isBlank && last) continue;
    const content = isBlank ? "" : text.slice(indent);
    const from = isBlank ? start : start + indent;
    if (last) {
      // Lines that are indented further keep their breaks.
      const isJoined = isFolded && !/^\s/.test(lastContent) && !/^\s/.test(content);
      const between = isJoined ? "\n".repeat(breaks - 1) || " " : "\n".repeat(breaks);
      pieces.push({ text: between, from: last.to, to: from });
    }
    pieces.push({ text: content, from, to: isBlank ? start : contentEnd });
    lastContent = content;
    breaks = 0;
  }
  return pieces;
}

/** The text in a pair of quotes. */
export function unquote(written: string): string {
  return joinPieces(quotedPieces(written, 1, Math.max(1, written.length - 1)));
}

/** Null when a stretch is an escape that nobody knows. */
function piecesOf(source: string, from: number, to: number, special: RegExp): readonly TextPiece[] | null {
  const inner = source.slice(from, to);
  const pieces: TextPiece[] = [];
  let at = 0;
  const add = (text: string, start: number, end: number) => {
    if (start > at) pieces.push({ text: inner.slice(at, start), from: from + at, to: from + start });
    pieces.push({ text, from: from + start, to: from + end });
    at = end;
    special.lastIndex = end;
  };
  special.lastIndex = 0;
  for (let match = special.exec(inner); match; match = special.exec(inner)) {
    const [written] = match;
    if (written === "\n") {
      let [start, end] = [match.index, match.index + 1];
      while (start > at && isSpace(inner, start - 1)) start -= 1;
      while (isSpace(inner, end)) end += 1;
      add("\n".repeat(inner.slice(start, end).split("\n").length - 2) || " ", start, end);
      continue;
    }
    const text = written === "''" ? "'" : readEscape(written);
    if (text === null) return null;
    add(text, match.index, match.index + written.length);
  }
  if (at < inner.length || pieces.length === 0) pieces.push({ text: inner.slice(at), from: from + at, to });
  return pieces;
}

function isSpace(text: string, at: number): boolean {
  const character = text[at];
  return character === " " || character === "\t" || character === "\r" || character === "\n";
}

const ESCAPES: Readonly<Record<string, string>> = {
  "0": "\0",
  a: "\u0007",
  b: "\b",
  t: "\t",
  "\t": "\t",
  n: "\n",
  v: "\v",
  f: "\f",
  r: "\r",
  e: "\u001b",
  " ": " ",
  '"': '"',
  "/": "/",
  "\\": "\\",
  N: "\u0085",
  _: "\u00a0",
  L: "\u2028",
  P: "\u2029",
};

function readEscape(written: string): string | null {
  if (written.includes("\n")) return "";
  if (written.length === 2) return Object.hasOwn(ESCAPES, written[1]!) ? ESCAPES[written[1]!]! : null;
  const code = Number.parseInt(written.slice(2), 16);
  return code > 0x10ffff ? null : String.fromCodePoint(code);
}
