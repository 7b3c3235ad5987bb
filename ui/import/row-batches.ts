/** The window takes a hundred thousand texts at once only with a jolt, so rows travel in batches of about as many cells. */
const CELLS_AT_ONCE = 10_000;

type Rows = readonly (readonly string[])[];

/** Hands the rows of a table over, batch by batch. */
export function sendRows(rows: Rows, emit: (rows: Rows) => void): void {
  let from = 0;
  let cells = 0;
  rows.forEach((row, index) => {
    cells += row.length;
    if (cells < CELLS_AT_ONCE && index < rows.length - 1) return;
    emit(rows.slice(from, index + 1));
    from = index + 1;
    cells = 0;
  });
}
