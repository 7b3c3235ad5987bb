import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const LETTERS = 150;
const ROUNDS = 3;

/** Typing in a column of a very long note, beside typing in such a note without columns. */
export default async function measure(bench: Bench): Promise<void> {
  await withServedPage(bench, "test/bench/pages/column-typing.ts", {}, async (page) => {
    await page.waitForFunction("globalThis.openLongNote !== undefined");
    const times: Record<"column" | "text", number[]> = { column: [], text: [] };
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const place of ["text", "column"] as const) {
        await page.evaluate(`openLongNote("${place}")`);
        // The parser reads the note in idle moments first.
        await page.waitForTimeout(2000);
        times[place].push(...((await page.evaluate(`typeLetters(${LETTERS})`)) as number[]));
      }
    }
    const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
    bench.row("a key in a column of a 1 MB note", median(times.column), median(times.text));
  });
}
