/*
 * Checks exported workbooks by unpacking them and reading the XML of their sheet, and checks sheet
 * names, rules and formulas by calling the functions that make them. Small helpers fill in
 * whatever a case leaves out, so each test states only what matters to it.
 */
import { strFromU8, unzipSync } from "fflate";
import { expect, it } from "vitest";
import { predicateFormula } from "./predicate-formula";
import type { TabularExportColumn, TabularExportSnapshot } from "./tabular-export";
import { serializeXlsx } from "./xlsx-export";
import { columnRules, sheetName } from "./xlsx-workbook";

/**
 * The type serves as key and label as well, unless the second argument, which is spread last,
 * replaces them.
 */
const column = (valueType: TabularExportColumn["valueType"], more: Partial<TabularExportColumn> = {}) => ({
  key: valueType,
  label: valueType,
  valueType,
  ...more,
});

async function parts(snapshot: Partial<TabularExportSnapshot>) {
  const files = unzipSync(await serializeXlsx({ name: "", columns: [], rows: [], ...snapshot }));
  return { sheet: strFromU8(files["xl/worksheets/sheet1.xml"] as Uint8Array), files };
}

it("writes typed cells, and no text as a formula", async () => {
  const { sheet } = await parts({
    columns: [column("text", { width: 1000 }), column("number", { width: 40 }), column("boolean"), column("date")],
    rows: [
      ["=1+1 & <b>\u0001", 2.5, true, "2024-03-05T10:00"],
      [null, "n/a", null, "March 5"],
      ["", Number.NaN, false, "2024-02-30"],
      ["", 1, true, "1900-03-01"],
      ["", 1234567890123456, true, "1900-02-28"],
    ],
  });
  // Takes rows 2 to 6, without the header, and turns each cell into its place, style and content
  // with the inner tags removed. A cell that closes itself has no content, as in "A3 3 ".
  const cells = [...sheet.matchAll(/<c r="([A-D][2-6])" s="(\d)"[^>]*?(?:\/>|>(.*?)<\/c>)/g)].map(
    ([, place, style, content]) => `${place} ${style} ${(content ?? "").replace(/<\/?(is|t|v)\b[^>]*>/g, "")}`,
  );
  // The control character is dropped, since XML can't hold it. 2024-03-05T10:00 becomes day 45356
  // without its time, and 2024-02-30, which doesn't exist, stays a text. Spreadsheets count a 29
  // February 1900, so 1900-03-01 is day 61 and the day before it here stays a text. NaN leaves its
  // cell empty, and a number of 16 digits gets style 3, since spreadsheets keep only 15.
  expect(cells).toEqual([
    ...["A2 3 =1+1 &amp; &lt;b&gt;", "B2 0 2.5", "C2 0 1", "D2 2 45356"],
    ...["A3 3 ", "B3 0 n/a", "C3 0 ", "D3 3 March 5"],
    ...["A4 3 ", "B4 0 ", "C4 0 0", "D4 3 2024-02-30"],
    ...["A5 3 ", "B5 0 1", "C5 0 1", "D5 2 61"],
    ...["A6 3 ", "B6 3 1234567890123456", "C6 0 1", "D6 3 1900-02-28"],
  ]);
  // A width of 1000 pixels is held to 80 and 40 pixels give 8; columns that name no width get 20.
  expect([...sheet.matchAll(/ width="(\d+)"/g)].map(([, width]) => width)).toEqual(["80", "8", "20", "20"]);
  expect(sheet).toContain('<autoFilter ref="A1:D6"/>');
});

it("has a header and no rules where there are no rows", async () => {
  const listOptions = [{ value: "a", color: "#fff" }];
  const { sheet } = await parts({ columns: [column("text", { listOptions })] });
  expect(sheet).toContain('<autoFilter ref="A1:A1"/>');
  expect(sheet).not.toContain("conditionalFormatting");
});

