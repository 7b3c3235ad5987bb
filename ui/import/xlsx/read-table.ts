import { columnLetters, parseCellRange } from "../cell-reference";
import { type NormalizedTable, normalizeHeaders } from "../normalized-table";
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

const IMPORT: WorkbookMode = {
  isStrict: true,
  policy: { macros: "reject", external: "reject" },
  extensions: /\.xlsx$/i,
  contentTypes: new Set(["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml"]),
};

/** Reads a sheet as a table for an import. Whatever can't be represented exactly is an error. */
export async function readXlsxTable(bytes: Uint8Array, options: XlsxTableOptions): Promise<XlsxTableResult> {
  const limits = mergeOfficeLimits(XLSX_READER_LIMITS, options.limits);
  let workbook: Workbook | null = null;
  try {
    workbook = await openWorkbook(bytes, options, IMPORT, limits);
    const { headerRow } = options;
    if (!Number.isSafeInteger(headerRow) || headerRow < 1 || headerRow > limits.maxHeaderRow)
      throw new OfficePackageError("header-row-limit");
    const sheet = workbook.sheets.find(({ name }) => name === options.sheet);
    if (!sheet) throw new OfficePackageError("sheet-not-found", { sheet: options.sheet });
    const texts: string[] = [];
    await readSharedStrings(workbook, (text) => texts.push(text) > 0);
    const context = {
      date1904: workbook.date1904,
      styles: await readStyles(workbook),
      sharedString: (index: number) => texts[index],
    };
    const rows = await new TableReading(workbook, sheet, headerRow, context).read();
    const [header] = rows;
    if (!header) throw new OfficePackageError("unsupported-workbook", { entry: sheet.path, sheet: sheet.name });
    checkHeaders(header, sheet.name, headerRow);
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

class TableReading {
  private readonly rows: (readonly string[])[] = [];
  private row: (string | undefined)[] = [];
  private outputCells = 0;

  constructor(
    private readonly workbook: Workbook,
    private readonly sheet: WorkbookSheet,
    private readonly headerRow: number,
    private readonly context: CellContext,
  ) {}

  async read(): Promise<readonly (readonly string[])[]> {
    const { limits } = this.workbook;
    await scanSheet(this.workbook, this.sheet, {
      dimension: (range) => {
        const end = parseCellRange(range ?? "")?.end;
        if (!end) return this.fail("malformed-xml");
        // Tells before the first row that there are too many.
        if (end.row > limits.maxRows) this.fail("row-limit");
        if (end.column > limits.maxColumns) this.fail("column-limit");
      },
      wantsRow: () => true,
      wantsColumn: (column, reference) => column <= limits.maxColumns || this.fail("column-limit", reference),
      skippedValue: () => {},
      cell: (cell) => this.takeCell(cell),
      endRow: (row) => this.endRow(row),
      other: (name) => {
        if (name === "oleObjects" || name === "controls" || name === "legacyDrawing") this.fail("external-link");
      },
    });
    return Object.freeze(this.rows);
  }

  private takeCell(cell: SheetCell): void {
    let text = "";
    try {
      text = cellText(cell, this.context, true);
    } catch (error) {
      if (error instanceof OfficePackageError) this.fail(error.code, cell.reference);
      throw error;
    }
    const { value, formula, inline } = cell;
    const read = (value?.length ?? 0) + (formula?.length ?? 0) + inline.length;
    this.workbook.package.archive.budget.text(read + text.length);
    if (this.row[cell.column - 1] !== undefined) this.fail("malformed-xml", cell.reference);
    this.row[cell.column - 1] = text;
  }

  private endRow(row: number): void {
    const cells = this.row;
    this.row = [];
    if (row < this.headerRow) return;
    if (row > this.headerRow && this.rows.length === 0) this.fail("unsupported-workbook");
    if (row === this.headerRow && cells.length === 0) this.fail("unsupported-workbook");
    for (let missing = this.headerRow + this.rows.length; missing < row; missing++) this.rows.push(Object.freeze([]));
    const width = Math.max(cells.length, this.rows[0]?.length ?? 0);
    this.outputCells += width;
    if (this.outputCells > this.workbook.limits.maxOutputCells) this.fail("cell-limit");
    this.rows.push(Object.freeze(Array.from({ length: width }, (_, index) => cells[index] ?? "")));
  }

  private fail(code: string, cell?: string): never {
    throw new OfficePackageError(code, { entry: this.sheet.path, sheet: this.sheet.name, cell });
  }
}

const MAX_HEADER = 128;

function checkHeaders(headers: readonly string[], sheet: string, row: number): void {
  const seen = new Set<string>();
  headers.forEach((header, index) => {
    const folded = header.toLocaleLowerCase("en-US");
    const isOdd =
      header === "" ||
      header.length > MAX_HEADER ||
      header !== header.normalize("NFC") ||
      header !== header.trim() ||
      /[\p{Cc}=]/u.test(header) ||
      seen.has(folded);
    if (isOdd) throw new OfficePackageError("unsupported-cell-value", { sheet, cell: `${columnLetters(index)}${row}` });
    seen.add(folded);
  });
}
