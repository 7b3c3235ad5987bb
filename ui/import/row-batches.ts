/** The window takes a hundred thousand texts at once, or a megabyte of them, only with a jolt. */
const CELLS_AT_ONCE = 10_000;
const CHARACTERS_AT_ONCE = 200_000;

type Rows = readonly (readonly string[])[];

/** Hands the rows of a table over, batch by batch. */
export function sendRows(rows: Rows, emit: (rows: Rows) => void): void {
  let from = 0;
  let cells = 0;
  let characters = 0;
  rows.forEach((row, index) => {
    cells += row.length;
    for (const cell of row) characters += cell.length;
    if (cells < CELLS_AT_ONCE && characters < CHARACTERS_AT_ONCE && index < rows.length - 1) return;
    emit(rows.slice(from, index + 1));
    from = index + 1;
    cells = 0;
    characters = 0;
  });
}
