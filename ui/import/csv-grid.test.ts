/*
 * Pins down how a CSV preview finds its delimiter and encoding, what it cuts and which errors it
 * raises. The texts are turned into bytes first, so readCsvGrid is tried from decoding to the
 * finished rows, while delimiter detection is also tried alone.
 */
import { expect, it } from "vitest";
import { detectCsvDelimiter, readCsvGrid } from "./csv-grid";

const bytes = (text: string) => new TextEncoder().encode(text);

// In "1,5;2,5" each comma stands between digits, so the semicolon wins although it is rarer. In
// "a,b;c" one comma stands between letters, and the tie goes to the comma as the first candidate.
it.each([
  ["a;b;c\n1;2;3\n4;5;6,7", ";"],
  ['"a,b,c,d,e";b\n1;2', ";"],
  ["a,b;c\n1,2;3", ","],
  ["1,5;2,5\n3,5;4,5", ";"],
  ["Tea;1,5;2,5\nRice;3,5;4,5", ";"],
  ["1,2,3\n4,5,6", ","],
  ["a|b\r\nc|d", "|"],
  ['size in ";name\n5;bar', ";"],
  ["one\ntwo", null],
])("finds the delimiter of %j", (text, delimiter) => {
  expect(detectCsvDelimiter(text)).toBe(delimiter);
});

it.each([
  ["a.tsv", "a,b\tc", undefined, "\t", "extension"],
  ["a.csv", "a;b", undefined, ";", "detected"],
  ["a.csv", "a", undefined, ",", "default"],
  ["a.tsv", "a,b", ",", ",", "chosen"],
])("%s with %j and the delimiter %s", (fileName, text, chosen, delimiter, delimiterSource) => {
  expect(readCsvGrid(bytes(text), { fileName, delimiter: chosen })).toMatchObject({ delimiter, delimiterSource });
});

it("says how it read the file and what it cut", () => {
  // The third record exceeds two rows. "Émile" has just five code units and stays whole, while
  // "New\nYork" loses its last three.
  const result = readCsvGrid(bytes('\ufeffname;city\nÉmile;"New\nYork"\nlast'), {
    fileName: "leads.csv",
    limits: { maxRows: 2, maxCellCodeUnits: 5, maxSourceCodeUnits: 4 },
  });
  expect(result).toMatchObject({ encoding: "utf-8", byteOrderMark: true, columnCount: 2, source: "name" });
  expect(result).toMatchObject({ truncatedRows: true, truncatedColumns: false, truncatedCells: true });
  expect(result.rows).toEqual([
    ["name", "city"],
    ["Émile", "New\nY"],
  ]);
});

it("shows a table in which quote signs stand for themselves", () => {
  expect(readCsvGrid(bytes('5" pipe,2\n"Big, old" one,3\n'), { fileName: "a.csv" }).rows).toEqual([
    ['5" pipe', "2"],
    ["Big, old one", "3"],
  ]);
  // Commas within the quotes must not count, or they would outnumber the single semicolon on each
  // line.
  const rows = readCsvGrid(bytes('"Say ""hi"", then go, slowly";1\n"A ""b"", c, d";2\n'), { fileName: "a.csv" }).rows;
  expect(rows.map(([, number]) => number)).toEqual(["1", "2"]);
});

it("keeps the text of what is no table", () => {
  expect(() => readCsvGrid(bytes('a\n"b'), { fileName: "a.csv" })).toThrow(
    expect.objectContaining({ code: "malformed-csv", source: 'a\n"b' }),
  );
});

it("reads the tables that spreadsheet programs write without UTF-8, and no other bytes", () => {
  // The byte 0xf6 is "ö" in Windows-1252 and can't occur in UTF-8.
  const table = Uint8Array.from([...bytes("Stadt;Preis\nK"), 0xf6, ...bytes("ln;5")]);
  const options = { fileName: "a.csv" };
  expect(readCsvGrid(table, options)).toMatchObject({
    encoding: "windows-1252",
    rows: [
      ["Stadt", "Preis"],
      ["Köln", "5"],
    ],
  });
  const malformed = expect.objectContaining({ code: "malformed-bytes" });
  expect(() => readCsvGrid(table, { ...options, encoding: "utf-8" })).toThrow(malformed);
  // The zero byte rules out the fallback to Windows-1252, even with the encoding left open.
  expect(() => readCsvGrid(Uint8Array.of(0xff, 0, 1), options)).toThrow(malformed);
});
