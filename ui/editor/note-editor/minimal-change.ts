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
  const a = splitLines(oldText);
  const b = splitLines(newText);
  let start = 0;
  while (start < a.length && start < b.length && a[start] === b[start]) start += 1;
  let aEnd = a.length;
  let bEnd = b.length;
  while (aEnd > start && bEnd > start && a[aEnd - 1] === b[bEnd - 1]) {
    aEnd -= 1;
    bEnd -= 1;
  }
  const starts = [0];
  for (const line of a) starts.push(starts.at(-1)! + line.length);

  const changes: TextChange[] = [];
  const replaceLines = (from: number, to: number, lines: readonly string[]) => {
    if (from < to || lines.length > 0) changes.push({ from: starts[from]!, to: starts[to]!, insert: lines.join("") });
  };
  const height = aEnd - start;
  const width = bEnd - start;
  if (height === 0 || width === 0 || height * width > MAX_LINE_PAIRS) {
    replaceLines(start, aEnd, b.slice(start, bEnd));
    return changes;
  }

  const common = commonLineCounts(a, b, start, height, width);
  const rowLength = width + 1;
  let pending: { readonly from: number; readonly lines: string[] } | null = null;
  let x = 0;
  let y = 0;
  while (x < height || y < width) {
    const isShared = x < height && y < width && a[start + x] === b[start + y];
    if (isShared) {
      if (pending) replaceLines(pending.from, start + x, pending.lines);
      pending = null;
      x += 1;
      y += 1;
      continue;
    }
    pending ??= { from: start + x, lines: [] };
    const cell = x * rowLength + y;
    if (y < width && (x === height || common[cell + 1]! >= common[cell + rowLength]!)) {
      pending.lines.push(b[start + y]!);
      y += 1;
    } else {
      x += 1;
    }
  }
  if (pending) replaceLines(pending.from, aEnd, pending.lines);
  return changes;
}

/** For every pair of places, how many lines the rests of both texts have in common, in order. */
function commonLineCounts(
  a: readonly string[],
  b: readonly string[],
  start: number,
  height: number,
  width: number,
): Uint32Array {
  // Numbers compare faster than lines, of which some begin with the same thousand characters.
  const numbers = new Map<string, number>();
  const numberOf = (line: string) => {
    const known = numbers.get(line);
    if (known !== undefined) return known;
    numbers.set(line, numbers.size);
    return numbers.size - 1;
  };
  const rows = Uint32Array.from({ length: height }, (_, index) => numberOf(a[start + index]!));
  const columns = Uint32Array.from({ length: width }, (_, index) => numberOf(b[start + index]!));
  const rowLength = width + 1;
  const table = new Uint32Array((height + 1) * rowLength);
  for (let x = height - 1; x >= 0; x -= 1) {
    const row = x * rowLength;
    for (let y = width - 1; y >= 0; y -= 1) {
      const cell = row + y;
      if (rows[x] === columns[y]) table[cell] = table[cell + rowLength + 1]! + 1;
      else table[cell] = Math.max(table[cell + rowLength]!, table[cell + 1]!);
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
