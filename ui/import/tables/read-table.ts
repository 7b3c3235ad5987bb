/*
 * Runs the reading of a table in a worker, gathers the rows that arrive in parts and joins them
 * with the final answer into one table.
 */
import type { CsvRecord } from "../csv";
import type { NormalizedTable } from "../normalized-table";
import { ownMemory, runTask } from "../worker-task";
import type { TableAnswer, TableRequest } from "./table-worker";

export interface ReadTable extends Omit<TableAnswer, "table"> {
  readonly table: NormalizedTable;
}

/** Reads a table beside the window. The bytes go over to who reads them. */
export async function readTable(request: TableRequest, signal: AbortSignal): Promise<ReadTable> {
  const rows: CsvRecord[] = [];
  // The transfer below detaches this whole buffer, so these bytes can't be used here afterwards.
  const bytes = ownMemory(request.bytes);
  const start = () => new Worker(new URL("./table-worker.ts", import.meta.url), { type: "module" });
  const { table, ...answer } = await runTask<TableRequest, TableAnswer, readonly CsvRecord[]>(
    start,
    { ...request, bytes },
    { signal, transfer: [bytes.buffer], onPart: (part) => void rows.push(...part) },
  );
  // The gathered rows take the place of any in the answer.
  return { ...answer, table: { ...table, rows } };
}
