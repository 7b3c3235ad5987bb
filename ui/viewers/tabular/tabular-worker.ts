/*
 * Keeps the bytes of one table file and answers requests to read them as CSV or as a workbook
 * sheet. An `open` request stores the bytes that later reads share, so it has to come before them.
 * Rows go out through `emit`, and the answer carries the rest of the result.
 */
import { type CsvGridOptions, type CsvGridResult, readCsvGrid } from "../../import/csv-grid";
import { sendRows } from "../../import/row-batches";
import { answerTasks } from "../../import/worker-task";
import { readXlsxGrid, type XlsxGridOptions, type XlsxGridResult } from "../../import/xlsx/read-grid";

export type TableRequest =
  /** Comes first, and once. */
  | { readonly kind: "open"; readonly bytes: Uint8Array }
  | { readonly kind: "csv"; readonly options: CsvGridOptions }
  | { readonly kind: "xlsx"; readonly options: Omit<XlsxGridOptions, "signal"> };

export type TableRows = readonly (readonly string[])[];

let bytes = new Uint8Array();

answerTasks<TableRequest, CsvGridResult | XlsxGridResult | null, TableRows>(async (request, { emit, signal }) => {
  if (request.kind === "open") {
    bytes = request.bytes as Uint8Array<ArrayBuffer>;
    return null;
  }
  if (request.kind === "csv") {
    const result = readCsvGrid(bytes, request.options);
    sendRows(result.rows, emit);
    // The rows have already gone out through `emit`; the empty list keeps them from being sent
    // twice.
    return { ...result, rows: [] };
  }
  const result = await readXlsxGrid(bytes, { ...request.options, signal });
  sendRows(result.sheet.rows, emit);
  return { ...result, sheet: { ...result.sheet, rows: [] } };
});
