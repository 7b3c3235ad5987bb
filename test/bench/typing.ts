/*
 * Bundles a page with the editor, opens it in a headless browser and times single actions there:
 * typing letters, jumping to the end, and leaving table cells. Typing and tables are set against a
 * bare editor, the jump against a fixed limit. The browser gets its files from the bundle's folder
 * through an intercepted route, so no server runs. The steps share one page, and each works on
 * what the step before left open.
 */
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { findBrowser } from "../../host/platform/find-browser";
import type { Bench } from "./bench";
import { withoutFonts } from "./pages/without-fonts";

const LINES = 20_000;
const LETTERS = 300;
const ROUNDS = 3;
const CELLS = 30;
const JUMPS = 9;
/** In milliseconds, for Ctrl+End. */
const JUMP_LIMIT = 50;
const WIDE_ROWS = 4000;
const WIDE_COLUMNS = 5;

/** Typing in a very long note with everything in it, beside the bare text editor with Markdown. */
export default async function measure(bench: Bench): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
  // Splitting works with the esm format only, and it writes several files, so the output is a
  // folder that the route below can serve by name.
  await build({
    entryPoints: ["test/bench/pages/typing.ts"],
    bundle: true,
    minify: true,
    format: "esm",
    splitting: true,
    outdir: folder,
    loader: withoutFonts,
    logLevel: "error",
  });
  const browser = await chromium.launch({ executablePath });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    // The root gives an empty page to load the bundle into. Other names are files of the folder:
    // /typing.js becomes typing.js there.
    await page.route("http://bench.localhost/**", (route) => {
      const name = new URL(route.request().url()).pathname.slice(1);
      // Diagrams at the end of the note are drawn by a worker, which isn't part of what is measured.
      if (name.endsWith(".ts")) return route.abort();
      return name
        ? route.fulfill({ path: `${folder}/${name}` })
        : route.fulfill({ contentType: "text/html", body: "" });
    });
    await page.goto("http://bench.localhost/");
    await page.addStyleTag({ url: "http://bench.localhost/typing.css" });
    await page.addScriptTag({ url: "http://bench.localhost/typing.js", type: "module" });
    // The global is there only once the module has run, and calls before that would fail.
    await page.waitForFunction("globalThis.openNote !== undefined");
    const text = longNote();
    const times = { ours: [] as number[], bare: [] as number[] };
    for (let round = 0; round < ROUNDS; round += 1) {
      // The order matters beyond this loop: ours comes last, so its note is the one still open for
      // the jumps below.
      for (const kind of ["bare", "ours"] as const) {
        await page.evaluate(([name, body]) => openNote(name, body), [kind, text] as const);
        // The parser reads the note in idle moments first.
        await page.waitForTimeout(2000);
        // The times of all rounds are pooled, and none is dropped as a warm-up.
        times[kind].push(...(await page.evaluate((count) => typeLetters(count), LETTERS)));
      }
    }
    // Sorts the given list in place and takes the value at that part of it: of 100 values, 0.95
    // takes index 95. An empty list gives 0.
    const share = (values: number[], part: number) =>
      values.sort((a, b) => a - b)[Math.floor(values.length * part)] ?? 0;
    for (const [name, part] of [
      ["median", 0.5],
      ["19 of 20", 0.95],
    ] as const) {
      bench.row(`a key in ${LINES} lines, ${name}`, share(times.ours, part), share(times.bare, part));
    }
    const jumps = await page.evaluate((count) => jumpToEnd(count), JUMPS);
    bench.row(`Ctrl+End in ${LINES} lines, of ${JUMP_LIMIT} ms`, share(jumps, 0.5), JUMP_LIMIT);
    // 1000 rows of 10 columns make the 10000 cells of the row's name.
    const table = longTable(1000, 10);
    const cells = await page.evaluate(([body, count]) => editCells(body, count), [table, CELLS] as const);
    const bare = await page.evaluate(([body, count]) => editBareTable(body, count), [table, CELLS] as const);
    bench.row("leaving a cell in a table of 10000", share(cells, 0.5), share(bare, 0.5));
    // Each cell of its first row is the widest of its column, so that every row changes with it.
    const widening = longTable(WIDE_ROWS, WIDE_COLUMNS, "the widest of its column");
    // The count is the number of columns here, since only the first row holds cells of the full
    // width, one in each column.
    const widened = await page.evaluate(([body, count]) => editCells(body, count), [widening, WIDE_COLUMNS] as const);
    const letters = await page.evaluate(([body, count]) => editBareTable(body, count), [widening, CELLS] as const);
    bench.row(`a longer cell in ${WIDE_ROWS} rows`, share(widened, 0.5), share(letters, 0.5));
  } finally {
    // Without this, a failed step would leave the browser running.
    await browser.close();
  }
}

/** A megabyte: 200 block anchors, 50 tables, 500 formulas and 50 diagrams between headings, lists and paragraphs. */
function longNote(): string {
  const lines: string[] = [];
  // A part has 37 lines, or 42 with a table or a diagram. The last one runs past LINES, and the
  // slice at the end cuts it there, perhaps in its middle.
  for (let part = 0; lines.length < LINES; part += 1) {
    lines.push(`## Part ${part}`, "");
    if (part % 10 === 0) lines.push("| Name | Count |", "| --- | --- |", "| Flour | 3 |", "| Milk | 2 |", "");
    if (part % 10 === 5) lines.push("```mermaid", "graph TD", "A --> B", "```", "");
    lines.push(`The area is $a_${part}^2$ here.`, "");
    for (let row = 0; row < 12; row += 1) lines.push(`- Item ${row} with a [[Note ${row}]] and #tag`);
    lines.push("");
    for (let row = 0; row < 18; row += 1)
      lines.push(`A plain sentence with **strong** words, number ${row}, and a few more to fill it.`);
    // Two parts in five end with an anchor: 0, 1, 5, 6 and so on.
    lines.push(part % 5 < 2 ? `The end of the part. <!--^=anchor-${part}-->` : "The end of the part.", "");
  }
  return lines.slice(0, LINES).join("\n");
}

/** A table lined up as the editor writes it. */
function longTable(count: number, columns: number, widest = ""): string {
  // Cells are at least 16 wide. The widest text used here has 24 characters, so that table's cells
  // are padded to 24.
  const width = Math.max(16, widest.length);
  const row = (text: (column: number) => string) =>
    `|${Array.from({ length: columns }, (_, column) => ` ${text(column).padEnd(width)} `).join("|")}|`;
  const rows = Array.from({ length: count }, (_, index) => row((column) => `cell ${index} ${column}`));
  if (widest) rows[0] = row(() => widest);
  // The empty line ends the table, so that End is a paragraph and not one more row.
  return [row((column) => `Column with ${column}`), row(() => "-".repeat(width)), ...rows, "", "End"].join("\n");
}
