import { columnLetters } from "./cell-reference";

/** A table as imports take it, wherever it comes from. The first row holds the headers. */
export interface NormalizedTable {
  readonly version: 1;
  readonly headers: readonly string[];
  readonly rows: readonly (readonly string[])[];
  readonly source: { readonly kind: "csv" | "xlsx"; readonly sheet: string | null };
}

/** The names of the columns. One without a name is called by its letter, as "Column C". */
export const normalizeHeaders = (row: readonly string[]): readonly string[] =>
  Object.freeze(row.map((header, index) => header.normalize("NFC").trim() || `Column ${columnLetters(index)}`));

const CELL_ERROR =
  /^#(?:N\/A|REF!|VALUE!|DIV\/0!|NAME\?|NUM!|NULL!|SPILL!|CALC!|FIELD!|CONNECT!|BLOCKED!|UNKNOWN!|GETTING_DATA)$/;

/** What stands for a value that a workbook doesn't hold, or holds in a form that can't be read. */
export const MISSING_VALUE = "#N/A";

/**
 * Whether a cell says that it has no value. Spreadsheet programs write such words into CSV files, too. They cost a row
 * that needs the cell, and no other.
 */
export const isCellError = (text: string): boolean => text.startsWith("#") && CELL_ERROR.test(text.trim());
