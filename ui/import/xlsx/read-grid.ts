/*
 * Reads one sheet of a workbook as a bounded grid of texts for display. Opening the workbook gives
 * the sheet list and date setting, and the number formats are read next; the scan then fills rows
 * cell by cell, with shared texts held as index numbers. When the scan has ended, the shared texts
 * it met are fetched, put in place, and the rows trimmed and frozen. That order matters, because
 * the set of wanted indexes is complete only after the scan. Caps on rows, columns, cell length,
 * merges and listed sheets shorten the result and raise a flag, whereas the reader limits end in
 * an error.
 */
import { parseCellRange } from "../cell-reference";
import { mergeOfficeLimits } from "../ooxml/budget";
import { normalizeOfficeError, OfficePackageError, OfficeParseStop } from "../ooxml/errors";
import type { OfficePackageFeatures } from "../ooxml/features";
import { type CellContext, cellText, type SheetCell } from "./cell-text";
import { XLSX_GRID_LIMITS, XLSX_READER_LIMITS, type XlsxGridLimits, type XlsxReaderLimits } from "./limits";
import type { NumberFormat } from "./number-formats";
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

export interface XlsxMerge {
  /** Row and column count from 0. */
  readonly row: number;
  readonly column: number;
  readonly rowSpan: number;
  readonly columnSpan: number;
}

/** The beginning of a sheet as texts. The first row is the sheet's first, however many empty ones follow. */
export interface XlsxSheetGrid {
  readonly name: string;
  readonly state: SheetState;
  /**
   * Rows differ in length: each ends with its last cell that isn't empty, and an empty row is an
   * empty array. Pad to columnCount when drawing.
   */
  readonly rows: readonly (readonly string[])[];
  readonly columnCount: number;
  /**
   * Taken from the end of the range the sheet declares for itself, so it is a claim that may
   * differ from the rows found. Null when no usable range is given.
   */
  readonly declaredRows: number | null;
  readonly declaredColumns: number | null;
  readonly truncatedRows: boolean;
  readonly truncatedColumns: boolean;
  readonly truncatedCells: boolean;
  readonly truncatedMerges: boolean;
  readonly merges: readonly XlsxMerge[];
  /**
   * Counts formulas within the row and column caps, as cells outside them are not handed over by
   * the scan.
   */
  readonly formulaCells: number;
  readonly formulasWithoutCache: number;
}

export interface XlsxGridResult {
  /**
   * Cut to the cap on sheets, and it is the same list from which the sheet to read is chosen.
   */
  readonly sheets: readonly { readonly name: string; readonly state: SheetState }[];
  readonly sheetsTruncated: boolean;
  readonly sheet: XlsxSheetGrid;
  readonly features: Readonly<OfficePackageFeatures>;
  readonly stats: XlsxReadStats;
}

export interface XlsxGridOptions {
  readonly fileName: string;
  readonly signal?: AbortSignal | null | undefined;
  /** Without one, the first sheet that is visible. */
  readonly sheet?: string | undefined;
  readonly grid?: Partial<XlsxGridLimits> | undefined;
  readonly limits?: Partial<XlsxReaderLimits> | undefined;
}

const SHEET_MAIN = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml";
/**
 * Viewing takes macro workbooks too, unlike the import. The file name and the content type of the
 * main part are tested separately, and both must pass.
 */
const VIEW: WorkbookMode = {
  extensions: /\.xls[xm]$/i,
  contentTypes: new Set([SHEET_MAIN, "application/vnd.ms-excel.sheet.macroEnabled.main+xml"]),
};

/** Reads a sheet to look at it: saved values, cut where it is large, with word of everything that is not shown. */
export async function readXlsxGrid(bytes: Uint8Array, options: XlsxGridOptions): Promise<XlsxGridResult> {
  const caps = mergeOfficeLimits(XLSX_GRID_LIMITS, options.grid);
  let workbook: Workbook | null = null;
  try {
    workbook = await openWorkbook(bytes, options, VIEW, mergeOfficeLimits(XLSX_READER_LIMITS, options.limits));
    // The cut comes before the choice, so a sheet that stands behind the cap can't be asked for by
    // name either: it ends in sheet-not-found.
    const listed = workbook.sheets.slice(0, caps.maxSheets);
    // When no listed sheet is visible, the first one is taken in spite of being hidden.
    const chosen =
      options.sheet === undefined
        ? (listed.find(({ state }) => state === "visible") ?? listed[0])
        : listed.find(({ name }) => name === options.sheet);
    if (!chosen) throw new OfficePackageError("sheet-not-found", { sheet: options.sheet });
    // A style-limit error raised by reading the styles here refuses the file; it is tolerated only
    // where a single cell's value is turned into text.
    const reading = new GridReading(workbook, chosen, caps, await readStyles(workbook));
    const sheet = await reading.read();
    // The features are copied after the sheet is read, because the scan itself can still set
    // embeddedObjects.
    const { archive, features } = workbook.package;
    return Object.freeze({
      sheets: Object.freeze(listed.map(({ name, state }) => Object.freeze({ name, state }))),
      sheetsTruncated: workbook.sheets.length > listed.length,
      sheet,
      features: Object.freeze({ ...features }),
      stats: readStats(archive, sheet.rows),
    });
  } catch (error) {
    throw workbookError(normalizeOfficeError(error, options.signal));
  } finally {
    // If opening failed, workbook is still null here and openWorkbook has closed the archive
    // itself. An error from closing is swallowed so that it can't replace the result or the first
    // error.
    await workbook?.package.archive.close().catch(() => {});
  }
}

