/*
 * Times the building of a search index in a served page, then the indexing of changed notes,
 * against a bare SQLite worker. The page keeps the vault between the calls, so opening it comes
 * first and the changes come after the index is built.
 */
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const NOTES = 20_000;
const CHANGES = 1_000;

/** The first search index of a large vault, beside SQLite that is handed the same texts. */
export default async function measure(bench: Bench): Promise<void> {
  const workers = {
    "search-worker": "ui/search/index/worker/search-worker.ts",
    "bare-sqlite-worker": "test/bench/pages/bare-sqlite-worker.ts",
  };
  await withServedPage(bench, "test/bench/pages/search.ts", workers, async (page) => {
    await page.waitForFunction("globalThis.openVault !== undefined");
    await page.evaluate(`openVault(${NOTES})`);
    const bare = (await page.evaluate(`buildBare(${NOTES})`)) as number;
    const { ms, blocked } = (await page.evaluate("buildIndex()")) as { ms: number; blocked: number };
    bench.row(`first search index of ${NOTES} notes`, ms, bare);
    bench.row("longest wait of the window meanwhile, of 50", blocked, 50);
    const changes = (await page.evaluate(`timeChanges(${CHANGES})`)) as number;
    // The bare time is scaled down to as many notes: 1,000 of 20,000 are a twentieth, so 2,000 ms
    // become 100.
    bench.row(`${CHANGES} changed notes, beside as many new ones`, changes, (bare * CHANGES) / NOTES);
  });
}
