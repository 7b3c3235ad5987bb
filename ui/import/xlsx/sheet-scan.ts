/*
 * Streams the XML of a sheet and turns it into calls on a visitor, without keeping rows itself.
 * Opening a row or cell checks its position and asks the visitor whether it is wanted; text is
 * gathered while a value, formula or inline text is open, and the cell is handed over when it
 * closes. Unwanted cells are reported only if they carry a value. What the visitor throws ends the
 * scan.
 */
import { parseCellReference } from "../cell-reference";
import { OfficePackageError } from "../ooxml/errors";
import { localXmlName, streamOfficeXml, type XmlAttributes } from "../ooxml/xml";
import type { SheetCell } from "./cell-text";
import { SPREADSHEET_NAMESPACES, type Workbook, type WorkbookSheet } from "./workbook";

/** What a reading does with a sheet's rows and cells. Rows and columns count from 1. */
export interface SheetVisitor {
  /**
   * Gets the text as the sheet declares it, unchecked, or undefined when it is absent.
   */
  dimension(range: string | undefined): void;
  /** Whether the row's cells are wanted. */
  wantsRow(row: number): boolean;
  wantsColumn(column: number, reference: string): boolean;
  /** A cell that wasn't wanted has a value. */
  skippedValue(because: "row" | "column"): void;
  /** The record is used again for the next cell. */
  cell(cell: SheetCell): void;
  /**
   * Follows the last cell of a wanted row. Rows absent from the file bring no call, so filling
   * gaps is up to the visitor.
   */
  endRow(row: number): void;
  /** An element that concerns the whole sheet. */
  other(name: string, attributes: XmlAttributes): void;
}

/** Goes through the rows and cells of a sheet once, in their order. */
export async function scanSheet(
  { package: { archive }, limits }: Workbook,
  sheet: WorkbookSheet,
  visitor: SheetVisitor,
): Promise<void> {
  const { budget } = archive;
  const place = { entry: sheet.path, sheet: sheet.name };
  const fail = (code: string, cell?: string): never => {
    throw new OfficePackageError(code, cell ? { ...place, cell } : place);
  };
  // One record serves the whole sheet to spare an object per cell. A visitor must take out what it
  // needs during the call, as the next cell overwrites it.
  const cell: SheetCell = { reference: "", column: 0, type: "n", style: null, value: null, formula: null, inline: "" };
  let row = 0;
  let isInRow = false;
  let isRowWanted = false;
  let isInCell = false;
  let isCellWanted = false;
  let capture: "value" | "formula" | "inline" | null = null;

  const openRow = (attributes: XmlAttributes) => {
    if (isInRow) fail("malformed-xml");
    const given = attributes["r"];
    // A row without a number follows the one before it: after row 4 comes 5.
    const number = given === undefined ? row + 1 : Number(given);
    if (!Number.isSafeInteger(number) || number < 1 || number > limits.maxRows) fail("row-limit");
    // Numbers must rise strictly. Both readers work out gaps from the rows they have stored, and a
    // repeated or earlier row would break that count.
    if (number <= row) fail("malformed-xml");
    row = number;
    isInRow = true;
    isRowWanted = visitor.wantsRow(row);
    if (isRowWanted) budget.increment("rows", limits.maxRows, "row-limit", place);
    // Lets a first cell without a reference come out as column 1.
    cell.column = 0;
  };

  const openCell = (attributes: XmlAttributes) => {
    if (!isInRow || isInCell) fail("malformed-xml");
    isInCell = true;
    isCellWanted = false;
    // In unwanted rows the references aren't parsed, so a faulty one there refuses nothing.
    if (!isRowWanted) return;
    const reference = attributes["r"];
    const column = reference === undefined ? cell.column + 1 : parseCellReference(reference)?.column;
    if (column === undefined) return fail("malformed-xml", reference);
    cell.reference = reference ?? "";
    // Set before the visitor is asked, so that counting on from an unwanted cell stays right.
    cell.column = column;
    isCellWanted = visitor.wantsColumn(column, cell.reference);
    if (!isCellWanted) return;
    budget.increment("cells", limits.maxCells, "cell-limit", place);
    cell.type = attributes["t"] ?? "n";
    cell.style = attributes["s"] ?? null;
    cell.value = null;
    cell.formula = null;
    cell.inline = "";
  };

  /** An element within a cell, which holds a text. */
  const openText = (name: "v" | "f" | "is" | "t") => {
    if (!isCellWanted) {
      // A formula or a format alone isn't reported as skipped; a saved value or an inline text is.
      if (name === "v" || name === "is") visitor.skippedValue(isRowWanted ? "column" : "row");
    } else if (name === "v") {
      capture = "value";
      // An element that is present but empty gives an empty text, while null goes on meaning that
      // there was none.
      cell.value ??= "";
    } else if (name === "f") {
      capture = "formula";
      cell.formula ??= "";
    } else if (name === "t" && cell.type === "inlineStr") capture = "inline";
  };

  await streamOfficeXml(archive.requiredEntry(sheet.path), budget, {
    root: "worksheet",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified, attributes) {
      const name = localXmlName(qualified);
      if (name === "row") openRow(attributes);
      else if (name === "c") openCell(attributes);
      else if (isInCell) {
        if (name === "v" || name === "f" || name === "is" || name === "t") openText(name);
      } else if (name === "dimension") visitor.dimension(attributes["ref"]);
      else visitor.other(name, attributes);
    },
    text(text) {
      // Text can arrive in several pieces, so it is added on.
      if (capture === "value") cell.value += text;
      else if (capture === "formula") cell.formula += text;
      else if (capture === "inline") cell.inline += text;
    },
    close(qualified) {
      switch (localXmlName(qualified)) {
        case "v":
        case "f":
        case "t":
          capture = null;
          break;
        case "c":
          isInCell = false;
          // Handed over at the closing tag, as value and formula are complete only then.
          if (isCellWanted) visitor.cell(cell);
          break;
        case "row":
          isInRow = false;
          if (isRowWanted) visitor.endRow(row);
      }
    },
  });
}