/** What is no package at all has names of its own here, since workbooks of an older kind are common. */
function workbookError(error: OfficePackageError): OfficePackageError {
  // Codes that aren't in this table give undefined, and their error is passed on unchanged. A
  // renamed one keeps the first error as its cause.
  const code = { "encrypted-package": "encrypted-workbook", "not-a-zip": "legacy-workbook" }[error.code];
  return code ? new OfficePackageError(code, error, { cause: error }) : error;
}

/** Where a cell can't be read, its value is shown as it is stored. */
const TOLERATED = new Set(["unsupported-cell-value", "invalid-date", "style-limit"]);

/**
 * One frozen array stands for all empty rows, so a wide gap between rows costs no array per row.
 */
const EMPTY_ROW: readonly string[] = Object.freeze([]);

/** A text that cells share stands as its number until the texts are read: mostly only the first ones are needed. */
type GridValue = string | number;

class GridReading {
  private readonly rows: (readonly (GridValue | undefined)[])[] = [];
  private row: (GridValue | undefined)[] = [];
  /**
   * Indexes of the shared texts that the cells met so far refer to. A set, since many cells may
   * share one text, and its size tells readTexts when it is finished.
   */
  private readonly wanted = new Set<number>();
  private readonly ranges: string[] = [];
  private declared: { readonly row: number; readonly column: number } | null = null;
  private readonly truncated = { rows: false, columns: false, cells: false, merges: false };
  private formulaCells = 0;
  private formulasWithoutCache = 0;
  private readonly context: CellContext;

  constructor(
    private readonly workbook: Workbook,
    private readonly sheet: WorkbookSheet,
    private readonly caps: XlsxGridLimits,
    styles: readonly NumberFormat[],
  ) {
    // Shared texts aren't known during the scan, so the lookup answers undefined. Cells with a
    // plain index don't get this far, because valueOf takes them out first.
    this.context = { date1904: workbook.date1904, styles, sharedString: () => undefined };
  }

  async read(): Promise<XlsxSheetGrid> {
    const { caps, truncated } = this;
    await scanSheet(this.workbook, this.sheet, {
      dimension: (range) => {
        this.declared = parseCellRange(range ?? "")?.end ?? null;
      },
      wantsRow: (row) => row <= caps.maxRows,
      wantsColumn: (column) => column <= caps.maxColumns,
      // A format without a value doesn't get here, so the flags speak of values that are really
      // left out. Row numbers rise, so after the first value past maxRows no later row can be
      // wanted, and the scan is stopped. A skipped column doesn't stop it, as the rows below may
      // still hold wanted cells.
      skippedValue: (because) => {
        truncated[because === "row" ? "rows" : "columns"] = true;
        if (because === "row") throw new OfficeParseStop();
      },
      cell: (cell) => this.takeCell(cell),
      endRow: (row) => this.endRow(row),
      other: (name, attributes) => {
        if (name === "mergeCell") {
          // The cap counts ranges as they are found, before mergeWithin drops those that lie
          // outside the grid.
          if (this.ranges.length < caps.maxMerges) this.ranges.push(attributes["ref"] ?? "");
          else truncated.merges = true;
        } else if (name === "oleObjects" || name === "controls") this.workbook.package.features.embeddedObjects = true;
      },
    });
    const texts = await this.readTexts();
    // Shared texts are cut to maxCellCodeUnits and charged to the budget in this step, so the
    // truncated flags must not be copied into the result before it.
    const read = this.rows.map((row) => this.finishRow(row, texts));
    const columnCount = read.reduce((widest, { length }) => Math.max(widest, length), 0);
    // Rows may hold nothing but formats.
    const rows = columnCount > 0 ? read : [];
    // Merges are clipped to the final rows and columnCount, not to the caps. With no rows left,
    // every range has a span below 1 and falls away.
    return Object.freeze({
      name: this.sheet.name,
      state: this.sheet.state,
      rows: Object.freeze(rows),
      columnCount,
      declaredRows: this.declared?.row ?? null,
      declaredColumns: this.declared?.column ?? null,
      truncatedRows: truncated.rows,
      truncatedColumns: truncated.columns,
      truncatedCells: truncated.cells,
      truncatedMerges: truncated.merges,
      merges: Object.freeze(this.ranges.flatMap((range) => mergeWithin(range, rows.length, columnCount) ?? [])),
      formulaCells: this.formulaCells,
      formulasWithoutCache: this.formulasWithoutCache,
    });
  }

