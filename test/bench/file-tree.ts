import { build } from "esbuild";
import { chromium } from "playwright-core";
import { findBrowser } from "../../host/platform/find-browser";
import type { Bench } from "./bench";

const NOTES = 20_000;
const ROUNDS = 7;
const PARTS = { opening: "opening a folder", scrolling: "slowest step of a scroll", change: "a note comes" } as const;

type Times = Record<keyof typeof PARTS, number>;

/** The file panel's tree with very many notes in one folder, beside one of twenty. */
export default async function measure(bench: Bench): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
  const entry = "test/bench/pages/file-tree.ts";
  await build({ entryPoints: [entry], bundle: true, minify: true, format: "iife", outdir: folder, logLevel: "error" });
  // Frames on demand: otherwise both wait for the screen's next one.
  const args = ["--disable-gpu-vsync", "--disable-frame-rate-limit"];
  const browser = await chromium.launch({ executablePath, args });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.setContent("<body></body>");
    await page.addStyleTag({ path: `${folder}/file-tree.css` });
    await page.addScriptTag({ path: `${folder}/file-tree.js` });
    const many: Times[] = [];
    const few: Times[] = [];
    // Taking turns lets both meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      many.push(await page.evaluate(`measureTree(${NOTES})`));
      few.push(await page.evaluate("measureTree(20)"));
    }
    for (const [part, name] of Object.entries(PARTS) as [keyof Times, string][]) {
      const median = (times: readonly Times[]) => {
        const sorted = times.slice(1).map((time) => time[part]);
        return sorted.sort((a, b) => a - b)[ROUNDS >> 1]!;
      };
      bench.row(`File tree, ${name}`, median(many), median(few));
    }
  } finally {
    await browser.close();
  }
}
