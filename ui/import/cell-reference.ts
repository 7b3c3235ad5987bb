/** "A" for 0, "AA" for 26. */
export function columnLetters(index: number): string {
  let letters = "";
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26))
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  return letters;
}

export interface CellReference {
  /** Both count from 1. */
  readonly row: number;
  readonly column: number;
}

/** Reads "C3"; null for what is no reference to one cell. */
export function parseCellReference(reference: string): CellReference | null {
  let at = 0;
  let column = 0;
  for (; at < reference.length && at < 4; at++) {
    const letter = reference.charCodeAt(at) - 64;
    if (letter < 1 || letter > 26) break;
    column = column * 26 + letter;
  }
  let row = 0;
  const digits = at;
  for (; at < reference.length; at++) {
    const digit = reference.charCodeAt(at) - 48;
    if (digit < 0 || digit > 9) return null;
    row = row * 10 + digit;
  }
  return column > 0 && at > digits && row > 0 && Number.isSafeInteger(row) ? { row, column } : null;
}

/** Reads "A1:C3", or a single cell as a range of its own. */
export function parseCellRange(range: string): { start: CellReference; end: CellReference } | null {
  const [first = "", last = first, ...more] = range.split(":");
  const [start, end] = [parseCellReference(first), parseCellReference(last)];
  return start && end && more.length === 0 ? { start, end } : null;
}
