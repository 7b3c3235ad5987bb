import type { Bench } from "./bench";
import { withBuiltPage } from "./pages/built-page";

const NOTES = 20_000;
const ROUNDS = 7;

/** Quick Open over a large vault, beside one of twenty notes. */
export default async function measure(bench: Bench): Promise<void> {
  await withBuiltPage(bench, { name: "quick-open" }, async (page) => {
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
  });
}
