/*
 * Pins down how the texts of a table become identities and values, which rows are refused and why,
 * and how a CSV file is read. The tests enter the path at different points: detectCsvTable finds
 * the layout, readImportSource makes headers and rows out of bytes, and prepareTable divides rows
 * into records and issues. Tables written out by hand for prepareTable repeat their header as the
 * first row, as those from readImportSource do.
 */
import { expect, it } from "vitest";
import { CALCULATION_LABELS } from "../../results/columns/presentation";
import type { CsvImportSource } from "../routines/routine";
import { serializeCsv } from "../tabular-csv-export";
import { type BlankPolicy, type CellConversion, convertCell } from "./convert-cell";
import { detectCsvTable } from "./detect-table";
import { prepareTable } from "./prepare-table";
import { readImportSource, sourceFingerprint } from "./read-source";
import { type IdentityType, parseIdentityScalar, sameTabularValue, scalarKey, type TabularValue } from "./values";

// Texts are trimmed first. 129 letters are one more than MAX_IDENTITY_CODE_UNITS, and 1e400 has
// the form of a decimal but is beyond what a number can hold.
it.each<[string, IdentityType, unknown]>([
  [" A-1 ", "string", "A-1"],
  ["e\u0301", "string", "é"],
  ["x".repeat(129), "string", null],
  [" 0042", "number", 42],
  ["-0", "number", 0],
  ["1e400", "number", null],
  ["1,5", "number", null],
  ["0x10", "number", null],
  ["TRUE", "boolean", true],
  ["yes", "boolean", null],
])("reads %j as an identity of type %s", (text, type, expected) => {
  // toBe tells -0 from 0, so the case "-0" passes only because parseDecimal adds 0.
  expect(parseIdentityScalar(text, type)).toBe(expected);
});

// The blank policy is for cells with nothing in them: a single space in a number column is invalid
// even under "clear". Text keeps its spaces, but an error value such as #N/A is refused even as
// text. The two days of 29 February differ only in the leap year. A time passes as 17:00 or with
// milliseconds and Z, but not with seconds and Z alone.
it.each<[string, CellConversion, BlankPolicy, unknown]>([
  [" a ", "text", "ignore", { kind: "value", value: " a " }],
  ["#N/A", "text", "ignore", { kind: "invalid" }],
  ["", "number", "ignore", { kind: "ignore" }],
  ["", "number", "set-empty", { kind: "value", value: "" }],
  ["", "date", "clear", { kind: "value", value: null }],
  [" ", "number", "clear", { kind: "invalid" }],
  ["1e3", "number", "ignore", { kind: "value", value: 1000 }],
  ["1.234,56", "number", "ignore", { kind: "invalid" }],
  ["-", "number", "ignore", { kind: "invalid" }],
  ["Yes", "boolean", "ignore", { kind: "value", value: true }],
  ["1", "boolean", "ignore", { kind: "invalid" }],
  ["2024-02-29", "date", "ignore", { kind: "value", value: "2024-02-29" }],
  ["2023-02-29", "date", "ignore", { kind: "invalid" }],
  ["31.12.2025", "date", "ignore", { kind: "invalid" }],
  ["2024-01-01T10:00:00.000Z", "date", "ignore", { kind: "value", value: "2024-01-01T10:00:00.000Z" }],
  ["2024-01-01T17:00", "date", "ignore", { kind: "value", value: "2024-01-01T17:00" }],
  ["2024-01-01T24:00", "date", "ignore", { kind: "invalid" }],
  ["2024-01-01T10:00:00Z", "date", "ignore", { kind: "invalid" }],
])("converts %j as %s with blanks to %s", (text, conversion, blank, expected) => {
  expect(convertCell(text, conversion, blank)).toEqual(expected);
});

// Values that aren't identical are compared by their keys. The number 42 has the key n:42 and the
// text a key that begins with s:, so they differ, while members are sorted by name before they are
// joined.
it.each<[TabularValue, TabularValue, boolean]>([
  ["e\u0301", "é", true],
  [0, -0, true],
  [42, "42", false],
  [{ a: 1, b: [2] }, { b: [2], a: 1 }, true],
  [null, "", false],
])("compares %j with %j", (a, b, isSame) => {
  expect(sameTabularValue(a, b)).toBe(isSame);
});

