import { type CsvGridOptions, type CsvGridResult, readCsvGrid } from "../../import/csv-grid";
import { answerTasks } from "../../import/worker-task";
import { readXlsxGrid, type XlsxGridOptions, type XlsxGridResult } from "../../import/xlsx/read-grid";

export type TableRequest =
  /** Comes first, and once. */
  | { readonly kind: "open"; readonly bytes: Uint8Array }
  | { readonly kind: "csv"; readonly options: CsvGridOptions }
  | { readonly kind: "xlsx"; readonly options: Omit<XlsxGridOptions, "signal"> };

export type TableRows = readonly (readonly string[])[];

/** The window takes a hundred thousand texts at once only with a jolt, so rows travel in batches of about as many cells. */
const CELLS_AT_ONCE = 10_000;

let bytes = new Uint8Array();

answerTasks<TableRequest, CsvGridResult | XlsxGridResult | null, TableRows>(async (request, { emit, signal }) => {
  if (request.kind === "open") {
    bytes = request.bytes as Uint8Array<ArrayBuffer>;
    return null;
  }
  if (request.kind === "csv") {
    const result = readCsvGrid(bytes, request.options);
    sendRows(result.rows, emit);
    return { ...result, rows: [] };
  }
  const result = await readXlsxGrid(bytes, { ...request.options, signal });
  sendRows(result.sheet.rows, emit);
  return { ...result, sheet: { ...result.sheet, rows: [] } };
});

function sendRows(rows: TableRows, emit: (rows: TableRows) => void): void {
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
