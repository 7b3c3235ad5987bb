/*
 * Measures in a served page how long 50,000 records take to read and how long that blocks the
 * window, first for a manifest, then for a share. The page is filled once for each kind, then the
 * read and the cursor take turns.
 */
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const FILES = 50_000;
const ROUNDS = 5;

/** What sync knows of a large vault, read at its start, beside one pass of a cursor over the same records. */
export default async function measure(bench: Bench): Promise<void> {
  await measureRecords(bench, false);
  await measureRecords(bench, true);
}

async function measureRecords(bench: Bench, isShare: boolean): Promise<void> {
  await withServedPage(bench, "test/bench/pages/sync-state.ts", {}, async (page) => {
    await page.waitForFunction("globalThis.readManifest !== undefined");
    await page.evaluate(`fillManifest(${FILES}, ${isShare})`);
    type Passage = { readonly ms: number; readonly blocked: number };
    const rounds: (readonly [ours: Passage, cursor: Passage])[] = [];
    // Six rounds run, and median drops the first as a warm-up.
    for (let round = 0; round <= ROUNDS; round++) {
      rounds.push([await page.evaluate("readManifest()"), await page.evaluate("passCursor()")]);
    }
    // Index 5 >> 1 is 2, the middle of five. Sorting touches just the array that map made.
    const median = (value: "ms" | "blocked", side: 0 | 1) =>
      rounds
        .slice(1)
        .map((round) => round[side][value])
        .sort((a, b) => a - b)[ROUNDS >> 1]!;
    const kind = isShare ? "share" : "manifest";
    bench.row(`${kind} of ${FILES} files read, below 3`, median("ms", 0), median("ms", 1));
    bench.row("  longest wait of the window meanwhile", median("blocked", 0), median("blocked", 1));
  });
}
