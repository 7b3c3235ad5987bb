import type { Bench } from "./bench";
import { withBuiltPage } from "./pages/built-page";

const NOTES = 20_000;
const ROUNDS = 7;
const PARTS = { opening: "opening a folder", scrolling: "slowest step of a scroll", change: "a note comes" } as const;

type Times = Record<keyof typeof PARTS, number>;

/** The file panel's tree with very many notes in one folder, beside one of twenty. */
export default async function measure(bench: Bench): Promise<void> {
  await withBuiltPage(bench, { name: "file-tree" }, async (page) => {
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
  });
}