it("tells each row that can't be looked up why", () => {
  // The header is row 1, so the row number in an issue is the index here plus one. Row 5 has two
  // cells for three headers, and row 9, with "C", is the only one that can be looked up.
  const table = {
    version: 1,
    headers: ["id", "", ""],
    rows: [
      ["id", "", ""],
      ["A", "", ""],
      ["", "", ""],
      [],
      ["B", ""],
      [" ", "x", ""],
      ["x".repeat(129), "", ""],
      [" A", "", ""],
      ["C", "y", ""],
      [`${CALCULATION_LABELS.count}: 1,234`, "", ""],
      [`${CALCULATION_LABELS.countFilled}: 7`, "", ""],
      ["#REF!", "", ""],
      ["#REF!", "", ""],
    ],
    source: { kind: "csv", sheet: null },
  } as const;
  const { records, rowIssues, counts, lookupValues } = prepareTable(table, { sourceField: "id", type: "string" }, []);
  // Two headers are alike, so the record has one member for both. It shows the cell of the third
  // column, not the "y" of the second.
  expect(records.map(({ coordinate, fields }) => [coordinate.row, { ...fields }])).toEqual([[9, { id: "C", "": "" }]]);
  expect(lookupValues).toEqual(["C"]);
  // " A" is trimmed to "A", so rows 2 and 8 are both refused, not just the later one. Rows 12 and
  // 13 are equal too, but an error value is no identity, and they count as invalid instead of as
  // duplicates.
  expect(rowIssues.map(({ row, code }) => [row, code])).toEqual([
    [2, "duplicate-source-identity"],
    [3, "blank-record"],
    [4, "blank-record"],
    [5, "malformed-record"],
    [6, "missing-identity"],
    [7, "invalid-identity"],
    [8, "duplicate-source-identity"],
    [10, "invalid-identity"],
    [11, "invalid-identity"],
    [12, "invalid-identity"],
    [13, "invalid-identity"],
  ]);
  expect(rowIssues[0]).toMatchObject({ identity: "A", identityKey: scalarKey("A"), field: "id" });
  // The 13 rows less the header are 12. The 2 duplicates count the rows, not the one identity that
  // they share.
  expect(counts).toMatchObject({
    sourceRecords: 12,
    actionableRecords: 1,
    blankRecords: 2,
    duplicateSourceIdentities: 2,
  });
});

// Only columns that are asked for are checked: the test above has the same doubled header and
// passes, since its list of columns is empty.
it.each([
  ["a column that isn't there", "other", "missing-header-column"],
  ["a column that is there twice", "", "duplicate-header"],
])("refuses %s", (_, sourceField, code) => {
  const table = {
    version: 1,
    headers: ["id", "", ""],
    rows: [["id", "", ""]],
    source: { kind: "csv", sheet: null },
  } as const;
  expect(() => prepareTable(table, { sourceField: "id", type: "string" }, [{ sourceField }])).toThrow(
    expect.objectContaining({ code }),
  );
});

it("reads a table from its header row on", async () => {
  const source: CsvImportSource = {
    kind: "csv",
    assetPath: null,
    filePerRun: true,
    encoding: "auto",
    delimiter: ";",
    headerRow: 3,
  };
  // The empty second line counts, which makes the header row 3. The byte order mark and the space
  // after "day" must not end up in a header, and the semicolon in quotes must not part one.
  const bytes = new TextEncoder().encode('\ufeffAccount 1\r\n\r\nday ;"amount; net"\r\n2026-01-01;5\r\n');
  const context = { read: async () => bytes, fingerprint: sourceFingerprint };
  const { table, fingerprint } = await readImportSource(source, context);
  expect(table.headers).toEqual(["day", "amount; net"]);
  expect(table.rows.slice(1)).toEqual([["2026-01-01", "5"]]);
  expect(fingerprint).toEqual({ algorithm: "sha256", value: expect.stringMatching(/^[0-9a-f]{64}$/) });
  // The file has four lines, so row 5 lies past its end.
  await expect(readImportSource({ ...source, headerRow: 5 }, context)).rejects.toMatchObject({
    code: "missing-header-row",
  });
  const called = { ...context, signal: AbortSignal.abort() };
  await expect(readImportSource(source, called)).rejects.toMatchObject({ name: "AbortError" });
});

it("reads what a table was exported with as it stands in the notes", async () => {
  // serializeCsv puts an apostrophe before the first three, which begin like formulas, and reading
  // has to take it off again. "'tis" has an apostrophe of its own that must stay, because no
  // formula sign follows it. The last is quoted for its comma.
  const cells = ["+49 30 123", "-", "@ada", "'tis", "a, b"];
  const columns = cells.map((label) => ({ key: label, label, valueType: "text" as const }));
  const text = await serializeCsv({ name: "x", columns, rows: [cells] });
  const source = { kind: "csv", assetPath: null, filePerRun: true, encoding: "utf-8", delimiter: ",", headerRow: 1 };
  const context = { read: async () => new TextEncoder().encode(text), fingerprint: sourceFingerprint };
  const { table } = await readImportSource(source as CsvImportSource, context);
  // The cells serve as labels too, so the same list is expected three times: as headers, as the
  // header row and as the one row below it.
  expect([table.headers, ...table.rows]).toEqual([cells, cells, cells]);
});

// In the bank's file, semicolons win over the commas within amounts, and the lines above the
// header are passed over. An empty first header doesn't keep row 1 from being the header.
// Semicolons inside quotes don't count as delimiters, and a file without any delimiter is given a
// comma.
it.each<[string, string | Uint8Array, object]>([
  [
    "a bank's file",
    "Konto;DE12\r\n\r\nTag;Betrag;Notiz\r\n1.1.;1,5;\r\n2.1.;1,5;x\r\n3.1.;2,5;\r\n",
    { delimiter: ";", headerRow: 3 },
  ],
  ["rows that are numbered", ",b,c\n0,x,y\n1,x,y\n", { delimiter: ",", headerRow: 1 }],
  ["a comma in quotes", 'a,b\n"1;2;3",4\n"1;2;3",4\n', { delimiter: ",", headerRow: 1 }],
  ["one column", "a\nb\n", { delimiter: ",", headerRow: 1 }],
  ["UTF-16", new Uint8Array([0xff, 0xfe, 97, 0, 9, 0, 98, 0]), { delimiter: "\t", encoding: "auto", headerRow: 1 }],
])("finds out how to read %s", (_, given, expected) => {
  expect(detectCsvTable(typeof given === "string" ? new TextEncoder().encode(given) : given)).toMatchObject(expected);
});