  private takeCell(cell: SheetCell): void {
    if (cell.formula !== null) {
      this.formulaCells++;
      // An inline text is stored outside the value, so a null value there doesn't mean that the
      // formula's result is absent.
      if (cell.value === null && cell.type !== "inlineStr") this.formulasWithoutCache++;
    }
    const value = this.valueOf(cell);
    // Empty cells leave a hole in the row, and a second cell in the same place is then no error.
    if (value === "") return;
    // The test is against undefined because the index 0 is a proper value. Two cells with values
    // in one place leave no way to tell which one counts.
    if (this.row[cell.column - 1] !== undefined)
      throw new OfficePackageError("malformed-xml", { sheet: this.sheet.name, cell: cell.reference });
    this.row[cell.column - 1] = value;
  }

  private valueOf(cell: SheetCell): GridValue {
    // Up to nine digits keep the number an exact integer. Anything else of type s goes through
    // cellText, where it may fail and be shown as stored.
    if (cell.type === "s" && cell.value !== null && /^\d{1,9}$/.test(cell.value)) {
      const index = Number(cell.value);
      this.wanted.add(index);
      return index;
    }
    try {
      return this.shown(cellText(cell, this.context, false));
    } catch (error) {
      // Other errors, such as a spent budget, must end the reading and so are thrown again.
      if (!(error instanceof OfficePackageError) || !TOLERATED.has(error.code)) throw error;
      return this.shown(cell.value ?? "");
    }
  }

  private shown(text: string): string {
    const { maxCellCodeUnits } = this.caps;
    const isLong = text.length > maxCellCodeUnits;
    if (isLong) this.truncated.cells = true;
    const shown = isLong ? text.slice(0, maxCellCodeUnits) : text;
    // Only the part that is kept is charged, so one huge cell costs no more than maxCellCodeUnits
    // here.
    this.workbook.package.archive.budget.text(shown.length);
    return shown;
  }

  private endRow(row: number): void {
    // Until now rows.length is the number of the last row stored. With 2 rows stored and row 5
    // ending, 5 - 1 - 2 = 2 empty rows are put in for rows 3 and 4.
    const missing = row - 1 - this.rows.length;
    // Charged before the rows are added, so that a file with a far row number is refused before
    // the memory is used.
    this.workbook.package.archive.budget.allocation(missing);
    for (let index = 0; index < missing; index++) this.rows.push(EMPTY_ROW);
    this.rows.push(this.row);
    this.row = [];
  }

  private async readTexts(): Promise<ReadonlyMap<number, string>> {
    const texts = new Map<number, string>();
    const { wanted } = this;
    // A sheet without shared texts spares the reading of their part altogether.
    if (wanted.size === 0) return texts;
    await readSharedStrings(this.workbook, (text, index) => {
      if (wanted.has(index)) texts.set(index, text);
      // False ends the reading. With 0 and 7 wanted it stops after the text at 7, however many
      // follow. An index past the end of the list is not found, and the list is then read to its
      // end.
      return texts.size < wanted.size;
    });
    return texts;
  }

  /** Puts the shared texts in, and ends the row with its last cell that isn't empty. */
  private finishRow(row: readonly (GridValue | undefined)[], texts: ReadonlyMap<number, string>): readonly string[] {
    if (row.length === 0) return EMPTY_ROW;
    // Array.from visits the holes that skipped cells left and makes them empty texts; map would
    // leave them as holes.
    const cells = Array.from(row, (value) => {
      if (typeof value !== "number") return value ?? "";
      const text = texts.get(value);
      // An index without a text is shown as the number itself instead of failing the sheet.
      return this.shown(text ?? String(value));
    });
    // Needed although takeCell drops empty values, since a shared text can turn out empty only
    // now.
    while (cells.at(-1) === "") cells.pop();
    return Object.freeze(cells);
  }
}

/** The part of a merged range that lies within the rows and columns read; null when that is a single cell or none. */
function mergeWithin(range: string, rowCount: number, columnCount: number): XlsxMerge | null {
  const cells = range.includes(":") ? parseCellRange(range) : null;
  if (!cells) return null;
  const { start, end } = cells;
  // For A1:C3 in a grid of 2 rows and 5 columns, the row span is min(3, 2) - 1 + 1 = 2 and the
  // column span stays 3. A range that starts past the grid gets a span below 1.
  const rowSpan = Math.min(end.row, rowCount) - start.row + 1;
  const columnSpan = Math.min(end.column, columnCount) - start.column + 1;
  if (rowSpan < 1 || columnSpan < 1 || rowSpan * columnSpan === 1) return null;
  // Positions turn from counting from 1 to counting from 0 here, while spans are plain counts.
  return Object.freeze({ row: start.row - 1, column: start.column - 1, rowSpan, columnSpan });
}
