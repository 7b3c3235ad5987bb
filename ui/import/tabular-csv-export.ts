import {
  TABULAR_EXPORT_LIMITS,
  type TabularCell,
  type TabularExportSnapshot,
  validateExportTable,
} from "./tabular-export";

export { TABULAR_EXPORT_LIMITS, validateExportTable } from "./tabular-export";

const BYTE_ORDER_MARK = "\ufeff";
const MEBIBYTE = 1024 * 1024;

/** The table as a CSV text that spreadsheet programs open without asking, and without running what cells hold. */
export function serializeCsv(snapshot: TabularExportSnapshot): string {
  validateExportTable(snapshot);
  const lines = [snapshot.columns.map(({ label }) => label), ...snapshot.rows].map((row) => row.map(csvCell).join(","));
  const text = `${BYTE_ORDER_MARK}${lines.join("\r\n")}\r\n`;
  const { maxCsvBytes } = TABULAR_EXPORT_LIMITS;
  if (new TextEncoder().encode(text).length > maxCsvBytes) {
    throw new RangeError(
      `The CSV is larger than ${Math.floor(maxCsvBytes / MEBIBYTE)} MiB. Narrow the search or hide columns.`,
    );
  }
  return text;
}

function csvCell(value: TabularCell): string {
  if (value === null || value === undefined) return "";
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  // A text that begins like a formula would be run as one.
  const text = typeof value === "string" && /^\s*[=+\-@]/.test(value) ? `'${value}` : String(value);
  return /["\r\n,]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
