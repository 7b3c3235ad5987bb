import type { Bench } from "./bench";
import { withBuiltPage } from "./pages/built-page";

const PAGE = { name: "workspace-restore", body: '<main id="workspace" style="height: 100vh"></main>' };
const TABS = 30;
const ROUNDS = 15;

/** Coming back to a workspace: with thirty notes open, the visible one is there as soon as if it were alone. */
export default async function measure(bench: Bench): Promise<void> {
  await withBuiltPage(bench, PAGE, async (page) => {
    const many: number[] = [];
    const one: number[] = [];
    // Taking turns lets both meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      many.push(Number(await page.evaluate(`measureRestore(${TABS})`)));
      one.push(Number(await page.evaluate("measureRestore(1)")));
    }
    const median = (times: number[]) => times.slice(1).sort((a, b) => a - b)[ROUNDS >> 1]!;
    bench.row(`restore ${TABS} tabs, until one is visible`, median(many), median(one));
  });
}
