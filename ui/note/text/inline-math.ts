import { openFence } from "./fences";
import { BacktickRuns, type TextSpan } from "./inline-code";

/** A piece of TeX in a line, its dollar signs included. */
export interface MathRegion {
  readonly from: number;
  readonly to: number;
  /** Written between double dollar signs. */
  readonly display: boolean;
}

export interface DisplayMathOpener {
  readonly openFrom: number;
  readonly openTo: number;
  /** The closing sign, when it stands on the same line. */
  readonly close: { readonly from: number; readonly to: number } | null;
  readonly interruptsParagraph: boolean;
}

/** What a line does to the block of display math that is open: "fail" makes a paragraph of it. */
export type DisplayMathLine =
  | { readonly kind: "stop" | "content" | "fail" }
  | { readonly kind: "close"; readonly from: number; readonly to: number };

/** Reads the math that begins at a dollar sign, and says where to go on. */
export function scanInlineMath(
  text: string,
  position: number,
  { end = text.length, inLinkLabel = false }: { end?: number; inLinkLabel?: boolean } = {},
): { math: MathRegion | null; next: number } {
  return scannerOf(text, end).readMath(position, inLinkLabel);
}

/** The math between two offsets of a text, in order. */
export function findInlineMathRegions(text: string, from = 0, to = text.length): MathRegion[] {
  return scanInlineRegions(text, from, to).math;
}

export interface InlineRegions {
  readonly math: MathRegion[];
  readonly code: TextSpan[];
  /** A `$$` has found no other. */
  readonly isOpen: boolean;
}

/** The math and the code spans between two offsets of a text. */
export function scanInlineRegions(text: string, from = 0, to = text.length): InlineRegions {
  return scannerOf(text, to).scan(from);
}

/** The `$$` that opens a block on this line, or null. `position` is that of the first character that isn't blank. */
export function matchDisplayMathOpener(line: string, position = 0): DisplayMathOpener | null {
  if (!line.startsWith("$$", position) || line[position + 2] === "$") return null;
  const openTo = position + 2;
  const closing = scannerOf(line, line.length).findClose(openTo, true, false);
  if (closing >= 0 && !isBlankFrom(line, closing + 2)) return null;
  return {
    openFrom: position,
    openTo,
    close: closing < 0 ? null : { from: closing, to: closing + 2 },
    interruptsParagraph: closing >= 0 || isBlankFrom(line, openTo),
  };
}

/** Longer ones are not read again for each line of theirs that begins with `$$`. */
const MAX_READ_PARAGRAPH = 4000;

/** Whether a block begins right below these lines of a paragraph. Else the opener's `$$` ends a formula of theirs. */
export function endsParagraph({ close, interruptsParagraph }: DisplayMathOpener, paragraph: string): boolean {
  if (close || paragraph.length > MAX_READ_PARAGRAPH) return interruptsParagraph;
  return !leavesDisplayMathOpen(paragraph);
}

/** Whether a text holds a `$$` that lines below it may close. */
export function leavesDisplayMathOpen(text: string): boolean {
  return text.includes("$$") && scannerOf(text, text.length).scan(0).isOpen;
}

/** Looks at a line below an open `$$`. `indent` is how much deeper it stands than the block. */
export function classifyDisplayMathLine(line: string, contentStart = 0, indent = 0): DisplayMathLine {
  if (isBlankFrom(line, contentStart)) return { kind: "stop" };
  if (indent < 4) {
    const rest = line.slice(contentStart);
    if (BLOCK_START.test(rest) || openFence(rest)) return { kind: "stop" };
  }
  const closing = scannerOf(line, line.length).findClose(contentStart, true, false);
  if (closing < 0) return { kind: "content" };
  return isBlankFrom(line, closing + 2) ? { kind: "close", from: closing, to: closing + 2 } : { kind: "fail" };
}

