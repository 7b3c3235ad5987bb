/*
 * Times the three-way merge of a 20,000-line note in two places. In this process, mergeNoteText
 * runs beside diff3Merge over the same lines; in a served page, the window's longest wait is taken
 * while it merges. Both halves share three cases built from one seeded generator, so each run
 * merges the same texts.
 */
import { diff3Merge } from "node-diff3";
import { mergeNoteText } from "../../ui/sync/merge/note-text";
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const LINES = 20_000;

/** A long note that two devices changed, beside a merge of its lines alone. */
export default async (bench: Bench): Promise<void> => {
  const random = createRandom(7);
  // Multiplying two draws favours low numbers, so some words recur often: draws of 0.5 and 0.1
  // give word150.
  const word = () => `word${Math.floor(random() * random() * 3000)}`;
  const line = () => Array.from({ length: 8 }, word).join(" ");
  // Every fourth line is empty. rewrite and edit leave those alone, and draw no random number for
  // them.
  const base = Array.from({ length: LINES }, (_, index) => (index % 4 === 3 ? "" : line()));
  const rewrite = (share: number) => base.map((text) => (text && random() < share ? line() : text));
  const edit = (share: number) =>
    base.map((text) =>
      text && random() < share
        ? text
            .split(" ")
            .with(Math.floor(random() * 8), `new${random()}`)
            .join(" ")
        : text,
    );
  const cases = [
    ["a third rewritten by one, a word by the other", rewrite(1 / 3), base.with(9, "changed")],
    ["words in a third of the lines by both", edit(1 / 3), edit(1 / 3)],
    ["a third rewritten by both", rewrite(1 / 3), rewrite(1 / 3)],
  ] as const;
  for (const [name, ours, theirs] of cases) {
    const [before, left, right] = [base, ours, theirs].map((lines) => lines.join("\n")) as [string, string, string];
    const merged = await bench.median(() => mergeNoteText({ path: "a.md", base: before, ours: left, theirs: right }));
    const lines = await bench.median(() => diff3Merge([...ours], [...base], [...theirs]));
    bench.row(`${name}, below 300 ms`, merged, lines);
  }
  const workers = { "merge-worker": "ui/sync/merge/merge-worker.ts" };
  await withServedPage(bench, "test/bench/pages/sync-merge.ts", workers, async (page) => {
    await page.waitForFunction("globalThis.waitWhileMerging !== undefined");
    for (const [name, ...changed] of cases) {
      const versions = [base, ...changed].map((lines) => lines.join("\n"));
      const wait = () => page.evaluate(`waitWhileMerging(${JSON.stringify(versions)})`) as Promise<number>;
      // The waits run one after another, and the least counts, so a pause from elsewhere in one of
      // them does no harm.
      const waits = [await wait(), await wait(), await wait()];
      bench.row(`longest wait of the window: ${name}, of 50`, Math.min(...waits), 50);
    }
  });
};

/**
 * The seed must lie between 1 and 2,147,483,646, as 0 would stay 0 forever. Seed 7 first gives the
 * state 337,897, and so about 0.00016. The products stay far below 2^53, so they are exact.
 */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // Others repeat themselves soon, and no line of the note would be one of a kind.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
