/*
 * Turns the bytes of a file into a table inside a worker. Where the request asks for it, the
 * file's layout is found out first and laid over the source that was sent. The source is then
 * read, its rows go out through emit, and the rest of the table follows as the result, together
 * with the detected settings.
 */
import type { CsvRecord } from "../csv";
import type { NormalizedTable } from "../normalized-table";
import type { ImportSource } from "../routines/routine";
import { sendRows } from "../row-batches";
import { answerTasks } from "../worker-task";
import { readXlsxGrid } from "../xlsx/read-grid";
import { type DetectedCsv, detectCsvTable, findHeaderRow } from "./detect-table";
import { readImportSource, type SourceFingerprint, sourceFingerprint } from "./read-source";

export interface TableRequest {
  readonly bytes: Uint8Array;
  readonly fileName: string;
  readonly source: ImportSource;
  /** Finds out how the file is to be read, in place of what the source says. */
  readonly detects: boolean;
}

export type DetectedSource = Partial<DetectedCsv> & { readonly sheet?: string };

/** All but the rows, which come before. */
export interface TableAnswer {
  readonly table: Omit<NormalizedTable, "rows">;
  readonly fingerprint: SourceFingerprint;
  readonly sheets: readonly { readonly name: string }[];
  readonly detected: DetectedSource;
}

answerTasks<TableRequest, TableAnswer, readonly CsvRecord[]>(async (request, { emit, signal }) => {
  const { bytes, fileName } = request;
  const detected = request.detects ? await detect(request, signal) : {};
  // Detected settings are spread last and so win over those that were sent. Without detection the
  // empty object changes nothing.
  const source = { ...request.source, ...detected } as ImportSource;
  const context = { read: async () => bytes, fingerprint: sourceFingerprint, fileName, signal };
  const { table, fingerprint, sheets = [] } = await readImportSource(source, context);
  const { rows, ...rest } = table;
  // Rows must go out before the return: once the result arrives, TaskWorker forgets the task and
  // drops parts that come later.
  sendRows(rows, emit);
  return { table: rest, fingerprint, sheets: sheets.map(({ name }) => ({ name })), detected };
});

async function detect({ bytes, fileName, source }: TableRequest, signal: AbortSignal): Promise<DetectedSource> {
  if (source.kind === "csv") return detectCsvTable(bytes);
  // A first read that fails for whatever reason is tried again without a sheet name. The name of
  // the sheet that was read goes back, not the one asked for. If the second read fails as well,
  // its error is the answer.
  const read = (sheet?: string) => readXlsxGrid(bytes, { fileName, sheet, signal });
  // A new draft asks for "Sheet1", which the file may call by another name.
  const { sheet } = await read(source.sheet).catch(() => read());
  return { sheet: sheet.name, headerRow: findHeaderRow(sheet.rows) };
}
