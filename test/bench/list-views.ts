/*
 * Measures the layouts of a search view in a served page: first paint, one changed row and
 * scrolling, each beside the same figure from plain loops. Afterwards a burst of changes is timed
 * with a view and without one. The page holds the vault, so it must be opened before anything is
 * measured, and the calls run one after another.
 */
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const NOTES = 5_000;
const ROUNDS = 5;
const BURST = 1_000;

interface Burst {
  readonly searches: number;
  readonly blocked: number;
}

interface Times {
  readonly opening: number;
  readonly change: number;
  readonly scrolling: number;
}

/** The layouts of a search view with all rows of a large result, beside plain loops over the same rows. */
export default async function measure(bench: Bench): Promise<void> {
  await withServedPage(bench, "test/bench/pages/list-views.ts", {}, async (page) => {
    await page.setViewportSize({ width: 1280, height: 800 });
    await page.waitForFunction("globalThis.openVault !== undefined");
    await page.evaluate(`openVault(${NOTES})`);
    const median = async (call: string): Promise<Times> => {
      const rounds: Times[] = [];
      // Runs six times, as the bound is included. Dropping the first leaves five, and index 5 >> 1
      // = 2 is their middle once sorted. Each part is sorted by itself.
      for (let round = 0; round <= ROUNDS; round++) rounds.push((await page.evaluate(call)) as Times);
      // The first one warms up.
      const middle = (part: keyof Times) =>
        rounds
          .slice(1)
          .map((times) => times[part])
          .sort((a, b) => a - b)[ROUNDS >> 1]!;
      return { opening: middle("opening"), change: middle("change"), scrolling: middle("scrolling") };
    };
    const plain = await median("measurePlain()");
    for (const layout of (await page.evaluate("layouts()")) as string[]) {
      // The call is source text for the page, so the name has to be quoted and escaped as a string
      // literal.
      const view = await median(`measureLayout(${JSON.stringify(layout)})`);
      bench.row(`${layout} of ${NOTES} rows, first paint`, view.opening, plain.opening);
      bench.row(`${layout}, one changed row`, view.change, plain.change);
      bench.row(`${layout}, slowest scroll step`, view.scrolling, plain.scrolling);
    }
    const bursts = { with: [] as number[], without: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      // Both kinds take turns within a round, so a slow spell of the machine doesn't fall on one
      // of them alone.
      for (const kind of ["with", "without"] as const) {
        const { searches, blocked } = (await page.evaluate(`measureBurst(${BURST}, ${kind === "with"})`)) as Burst;
        bursts[kind].push(blocked);
        // The number of searches is reported from the first round only, while the waits of all
        // rounds are kept.
        if (kind === "with" && round === 0) bench.row(`${BURST} changes at once: searches, of 1`, searches, 1);
      }
    }
    // Other work on the machine can only lengthen a wait, so the shortest is nearest to what the
    // burst itself costs.
    const least = (times: readonly number[]) => Math.min(...times);
    bench.row("longest wait meanwhile, beside without a view", least(bursts.with), least(bursts.without));
  });
}