/** Headings, quotes and rules. Not lists: a line of a formula often begins with a plus or minus sign. */
const BLOCK_START = /^(?:#{1,6}(?:[ \t]|$)|>|(?:\*[ \t]*){3,}$|(?:-[ \t]*){3,}$|(?:_[ \t]*){3,}$)/;

/** As deep as parentheses may be nested in a link's address. Without a limit, open ones cost quadratic time. */
const MAX_ADDRESS_NESTING = 32;

const TAG_OR_AUTOLINK =
  /<(?:[a-z][a-z\d+.-]{1,31}:[^\s<>]*|[^\s<>@]+@[^\s<>@]+|\/[a-z][a-z\d-]*\s*|[a-z][a-z\d-]*(?:\s+[a-z_:][\w.:-]*(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)*\s*\/?)>/iy;
const MARKUP_CLOSERS: readonly (readonly [string, string])[] = [
  ["<!--", "-->"],
  ["<![CDATA[", "]]>"],
  ["<!", ">"],
  ["<?", "?>"],
];

/** Walks one line or paragraph. Remembers what it looked for in vain, so that hostile text costs linear time. */
class InlineScanner {
  private backticks: BacktickRuns | null = null;
  private readonly missing = new Map<string, number>();

  constructor(
    readonly text: string,
    readonly end: number,
  ) {}

  scan(from: number): InlineRegions {
    const math: MathRegion[] = [];
    const code: TextSpan[] = [];
    let isOpen = false;
    let depth = 0;
    let at = from;
    while (at < this.end) {
      const char = this.text[at];
      if (char === "$") {
        const found = this.readMath(at, depth > 0);
        if (found.math) math.push(found.math);
        else if (found.next === at + 2) isOpen = true;
        at = found.next;
        continue;
      }
      const next = this.skip(at, depth);
      if (char === "`" && next > this.runEnd(at)) code.push({ from: at, to: next });
      if (char === "[") depth += 1;
      else if (char === "]" && depth > 0) depth -= 1;
      at = next;
    }
    return { math, code, isOpen };
  }

  readMath(position: number, inLinkLabel: boolean): { math: MathRegion | null; next: number } {
    const { text, end } = this;
    const runEnd = Math.min(this.runEnd(position), end);
    const run = text[position] === "$" ? runEnd - position : 0;
    if (run === 0) return { math: null, next: position + 1 };
    if (run > 2) return { math: null, next: runEnd };
    const display = run === 2;
    const failed = { math: null, next: runEnd };
    if (!display && (runEnd >= end || isSpace(text[runEnd]))) return failed;
    const closing = this.findClose(runEnd, display, inLinkLabel);
    if (closing < 0) return failed;
    // An amount of money follows another, as in $5-$10.
    if (!display && (isSpace(text[closing - 1]) || /\d/.test(text[closing + 1] ?? ""))) return failed;
    const to = closing + run;
    return { math: { from: position, to, display }, next: to };
  }

  /** Where the sign stands that closes the math whose content begins at `from`, or -1. */
  findClose(from: number, display: boolean, inLinkLabel: boolean): number {
    let depth = 0;
    let at = from;
    while (at < this.end) {
      const char = this.text[at];
      if (char === "$") {
        if (!display || (this.text[at + 1] === "$" && at + 1 < this.end)) return at;
        at += 1;
        continue;
      }
      if (char === "]" && depth === 0 && inLinkLabel) return -1;
      const next = this.skip(at, depth);
      if (char === "[") depth += 1;
      else if (char === "]" && depth > 0) depth -= 1;
      at = next;
    }
    return -1;
  }

  /** Past the character at `at`, with all that belongs to it. */
  private skip(at: number, depth: number): number {
    switch (this.text[at]) {
      case "\\":
        return at + 2;
      case "`":
        return this.skipCode(at);
      case "<":
        return this.skipMarkup(at);
      case "]":
        return depth > 0 && this.text[at + 1] === "(" ? this.skipAddress(at + 1) : at + 1;
      default:
        return at + 1;
    }
  }

  private runEnd(at: number): number {
    let end = at;
    while (this.text[end] === this.text[at] && end < this.end) end += 1;
    return end;
  }

  private skipCode(at: number): number {
    this.backticks ??= new BacktickRuns(this.text, this.end);
    return this.backticks.skip(at);
  }

  /** Past an HTML tag, a comment or an address in angle brackets, or past the bracket alone. */
  private skipMarkup(at: number): number {
    for (const [opener, closer] of MARKUP_CLOSERS) {
      if (!this.text.startsWith(opener, at)) continue;
      const closing = this.search(closer, at + opener.length, (from) => this.text.indexOf(closer, from));
      return closing < 0 ? at + 1 : closing + closer.length;
    }
    TAG_OR_AUTOLINK.lastIndex = at;
    return TAG_OR_AUTOLINK.test(this.text) && TAG_OR_AUTOLINK.lastIndex <= this.end
      ? TAG_OR_AUTOLINK.lastIndex
      : at + 1;
  }

  /** Past the address and title in the parentheses that open at `open`, or just up to them if there are none. */
  private skipAddress(open: number): number {
    const { text } = this;
    let at = this.skipSpace(open + 1);
    const start = at;
    if (text[at] === "<") {
      at += 1;
      while (text[at] !== ">") {
        if (at >= this.end || text[at] === "<" || text[at] === "\n") return open;
        at += 1;
      }
      at += 1;
    } else {
      let nesting = 0;
      for (; at < this.end && !isSpace(text[at]); at += 1) {
        if (text[at] === "\\") at += 1;
        else if (text[at] === "(") nesting += 1;
        else if (text[at] === ")") {
          if (nesting === 0) break;
          nesting -= 1;
        }
        if (nesting > MAX_ADDRESS_NESTING) return open;
      }
    }
    const afterAddress = at;
    at = this.skipSpace(at);
    const quote = text[at];
    if (at > afterAddress && afterAddress > start && (quote === '"' || quote === "'" || quote === "(")) {
      const closer = quote === "(" ? ")" : quote;
      const closing = this.search(`title ${closer}`, at + 1, (from) => this.indexOfUnescaped(closer, from));
      if (closing >= 0) at = this.skipSpace(closing + 1);
    }
    return at < this.end && text[at] === ")" ? at + 1 : open;
  }

  private skipSpace(from: number): number {
    let at = from;
    while (at < this.end && isSpace(this.text[at])) at += 1;
    return at;
  }

  private indexOfUnescaped(char: string, from: number): number {
    for (let at = from; at < this.end; at += 1) {
      if (this.text[at] === "\\") at += 1;
      else if (this.text[at] === char) return at;
    }
    return -1;
  }

  /** Searches once: what isn't found after some offset isn't there after a later one either. */
  private search(name: string, from: number, find: (from: number) => number): number {
    if (from >= (this.missing.get(name) ?? Number.POSITIVE_INFINITY)) return -1;
    const found = find(from);
    if (found >= 0 && found < this.end) return found;
    this.missing.set(name, from);
    return -1;
  }
}

let latest: InlineScanner | null = null;

/** The editor's parser asks about one sign after the other, so the last text's scanner is kept. */
function scannerOf(text: string, end: number): InlineScanner {
  if (latest?.text !== text || latest.end !== end) latest = new InlineScanner(text, end);
  return latest;
}

function isSpace(char: string | undefined): boolean {
  return char !== undefined && /\s/.test(char);
}

function isBlankFrom(line: string, from: number): boolean {
  return line.slice(from).trim() === "";
}
