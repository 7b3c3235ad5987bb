import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const ENTRIES = 1000;
const ROUNDS = 5;

/** Restoring all of a full trash through its page, beside the restores alone. */
export default async function measure(bench: Bench): Promise<void> {
  await withServedPage(bench, "test/bench/pages/trash.ts", {}, async (page) => {
    await page.addStyleTag({ url: "/page.css" });
    await page.waitForFunction("globalThis.measureRestores !== undefined");
    const ours: number[] = [];
    const alone: number[] = [];
    // Taking turns lets both meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      ours.push(await page.evaluate(`measureRestores(${ENTRIES}, true)`));
      alone.push(await page.evaluate(`measureRestores(${ENTRIES}, false)`));
    }
    const median = (times: readonly number[]) => times.slice(1).sort((a, b) => a - b)[ROUNDS >> 1]!;
    bench.row(`${ENTRIES} entries restored from the trash`, median(ours), median(alone));
  });
}
