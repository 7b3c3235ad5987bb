import { isErrorNamed } from "../../../shared/fs/errors";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import type { ImportSource } from "../../../ui/import/routines/routine";
import { usableColumns } from "../../../ui/import/tables/columns";
import type { CellConversion } from "../../../ui/import/tables/convert-cell";
import { type ReadProgress, readFileWithinLimit, SourceFileError } from "../../../ui/import/tables/read-file";
import { IMPORT_SOURCE_BYTE_LIMITS } from "../../../ui/import/tables/read-source";
import { readTable } from "../../../ui/import/tables/read-table";
import { codeOf } from "../../../ui/import/tables/source-problem";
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
    return "The workbook can't be read. Is it an .xlsx file without a password?";
  }
  if (code.includes("header")) {
    return "No usable headers were found on that row. Check the header row and worksheet.";
  }
  return "The file can't be read as a table.";
}
