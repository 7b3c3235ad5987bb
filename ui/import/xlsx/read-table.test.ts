import { expect, it } from "vitest";
import { sheetData, type TestWorkbook, testWorkbook, textCell } from "../ooxml/test-package";
import { writeWorkbook } from "../xlsx-workbook";
import { readXlsxTable } from "./read-table";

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
  expect(table).toEqual({
    version: 1,
    headers: ["ID", "Name"],
    rows: [["ID", "Name"], ["1.5", ""], [], ["1000", "", "0"]],
    source: { kind: "xlsx", sheet: "Data" },
  });
});

it("reads signs that are written by their numbers, and leaves texts that only look so", async () => {
  const data = sheetData([1, textCell("A1", "ID")], [2, `<c r="A2" t="s"><v>0</v></c>`]);
  const { table } = await read({ texts: ["<t>one_x000D_\ntwo</t>"] }, data);
  expect(table.rows[1]).toEqual(["one\r\ntwo"]);
  const columns = [{ key: "a", label: "ID", valueType: "text" }] as const;
  const exported = writeWorkbook({ name: "Data", columns, rows: [["one_x000D_"]] });
  const again = await readXlsxTable(exported, { fileName: "a.xlsx", sheet: "Data", headerRow: 1 });
  expect(again.table.rows[1]).toEqual(["one_x000D_"]);
});

const header = textCell("A1", "ID");
const second = (cell: string) => sheetData([1, header], [2, cell]);

it.each<[string, string, string, string?]>([
  ["a formula without a saved value", second(`<c r="A2"><f>1+1</f></c>`), "missing-formula-cache", "A2"],
  ["a reference to another workbook", second(`<c r="A2"><f>'[1]Sheet 2'!A1</f><v>1</v></c>`), "external-link", "A2"],
  ["an error", second(`<c r="A2" t="e"><v>#N/A</v></c>`), "unsupported-cell-value", "A2"],
  ["a yes that is neither yes nor no", second(`<c r="A2" t="b"><v>2</v></c>`), "unsupported-cell-value", "A2"],
  ["a number without end", second(`<c r="A2"><v>1e400</v></c>`), "unsupported-cell-value", "A2"],
  ["two headers of one name", sheetData([1, header + textCell("B1", "id")]), "unsupported-cell-value", "B1"],
  ["a formula as a header", sheetData([1, textCell("A1", "=Total")]), "unsupported-cell-value", "A1"],
  ["an empty cell after the last header", sheetData([1, `${header}<c r="B1" s="0"/>`]), "unsupported-cell-value", "B1"],
  ["no header row", sheetData([2, textCell("A2", "x")]), "unsupported-workbook"],
  ["more rows than fit", `<dimension ref="A1:A9999999"/>${sheetData([1, header])}`, "row-limit"],
])("refuses %s", async (_, data, code, cell) => {
  await expect(read({}, data)).rejects.toMatchObject({ code, cell });
});

it("takes a table's own columns for no reference to another workbook", async () => {
  const { table } = await read({}, second(`<c r="A2"><f>SUM(Table1[[2023]:[2024]])+Table1[x]*Data!A1</f><v>3</v></c>`));
  expect(table.rows[1]).toEqual(["3"]);
});
