/*
 * Checks the exact text that serializeCsv writes, and that it refuses a row with too few cells.
 */
import { expect, it } from "vitest";
import { serializeCsv } from "./tabular-csv-export";

it("writes a table that spreadsheets read as it is meant", async () => {
  const columns = ["Title", 'a,"b"'].map((label) => ({ key: label, label, valueType: "text" as const }));
  // "-1,234.5" is a negative number and is only quoted for its comma, while "-5+A1" gets an
  // apostrophe.
  const rows = [
    ["=1+1", 'a,"b"'],
    ["  -x", -5],
    ["-1,234.5", "-5+A1"],
    [null, true],
    ["two\nlines", 1.5],
  ];
  expect(await serializeCsv({ name: "x", columns, rows })).toBe(
    '\ufeffTitle,"a,""b"""\r\n\'=1+1,"a,""b"""\r\n\'  -x,-5\r\n"-1,234.5",\'-5+A1\r\n,TRUE\r\n"two\nlines",1.5\r\n',
  );
  await expect(serializeCsv({ name: "x", columns, rows: [["a"]] })).rejects.toThrow("visible column count");
});
