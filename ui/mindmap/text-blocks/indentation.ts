/** Moves a line to the right, or as far to the left as its blanks allow. */
export function shiftIndent(line: string, by: number): string {
  if (by >= 0) return line.trim() === "" ? line : " ".repeat(by) + line;
  const blanks = /^[ \t]*/.exec(line)![0].length;
  return line.slice(Math.min(blanks, -by));
}
