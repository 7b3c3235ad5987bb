/** Row and column count from 0. */
export interface CellPlace {
  readonly row: number;
  readonly column: number;
}

interface TableSize {
  readonly rows: number;
  readonly columns: number;
  /** How many rows are in sight at once. */
  readonly page: number;
}

/** The cell to which a key leads, as in any spreadsheet; null for a key that means something else. */
export function cellAfterKey(event: KeyboardEvent, { row, column }: CellPlace, size: TableSize): CellPlace | null {
  const isWhole = event.ctrlKey || event.metaKey;
  if (event.altKey || event.shiftKey || (isWhole && event.key.startsWith("Page"))) return null;
  const lastRow = size.rows - 1;
  const lastColumn = size.columns - 1;
  const targets: Readonly<Record<string, CellPlace>> = {
    ArrowUp: { row: isWhole ? 0 : row - 1, column },
    ArrowDown: { row: isWhole ? lastRow : row + 1, column },
    ArrowLeft: { row, column: isWhole ? 0 : column - 1 },
    ArrowRight: { row, column: isWhole ? lastColumn : column + 1 },
    PageUp: { row: row - size.page, column },
    PageDown: { row: row + size.page, column },
    Home: { row: isWhole ? 0 : row, column: 0 },
    End: { row: isWhole ? lastRow : row, column: lastColumn },
  };
  const target = targets[event.key];
  if (!target) return null;
  const within = (at: number, last: number) => Math.max(0, Math.min(at, last));
  return { row: within(target.row, lastRow), column: within(target.column, lastColumn) };
}
