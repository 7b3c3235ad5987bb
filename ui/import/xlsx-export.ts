import { TABULAR_EXPORT_LIMITS, type TabularExportSnapshot, validateExportTable } from "./tabular-export";
import type { XlsxExportReply } from "./xlsx-export-worker";

export { predicateFormula } from "./predicate-formula";

/** The bytes of a workbook that holds the table, with its dates as dates and its colours as rules. */
export async function serializeXlsx(snapshot: TabularExportSnapshot): Promise<Uint8Array> {
  validateExportTable(snapshot);
  const bytes = typeof Worker === "undefined" ? await writeHere(snapshot) : await writeBeside(snapshot);
  if (bytes.length > TABULAR_EXPORT_LIMITS.maxXlsxBytes)
    throw new RangeError("The Excel workbook is larger than 32 MiB. Narrow the search or hide columns.");
  return bytes;
}

async function writeHere(snapshot: TabularExportSnapshot): Promise<Uint8Array> {
  const { writeWorkbook } = await import("./xlsx-workbook");
  return writeWorkbook(snapshot);
}

/** Large tables take seconds to write, which the window mustn't wait for. */
async function writeBeside(snapshot: TabularExportSnapshot): Promise<Uint8Array> {
  const worker = new Worker(new URL("./xlsx-export-worker.ts", import.meta.url), { type: "module" });
  try {
    return await new Promise<Uint8Array>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<XlsxExportReply>) =>
        "bytes" in data ? resolve(data.bytes) : reject(new Error(data.error));
      worker.onerror = () => reject(new Error("The Excel workbook could not be written."));
      worker.postMessage(snapshot);
    });
  } finally {
    worker.terminate();
  }
}
