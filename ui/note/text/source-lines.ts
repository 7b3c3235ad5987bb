/** One line of a body, with offsets into the body as it was given. */
export interface SourceLine {
  /** Counted from 0. */
  readonly number: number;
  readonly start: number;
  /** Where the line's content ends and its line break begins. */
  readonly contentEnd: number;
  /** Where the next line begins. */
  readonly end: number;
  readonly text: string;
}

/** A stretch of a body, end exclusive in offsets and lines. */
export interface SourceRange {
  readonly from: number;
  readonly to: number;
  readonly lineStart: number;
  readonly lineEnd: number;
}

/** Cuts a body at its line feeds. A body that ends with one has an empty last line. */
export function splitSourceLines(text: string): SourceLine[] {
  const lines: SourceLine[] = [];
  let start = 0;
  while (true) {
    const lineFeed = text.indexOf("\n", start);
    const end = lineFeed < 0 ? text.length : lineFeed + 1;
    const hasReturn = lineFeed > start && text[lineFeed - 1] === "\r";
    const contentEnd = lineFeed < 0 ? text.length : hasReturn ? lineFeed - 1 : lineFeed;
    lines.push({ number: lines.length, start, contentEnd, end, text: text.slice(start, contentEnd) });
    if (lineFeed < 0) return lines;
    start = end;
  }
}

/** A line as the scanners look at it: without the carriage return that splitting at line feeds leaves behind. */
export function withoutReturn(line: string): string {
  return line.endsWith("\r") ? line.slice(0, -1) : line;
}
