import { type CsvEncoding, type CsvRecord, csvByteOrderMark, decodeCsvBytes, parseCsvPrefix } from "../csv";

/** So many rows tell what a table looks like. */
const LOOKED_AT = 50;
const DELIMITERS = [",", ";", "\t", "|"];

export interface DetectedCsv {
  readonly encoding: CsvEncoding;
  readonly delimiter: string;
  readonly headerRow: number;
}

/**
 * How a CSV file is most likely to be read: by the sign that parts most of its first rows into the same number of
 * columns. A file whose encoding can't be read fails as it does for an import.
 */
export function detectCsvTable(bytes: Uint8Array): DetectedCsv {
  const text = decodeCsvBytes(bytes, "auto");
  const mark = csvByteOrderMark(bytes);
  let best = { delimiter: ",", cells: 0, headerRow: 1 };
  for (const delimiter of DELIMITERS) {
    const rows = readPrefix(text, delimiter);
    const cells = cellsInStep(rows);
    if (cells > best.cells) best = { delimiter, cells, headerRow: findHeaderRow(rows) };
  }
  // Programs that begin some files with a mark of UTF-16 begin all of them with it.
  const encoding = mark && mark.encoding !== "utf-8" ? "auto" : "utf-8";
  return { encoding, delimiter: best.delimiter, headerRow: best.headerRow };
}

/** Headers stand in nearly all columns, and titles or accounts above them in a few. */
const MOSTLY = 0.75;

/** The row, counted from 1, that most likely holds the headers: banks and reports write other things above. */
export function findHeaderRow(rows: readonly CsvRecord[]): number {
  const filled = rows.map((row) => {
    const count = row.filter((cell) => cell.trim() !== "").length;
    // Data tools number the rows in a first column that has no name.
    return row.length > 1 && count === row.length - 1 && row[0]?.trim() === "" ? row.length : count;
  });
  const most = Math.max(0, ...filled);
  return filled.findIndex((count) => count >= most * MOSTLY) + 1 || 1;
}

/** Nothing where the signs of the text don't fit the delimiter. */
function readPrefix(text: string, delimiter: string): readonly CsvRecord[] {
  try {
    return parseCsvPrefix(text, { delimiter, maxRecords: LOOKED_AT }).records;
  } catch {
    return [];
  }
}

/** How many signs part the rows in the same way. */
function cellsInStep(rows: readonly CsvRecord[]): number {
  const signs = new Map<number, number>();
  for (const { length } of rows) signs.set(length, (signs.get(length) ?? 0) + length - 1);
  return Math.max(0, ...signs.values());
}
