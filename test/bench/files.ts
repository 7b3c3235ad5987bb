import { parseCsv } from "../../ui/import/csv";
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const ROUNDS = 5;

/** Files that others send: a table of 5 million characters, a workbook of 20 MB, and the scrolling of a large table. */
export default async function measure(bench: Bench): Promise<void> {
  await measureCsv(bench);
  const workers = { "tabular-worker": "ui/viewers/tabular/tabular-worker.ts" };
  await withServedPage(bench, "test/bench/pages/files.ts", workers, async (page) => {
    const rounds: Record<"first" | "longest" | "idle", number>[] = [];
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
  return rounds.map((round) => round[key]).sort((a, b) => a - b)[rounds.length >> 1]!;
}

async function measureCsv(bench: Bench): Promise<void> {
  const fields = (row: number) =>
    Array.from({ length: 25 }, (_, column) => `field ${row} ${column} of it`.padEnd(19, "."));
  const lines = Array.from({ length: 10_000 }, (_, row) => fields(row).join(","));
  const plain = lines.join("\n");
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
