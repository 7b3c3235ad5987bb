/*
 * Reads CSV and XLSX grids with a task of its own for each call, which gets the bytes along with
 * the options. `read` gathers the rows that arrive in parts, and the two methods put them back
 * where the result type has them: at the top for CSV, inside `sheet` for XLSX.
 */
import type { CsvGridOptions, CsvGridResult } from "../../import/csv-grid";
import { runTask } from "../../import/worker-task";
import type { XlsxGridOptions, XlsxGridResult } from "../../import/xlsx/read-grid";
import type { TableRequest, TableRows } from "./tabular-worker";

/** What reads tables for the view. */
export interface TableReaders {
  readCsvGrid(bytes: Uint8Array, options: CsvGridOptions, signal: AbortSignal): Promise<CsvGridResult>;
  readXlsxGrid(bytes: Uint8Array, options: XlsxGridOptions): Promise<XlsxGridResult>;
}

/** Reads beside the window's own thread. Ending a reading ends its worker, wherever it is. */
export const workerReaders: TableReaders = {
  async readCsvGrid(bytes, options, signal) {
    const { result, rows } = await read<CsvGridResult>({ kind: "csv", bytes, options }, signal);
    return { ...result, rows };
  },
  // The signal can't be cloned into a message, so it goes to `read` apart from the options.
  async readXlsxGrid(bytes, { signal, ...options }) {
    const { result, rows } = await read<XlsxGridResult>({ kind: "xlsx", bytes, options }, signal);
    return { ...result, sheet: { ...result.sheet, rows } };
  },
};

async function read<Result>(request: TableRequest, signal: AbortSignal | null | undefined) {
  const rows: (readonly string[])[] = [];
  const result = await runTask<TableRequest, Result, TableRows>(
    () => new Worker(new URL("./tabular-worker.ts", import.meta.url), { type: "module" }),
    request,
    { signal, onPart: (part) => rows.push(...part) },
  );
  return { result, rows };
}
