/*
 * Turns one named sheet into a normalized table whose first row is the header row. All shared
 * texts and the styles are loaded before the scan, so each cell becomes text as soon as it is met.
 * The scan skips what lies above the header row, and the reading then fills missing rows, settles
 * one width and freezes the result. Broken structure and exceeded limits refuse the file, while a
 * value that can't be represented becomes a marker in its cell.
 */
import { isCellError, MISSING_VALUE, type NormalizedTable, normalizeHeaders } from "../normalized-table";
import { mergeOfficeLimits } from "../ooxml/budget";
import { normalizeOfficeError, OfficePackageError } from "../ooxml/errors";
import { type CellContext, cellText, type SheetCell } from "./cell-text";
import { XLSX_READER_LIMITS, type XlsxReaderLimits } from "./limits";
import { scanSheet } from "./sheet-scan";
import { readStats, type XlsxReadStats } from "./stats";
import {
  openWorkbook,
  readSharedStrings,
  readStyles,
  type SheetState,
  type Workbook,
  type WorkbookMode,
  type WorkbookSheet,
} from "./workbook";

export interface XlsxTableOptions {
  readonly fileName: string;
  /** The sheet's exact name. */
  readonly sheet: string;
  /** Counts from 1. */
  readonly headerRow: number;
  readonly signal?: AbortSignal | null | undefined;
  readonly limits?: Partial<XlsxReaderLimits> | undefined;
}

export interface XlsxTableResult {
  readonly table: NormalizedTable;
  readonly sheets: readonly { readonly name: string; readonly state: SheetState }[];
  readonly stats: XlsxReadStats;
}

/**
 * An import takes neither the extension nor the content type of macro workbooks; openWorkbook
 * refuses them before any sheet is read.
 */
const IMPORT: WorkbookMode = {
  extensions: /\.xlsx$/i,
  contentTypes: new Set(["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml"]),
};

/**
 * Reads a sheet as a table for an import. What doesn't touch the table refuses nothing, and a cell that can't be
 * represented exactly says so in its own place.
 */
export async function readXlsxTable(bytes: Uint8Array, options: XlsxTableOptions): Promise<XlsxTableResult> {
  const limits = mergeOfficeLimits(XLSX_READER_LIMITS, options.limits);
  let workbook: Workbook | null = null;
  try {
    workbook = await openWorkbook(bytes, options, IMPORT, limits);
    const { headerRow } = options;
    // Checked before the scan because TableReading uses the number as the base of its row
    // arithmetic; a fraction or a value below 1 would shift or lose rows.
    if (!Number.isSafeInteger(headerRow) || headerRow < 1 || headerRow > limits.maxHeaderRow)
      throw new OfficePackageError("header-row-limit");
    const sheet = workbook.sheets.find(({ name }) => name === options.sheet);
    if (!sheet) throw new OfficePackageError("sheet-not-found", { sheet: options.sheet });
    const texts: string[] = [];
    // push returns the new length, which is at least 1, so the answer is true each time and the
    // list is read to its end. The array position thus equals the shared index.
    await readSharedStrings(workbook, (text) => texts.push(text) > 0);
    const context = {
      date1904: workbook.date1904,
      styles: await readStyles(workbook),
      sharedString: (index: number) => texts[index],
    };
    const rows = await new TableReading(workbook, sheet, headerRow, context).read();
    // The header stays in rows as well, so data begins at index 1 of the table.
    const [header] = rows;
    if (!header) throw new OfficePackageError("missing-header-row", { entry: sheet.path, sheet: sheet.name });
    return Object.freeze({
      table: Object.freeze({
        version: 1,
        headers: normalizeHeaders(header),
        rows,
        source: Object.freeze({ kind: "xlsx", sheet: sheet.name }),
      }),
      sheets: Object.freeze(workbook.sheets.map(({ name, state }) => Object.freeze({ name, state }))),
      stats: readStats(workbook.package.archive, rows),
    });
  } catch (error) {
    throw normalizeOfficeError(error, options.signal);
  } finally {
    await workbook?.package.archive.close().catch(() => {});
  }
}

/**
 * Also serves as a mark: read compares rows with this very object to leave gaps unpadded, so a new
 * empty array wouldn't do in its place.
 */
