import path from "node:path";
import { parseArgs } from "node:util";
import { createRandom } from "../../dev/sample-vault/sample-vault";
import { repository } from "../driven-application";
import { PATIENCE_MS } from "../patience";
import { Day } from "./day";
import { firstText, judge, type Memory, notesIn } from "./judge";
import { KillableApplication } from "./killable-application";
import { readVault } from "./read-vault";

/** A vault goes through some of them, as what one start leaves is what the next one finds. */
const KILLS_PER_VAULT = 10;
const NOTES = { Alpha: "Alpha.md", Beta: "Work/Beta.md", Gamma: "Home/Gamma.md" };

/** `npm run kills -- 200 --seed 1` */
export async function main(args: readonly string[]): Promise<number> {
  const { values, positionals } = parseArgs({
    args: [...args],
    allowPositionals: true,
    options: { seed: { type: "string", default: "1" } },
  });
  const kills = Number(positionals[0] ?? 50);
  let problems = 0;
  for (let done = 0, seed = Number(values.seed); done < kills; done += KILLS_PER_VAULT, seed += 1) {
    const found = await tryVault(seed, Math.min(KILLS_PER_VAULT, kills - done));
    if (found.length > 1) problems += 1;
    console.log(`vault ${seed}: ${found.join("\n  ")}`);
  }
  console.log(`${kills} kills, ${problems} vaults that lost something`);
  return problems > 0 ? 1 : 0;
}

/** What became of a vault, and more lines when something did. Ends at the first loss: others would only be its echo. */
async function tryVault(seed: number, kills: number): Promise<string[]> {
  const random = createRandom(seed);
  const memory: Memory = { noteIds: Object.keys(NOTES), words: new Map() };
  const application = await KillableApplication.prepare(
    Object.fromEntries(Object.entries(NOTES).map(([id, file]) => [file, firstText(id)])),
  );
  try {
    await start(application);
    for (let kill = 1; kill <= kills; kill += 1) {
      const day = new Day(application, memory, random, path.join(repository, `test-results/kills-${seed}.png`));
      const beforeStep = random() < 0.5 ? 1 + Math.floor(random() * 60) : null;
      const after = Math.floor(random() * 3000);
      const died = day
        .whenDone(Math.floor(random() * 6))
        .then(() => new Promise((resolve) => setTimeout(resolve, after)))
        .then(() => {
          if (beforeStep) application.killBeforeStep(beforeStep);
          return application.die(beforeStep ? 10_000 : 0);
        });
      await day.run();
      const killedAt = await died;
      // A start may be killed as well.
      if (random() < 0.2) {
        const starting = start(application, 1 + Math.floor(random() * 15)).catch(() => {});
        await Promise.race([starting, new Promise((resolve) => setTimeout(resolve, 5000))]);
        await application.die();
        await starting;
      }
      await start(application);
      if (process.env["QUIMBEL_KILLS_LOG"]) console.log(`  ${day.log.join("\n  ")}\n  killed`);
      const problems = [...day.problems, ...(await judged(application, memory, killedAt))];
      if (problems.length > 0) {
        const how = beforeStep ? `before step ${beforeStep}` : `after ${after} ms`;
        return [`kill ${kill}, ${how}`, ...problems, ...day.log];
      }
    }
    return [`all ${memory.words.size} words are there`];
  } finally {
    await application.remove();
  }
}

async function start(application: KillableApplication, killBeforeStep?: number): Promise<void> {
  const opened = application.open();
  if (killBeforeStep) application.killBeforeStep(killBeforeStep);
  await opened;
  await application.page.getByRole("complementary", { name: "Files" }).getByRole("treeitem").first().waitFor();
}

/** A start finishes what the last one left. Whatever is still wrong when that should be over, stays wrong. */
async function judged(application: KillableApplication, memory: Memory, killedAt: number): Promise<string[]> {
  const latest = Date.now() + PATIENCE_MS;
  for (;;) {
    const files = await readVault(application.vault);
    const problems = judge(files, memory, killedAt);
    if (problems.length > 0 && Date.now() < latest) {
      await new Promise((resolve) => setTimeout(resolve, 200));
      continue;
    }
    // What was too young to be kept is forgotten, also where a part of it is left, as in History.
    const notes = notesIn(files);
    for (const word of memory.words.keys()) {
      if (!notes.some(([, text]) => text.includes(word))) memory.words.delete(word);
    }
    return problems;
  }
}
