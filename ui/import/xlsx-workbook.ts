/*
 * Turns a table snapshot into the bytes of a zipped workbook by building each XML part as a
 * string. `writeWorkbook` first works out the conditional formatting, since its looks go into the
 * styles part while its rules go into the sheet part and refer to those looks by position. Cell
 * formats work the same way: `STYLE` holds positions in the list that `stylesXml` writes. Row 1
 * holds the labels and the data starts at row 2, which the filter range, the rule ranges and the
 * cell references all rely on.
 */
import { strToU8, type Zippable, zipSync } from "fflate";
import { columnLetters } from "./cell-reference";
import { formulaText, predicateFormula } from "./predicate-formula";
import type { TabularCell, TabularExportColumn, TabularExportSnapshot } from "./tabular-export";
import { escapeXml } from "./xml-text";

/** Writes a table as a workbook of one sheet. Takes seconds for the largest tables, so it belongs in a worker. */
export function writeWorkbook(snapshot: TabularExportSnapshot): Uint8Array {
  const formatting = conditionalFormatting(snapshot);
  const part = (xml: string) => strToU8(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${xml}`);
  // The paths here have to agree with the content types and the relationships below. A further
  // part needs an entry in `CONTENT_TYPES` and a relationship that leads to it.
  const files: Zippable = {
    "[Content_Types].xml": part(CONTENT_TYPES),
    "_rels/.rels": part(PACKAGE_RELATIONSHIPS),
    "docProps/core.xml": part(CORE_PROPERTIES),
    "xl/workbook.xml": part(workbookXml(sheetName(snapshot.name), filterRange(snapshot))),
    "xl/_rels/workbook.xml.rels": part(WORKBOOK_RELATIONSHIPS),
    "xl/styles.xml": part(stylesXml(formatting.styles)),
    "xl/worksheets/sheet1.xml": part(sheetXml(snapshot, formatting.xml)),
  };
  return zipSync(files, { level: 3 });
}

/** What spreadsheet programs take as the name of a sheet. */
export function sheetName(name: string): string {
  // Forbidden signs become spaces, so "a/b" turns into "a b", and a name of nothing but such signs
  // ends as the default. Apostrophes go after the cut to 31 characters, because the cut itself can
  // leave one at the end.
  const usable = (name || DEFAULT_NAME)
    .replace(/[\\/*?:[\]]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  // An apostrophe at either end would end the name within formulas.
  return (usable || DEFAULT_NAME).slice(0, 31).replace(/^'+|'+$/g, "") || DEFAULT_NAME;
}

const DEFAULT_NAME = "Search results";

const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006";
const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const SHEET_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";

const CONTENT_TYPES = `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/><Override PartName="/xl/workbook.xml" ContentType="${SHEET_TYPE}.sheet.main+xml"/><Override PartName="/xl/styles.xml" ContentType="${SHEET_TYPE}.styles+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SHEET_TYPE}.worksheet+xml"/></Types>`;
const PACKAGE_RELATIONSHIPS = `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${OFFICE}/relationships/officeDocument" Target="xl/workbook.xml"/><Relationship Id="rId2" Type="${PACKAGE}/relationships/metadata/core-properties" Target="docProps/core.xml"/></Relationships>`;
/**
 * `workbookXml` refers to the sheet as rId1, so the two ids have to change together.
 */
const WORKBOOK_RELATIONSHIPS = `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${OFFICE}/relationships/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="rId2" Type="${OFFICE}/relationships/styles" Target="styles.xml"/></Relationships>`;
const CORE_PROPERTIES = `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:creator>Quimbel</dc:creator></cp:coreProperties>`;

/** The cell formats of `stylesXml`, by their place in it. */
const STYLE = { header: 1, date: 2, text: 3 };

/**
 * Takes the filter range as `filterRange` gives it and makes it absolute, so A1:C5 becomes
 * $A$1:$C$5. In the replacement text, `$$` stands for one dollar sign. A null range, from a table
 * without columns, leaves the defined name out.
 */
function workbookXml(name: string, filter: string | null): string {
  // Spreadsheet programs find the filter's range under this hidden name.
  const absolute = filter?.replace(/(?<![A-Z])([A-Z]+)(\d+)/g, "$$$1$$$2");
  // Within a quoted sheet name an apostrophe is doubled: Bob's list becomes 'Bob''s list'. XML
  // escaping comes afterwards, on the whole reference.
  const quoted = `'${name.replaceAll("'", "''")}'`;
  const names = absolute
    ? `<definedNames><definedName name="_xlnm._FilterDatabase" localSheetId="0" hidden="1">${escapeXml(`${quoted}!${absolute}`)}</definedName></definedNames>`
    : "";
  return `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}/relationships"><sheets><sheet name="${escapeXml(name)}" sheetId="1" r:id="rId1"/></sheets>${names}</workbook>`;
}

function stylesXml(conditional: readonly string[]): string {
  const plain = `<font><sz val="11"/><name val="Calibri"/></font>`;
  const header = `<font><b/><sz val="11"/><color rgb="FFFFFFFF"/><name val="Calibri"/></font>`;
  // Spreadsheet programs reserve the first two fills for none and gray125, whatever the file says.
  // The header's own fill therefore comes third, as fillId 2.
  const fills = `<fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill><fill><patternFill patternType="solid"><fgColor rgb="FF334155"/><bgColor indexed="64"/></patternFill></fill>`;
  const format = (numbers: number, look = "") => `<xf numFmtId="${numbers}" borderId="0" xfId="0" ${look}/>`;
  // The order is what `STYLE` counts on: 0 is plain, 1 the header, 2 the date and 3 the text.
  // Inserting a format anywhere but at the end shifts the look of existing cells. Format 164 is
  // the date pattern declared below; 49 is the built-in text format.
  const formats = [
    format(0, 'fontId="0" fillId="0"'),
    format(0, 'fontId="1" fillId="2" applyFont="1" applyFill="1"'),
    format(164, 'fontId="0" fillId="0" applyNumberFormat="1"'),
    format(49, 'fontId="0" fillId="0" applyNumberFormat="1"'),
  ];
  // The schema fixes the order of these elements. The conditional looks in `dxfs` are numbered
  // separately from the cell formats, from 0.
  return `<styleSheet xmlns="${MAIN}"><numFmts count="1"><numFmt numFmtId="164" formatCode="yyyy\\-mm\\-dd"/></numFmts><fonts count="2">${plain}${header}</fonts><fills count="3">${fills}</fills><borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="${formats.length}">${formats.join("")}</cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles><dxfs count="${conditional.length}">${conditional.join("")}</dxfs></styleSheet>`;
}

function sheetXml(snapshot: TabularExportSnapshot, formatting: string): string {
  const { columns, rows } = snapshot;
  const letters = columns.map((_, index) => columnLetters(index));
  const widths = columns.map(({ width }, index) => {
    // Turns a width into characters at 8 units each, kept between 8 and 80. A missing width counts
    // as 160 and gives 20; a width of 40 would give 5 and is raised to 8.
    const characters = Math.min(80, Math.max(8, Math.round((width ?? 160) / 8)));
    return `<col min="${index + 1}" max="${index + 1}" width="${characters}" customWidth="1"/>`;
  });
  const header = columns.map(({ label }, index) => textCell(`${letters[index]}1`, label, STYLE.header));
  // The first data row has index 0 and lands in row 2, below the labels.
  const lines = rows.map((row, at) => {
    const cells = row.map((value, index) => {
      const column = columns[index];
      // A row may be longer than the list of columns; its surplus values are left out.
      return column ? cellXml(`${letters[index]}${at + 2}`, value, column) : "";
    });
    return `<row r="${at + 2}">${cells.join("")}</row>`;
  });
  const filter = filterRange(snapshot);
  // The order is fixed by the schema: views, column widths, data, filter, then conditional
  // formatting. An empty `cols` element isn't allowed, hence the check.
  return [
    `<worksheet xmlns="${MAIN}"><sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>`,
    widths.length > 0 ? `<cols>${widths.join("")}</cols>` : "",
    `<sheetData><row r="1">${header.join("")}</row>`,
    ...lines,
    "</sheetData>",
    filter ? `<autoFilter ref="${filter}"/>` : "",
    formatting,
    "</worksheet>",
  ].join("");
}

/**
 * Covers the labels and all rows: three columns and four rows give A1:C5. The sheet and the hidden
 * name in the workbook both take it from here, so they can't disagree.
 */
const filterRange = ({ columns, rows }: TabularExportSnapshot) =>
  columns.length > 0 ? `A1:${columnLetters(columns.length - 1)}${rows.length + 1}` : null;

/**
 * Chooses how a value is stored from the column's type first and the value's own type second. In a
 * date column, a string that `serialDay` can't count stays readable as text, and an empty string
 * leaves an empty cell that keeps the date format.
 */
function cellXml(place: string, value: TabularCell, { valueType }: TabularExportColumn): string {
  if (valueType === "date") {
    const day = serialDay(value);
    if (day !== null) return `<c r="${place}" s="${STYLE.date}"><v>${day}</v></c>`;
    return typeof value === "string" && value !== ""
      ? textCell(place, value, STYLE.text)
      : `<c r="${place}" s="${STYLE.date}"/>`;
  }
  const style = valueType === "text" ? STYLE.text : 0;
  // Strings are stored as inline text, so a value such as =1+1 shows as written and isn't
  // calculated.
  if (typeof value === "string") return textCell(place, value, style);
  if (typeof value === "boolean") return `<c r="${place}" s="${style}" t="b"><v>${value ? 1 : 0}</v></c>`;
  // Spreadsheet programs put zeros in place of all digits behind the fifteenth.
  if (typeof value === "number" && /^-?\d{16,}$/.test(String(value))) return textCell(place, String(value), STYLE.text);
  // Numbers such as 1e21 get here too, since their text has an exponent and doesn't match the test
  // for long whole numbers.
  if (typeof value === "number" && Number.isFinite(value)) return `<c r="${place}" s="${style}"><v>${value}</v></c>`;
  // NaN, the infinities and missing values leave an empty cell that keeps its format.
  return `<c r="${place}" s="${style}"/>`;
}

function textCell(place: string, given: string, style: number): string {
  // What looks like the number of a sign would be read as that sign.
  const text = given.replace(/_(?=x[\da-f]{4}_)/gi, "_x005F_");
  // Inline strings make a shared strings part unnecessary. Without `xml:space`, spaces at either
  // end of the text could be lost.
  return `<c r="${place}" s="${style}" t="inlineStr"><is><t xml:space="preserve">${escapeXml(text)}</t></is></c>`;
}

/** Before it, spreadsheet programs count a day too many, and show none at all of earlier centuries. */
const FIRST_OF_MARCH_1900 = 61;

/** The day as spreadsheet programs count it, from the last of December 1899; null for what stays a text. */
function serialDay(value: TabularCell): number | null {
  // Takes the first ten characters alone, so 2024-01-01T12:00 counts as the whole day and its time
  // is dropped.
  const day = typeof value === "string" ? /^\d{4}-\d{2}-\d{2}/.exec(value)?.[0] : undefined;
  const time = day ? Date.parse(`${day}T00:00:00Z`) : Number.NaN;
  // The 30th of February would be read as a day in March.
  if (Number.isNaN(time) || !new Date(time).toISOString().startsWith(day ?? "")) return null;
  // 25,569 is the number of 1 January 1970, where `time` starts. For 2024-01-01 that is 19,723 +
  // 25,569 = 45,292.
  const serial = time / 86_400_000 + 25_569;
  // 1900-03-01 gives 61 and is kept. 1900-02-28 would give 60, one more than its real number, so
  // it becomes null and is written as text.
  return serial < FIRST_OF_MARCH_1900 ? null : serial;
}

/**
 * The look of a rule. Colours are taken as # with three or six hex digits; `argb` turns others
 * into null, and that part of the look is left out.
 */
interface CellStyle {
  readonly color?: string | undefined;
  readonly bg?: string | undefined;
  readonly bold?: boolean | undefined;
  readonly italic?: boolean | undefined;
}

/** The rules that colour the cells, and the looks they refer to by their place in the list. */
function conditionalFormatting({ columns, rows }: TabularExportSnapshot): { xml: string; styles: string[] } {
  // One list for all columns, because the rules of the whole sheet refer to the same `dxfs`.
  const styles: string[] = [];
  // Without rows the range would run backwards, from row 2 to row 1.
  if (rows.length === 0) return { xml: "", styles };
  const blocks = columns.map((column, index) => {
    const letters = columnLetters(index);
    // The formula is written for the column's first data cell, such as C2. Its relative reference
    // moves along with each cell of the range.
    const rules = columnRules(`${letters}2`, column).map(({ formula, style }) => {
      // Has to come before the next line: after the first push, the length 1 gives dxfId 0 and
      // priority 1.
      styles.push(differentialStyle(style));
      return `<cfRule type="expression" dxfId="${styles.length - 1}" priority="${styles.length}"><formula>${escapeXml(formula)}</formula></cfRule>`;
    });
    if (rules.length === 0) return "";
    return `<conditionalFormatting sqref="${letters}2:${letters}${rows.length + 1}">${rules.join("")}</conditionalFormatting>`;
  });
  return { xml: blocks.join(""), styles };
}

/** Spreadsheet programs take no longer formula. */
const MAX_FORMULA = 8192;

/** Exported for its tests: the formulas of a column's rules, the first of which is to win. */
export function columnRules(cell: string, column: TabularExportColumn): { formula: string; style: CellStyle }[] {
  // List options take precedence: a column that has them ignores its conditional rules. `EXACT`
  // tells upper from lower case, which a plain = wouldn't.
  if (column.listOptions && column.listOptions.length > 0) {
    return column.listOptions.flatMap(({ value, color, bg }) => {
      const text = formulaText(value);
      return text && (color || bg) ? [{ formula: `EXACT(${cell},${text})`, style: { color, bg } }] : [];
    });
  }
  // The conditions of the rules accepted so far. Each later rule excludes them: after P and Q, R
  // becomes AND(R,NOT(OR(P,Q))). Otherwise a cell that meets two rules could take bold from one
  // and a colour from the other.
  const earlier: string[] = [];
  return (column.conditionalRules ?? []).flatMap((rule) => {
    const own = predicateFormula(cell, column, rule);
    if (!own) return [];
    const formula = earlier.length > 0 ? `AND(${own},NOT(OR(${earlier.join(",")})))` : own;
    if (formula.length > MAX_FORMULA) return [];
    // Reached by accepted rules alone. One that was dropped for its length must not keep later
    // rules from colouring its cells.
    earlier.push(own);
    return [{ formula, style: rule.style }];
  });
}

function differentialStyle({ color, bg, bold, italic }: CellStyle): string {
  const [text, ground] = [argb(color), argb(bg)];
  const font = `${bold ? "<b/>" : ""}${italic ? "<i/>" : ""}${text ? `<color rgb="${text}"/>` : ""}`;
  // In such a style the colour of a solid fill is its background.
  const fill = ground
    ? `<fill><patternFill patternType="solid"><fgColor rgb="${ground}"/><bgColor rgb="${ground}"/></patternFill></fill>`
    : "";
  // A look without usable settings still gives an empty `dxf`, so the positions that the rules
  // refer to stay right.
  return `<dxf>${font ? `<font>${font}</font>` : ""}${fill}</dxf>`;
}

/** "#0af" as "FF00AAFF"; null for what is no such colour. */
function argb(color: string | undefined): string | null {
  const digits = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(color?.trim() ?? "")?.[1];
  if (!digits) return null;
  // `$&` is the matched digit, written twice to stretch the short form. The leading FF makes the
  // colour opaque.
  return `FF${digits.length === 3 ? digits.replace(/./g, "$&$&") : digits}`.toUpperCase();
}
