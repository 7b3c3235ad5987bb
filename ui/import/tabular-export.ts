import type { ConditionalRule } from "../note/properties/definition";

export type TabularValueType = "text" | "number" | "boolean" | "date";

/** A choice of a list, with its colours as "#rgb" or "#rrggbb". */
export interface TabularListOption {
  readonly value: string;
  readonly color?: string | undefined;
  readonly bg?: string | undefined;
}

export interface TabularExportColumn {
  readonly key: string;
  readonly label: string;
  readonly valueType: TabularValueType;
  /** In pixels. */
  readonly width?: number | undefined;
  readonly listOptions?: readonly TabularListOption[] | undefined;
  readonly conditionalRules?: readonly ConditionalRule[] | undefined;
}

/** Dates are texts that begin YYYY-MM-DD. */
export type TabularCell = string | number | boolean | null | undefined;

/** A table as it is written into a file: typed columns, and one value for each of them in every row. */
export interface TabularExportSnapshot {
  readonly name: string;
  readonly columns: readonly TabularExportColumn[];
  readonly rows: readonly (readonly TabularCell[])[];
}

/** What one file holds. Spreadsheet programs cut longer cells, and a CSV file has to fit into a text export. */
export const TABULAR_EXPORT_LIMITS = Object.freeze({
  maxRows: 50_000,
  maxColumns: 256,
  maxCells: 1_000_000,
  maxCellCodeUnits: 32_767,
  maxTextCodeUnits: 16_000_000,
  maxCsvBytes: 8 * 1024 * 1024,
  maxXlsxBytes: 32 * 1024 * 1024,
});

/** Throws an error with a sentence for the user when the table is none or too large for a file. */
export function validateExportTable(snapshot: TabularExportSnapshot): void {
  const limits = TABULAR_EXPORT_LIMITS;
  if (!Array.isArray(snapshot?.columns) || !Array.isArray(snapshot.rows))
    throw new TypeError("A tabular export snapshot is required.");
  const { columns, rows } = snapshot;
  if (rows.length > limits.maxRows)
    throw new RangeError(
      `This export has ${count(rows.length)} rows. Narrow the search to ${count(limits.maxRows)} rows or fewer.`,
    );
  if (columns.length > limits.maxColumns)
    throw new RangeError(
      `This export has ${count(columns.length)} columns. Show ${count(limits.maxColumns)} columns or fewer.`,
    );
  if (rows.length * columns.length > limits.maxCells)
    throw new RangeError(
      `This export has more than ${count(limits.maxCells)} cells. Narrow the search or hide columns.`,
    );
  let codeUnits = 0;
  const measure = (value: unknown) => {
    if (typeof value !== "string") return;
    if (value.length > limits.maxCellCodeUnits) throw new RangeError("An export cell exceeds the maximum text length.");
    codeUnits += value.length;
  };
  for (const column of columns) {
    measure(column.key);
    measure(column.label);
  }
  for (const row of rows) {
    if (!Array.isArray(row) || row.length !== columns.length)
      throw new TypeError("Every export row must match the visible column count.");
    row.forEach(measure);
  }
  if (codeUnits > limits.maxTextCodeUnits)
    throw new RangeError("The export contains too much text. Narrow the search or hide columns.");
}

const count = (value: number) => value.toLocaleString();
