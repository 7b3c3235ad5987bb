/*
 * Checks the preview reader from workbook bytes to grid, with small workbooks built in memory. The
 * first tests cover what is shown, cut or chosen. The later ones damage a workbook by unpacking
 * it, changing parts and zipping it again, and expect either the rest of the table or an error
 * with a certain code.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, it } from "vitest";
import { sheetData, type TestWorkbook, testWorkbook, textCell } from "../ooxml/test-package";
import { readXlsxGrid, type XlsxGridOptions } from "./read-grid";

/**
 * `options` is spread last, so a test can replace the file name as well.
 */
const read = (workbook: TestWorkbook, options: Partial<XlsxGridOptions> = {}) =>
  readXlsxGrid(testWorkbook(workbook), { fileName: "Plan.xlsx", ...options });

const number = (reference: string, value: string, style = "") => `<c r="${reference}"${style}><v>${value}</v></c>`;

// Each row covers another kind of cell. The preview is lenient: where a value can't be
// interpreted, its saved text appears instead of an error.
it("shows saved values where they stand", async () => {
  // The second shared string is joined from its two runs, without the phonetic text in `rPh`. The
  // `s` attributes count the `xf` entries from 0, so s="2" is the declared format 164.
  const { sheet } = await read({
    texts: ["<t>first</t>", "<r><t>sec</t></r><r><t>ond</t></r><rPh><t>x</t></rPh>"],
    styles: `<numFmts><numFmt numFmtId="164" formatCode="d\\.m\\.yy h:mm"/></numFmts><cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="164"/><xf numFmtId="20"/><xf numFmtId="46"/></cellXfs>`,
    sheets: {
      Data: `<dimension ref="A1:D900"/>${sheetData(
        [2, `<c r="A2" t="s"><v>1</v></c><c r="C2" t="b"><v>1</v></c><c r="D2" s="1"/>`],
        [4, number("A4", "45292", ' s="1"') + number("B4", "45292.25", ' s="2"') + number("C4", "42213.29", ' s="3"')],
        [5, `<c r="A5" t="e"><v>#N/A</v></c><c r="B5"><f>1+1</f><v>2</v></c><c r="C5"><f>1+1</f></c>`],
        [6, `${number("A6", "60", ' s="1"')}<c r="B6" t="s"><v>7</v></c>${number("C6", "1.5", ' s="4"')}`],
      )}`,
    },
  });
  // D2 has a format but no value, so three columns count. The 900 rows come from the `dimension`
  // element, not from the cells. C5 is the formula without a saved value.
  expect(sheet).toMatchObject({
    columnCount: 3,
    declaredRows: 900,
    formulaCells: 2,
    formulasWithoutCache: 1,
    truncatedRows: false,
  });
  // Rows 1 and 3 are missing from the sheet yet keep their places. Day 60 doesn't exist and shared
  // string 7 isn't there, so both show as raw numbers. 1.5 days in a format for durations are 36
  // hours.
  expect(sheet.rows).toEqual([
    [],
    ["second", "", "true"],
    [],
    ["2024-01-01", "2024-01-01T06:00", "06:57:36"],
    ["#N/A", "2"],
    ["60", "7", "36:00:00"],
  ]);
});

it("cuts what is large, and says what it cut", async () => {
  const grid = { maxRows: 2, maxColumns: 2, maxCellCodeUnits: 3, maxMerges: 1 };
  const rows = sheetData(
    [1, textCell("A1", "long text") + textCell("C1", "wide")],
    [2, textCell("B2", "b")],
    [3, `<c r="A3" s="1"/>`],
    [4, textCell("A4", "low")],
  );
  // C1 lies beyond the two columns, "long text" beyond the three characters and A4 beyond the two
  // rows.
  const { sheet } = await read({ sheets: { Data: rows } }, { grid });
  expect(sheet).toMatchObject({ truncatedRows: true, truncatedColumns: true, truncatedCells: true });
  expect(sheet.rows).toEqual([["lon"], ["", "b"]]);

  const merges = ["A1:B9", "A1:A1", "A2:B2"].map((range) => `<mergeCell ref="${range}"/>`).join("");
  // Beyond the limit there is just a formatted cell without a value here, which must not count as
  // a cut row.
  const small = `${sheetData([1, textCell("A1", "a")], [2, textCell("B2", "b")], [3, `<c r="A3" s="1"/>`])}${merges}`;
  const merged = (await read({ sheets: { Data: small } }, { grid })).sheet;
  expect(merged).toMatchObject({ truncatedRows: false, truncatedMerges: true });
  // A1:B9 is trimmed to the two rows that are shown. With room for one merge, the others are
  // dropped and reported.
  expect(merged.merges).toEqual([{ row: 0, column: 0, rowSpan: 2, columnSpan: 2 }]);
});

// A hidden sheet is passed over by default but opens when named. Names must match in case, so
// "data" doesn't find "Data".
it("opens the first visible sheet, or the one that is asked for", async () => {
  const workbook = {
    sheets: { Notes: sheetData([1, textCell("A1", "n")]), Data: sheetData([1, textCell("A1", "d")]) },
    states: { Notes: "hidden" },
  };
  expect((await read(workbook)).sheet.name).toBe("Data");
  expect((await read(workbook, { sheet: "Notes" })).sheet.rows).toEqual([["n"]]);
  await expect(read(workbook, { sheet: "data" })).rejects.toMatchObject({ code: "sheet-not-found" });
  expect((await read(workbook)).sheets).toEqual([
    { name: "Notes", state: "hidden" },
    { name: "Data", state: "visible" },
  ]);
});

it.each(["chartsheet", "dialogsheet"])("leaves out a sheet without cells: %s", async (kind) => {
  const bytes = testWorkbook({ sheets: { Sales: "", Data: sheetData([1, textCell("A1", "d")]) } });
  const files = unzipSync(bytes);
  const links = "xl/_rels/workbook.xml.rels";
  // `replace` with a string changes the first match alone, so one of the two sheets keeps its
  // worksheet relationship and is the one left to read.
  files[links] = strToU8(strFromU8(files[links]!).replace("relationships/worksheet", `relationships/${kind}`));
  const { sheets, sheet } = await readXlsxGrid(zipSync(files), { fileName: "Plan.xlsx" });
  expect([sheets.length, sheet.rows]).toEqual([1, [["d"]]]);
});

// The damage must not spread: in each case the visible sheet and its shared string stay readable.
// The wrong count claims far more strings than the reader's limit, though the part holds one.
it.each<[string, (files: Record<string, Uint8Array>) => void]>([
  ["a sheet without a target", (files) => delete files["xl/worksheets/sheet0.xml"]],
  ["a wrong count", (files) => change(files, "xl/sharedStrings.xml", "<sst", '<sst uniqueCount="4294967295"')],
  [
    "a main part of another name",
    (files) => {
      // The part itself keeps its name, so three spellings that differ in case have to lead to the
      // same part.
      change(files, "_rels/.rels", "xl/workbook.xml", "XL/Workbook.xml");
      change(files, "[Content_Types].xml", "xl/workbook.xml", "xl/workbook.XML");
    },
  ],
])("shows the rest of a workbook with %s", async (_, damage) => {
  const sheets = { Lost: sheetData(), Data: sheetData([1, `<c r="A1" t="s"><v>0</v></c>`]) };
  const files = unzipSync(testWorkbook({ sheets, states: { Lost: "hidden" }, texts: ["<t>d</t>"] }));
  damage(files);
  const { sheet } = await readXlsxGrid(zipSync(files), { fileName: "Plan.xlsx" });
  expect(sheet.rows).toEqual([["d"]]);
});

/**
 * `from` has to occur in the part. Otherwise `replace` returns the text unchanged and the test
 * runs on an undamaged workbook.
 */
function change(files: Record<string, Uint8Array>, name: string, from: string, to: string): void {
  files[name] = strToU8(strFromU8(files[name]!).replace(from, to));
}

const empty = sheetData();
/**
 * Makes a file that is no zip archive: a fixed signature, then the name at byte 640 with two bytes
 * to a character, low byte first. The high bytes are the zeros the array starts with. The name
 * decides which of the two errors is expected.
 */
const compound = (name: string) => {
  const bytes = new Uint8Array(1024);
  bytes.set([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]);
  [...name].forEach((sign, index) => {
    bytes[640 + index * 2] = sign.charCodeAt(0);
  });
  return bytes;
};

// The cut file loses its end, where a zip archive keeps its directory. The 30 million zeros exceed
// the floor of 4 million bytes and shrink by far more than the permitted factor of 200.
it.each<[string, Uint8Array, string]>([
  ["a password", compound("EncryptedPackage"), "encrypted-workbook"],
  ["an older format", compound("Workbook"), "legacy-workbook"],
  ["a text", new TextEncoder().encode("a,b"), "legacy-workbook"],
  ["a cut file", testWorkbook({ sheets: { Data: empty } }).subarray(0, 900), "malformed-archive"],
  [
    "names that differ in their case alone",
    testWorkbook({ sheets: { Data: empty, data: empty } }),
    "unsupported-workbook",
  ],
  ["rows out of order", testWorkbook({ sheets: { Data: sheetData([5, ""], [3, ""]) } }), "malformed-xml"],
  [
    "a document type declaration",
    testWorkbook({
      sheets: { Data: empty },
      parts: { "xl/workbook.xml": `<!DOCTYPE x [<!ENTITY a "b">]><workbook/>` },
    }),
    "unsupported-package",
  ],
  [
    "a bomb",
    testWorkbook({ sheets: { Data: empty }, parts: { "xl/media/a.bin": new Uint8Array(30_000_000) } }),
    "compression-ratio-limit",
  ],
])("refuses a workbook with %s", async (_, bytes, code) => {
  await expect(readXlsxGrid(bytes, { fileName: "a.xlsx" })).rejects.toMatchObject({ code });
});

// The signal is aborted before the reading starts, so the promise has to reject even for an empty
// sheet.
it("ends when its reader has lost interest", async () => {
  const signal = AbortSignal.abort();
  await expect(read({ sheets: { Data: empty } }, { signal })).rejects.toMatchObject({ code: "cancelled" });
});

// The macro project holds a mere "x", so the reading has to succeed without understanding it. The
// file extension is in capitals on purpose of the case: it has to be accepted like the small one.
it("reads workbooks with macros, and says that it left them out", async () => {
  const contentType = "application/vnd.ms-excel.sheet.macroEnabled.main+xml";
  const workbook = { sheets: { Data: empty }, contentType, parts: { "xl/vbaProject.bin": "x" } };
  expect((await read(workbook, { fileName: "a.XLSM" })).features.macros).toBe(true);
});
