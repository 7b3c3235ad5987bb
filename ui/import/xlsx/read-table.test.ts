/*
 * Checks the table import from end to end: small workbooks are built in memory from pieces of
 * sheet XML, read by readXlsxTable, and compared by headers, rows or error code. One case also
 * takes a workbook made by the exporter back in, so that writing and reading agree on escaped
 * signs.
 */
import { expect, it } from "vitest";
import { relationshipsXml, sheetData, type TestWorkbook, testWorkbook, textCell } from "../ooxml/test-package";
import { writeWorkbook } from "../xlsx-workbook";
import { readXlsxTable } from "./read-table";

/**
 * Puts the XML in a single sheet named Data; other parts and shared texts come in through the
 * first argument.
 */
const read = (workbook: Omit<TestWorkbook, "sheets">, data: string, headerRow = 1) =>
  readXlsxTable(testWorkbook({ ...workbook, sheets: { Data: data } }), {
    fileName: "a.xlsx",
    sheet: "Data",
    headerRow,
  });

it("begins at the header row and fills gaps", async () => {
  const { table } = await read(
    {},
    sheetData(
      [1, textCell("A1", "title")],
      [3, textCell("A3", "ID") + textCell("B3", "Name")],
      [4, `<c r="A4"><v>1.50</v></c>`],
      [6, `<c r="A6"><v>1E3</v></c><c r="C6"><v>-0</v></c>`],
    ),
    3,
  );
  // The title above the header row is gone, and the header row is itself the first of the rows.
  // Row 5 isn't in the file and stays an empty array, while shorter rows are padded to the 3
  // columns that C6 brings about.
  expect(table).toEqual({
    version: 1,
    headers: ["ID", "Name", "Column C"],
    rows: [["ID", "Name", ""], ["1.5", "", ""], [], ["1000", "", "0"]],
    source: { kind: "xlsx", sheet: "Data" },
  });
});

it("reads signs that are written by their numbers, and leaves texts that only look so", async () => {
  const data = sheetData([1, textCell("A1", "ID")], [2, `<c r="A2" t="s"><v>0</v></c>`]);
  const { table } = await read({ texts: ["<t>one_x000D_\ntwo</t>"] }, data);
  // In the file, _x000D_ stands for a carriage return, which joins the line feed after it.
  expect(table.rows[1]).toEqual(["one\r\ntwo"]);
  const columns = [{ key: "a", label: "ID", valueType: "text" }] as const;
  const exported = writeWorkbook({ name: "Data", columns, rows: [["one_x000D_"]] });
  const again = await readXlsxTable(exported, { fileName: "a.xlsx", sheet: "Data", headerRow: 1 });
  // The same letters typed by a user must come back as letters, so the writer has to escape them.
  expect(again.table.rows[1]).toEqual(["one_x000D_"]);
});

const header = textCell("A1", "ID");

it("reads a list of contacts with its links, comments and what else doesn't touch it", async () => {
  const data = `<dimension ref="A1:A9999999"/>${sheetData(
    [1, `${textCell("A1", "ID ")}${textCell("B1", "Mail")}${textCell("C1", "mail")}<c r="F1" s="0"/>`],
    [2, `<c r="A2"><f>'[1]Sheet 2'!A1</f><v>1</v></c>${textCell("B2", "ann@example.com")}<c r="C2"><f>SUM(A1)</f></c>`],
    [3, `<c r="A3" t="e"><v>#N/A</v></c><c r="B3" t="b"><v>2</v></c><c r="C3"><v>1e400</v></c>`],
    [9, `<c r="A9" s="0"/>`],
  )}<hyperlinks><hyperlink ref="B2" r:id="m" xmlns:r="urn:r"/></hyperlinks><legacyDrawing/>`;
  const parts = {
    "xl/worksheets/_rels/sheet0.xml.rels": relationshipsXml([
      ["m", "hyperlink", "mailto:ann@example.com", "External"],
      ["c", "comments", "../comments1.xml"],
    ]),
    "xl/externalLinks/externalLink1.xml": "<externalLink/>",
  };
  const { table } = await read({ parts }, data);
  // F1 has a format alone and adds no column. The formula without a saved value, the boolean 2 and
  // the overflowing 1e400 each become #N/A, and the formatted cell in row 9 adds no rows.
  expect([table.headers, ...table.rows.slice(1)]).toEqual([
    ["ID", "Mail", "mail"],
    ["1", "ann@example.com", "#N/A"],
    ["#N/A", "#N/A", "#N/A"],
  ]);
});

// The fourth entry is the cell that the error names; where it is left out, the error must name
// none.
it.each<[string, string, string, string?]>([
  ["two values in one cell", sheetData([1, header + header]), "malformed-xml", "A1"],
  ["no header row", sheetData([2, textCell("A2", "x")]), "missing-header-row"],
  ["nothing at all", "<sheetData/>", "missing-header-row"],
])("refuses %s", async (_, data, code, cell) => {
  await expect(read({}, data)).rejects.toMatchObject({ code, cell });
});

it("takes no columns for what lies between a long table and a note far beside it", async () => {
  const rows = Array.from({ length: 40 }, (_, row) => [row + 1, textCell(`A${row + 1}`, "x")] as const);
  const bytes = testWorkbook({ sheets: { Data: sheetData(...rows, [41, textCell("XFD41", "note")]) } });
  const limits = { maxOutputCells: 100 };
  const { table } = await readXlsxTable(bytes, { fileName: "a.xlsx", sheet: "Data", headerRow: 1, limits });
  // With 41 rows and 100 cells allowed, floor(100 / 41) = 2 columns are kept, so the note in
  // column 16384 is cut off.
  expect(table.headers).toEqual(["x", "Column B"]);
});