const EMPTY_ROW: readonly string[] = Object.freeze([]);

class TableReading {
  private readonly rows: (readonly string[])[] = [];
  private row: string[] = [];
  /**
   * Length of the longest stored row, from which read works out the table's width.
   */
  private widest = 0;

  constructor(
    private readonly workbook: Workbook,
    private readonly sheet: WorkbookSheet,
    private readonly headerRow: number,
    private readonly context: CellContext,
  ) {}

  async read(): Promise<readonly (readonly string[])[]> {
    const { limits } = this.workbook;
    await scanSheet(this.workbook, this.sheet, {
      dimension: () => {},
      wantsRow: (row) => row >= this.headerRow,
      // The column limit is an error here, not a cut. It applies to cells from the header row on,
      // even to those that hold just a format.
      wantsColumn: (column, reference) => column <= limits.maxColumns || this.fail("column-limit", reference),
      skippedValue: () => {},
      cell: (cell) => this.takeCell(cell),
      endRow: (row) => this.endRow(row),
      other: () => {},
    });
    const { rows, widest } = this;
    const named = rows[0]?.length ?? 0;
    // The named columns must fit in full for all rows, gaps included, or the table is refused.
    // Columns beyond them are optional and are cut by the width below.
    if (named * rows.length > limits.maxOutputCells) this.fail("cell-limit");
    // A single note far beside a long table makes no columns of all that lies between.
    const width = Math.max(named, Math.min(widest, Math.floor(limits.maxOutputCells / Math.max(1, rows.length))));
    // Rows are brought to the same width here, so longer ones lose the cells beyond it. With 3
    // headers, 1000 rows, a widest row of 50 and 10000 cells allowed, the width is max(3, min(50,
    // 10)) = 10.
    return Object.freeze(rows.map((row) => (row === EMPTY_ROW ? row : widened(row, width))));
  }

  private takeCell(cell: SheetCell): void {
    const text = this.textOf(cell);
    const { value, formula, inline } = cell;
    const read = (value?.length ?? 0) + (formula?.length ?? 0) + inline.length;
    // Both what was read and what came of it are charged, and before the empty cells are dropped,
    // so long formulas without a result count too.
    this.workbook.package.archive.budget.text(read + text.length);
    // Cells that have nothing but a format widen no row.
    if (text === "") return;
    // The empty texts that fill gaps are falsy, so a cell may still take such a place; a second
    // text in one cell may not.
    if (this.row[cell.column - 1]) this.fail("malformed-xml", cell.reference);
    // Filling up to the cell keeps the row free of holes, which makes its length the position of
    // its last text.
    while (this.row.length < cell.column - 1) this.row.push("");
    this.row[cell.column - 1] = text;
  }

  private textOf(cell: SheetCell): string {
    // A known error value is the cell's content and is kept as written, so it bypasses the
    // conversion to text.
    if (cell.type === "e" && isCellError(cell.value ?? "")) return cell.value ?? "";
    try {
      return cellText(cell, this.context, true);
    } catch (error) {
      // Only this kind of error is turned into the marker. Others go on to the caller, where they
      // end the import.
      if (error instanceof OfficePackageError) return MISSING_VALUE;
      throw error;
    }
  }

  private endRow(row: number): void {
    const cells = this.row;
    // A row without texts adds nothing yet. If a filled row follows, the gap is made up then; at
    // the sheet's end it leaves no trace.
    if (cells.length === 0) return;
    this.row = [];
    if (row > this.headerRow && this.rows.length === 0) this.fail("missing-header-row");
    // headerRow + rows.length is the number of the next row due. With the header in row 3, two
    // rows stored and row 6 ending, the loop starts at 5 and adds one empty row.
    for (let missing = this.headerRow + this.rows.length; missing < row; missing++) this.rows.push(EMPTY_ROW);
    this.widest = Math.max(this.widest, cells.length);
    this.rows.push(cells);
  }

  private fail(code: string, cell?: string): never {
    throw new OfficePackageError(code, { entry: this.sheet.path, sheet: this.sheet.name, cell });
  }
}

const widened = (row: readonly string[], width: number): readonly string[] =>
  Object.freeze(Array.from({ length: width }, (_, index) => row[index] ?? ""));
