import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const STROKES = 5_000;
const WRITTEN = 200;
const ROUNDS = 5;

/** A stroke at the end of a long page, from the pen's lifting to its new layout, beside one on an empty page. */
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
}
