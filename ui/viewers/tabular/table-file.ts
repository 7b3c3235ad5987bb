/*
 * Reads CSV and XLSX grids in one worker that holds the file's bytes. The constructor sends them
 * with an "open" task, so later requests carry only a kind and options. Rows come back in parts,
 * are gathered by `read` and put into the result when the task is done. The owner has to call
 * `close`, which ends the worker.
 */
import type { CsvGridOptions, CsvGridResult } from "../../import/csv-grid";
import { ownMemory, TaskWorker } from "../../import/worker-task";
import type { XlsxGridOptions, XlsxGridResult } from "../../import/xlsx/read-grid";
import type { TableRequest, TableRows } from "./tabular-worker";

/** A table file that was read once and can be looked into in several ways. */
export interface TableFile {
  readonly size: number;
  readCsvGrid(options: CsvGridOptions, signal: AbortSignal): Promise<CsvGridResult>;
  readXlsxGrid(options: XlsxGridOptions): Promise<XlsxGridResult>;
  close(): void;
}

/** Gives the bytes to a worker, which keeps them for every reading. The caller has them no longer. */
export function openTableFile(bytes: Uint8Array): TableFile {
  return new WorkerTableFile(bytes);
}

class WorkerTableFile implements TableFile {
  readonly size: number;
  private readonly worker = new TaskWorker<TableRequest>(
    () => new Worker(new URL("./tabular-worker.ts", import.meta.url), { type: "module" }),
  );

  constructor(bytes: Uint8Array) {
    this.size = bytes.length;
    const own = ownMemory(bytes);
    // A transferred buffer is empty on this side, so `size` is taken before. The catch keeps a
    // failed opening from becoming an unhandled rejection.
    this.worker.run({ kind: "open", bytes: own }, { transfer: [own.buffer] }).catch(() => {});
  }

  async readCsvGrid(options: CsvGridOptions, signal: AbortSignal): Promise<CsvGridResult> {
    const { result, rows } = await this.read<CsvGridResult>({ kind: "csv", options }, signal);
    return { ...result, rows };
  }

  /**
   * The signal is taken out because it can't be cloned into a message.
   */
  async readXlsxGrid({ signal, ...options }: XlsxGridOptions): Promise<XlsxGridResult> {
    const { result, rows } = await this.read<XlsxGridResult>({ kind: "xlsx", options }, signal);
    return { ...result, sheet: { ...result.sheet, rows } };
  }

  close(): void {
    this.worker.end();
  }

  private async read<Result>(request: TableRequest, signal: AbortSignal | null | undefined) {
    const rows: (readonly string[])[] = [];
    const onPart = (part: TableRows) => void rows.push(...part);
    const result = await this.worker.run<Result, TableRows>(request, { signal, onPart });
    return { result, rows };
  }
}
