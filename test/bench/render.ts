import { build } from "esbuild";
import { chromium } from "playwright-core";
import { findBrowser } from "../../host/platform/find-browser";
import type { Bench } from "./bench";

const ROUNDS = 5;

/** A note of 1 MB as a page: its first screens come first, and the rest never holds the window up. */
export default async function measure(bench: Bench): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
  await build({
    entryPoints: ["test/bench/pages/render.ts"],
    bundle: true,
    minify: true,
    format: "iife",
    outdir: folder,
    // The note has no formulas and no diagrams.
    external: ["katex", "katex/*", "mermaid"],
    logLevel: "error",
  });
  const browser = await chromium.launch({ executablePath });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.setContent("<main></main>");
    await page.addStyleTag({ path: `${folder}/render.css` });
    await page.addScriptTag({ path: `${folder}/render.js` });
    const rounds: Record<"first" | "longest" | "whole" | "reference", number>[] = [];
    for (let round = 0; round <= ROUNDS; round++) rounds.push(await page.evaluate("measureRender()"));
    const median = (name: keyof (typeof rounds)[number]) =>
      rounds
        .slice(1)
        .map((round) => round[name])
        .sort((a, b) => a - b)[ROUNDS >> 1]!;
    bench.row("render 1 MB: first screens, beside innerHTML", median("first"), median("reference"));
    bench.row("render 1 MB: longest slice, below 50 ms", median("longest"), 50);
    bench.row("render 1 MB: the whole, beside innerHTML", median("whole"), median("reference"));
  } finally {
    await browser.close();
  }
}
