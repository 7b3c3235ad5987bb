/** Replaces the characters from `from` to `to` of the old text. */
export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** Above this product of differing lines, one replacement is cheaper than finding the lines in common. */
const MAX_LINE_PAIRS = 4_000_000;

/**
 * The changes that turn one body into another and leave the lines they share alone, so that folds, marks
 * and the caret stay where they are. Null when the texts are the same.
 */
export function minimalContentChange(oldText: string, newText: string): TextChange[] | null {
  if (oldText === newText) return null;
  // With a line feed at the end, the last line is a line like the others.
  const end = oldText.length + 1;
  return computeLineChanges(`${oldText}\n`, `${newText}\n`).map(({ from, to, insert }) => {
    if (from === end) return { from: oldText.length, to: oldText.length, insert: `\n${insert.slice(0, -1)}` };
    if (to < end) return { from, to, insert };
    if (insert === "") return { from: Math.max(from - 1, 0), to: oldText.length, insert };
    return { from, to: oldText.length, insert: insert.slice(0, -1) };
  });
}

/** The runs of lines that differ. What follows the last line feed of either text is left out. */
export function computeLineChanges(oldText: string, newText: string): TextChange[] {
  // Only the lines between the first and the last difference are taken apart: of a long note, usually one.
  const { from: start, oldEnd, newEnd } = findDifference(oldText, newText);
  const a = splitLines(oldText.slice(start, oldEnd));
  const b = splitLines(newText.slice(start, newEnd));
  const starts = [start];
  for (const line of a) starts.push(starts.at(-1)! + line.length);

  const changes: TextChange[] = [];
  const replaceLines = (from: number, to: number, lines: readonly string[]) => {
    if (from < to || lines.length > 0) changes.push({ from: starts[from]!, to: starts[to]!, insert: lines.join("") });
  };
  const height = a.length;
  const width = b.length;
  if (height === 0 || width === 0 || height * width > MAX_LINE_PAIRS) {
    replaceLines(0, height, b);
    return changes;
  }

  const common = commonLineCounts(a, b);
  const rowLength = width + 1;
  let pending: { readonly from: number; readonly lines: string[] } | null = null;
  let x = 0;
  let y = 0;
  while (x < height || y < width) {
    const isShared = x < height && y < width && a[x] === b[y];
    if (isShared) {
      if (pending) replaceLines(pending.from, x, pending.lines);
      pending = null;
      x += 1;
      y += 1;
      continue;
    }
    pending ??= { from: x, lines: [] };
    const cell = x * rowLength + y;
    if (y < width && (x === height || common[cell + 1]! >= common[cell + rowLength]!)) {
      pending.lines.push(b[y]!);
      y += 1;
    } else {
      x += 1;
    }
  }
  if (pending) replaceLines(pending.from, height, pending.lines);
  return changes;
}

/** Where two texts differ, in whole lines. What follows their last line feed doesn't count. */
function findDifference(oldText: string, newText: string): { from: number; oldEnd: number; newEnd: number } {
  let oldEnd = oldText.lastIndexOf("\n") + 1;
  let newEnd = newText.lastIndexOf("\n") + 1;
  let from = 0;
  const shorter = Math.min(oldEnd, newEnd);
  while (from < shorter && oldText.charCodeAt(from) === newText.charCodeAt(from)) from += 1;
  if (from > 0) from = oldText.lastIndexOf("\n", from - 1) + 1;

  let shared = 0;
  const limit = shorter - from;
  while (shared < limit && oldText.charCodeAt(oldEnd - shared - 1) === newText.charCodeAt(newEnd - shared - 1)) {
    shared += 1;
  }
  const isLineStart = (text: string, at: number) => at === 0 || text[at - 1] === "\n";
  if (!isLineStart(oldText, oldEnd - shared) || !isLineStart(newText, newEnd - shared)) {
    const next = oldText.indexOf("\n", oldEnd - shared) + 1;
    shared = next > 0 ? Math.max(oldEnd - next, 0) : 0;
  }
  oldEnd -= shared;
  newEnd -= shared;
  return { from, oldEnd, newEnd };
}

/** For every pair of places, how many lines the rests of both texts have in common, in order. */
function commonLineCounts(a: readonly string[], b: readonly string[]): Uint16Array {
  // Numbers compare faster than lines, of which some begin with the same thousand characters.
  const numbers = new Map<string, number>();
  const numberOf = (line: string) => {
    const known = numbers.get(line);
    if (known !== undefined) return known;
    numbers.set(line, numbers.size);
    return numbers.size - 1;
  };
  const rows = Uint32Array.from(a, numberOf);
  const columns = Uint32Array.from(b, numberOf);
  const rowLength = columns.length + 1;
  // The shorter text has at most the square root of the allowed pairs, which fits.
  const table = new Uint16Array((rows.length + 1) * rowLength);
  for (let x = rows.length - 1; x >= 0; x -= 1) {
    const line = rows[x]!;
    let cell = x * rowLength + columns.length - 1;
    let right = 0;
    let diagonal = 0;
    for (let y = columns.length - 1; y >= 0; y -= 1, cell -= 1) {
      const below = table[cell + rowLength]!;
      if (columns[y] === line) right = diagonal + 1;
      else if (below > right) right = below;
      table[cell] = right;
      diagonal = below;
    }
  }
  return table;
}

/** The lines with their line feeds. */
function splitLines(text: string): string[] {
  const lines: string[] = [];
  let start = 0;
  for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", start)) {
    lines.push(text.slice(start, end + 1));
    start = end + 1;
  }
  return lines;
}
