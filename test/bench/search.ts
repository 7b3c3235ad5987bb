/*
 * Sets up a vault of 20,000 notes, a bare SQLite table and the search index inside a served page,
 * then asks both sides the same questions there. The page does the timing; here the calls are put
 * together as script text, and medians are taken from what comes back. Some rows have a fixed
 * number of milliseconds as their reference instead of a second measurement.
 */
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const NOTES = 20_000;
const ROUNDS = 9;

/** Searches in a large vault, beside the same questions to SQLite itself. */
export default async function measure(bench: Bench): Promise<void> {
  const workers = {
    "search-worker": "ui/search/index/worker/search-worker.ts",
    "bare-sqlite-worker": "test/bench/pages/bare-sqlite-worker.ts",
  };
  await withServedPage(bench, "test/bench/pages/search.ts", workers, async (page) => {
    await page.waitForFunction("globalThis.openVault !== undefined");
    await page.evaluate(`openVault(${NOTES})`);
    await page.evaluate(`buildBare(${NOTES})`);
    await page.evaluate("buildIndex()");
    // Makes ten calls and drops the time of the first, which warms up, but keeps its number of
    // matches. Of the nine times left, the fifth smallest counts.
    const median = async (call: string) => {
      const times: { ms: number; total: number }[] = [];
      for (let round = 0; round <= ROUNDS; round += 1)
        times.push((await page.evaluate(call)) as (typeof times)[number]);
      const [first] = times.splice(0, 1);
      return { ms: times.map(({ ms }) => ms).sort((a, b) => a - b)[ROUNDS >> 1]!, total: first!.total };
    };
    for (const word of ["lighthouse", "kitchen", "計画の", "zz9"]) {
      // Both sides get the same number of repeats, so their ratio stays comparable.
      const times = word === "kitchen" ? 1 : 10;
      const ours = await median(`inARow(${times}, () => timeSearch(${JSON.stringify(word)}))`);
      const bare = await median(`inARow(${times}, () => timeBare(${JSON.stringify(`"${word}"`)}))`);
      // Times are worth comparing only if both sides found the same number of notes.
      if (ours.total !== bare.total) throw new Error(`${word}: ${ours.total} notes, SQLite finds ${bare.total}`);
      bench.row(`search for "${word}", ${ours.total} of ${NOTES} notes`, ours.ms, bare.ms);
    }
    // The limit equals the number of notes, so one page has room for every match.
    const whole = await median(`timeSearch("", { limit: ${NOTES} })`);
    bench.row(
      "all matches in pages of 500, beside one page",
      (await page.evaluate('timePages("", 500)')) as number,
      whole.ms,
    );
    const fields = await median('timeSearch("type:task status:todo")');
    bench.row(`type:task status:todo, ${fields.total} notes, of 50`, fields.ms, 50);
    // The condition holds both kinds of quotation marks, so it has to be escaped before it goes
    // into the script text.
    const condition = JSON.stringify(`where:"prop('status') == 'todo'"`);
    const where = await median(`inARow(10, () => timeSearch(${condition}))`);
    bench.row("a search by formula, beside a plain loop", where.ms, (await median("inARow(10, timePlainTest)")).ms);
    const twoLetters = await median('timeSearch("計画")');
    bench.row(`search for two letters, ${twoLetters.total} notes, of 100`, twoLetters.ms, 100);
    // Every round makes a change of its own first, so each search is the first one after a change.
    // What comes back is the result of the search, not of the change.
    const afterChange = await median('timeChanges(1).then(() => timeSearch("lighthouse"))');
    bench.row("first search after a change, of 100", afterChange.ms, 100);
  });
}
