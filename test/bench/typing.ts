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

/** Typing in a very long note with everything in it, beside the bare text editor with Markdown. */
export default async function measure(bench: Bench): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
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
    await page.waitForFunction("globalThis.openNote !== undefined");
    const text = longNote();
    const times = { ours: [] as number[], bare: [] as number[] };
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const kind of ["bare", "ours"] as const) {
        await page.evaluate(([name, body]) => openNote(name, body), [kind, text] as const);
        // The parser reads the note in idle moments first.
        await page.waitForTimeout(2000);
        times[kind].push(...(await page.evaluate((count) => typeLetters(count), LETTERS)));
      }
    }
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
    const table = longTable();
    const cells = await page.evaluate(([body, count]) => editCells(body, count), [table, CELLS] as const);
    const bare = await page.evaluate(([body, count]) => editBareTable(body, count), [table, CELLS] as const);
    bench.row("leaving a cell in a table of 10000", share(cells, 0.5), share(bare, 0.5));
  } finally {
    await browser.close();
  }
}

/** A megabyte: 200 block anchors, 50 tables, 500 formulas and 50 diagrams between headings, lists and paragraphs. */
function longNote(): string {
  const lines: string[] = [];
  for (let part = 0; lines.length < LINES; part += 1) {
    lines.push(`## Part ${part}`, "");
    if (part % 10 === 0) lines.push("| Name | Count |", "| --- | --- |", "| Flour | 3 |", "| Milk | 2 |", "");
    if (part % 10 === 5) lines.push("```mermaid", "graph TD", "A --> B", "```", "");
    lines.push(`The area is $a_${part}^2$ here.`, "");
    for (let row = 0; row < 12; row += 1) lines.push(`- Item ${row} with a [[Note ${row}]] and #tag`);
    lines.push("");
    for (let row = 0; row < 18; row += 1)
      lines.push(`A plain sentence with **strong** words, number ${row}, and a few more to fill it.`);
    lines.push(part % 5 < 2 ? `The end of the part. <!--^=anchor-${part}-->` : "The end of the part.", "");
  }
  return lines.slice(0, LINES).join("\n");
}

/** A thousand rows of ten cells, lined up as the editor writes them. */
function longTable(): string {
  const row = (text: (column: number) => string) =>
    `|${Array.from({ length: 10 }, (_, column) => ` ${text(column).padEnd(16)} `).join("|")}|`;
  const rows = Array.from({ length: 1000 }, (_, index) => row((column) => `cell ${index} ${column}`));
  return [row((column) => `Column with ${column}`), row(() => "-".repeat(16)), ...rows, "", "End"].join("\n");
}
