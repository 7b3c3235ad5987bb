/** The box of a task. */
export interface LineBox {
  /** Where its opening bracket stands. */
  readonly at: number;
  /** What is between the brackets: a blank in an open task. */
  readonly sign: string;
}

/** What stands before the words of a line: signs of quotes, indentation, the marker of an item, its box, and hashes. */
export interface LineStart {
  /** The signs of quotes, with the blank behind each. */
  readonly quote: string;
  readonly indent: string;
  /** "-", "*", "+", or a number with its sign. Empty where no item begins. */
  readonly marker: string;
  readonly box: LineBox | null;
  /** The level of a heading, also of one in an item. 0 without one. */
  readonly level: number;
  /** Where the marker and its box end: a heading in an item begins here. */
  readonly itemTo: number;
  /** Where the words begin. */
  readonly textFrom: number;
}

const LINE_START =
  /^((?:[ \t]*>[ \t]?)*)([ \t]*)(?:([-*+]|\d{1,9}[.)])(?:[ \t]+|$)(?:\[([^\]])\](?:[ \t]+|$))?)?(?:(#{1,6})(?:[ \t]+|$))?/;

/** Takes the start of a line apart. Whether the line stands in code, where signs mean nothing, it can't tell. */
export function readLineStart(line: string): LineStart {
  const [start, quote = "", indent = "", marker = "", sign, hashes = ""] = LINE_START.exec(line)!;
  const itemTo = hashes === "" ? start.length : start.lastIndexOf(hashes);
  return {
    quote,
    indent,
    marker,
    box: sign === undefined ? null : { at: start.lastIndexOf(`[${sign}]`), sign },
    level: hashes.length,
    itemTo,
    textFrom: start.length,
  };
}

/** A line without the signs that it begins with. */
export function withoutLineStart(line: string): string {
  return line.slice(readLineStart(line).textFrom);
}

/** Whether a line is one that divides a text. */
export function isRule(line: string): boolean {
  return /^\s{0,3}(?:-{3,}|\*{3,}|_{3,})\s*$/.test(line);
}
