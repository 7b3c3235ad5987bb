/*
 * Turns the bytes of a CSV file or a workbook into a normalized table with a fingerprint of those
 * bytes. The context supplies the reading, the hashing and the abort signal, so nothing here
 * depends on where a file lies. Both formats fetch their bytes through one helper, which passes
 * the limit on and checks the signal before and after. The fingerprint is taken last, once the
 * table has been read without an error.
 */
import { hashOf } from "../../../shared/json/digest";
import { decodeCsvBytes, MAX_RAW_CSV_BYTES, parseCsv } from "../csv";
import { type NormalizedTable, normalizeHeaders } from "../normalized-table";
import { OfficePackageError } from "../ooxml/errors";
import type { CsvImportSource, ImportSource, XlsxImportSource } from "../routines/routine";
import { withoutFormulaGuard } from "../tabular-csv-export";
import { XLSX_READER_LIMITS, type XlsxReaderLimits } from "../xlsx/limits";
import { readXlsxTable, type XlsxTableResult } from "../xlsx/read-table";
import { TableError } from "./prepare-table";

/** Tells the same file from another one. */
export interface SourceFingerprint {
  readonly algorithm: string;
  readonly value: string;
}

export interface ImportSourceContext {
  /** Fails rather than give more than `maxBytes`. */
  read(
    source: ImportSource,
    options: { readonly maxBytes: number; readonly signal?: AbortSignal },
  ): Promise<Uint8Array>;
  /**
   * Gets the raw bytes, before any decoding, and may answer at once or later.
   */
  fingerprint(bytes: Uint8Array): SourceFingerprint | Promise<SourceFingerprint>;
  readonly signal?: AbortSignal;
  /** Of a file that isn't the vault's. */
  readonly fileName?: string;
  readonly xlsxLimits?: Partial<XlsxReaderLimits>;
}

/**
 * Sheets and stats come with workbooks only.
 */
export interface ImportSourceResult extends Partial<Pick<XlsxTableResult, "sheets" | "stats">> {
  readonly table: NormalizedTable;
  readonly fingerprint: SourceFingerprint;
}

export const IMPORT_SOURCE_BYTE_LIMITS = Object.freeze({
  csv: MAX_RAW_CSV_BYTES,
  xlsx: XLSX_READER_LIMITS.maxRawBytes,
});

export async function sourceFingerprint(bytes: Uint8Array): Promise<SourceFingerprint> {
  return { algorithm: "sha256", value: await hashOf(bytes) };
}

/** Reads the table of a routine. What can't be read exactly as it stands is an error. */
export function readImportSource(source: ImportSource, context: ImportSourceContext): Promise<ImportSourceResult> {
  // Both readers are async, so their failures arrive as rejections and not as throws from this
  // call.
  return source.kind === "csv" ? readCsvSource(source, context) : readXlsxSource(source, context);
}

export async function readCsvSource(
  source: CsvImportSource,
  context: ImportSourceContext,
): Promise<ImportSourceResult> {
  const bytes = await readBytes(source, context, MAX_RAW_CSV_BYTES);
  const records = parseCsv(decodeCsvBytes(bytes, source.encoding), { delimiter: source.delimiter });
  const { headerRow } = source;
  // Rows count from 1. Without any record even row 1 is out of range, so the slice below has at
  // least one row.
  if (!Number.isSafeInteger(headerRow) || headerRow < 1 || headerRow > records.length) {
    throw new TableError("missing-header-row");
  }
  // With headerRow 3 the first two records are dropped and the third becomes rows[0]. The header
  // stays among the rows, beside its normalized form in headers.
  const rows = records.slice(headerRow - 1).map((record) => record.map(withoutFormulaGuard));
  return {
    table: { version: 1, headers: normalizeHeaders(rows[0] ?? []), rows, source: { kind: "csv", sheet: null } },
    fingerprint: { ...(await context.fingerprint(bytes)) },
  };
}

export async function readXlsxSource(
  source: XlsxImportSource,
  context: ImportSourceContext,
): Promise<ImportSourceResult> {
  const { signal, xlsxLimits: limits } = context;
  const fileName = context.fileName ?? source.assetPath ?? "";
  // Tested before anything is read. Without a file name or a path the name is empty and fails
  // here.
  if (!/\.xlsx$/i.test(fileName)) throw new OfficePackageError("unsupported-extension");
  // The context may replace some limits only, so the byte limit falls back to the reader's own.
  const bytes = await readBytes(source, context, limits?.maxRawBytes ?? XLSX_READER_LIMITS.maxRawBytes);
  const { sheet, headerRow } = source;
  const result = await readXlsxTable(bytes, { fileName, sheet, headerRow, signal, limits });
  // An abort during the parsing ends here, before the bytes are hashed.
  signal?.throwIfAborted();
  return { ...result, fingerprint: { ...(await context.fingerprint(bytes)) } };
}

async function readBytes(
  source: ImportSource,
  { read, signal }: ImportSourceContext,
  maxBytes: number,
): Promise<Uint8Array> {
  signal?.throwIfAborted();
  // Taken out of the context, read is called without it as "this", so an implementation can't rely
  // on that. The signal is left out rather than passed as undefined.
  const bytes = await read(source, { maxBytes, ...(signal && { signal }) });
  // The read may succeed although it was called off meanwhile.
  signal?.throwIfAborted();
  return bytes;
}
