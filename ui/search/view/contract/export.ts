import type { ConditionalFormatting } from "../../../note/properties/definition";

export type ExportValueType = "number" | "boolean" | "date" | "text";
export type ExportCell = string | number | boolean | null;

export interface ExportColumn {
  readonly key: string;
  readonly label: string;
  readonly valueType: ExportValueType;
  /** In pixels. */
  readonly width?: number;
  readonly listOptions?: readonly { readonly value: string; readonly color?: string; readonly bg?: string }[];
  readonly conditionalRules?: ConditionalFormatting["rules"];
}

/** A whole result as a table, ready to be written into a file. Frozen. */
export interface TabularExportSnapshot {
  readonly name: string;
  readonly columns: readonly ExportColumn[];
  /** Each as long as `columns`. With totals, they are the last one. */
  readonly rows: readonly (readonly ExportCell[])[];
}

/** What an export may hold. It is checked before any file is made. */
export const TABULAR_EXPORT_LIMITS = Object.freeze({
  maxRows: 100_000,
  maxColumns: 256,
  maxCells: 2_000_000,
  /** As many as a cell of a spreadsheet takes. */
  maxCellCodeUnits: 32_767,
  maxTextCodeUnits: 64 * 1024 * 1024,
  maxCsvBytes: 128 * 1024 * 1024,
  maxXlsxBytes: 32 * 1024 * 1024,
});
