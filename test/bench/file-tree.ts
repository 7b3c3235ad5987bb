import type { Bench } from "./bench";
import { withBuiltPage } from "./pages/built-page";

const SIZES = [20_000, 50_000];
const ROUNDS = 7;
/** Each with the notes of its reference. Twenty fit into the panel: scrolling them would move and draw nothing. */
const PARTS = [
  ["opening", "opening a folder", 20],
  ["scrolling", "slowest step of a scroll", 100],
  ["selecting", "selecting a note", 20],
  ["change", "a note comes", 20],
] as const;

type Times = Record<(typeof PARTS)[number][0], number>;

/** The file panel's tree with very many notes in one folder, beside one with few. Each time ends with the next frame. */
export default async function measure(bench: Bench): Promise<void> {
  await withBuiltPage(bench, { name: "file-tree" }, async (page) => {
    const times = new Map([...SIZES, ...PARTS.map(([, , few]) => few)].map((notes) => [notes, [] as Times[]]));
    // Taking turns lets all meet the same machine; the first round warms up.
    for (let round = 0; round <= ROUNDS; round++) {
      for (const [notes, rounds] of times) rounds.push(await page.evaluate(`measureTree(${notes})`));
    }
    for (const notes of SIZES) {
      for (const [part, name, few] of PARTS) {
        const median = (count: number) => {
          const rounds = times.get(count)!.slice(1);
          return rounds.map((time) => time[part]).sort((a, b) => a - b)[ROUNDS >> 1]!;
        };
        bench.row(`Tree of ${notes}, ${name}`, median(notes), median(few));
      }
    }
  });
}
