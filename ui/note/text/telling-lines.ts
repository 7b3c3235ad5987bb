/** The lines by which one tells a text from others. Headings are the same in many notes. */
export function tellingLines(text: string): readonly string[] {
  const lines = text.split("\n").map((line) => line.trim());
  return lines.filter((line) => line !== "" && !line.startsWith("#"));
}

/** Whether the shorter one of two texts is mostly in the longer one. */
export function areMostlyAlike(lines: readonly string[], others: readonly string[]): boolean {
  const [fewer, more] = lines.length < others.length ? [lines, others] : [others, lines];
  const known = new Set(more);
  return fewer.length === 0 || fewer.filter((line) => known.has(line)).length > fewer.length / 2;
}
