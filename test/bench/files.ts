/*
 * Times reading CSV text, importing the largest CSV file, opening a workbook and scrolling a
 * table. The two CSV parts run in this process and are compared with plain splitting of the same
 * text. The other two run in a served page that has the tabular worker, and only their numbers
 * come back. Some rows stand beside a fixed limit in milliseconds, others beside a reference that
 * was measured too.
 */
import { decodeCsvBytes, MAX_RAW_CSV_BYTES, parseCsv } from "../../ui/import/csv";
import { normalizeHeaders } from "../../ui/import/normalized-table";
import { prepareTable } from "../../ui/import/tables/prepare-table";
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const ROUNDS = 5;

/** Files that others send: a table of 5 million characters, a workbook of 20 MB, and the scrolling of a large table. */
export default async function measure(bench: Bench): Promise<void> {
  await measureCsv(bench);
  await measureImportedCsv(bench);
  const workers = { "tabular-worker": "ui/viewers/tabular/tabular-worker.ts" };
  await withServedPage(bench, "test/bench/pages/files.ts", workers, async (page) => {
    const rounds: Record<"first" | "longest" | "idle", number>[] = [];
    // Runs six times for five rounds; slicing off the first leaves out the warm-up.
    for (let round = 0; round <= ROUNDS; round++) rounds.push(await page.evaluate("measureWorkbook()"));
    bench.row("Workbook of 20 MB: first rows, below 2 s", median(rounds.slice(1), "first"), 2000);
    bench.row(
      "The same: longest pause, beside an idle page",
      median(rounds.slice(1), "longest"),
      median(rounds.slice(1), "idle"),
    );
    const scrolls: Record<"large" | "small", number>[] = [];
    for (let round = 0; round <= ROUNDS; round++) scrolls.push(await page.evaluate("measureScrolling()"));
    bench.row(
      "Scrolling 5,000 × 64 cells, beside 50 rows",
      median(scrolls.slice(1), "large"),
      median(scrolls, "small"),
    );
  });
}

function median<Key extends string>(rounds: readonly Record<Key, number>[], key: Key): number {
  // The mapping makes a new array, so sorting leaves the rounds in their order. Five rounds give
  // index 2, the middle.
  return rounds.map((round) => round[key]).sort((a, b) => a - b)[rounds.length >> 1]!;
}

async function measureCsv(bench: Bench): Promise<void> {
  // 25 fields of 19 characters, each with a comma or line break behind it, make 500 characters a
  // line and 5 million in 10,000 lines. The longest field, in row 9999, has just 19 characters, so
  // the padding evens out all the others.
  const fields = (row: number) =>
    Array.from({ length: 25 }, (_, column) => `field ${row} ${column} of it`.padEnd(19, "."));
  const lines = Array.from({ length: 10_000 }, (_, row) => fields(row).join(","));
  const plain = lines.join("\n");
  // Turning each comma into a quoted border is enough, because no field contains a comma or a
  // quote.
  const quoted = lines.map((line) => `"${line.replaceAll(",", '","')}"`).join("\r\n");
  // Whoever only looks for the signs can't be beaten, and reads no quotes.
  const split = (text: string) => () => text.split("\n").map((line) => line.split(","));
  const options = { delimiter: "," };
  bench.row(
    "CSV of 5 million characters, beside splitting",
    await bench.median(() => parseCsv(plain, options)),
    await bench.median(split(plain)),
  );
  bench.row(
    "The same with quotes, beside splitting",
    await bench.median(() => parseCsv(quoted, options)),
    await bench.median(split(quoted)),
  );
}

/** The largest file that an import takes, from its bytes to rows that can be looked up. */
async function measureImportedCsv(bench: Bench): Promise<void> {
  const rows = 10_000;
  const columns = 20;
  // Half as many signs as bytes, or the text would be too long.
  const cell = "ж".repeat(MAX_RAW_CSV_BYTES / rows / columns / 2 - 2);
  // A column number of at most two digits and a separator follow the letters of a cell. These
  // three bytes fit into the four that the cell's length leaves free, so the file stays within the
  // limit. The number also keeps the headers distinct, and the first column holds the ids.
  const lines = Array.from({ length: rows }, (_, row) =>
    [row === 0 ? "id" : `C-${row}`, ...Array.from({ length: columns - 1 }, (_cell, at) => cell + at)].join(","),
  );
  // Encoded once and outside the timing, since an import starts from bytes.
  const bytes = new TextEncoder().encode(lines.join("\n"));
  const read = () => {
    const records = parseCsv(decodeCsvBytes(bytes, "auto"), { delimiter: "," });
    const table = { version: 1, headers: normalizeHeaders(records[0]!), rows: records } as const;
    const source = { kind: "csv", sheet: null } as const;
    const { counts } = prepareTable({ ...table, source }, { sourceField: "id", type: "string" }, []);
    // The first line holds the headers, so 9,999 of the 10,000 rows count as records.
    if (counts.actionableRecords !== rows - 1) throw new Error(`Only ${counts.actionableRecords} rows were read.`);
  };
  const split = () => {
    const [header = [], ...records] = new TextDecoder()
      .decode(bytes)
      .split("\n")
      .map((line) => line.split(","));
    // Ends with something comparable to the import: records with named fields, found by their id.
    return new Map(records.map((cells) => [cells[0], Object.fromEntries(cells.map((text, at) => [header[at], text]))]));
  };
  // Measured once and used in two rows, against the limit of 1,000 ms and against the splitting.
  const ours = await bench.median(read);
  bench.row(`CSV of ${(bytes.length / 1e6).toFixed(1)} MB and ${rows} rows, below 1 s`, ours, 1000);
  bench.row("The same, beside splitting into records", ours, await bench.median(split));
}
