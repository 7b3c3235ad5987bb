import { build } from "esbuild";
import { chromium } from "playwright-core";
import { findBrowser } from "../../host/platform/find-browser";
import type { Bench } from "./bench";

const TABS = 30;
const ROUNDS = 15;

/** Coming back to a workspace: with thirty notes open, the visible one is there as soon as if it were alone. */
export default async function measure(bench: Bench): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
  const entry = "test/bench/pages/workspace-restore.ts";
  await build({ entryPoints: [entry], bundle: true, minify: true, format: "iife", outdir: folder, logLevel: "error" });

  // Frames on demand: otherwise both wait for the screen's next one.
  const args = ["--disable-gpu-vsync", "--disable-frame-rate-limit"];
  const browser = await chromium.launch({ executablePath, args });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.setContent('<main id="workspace" style="height: 100vh"></main>');
    await page.addStyleTag({ path: `${folder}/workspace-restore.css` });
    await page.addScriptTag({ path: `${folder}/workspace-restore.js` });
    const many: number[] = [];
    const one: number[] = [];
    // Taking turns lets both meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      many.push(Number(await page.evaluate(`measureRestore(${TABS})`)));
      one.push(Number(await page.evaluate("measureRestore(1)")));
    }
    const median = (times: number[]) => times.slice(1).sort((a, b) => a - b)[ROUNDS >> 1]!;
    bench.row(`restore ${TABS} tabs, until one is visible`, median(many), median(one));
  } finally {
    await browser.close();
  }
}
