import { isErrorNamed } from "../../../shared/fs/errors";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import type { ImportSource } from "../../../ui/import/routines/routine";
import { usableColumns } from "../../../ui/import/tables/columns";
import type { CellConversion } from "../../../ui/import/tables/convert-cell";
import { type ReadProgress, readFileWithinLimit, SourceFileError } from "../../../ui/import/tables/read-file";
import { IMPORT_SOURCE_BYTE_LIMITS } from "../../../ui/import/tables/read-source";
import { readTable } from "../../../ui/import/tables/read-table";
import type { DetectedSource } from "../../../ui/import/tables/table-worker";
import type { DraftSource } from "./draft";
import { suggestConversions } from "./suggestions";

/** What a file tells whoever designs a routine for files like it. */
export interface SampleInspection {
  readonly fileName: string;
  readonly headers: readonly string[];
  readonly suggestedConversions: Readonly<Record<string, CellConversion>>;
  readonly sheets: readonly { readonly name: string }[];
  /** The worksheet that was read; null for a CSV file. */
  readonly sheet: string | null;
  readonly rowCount: number;
  readonly table: NormalizedTable;
  /** How the file is read, where it was asked for. */
  readonly detected: DetectedSource;
}

export interface InspectionOptions {
  /** Finds out how the file is to be read. Otherwise it is read as the settings say. */
  readonly detects: boolean;
  readonly signal: AbortSignal;
  onProgress?(progress: ReadProgress): void;
}

export async function inspectImportSample(
  file: File | null,
  settings: DraftSource,
  { detects, signal, onProgress }: InspectionOptions,
): Promise<SampleInspection> {
  if (!file) throw new SourceFileError("source-missing");
  const { kind } = settings;
  const maxBytes = IMPORT_SOURCE_BYTE_LIMITS[kind];
  const bytes = await readFileWithinLimit(file, { maxBytes, signal, ...(onProgress && { onProgress }) });
  const source = { ...settings, headerRow: Number(settings.headerRow) || 1 } as ImportSource;
  const read = await readTable({ bytes, fileName: file.name, source, detects }, signal);
  const { table, sheets, detected } = read;
  return {
    fileName: file.name,
    headers: usableColumns(table),
    suggestedConversions: suggestConversions(table),
    sheets,
    sheet: table.source.sheet,
    rowCount: Math.max(0, table.rows.length - 1),
    table,
    detected,
  };
}

/** Why a sample can't be used. Empty when the person has called it off. */
export function describeSampleError(error: unknown): string {
  const code = codeOf(error);
  if (isErrorNamed(error, "AbortError") || code === "cancelled") return "";
  if (/size|limit/.test(code)) {
    return "This sample exceeds the safe import limits. Choose a smaller CSV or workbook.";
  }
  if (/sheet|workbook|xlsx|archive/.test(code)) {
    return "The workbook could not be inspected safely. Check that it is an unencrypted .xlsx file and try again.";
  }
  if (code.includes("header")) {
    return "No usable headers were found on that row. Check the header row and worksheet.";
  }
  return "The sample could not be inspected. Check its file type, encoding, delimiter, and header row.";
}

/** What exactly is in the way, as far as the reader can tell. */
export function describeSourceProblem(error: unknown): string {
  const { record, column, cell, sheet, field } = (error ?? {}) as Readonly<Record<string, unknown>>;
  const code = codeOf(error);
  const place = typeof record === "number" ? `row ${record}, column ${column}` : "";
  switch (code) {
    case "source-missing":
      return "The file is gone, or was changed since it was chosen. Choose it again.";
    case "malformed-bytes":
    case "encoding-mismatch":
    case "unsupported-encoding":
      return "The file isn't written in UTF-8. In your spreadsheet program, save it as “CSV UTF-8”.";
    case "unterminated-quote":
      return `A quotation mark is opened in ${place} and never closed.`;
    case "unexpected-quote":
    case "characters-after-quote":
      return `There is a stray quotation mark in ${place}.`;
    case "missing-header-row":
      return "That row is empty, or the file ends before it.";
    case "missing-header-column":
      return `There is no column “${field}”.`;
    case "duplicate-header":
      return `The column “${field}” is there twice.`;
    case "encrypted-package":
      return "The workbook has a password. Save a copy without one.";
    case "not-a-zip":
      return "The file isn't a .xlsx workbook. In your spreadsheet program, save it as one.";
    case "macro-workbook":
      return "The workbook holds macros. In your spreadsheet program, save it as .xlsx.";
    case "row-limit":
    case "record-limit":
      return "It has too many rows.";
    case "column-limit":
      return "It has too many columns.";
    case "field-size-limit":
      return `The text in ${place} is too long.`;
    case "preview-operation-limit":
      return "It would change too many notes at once. Divide the table into several.";
    default:
      return typeof cell === "string" ? `The trouble is in ${sheet ?? "the sheet"}, ${cell}.` : "";
  }
}

export function codeOf(error: unknown): string {
  const code = (error as { readonly code?: unknown } | null)?.code;
  return typeof code === "string" ? code : "";
}
