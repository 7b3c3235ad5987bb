import { type CsvGridOptions, type CsvGridResult, readCsvGrid } from "../../import/csv-grid";
import { answerTask } from "../../import/worker-task";
import { readXlsxGrid, type XlsxGridOptions, type XlsxGridResult } from "../../import/xlsx/read-grid";

export type TableRequest =
  | { readonly kind: "csv"; readonly bytes: Uint8Array; readonly options: CsvGridOptions }
  | { readonly kind: "xlsx"; readonly bytes: Uint8Array; readonly options: Omit<XlsxGridOptions, "signal"> };

export type TableRows = readonly (readonly string[])[];

/** The window takes a hundred thousand texts at once only with a jolt, so rows travel in batches of about as many cells. */
const CELLS_AT_ONCE = 20_000;

answerTask<TableRequest, CsvGridResult | XlsxGridResult, TableRows>(async (request, emit) => {
  const sendRows = (rows: TableRows) => {
    let from = 0;
    let cells = 0;
    rows.forEach((row, index) => {
      cells += row.length;
      if (cells < CELLS_AT_ONCE && index < rows.length - 1) return;
      emit(rows.slice(from, index + 1));
      from = index + 1;
      cells = 0;
    });
  };
  if (request.kind === "csv") {
    const result = readCsvGrid(request.bytes, request.options);
    sendRows(result.rows);
    return { ...result, rows: [] };
  }
  const result = await readXlsxGrid(request.bytes, request.options);
  sendRows(result.sheet.rows);
  return { ...result, sheet: { ...result.sheet, rows: [] } };
});