// Characters that a sheet's name can't have become spaces, and runs of them shrink to one. A name
// with nothing left gets the default, and 31 characters are the most that spreadsheets take.
it.each([
  ["Q1/Q2: [plan]", "Q1 Q2 plan"],
  ["", "Search results"],
  ["[*]", "Search results"],
  ["'quoted'", "quoted"],
  ["a".repeat(40), "a".repeat(31)],
])("names the sheet of %s", (name, sheet) => {
  expect(sheetName(name)).toBe(sheet);
});

const rule = (operator: string, value = "", value2 = "", style = { color: "#0af" }) => ({
  operator,
  value,
  value2,
  style,
});

it("lets the first rule of a column win, and a list's colours stand in for them", () => {
  // "x" is no number, so the second rule drops out, also from the NOT of the third. A cell with 12
  // meets only the first formula, and one with 7 only the last.
  const conditionalRules = [rule("gt", "10"), rule("gt", "x"), rule("gt", "5")];
  expect(columnRules("A2", column("number", { conditionalRules })).map(({ formula }) => formula)).toEqual([
    "AND(ISNUMBER(A2),A2>10)",
    "AND(AND(ISNUMBER(A2),A2>5),NOT(OR(AND(ISNUMBER(A2),A2>10))))",
  ]);
  // "plain" has no colours and so gets no rule. The quotation mark in the other value is doubled,
  // as a text within a formula needs.
  const listOptions = [{ value: "plain" }, { value: 'a"b', bg: "#fff" }];
  expect(columnRules("A2", column("text", { listOptions, conditionalRules })).map(({ formula }) => formula)).toEqual([
    'EXACT(A2,"a""b")',
  ]);
});

// Null stands for a rule that can't be put as a formula, such as a range without its end or a text
// of 256 characters, one more than a formula's text may have. SEARCH takes ? as a wildcard, hence
// the ~ before it, and INT cuts off the time of day.
it.each<[TabularExportColumn["valueType"], string, string, string, string | null]>([
  ["text", "contains", " Foo ", "", 'ISNUMBER(SEARCH("foo",LOWER(TRIM(A2&""))))'],
  ["text", "contains", "why?", "", 'ISNUMBER(SEARCH("why~?",LOWER(TRIM(A2&""))))'],
  ["text", "starts-with", "a", "", 'LEFT(LOWER(TRIM(A2&"")),LEN("a"))="a"'],
  ["text", "is", "a".repeat(256), "", null],
  ["text", "gt", "1", "", null],
  ["number", "between", "1", "5", "AND(ISNUMBER(A2),A2>=1,A2<=5)"],
  ["number", "between", "1", "", null],
  ["date", "date-before", "2024-03-05", "", "AND(ISNUMBER(A2),INT(A2)<DATE(2024,3,5))"],
  ["date", "date-before", "soon", "", null],
  ["date", "date-past-days", "7", "", "AND(ISNUMBER(A2),INT(A2)>=TODAY()-7,INT(A2)<=TODAY())"],
  ["date", "date-past-days", "-7", "", null],
  ["boolean", "unchecked", "", "", 'OR(A2=FALSE,LEN(A2&"")=0)'],
  ["boolean", "is-empty", "", "", 'LEN(A2&"")=0'],
])("%s %s %s as a formula", (valueType, operator, value, value2, formula) => {
  expect(predicateFormula("A2", { valueType }, rule(operator, value, value2))).toBe(formula);
});

it("refuses tables that no file can hold", async () => {
  // One column more than maxColumns allows.
  const wide = Array.from({ length: 257 }, () => column("text"));
  await expect(serializeXlsx({ name: "", columns: wide, rows: [] })).rejects.toThrow("This export has 257 columns.");
  const row = { name: "", columns: [column("text")], rows: [["a", "b"]] };
  await expect(serializeXlsx(row)).rejects.toThrow("Every export row must match the visible column count.");
});
