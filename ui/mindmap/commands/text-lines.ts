import { usualLineEnd } from "../../note/text/line-ends";

/** A text taken apart so that its lines can change places: each keeps its line end, and the text ends as it did. */
export interface TextLines {
  /** Without the empty line behind a last line break. In a text with Windows line ends each has its carriage return. */
  readonly lines: readonly string[];
  /** An empty line of this text. */
  readonly blank: string;
  join(lines: readonly string[]): string;
}

export function takeTextLines(content: string): TextLines {
  const lines = content === "" ? [] : content.split("\n");
  const blank = usualLineEnd(content) === "\r\n" ? "\r" : "";
  const endsWithBreak = lines.at(-1) === "" && lines.length > 1;
  if (endsWithBreak) lines.pop();
  else if (lines.length > 0) lines.push(lines.pop() + blank);
  return {
    lines,
    blank,
    join(changed) {
      const text = changed.join("\n");
      if (endsWithBreak) return changed.length > 0 ? `${text}\n` : "";
      return blank !== "" && text.endsWith(blank) ? text.slice(0, -blank.length) : text;
    },
  };
}

export function isBlankLine(line: string | undefined): boolean {
  return line !== undefined && line.trim() === "";
}

/** Whether blank lines stand around a note's headings, going by one of them. A note without any gets them. */
export function separatesHeadings(lines: readonly string[], heading: number): boolean {
  return heading < 0 || isBlankLine(lines[heading - 1]) || isBlankLine(lines[heading + 1]);
}
