import { TABULAR_EXPORT_LIMITS, type TabularExportSnapshot, validateExportTable } from "./tabular-export";
import { runTask } from "./worker-task";

/** The bytes of a workbook that holds the table, with its dates as dates and its colours as rules. */
export async function serializeXlsx(snapshot: TabularExportSnapshot): Promise<Uint8Array> {
  validateExportTable(snapshot);
  const bytes = await write(snapshot);
  if (bytes.length > TABULAR_EXPORT_LIMITS.maxXlsxBytes)
    throw new RangeError("The Excel workbook is larger than 32 MiB. Narrow the search or hide columns.");
  return bytes;
}

/** Large tables take seconds to write, which the window mustn't wait for. */
async function write(snapshot: TabularExportSnapshot): Promise<Uint8Array> {
  if (typeof Worker === "undefined") return (await import("./xlsx-workbook")).writeWorkbook(snapshot);
  const start = () => new Worker(new URL("./xlsx-export-worker.ts", import.meta.url), { type: "module" });
  return runTask(start, snapshot);
}
