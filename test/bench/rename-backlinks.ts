/*
 * Fills a vault with one hub note and 1,000 notes that link to it 20 times each, then times
 * renaming the hub. The reference copies those notes one after the other, a read and a write for
 * each.
 */
import type { Bench } from "./bench";
import { withBenchVault } from "./vault/bench-vault";

const BACKLINKS = 1_000;

/** Renaming a note that many link to, against reading and writing those notes. */
export default async function measure(bench: Bench): Promise<void> {
  const names = Array.from({ length: BACKLINKS }, (_, number) => `Note ${number}`);
  const text = "Some text about [[Hub]] and its [[Hub#Parts|parts]], as notes have it.\n\n".repeat(10);
  const notes = [
    { path: "Hub.md", body: "# Parts" },
    ...names.map((name) => ({ path: `Notes/${name}.md`, body: text })),
  ];
  await withBenchVault(bench, notes, async ({ data, fs, idOf, medianOfChanges }) => {
    const reference = await bench.median(async () => {
      for (const name of names) await fs.write(`Plain/${name}.md`, await fs.read(`Notes/${name}.md`));
    }, 3);
    let count = 0;
    // The counter gives each round a new name, `Hub 1`, then `Hub 2`, so no round asks for the
    // name the note already has.
    const ours = await medianOfChanges(() => data.rename(idOf("Hub.md"), `Hub ${++count}`));
    bench.row(`rename a note with ${BACKLINKS} backlinks`, ours, reference);
  });
}
