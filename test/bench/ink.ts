import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";
import { feelInkPage } from "./vault/ink-window";

const STROKES = 5_000;
const WRITTEN = 200;
const ROUNDS = 5;

/**
 * A stroke at the end of a long page, from the pen's lifting to its new layout, beside one on an empty page, and what of
 * such a page is felt in the window.
 */
export default async function measure(bench: Bench): Promise<void> {
  await withServedPage(bench, "test/bench/pages/ink.ts", {}, async (page) => {
    await page.waitForFunction("globalThis.timeStrokes !== undefined");
    const times = new Map([0, STROKES].map((strokes) => [strokes, [] as number[]]));
    // Taking turns lets both meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      for (const [strokes, all] of times) {
        const measured = (await page.evaluate(`timeStrokes(${strokes}, ${WRITTEN})`)) as number[];
        if (round > 0) all.push(...measured);
      }
    }
    const quantile = (strokes: number, part: number) => {
      const sorted = times.get(strokes)!.sort((a, b) => a - b);
      return sorted[Math.floor(sorted.length * part)]!;
    };
    const name = `a stroke on a page of ${STROKES.toLocaleString("en")}`;
    bench.row(`${name}, p95 of 8 ms`, quantile(STROKES, 0.95), 8);
    bench.row(`${name}, to an empty page`, quantile(STROKES, 0.5), quantile(0, 0.5));
    const among = (await page.evaluate(`timeStrokes(${STROKES}, ${WRITTEN}, true)`)) as number[];
    bench.row(`${name}, in its middle, of 8 ms`, among.sort((a, b) => a - b)[WRITTEN >> 1]!, 8);
    const opening = (await page.evaluate(`timeOpening(${STROKES})`)) as { ours: number; parse: number };
    bench.row("opening that page, to JSON.parse", opening.ours, opening.parse);
    await page.evaluate(`timeMerge(${STROKES})`);
    bench.row("joining two versions of it, of 200 ms", (await page.evaluate(`timeMerge(${STROKES})`)) as number, 200);
  });
  const feel = await feelInkPage(bench, STROKES);
  bench.row("from a click to its first ink, of 500 ms", feel.firstInk, 500);
  bench.row("  longest task meanwhile, of 50 ms", feel.opening, 50);
  bench.row("longest task: a stroke in a new pen, of 50 ms", feel.newPen, 50);
  bench.row("  drawing, of 16 ms", feel.drawing, 16);
  bench.row("  scrolling, of 16 ms", feel.scrolling, 16);
  bench.row("  saving, of 50 ms", feel.saving, 50);
}
