/*
 * Lets the page take in a table of 10 MB and then one of 90 MB, three times each, and sets the
 * longest waits beside a limit of 50.
 */
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const MiB = 1024 * 1024;

/** A long table that packs to very little comes from a guest, and is replaced. */
export default async (bench: Bench): Promise<void> => {
  const workers = { "long-content-worker": "ui/sync/safety/long-content-worker.ts" };
  await withServedPage(bench, "test/bench/pages/shared-table.ts", workers, async (page) => {
    await page.waitForFunction("globalThis.waitForTable !== undefined");
    for (const size of [10, 90]) {
      const wait = () => page.evaluate(`waitForTable(${size * MiB})`) as Promise<Record<"coming" | "replaced", number>>;
      // One after the other, so they don't slow each other down. The rows take the smallest of the
      // three, so a chance pause of the machine in one run doesn't count; the two minimums may
      // come from different runs.
      const waits = [await wait(), await wait(), await wait()];
      bench.row(
        `longest wait as ${size} MB come from a guest, of 50`,
        Math.min(...waits.map((each) => each.coming)),
        50,
      );
      bench.row("longest wait as they are replaced, of 50", Math.min(...waits.map((each) => each.replaced)), 50);
    }
  });
};
