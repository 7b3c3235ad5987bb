export function countLineFeeds(text: string): number {
  return text.split("\n").length - 1;
}

export function usualLineEnd(text: string): "\n" | "\r\n" {
  if (!text.includes("\r\n")) return "\n";
  const windows = text.split("\r\n").length - 1;
  return windows * 2 >= countLineFeeds(text) ? "\r\n" : "\n";
}

export function withLineEnds(text: string, lineEnd: string): string {
  return lineEnd === "\n" ? text : text.replace(/\r?\n/g, lineEnd);
}

/**
 * Gives a text without carriage returns the line ends of the text it replaces, line by line where they match.
 * `fileLineEnd` is for a text that had none itself.
 */
export function keepLineEnds(oldText: string, newText: string, fileLineEnd: string): string {
  if (newText.includes("\r")) return newText;
  if (!oldText.includes("\n")) return withLineEnds(newText, fileLineEnd);
  if (!oldText.includes("\r")) return newText;
  const usual = usualLineEnd(oldText);
  const oldParts = oldText.split(/(\r\n?|\n)/);
  const newLines = newText.split("\n");
  const oldCount = (oldParts.length + 1) / 2;
  const shared = Math.min(oldCount, newLines.length);
  let before = 0;
  while (before < shared && oldParts[before * 2] === newLines[before]) before += 1;
  let after = 0;
  while (after < shared - before && oldParts[(oldCount - 1 - after) * 2] === newLines[newLines.length - 1 - after]) {
    after += 1;
  }
  const afterStart = newLines.length - after;
  const parts: string[] = [];
  newLines.forEach((line, index) => {
    parts.push(line);
    if (index === newLines.length - 1) return;
    const oldIndex = index < before ? index : index >= afterStart - 1 ? index - newLines.length + oldCount : -1;
    const lineEnd = oldParts[oldIndex * 2 + 1] ?? usual;
    // Before an empty line, a lone carriage return would become one line break with the next.
    parts.push(lineEnd === "\r" && newLines[index + 1] === "" ? "\n" : lineEnd);
  });
  return parts.join("");
}

/** A text that was changed, with the line ends that it had: whoever adds lines to a note needn't know them. */
export function withOwnLineEnds(before: string, after: string): string {
  // Where none were added, each has kept its own.
  if (!after.includes("\r\n") || countLineFeeds(before) === countLineFeeds(after)) return after;
  if (!before.includes("\n")) return after.replaceAll("\r\n", "\n");
  const lineEnd = usualLineEnd(before);
  const own = new Set(before.match(LINES));
  return after.replace(LINES, (line) => (own.has(line) ? line : line.replace(/\r?\n$/, lineEnd)));
}

const LINES = /[^\n]*\n/g;
