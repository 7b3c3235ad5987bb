import {
  TABULAR_EXPORT_LIMITS,
  type TabularCell,
  type TabularExportSnapshot,
  validateExportTable,
} from "./tabular-export";

const BYTE_ORDER_MARK = "\ufeff";
const MEBIBYTE = 1024 * 1024;

/** The window stays free while many rows are put into words. */
const ROWS_AT_ONCE = 1000;

/** The table as a CSV text that spreadsheet programs open without asking, and without running what cells hold. */
export async function serializeCsv(snapshot: TabularExportSnapshot): Promise<string> {
  validateExportTable(snapshot);
  let text = BYTE_ORDER_MARK + csvLine(snapshot.columns.map(({ label }) => label));
  for (const [index, row] of snapshot.rows.entries()) {
    text += csvLine(row);
    if (index % ROWS_AT_ONCE === ROWS_AT_ONCE - 1) await new Promise((resolve) => setTimeout(resolve));
  }
  const { maxCsvBytes } = TABULAR_EXPORT_LIMITS;
  // No character takes more than three bytes, so most texts need no counting.
  if (text.length * 3 > maxCsvBytes && new TextEncoder().encode(text).length > maxCsvBytes) {
    throw new RangeError(
      `The CSV is larger than ${Math.floor(maxCsvBytes / MEBIBYTE)} MiB. Narrow the search or hide columns.`,
    );
  }
  return text;
}

const csvLine = (cells: readonly TabularCell[]) => `${cells.map(csvCell).join(",")}\r\n`;

/** A text that begins like a formula would be run as one. A number below zero is none. */
const FORMULA = /^\s*[=+\-@]/;
const NEGATIVE_NUMBER = /^-\d[\d.,]*%?$/;

/** The text of a cell without the apostrophe that exports put before it, as in '+49 30 123. */
export function withoutFormulaGuard(text: string): string {
  return text.startsWith("'") && FORMULA.test(text.slice(1)) ? text.slice(1) : text;
}

function csvCell(value: TabularCell): string {
  if (value === null || value === undefined) return "";
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  const isGuarded = typeof value === "string" && FORMULA.test(value) && !NEGATIVE_NUMBER.test(value);
  const text = isGuarded ? `'${value}` : String(value);
  return /["\r\n,]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
