/*
 * Times data.moveFiles on 500 linked notes beside plain renames of 500 small text files. Both
 * sides go back and forth between two folders, so each run finds its files where the one before
 * left them.
 */
import type { Bench } from "./bench";
import { withBenchVault } from "./vault/bench-vault";

const MOVED = 500;

/** Moving many notes at once, against moving their files one by one. */
export default async function measure(bench: Bench): Promise<void> {
  const names = Array.from({ length: MOVED }, (_, number) => `Note ${number}`);
  // The links form a ring: note 0 links to note 1, and note 499 to (499 + 1) % 500, which is note
  // 0.
  const body = (number: number) => `See [[${names[(number + 1) % MOVED]}]].\n`;
  const index = { path: "Index.md", body: names.map((name) => `- [[In/${name}]]`).join("\n") };
  const notes = [index, ...names.map((name, number) => ({ path: `In/${name}.md`, body: body(number) }))];
  await withBenchVault(bench, notes, async ({ data, fs, idOf, medianOfChanges }) => {
    for (const name of names) await fs.write(`Plain A/${name}.txt`, new TextEncoder().encode(name));
    let [from, to] = ["Plain A", "Plain B"];
    const reference = await bench.median(async () => {
      for (const name of names) await fs.rename(`${from}/${name}.txt`, `${to}/${name}.txt`);
      [from, to] = [to, from];
    });
    const ids = names.map((name) => idOf(`In/${name}.md`));
    let target = "Out";
    const ours = await medianOfChanges(async () => {
      const failures = await data.moveFiles(ids, target);
      // Failures come back as a list, so a run that moved too little would otherwise count as a
      // fast one.
      if (failures.length > 0) throw failures[0]!.reason;
      target = target === "Out" ? "In" : "Out";
    });
    bench.row(`move ${MOVED} notes`, ours, reference);
  });
}
