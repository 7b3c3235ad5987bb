import { build } from "esbuild";
import { chromium } from "playwright-core";
import { findBrowser } from "../../host/platform/find-browser";
import type { Bench } from "./bench";

const NOTES = 20_000;
const ROUNDS = 7;

/** Quick Open over a large vault, beside one of twenty notes. */
export default async function measure(bench: Bench): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
  const entry = "test/bench/pages/quick-open.ts";
  await build({ entryPoints: [entry], bundle: true, minify: true, format: "iife", outdir: folder, logLevel: "error" });
  // Frames on demand: otherwise both wait for the screen's next one.
  const args = ["--disable-gpu-vsync", "--disable-frame-rate-limit"];
  const browser = await chromium.launch({ executablePath, args });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.setContent("<body></body>");
    await page.addStyleTag({ path: `${folder}/quick-open.css` });
    await page.addScriptTag({ path: `${folder}/quick-open.js` });
    const measured = { many: [] as { opening: number; key: number }[], few: [] as { opening: number; key: number }[] };
    // Taking turns lets both meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      measured.many.push(await page.evaluate(`measureKeys(${NOTES})`));
      measured.few.push(await page.evaluate("measureKeys(20)"));
    }
    for (const part of ["opening", "key"] as const) {
      const median = (times: typeof measured.many) => {
        return times
          .slice(1)
          .map((time) => time[part])
          .sort((a, b) => a - b)[ROUNDS >> 1]!;
      };
      const name = part === "key" ? "slowest key to its paint" : "first opening, nothing prepared";
      bench.row(`Quick Open, ${name}`, median(measured.many), median(measured.few));
    }
  } finally {
    await browser.close();
  }
}
