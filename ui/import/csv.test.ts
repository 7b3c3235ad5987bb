/*
 * Checks the CSV code in its two halves, text into records and bytes into text. Tables run the
 * strict parser on text it takes and text it refuses, and one test runs the cutting parser under
 * similar bounds. The bounds are tiny, so inputs of a few characters reach them.
 */
import { expect, it } from "vitest";
import { type CsvEncoding, decodeCsvBytes, parseCsv, parseCsvPrefix } from "./csv";

// A line break ends a record and opens none, so the final "\n" adds nothing. "\n\r" is two breaks,
// which leaves a record with one empty field between them.
it.each<[string, string, string[][]]>([
  ["nothing", "", []],
  ["one line break", "\n", [[""]]],
  ["a delimiter at the end", "a,", [["a", ""]]],
  ["line breaks of all kinds", "a\r\nb\rc\n\rd\n", [["a"], ["b"], ["c"], [""], ["d"]]],
  ["an empty quoted field", '""', [[""]]],
  ["quotes, delimiters and line breaks in quotes", 'x,"a""b,\r\n",y', [["x", 'a"b,\r\n', "y"]]],
  ["records of different lengths and blanks", " a ,b\n\nc", [[" a ", "b"], [""], ["c"]]],
])("parses %s", (_, text, records) => {
  expect(parseCsv(text, { delimiter: "," })).toEqual(records);
});

// The place is that of the field being read, except for "record-limit": it is raised once the
// fourth record has been read, when one column is already counted, hence column 2. In `abcdef"`
// the six characters before the quote break the limit of 5 first.
it.each([
  ['a\nb,"c" ,d', "characters-after-quote", 2, 2],
  ['a, "b"', "unexpected-quote", 1, 2],
  ['a\n"b\nc', "unterminated-quote", 2, 1],
  ["a\nb\nc\nd", "record-limit", 4, 2],
  ["a,b,c,d", "column-limit", 1, 4],
  ["abcdef", "field-size-limit", 1, 1],
  ['abcdef"', "field-size-limit", 1, 1],
])("refuses %j with %s", (text, code, record, column) => {
  const options = { delimiter: ",", maxRecords: 3, maxColumns: 3, maxFieldCodeUnits: 5 };
  expect(() => parseCsv(text, options)).toThrow(expect.objectContaining({ code, record, column }));
});

it("cuts a preview where the strict parser refuses, and says what it cut", () => {
  const options = { delimiter: ",", maxRecords: 2, maxColumns: 2, maxFieldCodeUnits: 3 };
  const cut = (text: string) => {
    const { records, truncatedRecords, truncatedColumns, truncatedFields } = parseCsvPrefix(text, options);
    return [records, truncatedRecords, truncatedColumns, truncatedFields];
  };
  expect(cut("a\nb\n")).toEqual([[["a"], ["b"]], false, false, false]);
  // The second break only ends record two; the third begins another record, and that is what sets
  // the flag.
  expect(cut("a\nb\n\n")).toEqual([[["a"], ["b"]], true, false, false]);
  // The quoted field is read to its closing quote and undoubled to `d,"ef` before it is cut to 3,
  // so "g" still lands in its own column.
  expect(cut('a,b,c\n"d,""ef",g')).toEqual([
    [
      ["a", "b"],
      ['d,"', "g"],
    ],
    false,
    true,
    true,
  ]);
});

// The emoji is one character but two UTF-16 code units, and the length check counts units.
it.each(["", ",,", '"', "\n", "😀"])("takes no delimiter %j", (delimiter) => {
  expect(() => parseCsv("a", { delimiter })).toThrow(expect.objectContaining({ code: "invalid-delimiter" }));
});

const utf8 = (text: string) => [...new TextEncoder().encode(text)];

// FF FE 00 00 also begins with the UTF-16LE mark, so it must be refused before marks are matched.
// Seven letters pass the limit of 8 bytes and fail that of 6 code units.
it.each<[number[], CsvEncoding, string]>([
  [[0xef, 0xbb, 0xbf, ...utf8("é")], "auto", "é"],
  [[0xff, 0xfe, 0x41, 0x00], "auto", "A"],
  [[0xfe, 0xff, 0x00, 0x41], "utf-16be", "A"],
  [[0x41, 0x00], "utf-16le", "A"],
  [[0xff, 0xfe, 0x41, 0x00], "utf-8", "encoding-mismatch: The CSV byte-order mark does not match utf-8."],
  [[0x41], "utf-16le", "malformed-bytes: The CSV contains malformed utf-16le bytes."],
  [[0xe9], "auto", "malformed-bytes: The CSV contains malformed utf-8 bytes."],
  [[0xff, 0xfe, 0, 0], "auto", "unsupported-encoding: The CSV uses an unsupported byte-order mark."],
  [utf8("123456789"), "auto", "raw-size-limit: The selected CSV exceeds the raw-byte limit."],
  [utf8("1234567"), "auto", "decoded-size-limit: The decoded CSV exceeds the UTF-16 code-unit limit."],
])("decodes %j as %s", (bytes, encoding, expected) => {
  const decode = () => {
    try {
      return decodeCsvBytes(Uint8Array.from(bytes), encoding, { maxRawBytes: 8, maxDecodedCodeUnits: 6 });
    } catch (error) {
      const { code, message } = error as { code: string; message: string };
      return `${code}: ${message}`;
    }
  };
  expect(decode()).toBe(expected);
});
