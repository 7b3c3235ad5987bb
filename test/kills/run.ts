/*
 * Kills a running application again and again and checks after each restart that what was typed is
 * still in its vault. The work is split into vaults, each with its own seed and up to ten kills,
 * and one memory of the expected words goes along through all kills of a vault. In each round a
 * kill is armed, the day's writing runs into it, the application starts again, and the files are
 * judged until nothing is missing or patience ends. Losses seen in memory by the shared moments
 * count like those on the disk.
 */
import path from "node:path";
import { parseArgs } from "node:util";
import { createRandom } from "../../dev/sample-vault/sample-vault";
import { repository } from "../driven-application";
import { PATIENCE_MS } from "../patience";
import { Day } from "./day";
import { Hands } from "./hands";
import { excuseYoung, forgetLost, judge } from "./judge";
import { KillableApplication } from "./killable-application";
import { Moments } from "./moments";
import { BY_HAND, openPaper } from "./other-pages";
import { readVault } from "./read-vault";
import { killSynced } from "./synced-kills";
import { firstFiles, firstMemory } from "./vault";

/** A vault goes through some of them, as what one start leaves is what the next one finds. */
const KILLS_PER_VAULT = 10;

/** `npm run kills -- 200 --seed 1`, and with `--sync` two computers and their server */
export async function main(args: readonly string[]): Promise<number> {
  const { values, positionals } = parseArgs({
    args: [...args],
    allowPositionals: true,
    options: { seed: { type: "string", default: "1" }, sync: { type: "boolean", default: false } },
  });
  const kills = Number(positionals[0] ?? 50);
  if (values.sync) return killSynced(kills, Number(values.seed));
  let problems = 0;
  const moments = new Moments(createRandom(Number(values.seed)));
  // With 25 kills and seed 3, the vaults 3, 4 and 5 get 10, 10 and 5 kills.
  for (let done = 0, seed = Number(values.seed); done < kills; done += KILLS_PER_VAULT, seed += 1) {
    const found = await tryVault(seed, Math.min(KILLS_PER_VAULT, kills - done), moments);
    // One line is the good news alone; a loss brings at least one more line after its headline.
    if (found.length > 1) problems += 1;
    console.log(`vault ${seed}: ${found.join("\n  ")}`);
  }
  console.log(`${kills} kills and ${moments.count} moments, ${problems} vaults that lost something`);
  return problems > 0 ? 1 : 0;
}

/** What became of a vault, and more lines when something did. Ends at the first loss: others would only be its echo. */
async function tryVault(seed: number, kills: number, moments: Moments): Promise<string[]> {
  const random = createRandom(seed);
  const memory = firstMemory();
  const application = await KillableApplication.prepare(firstFiles());
  try {
    await start(application, new Hands(application, memory, random));
    for (let kill = 1; kill <= kills; kill += 1) {
      const day = new Day(application, memory, random, path.join(repository, `test-results/kills-${seed}.png`));
      const atMoments: string[] = [];
      // Each start has a new host with a pipe of its own, so the watching begins anew for every
      // kill.
      moments.watch(application, day.hands, (problems) => atMoments.push(...problems));
      // Draws of 0.3 and 0.5 give step 21; a first draw of 0.5 or more means a kill by time
      // instead.
      const beforeStep = random() < 0.5 ? 1 + Math.floor(random() * 40) : null;
      const after = Math.floor(random() * 2000);
      const withBrowser = random() < 0.5;
      // Armed before the day runs, so that the kill can fall into the middle of its writing.
      const died = day
        .whenDone(Math.floor(random() * 4))
        .then(() => new Promise((resolve) => setTimeout(resolve, after)))
        .then(() => {
          if (beforeStep) application.killBeforeStep(beforeStep);
          // A host that takes too few steps to reach the chosen one is killed after five seconds
          // anyway.
          return application.die({ patienceMs: beforeStep ? 5000 : 0, withBrowser });
        });
      await day.run();
      let killedAt = await died;
      // A start may be killed as well.
      if (random() < 0.2) {
        excuseYoung(memory, killedAt);
        const beforeStep = random() < 0.5 ? 1 + Math.floor(random() * 15) : undefined;
        // A start that is cut off may reject, which is expected here.
        const starting = start(application, day.hands, beforeStep).catch(() => {});
        await Promise.race([starting, new Promise((resolve) => setTimeout(resolve, Math.floor(random() * 6000)))]);
        killedAt = await application.die({ withBrowser });
        // The interrupted start must be over before the next one, or both would act on the same
        // application.
        await starting;
      }
      await start(application, day.hands);
      if (process.env["QUIMBEL_KILLS_LOG"]) console.log(`  ${day.log.join("\n  ")}\n  killed`);
      // A restart in memory may still be running, and it adds to `atMoments`, which is read next.
      await moments.settled();
      const problems = [
        ...day.problems,
        ...atMoments,
        ...(await judged(new Hands(application, memory, random), killedAt)),
      ];
      if (problems.length > 0) {
        const how = beforeStep ? `before step ${beforeStep}` : `after ${after} ms`;
        return [`kill ${kill}, ${how}`, ...problems, ...day.log];
      }
    }
    return [`all ${memory.words.size} words are there, after ${moments.count} moments so far`];
  } finally {
    await application.remove();
  }
}

async function start(application: KillableApplication, hands: Hands, killBeforeStep?: number): Promise<void> {
  // Not awaited yet: the host exists already, and the delay and the kill must reach it while it
  // starts.
  const opened = application.open();
  if (hands.below(2) === 0) application.delayIndex(hands.below(4000));
  if (killBeforeStep) application.killBeforeStep(killBeforeStep);
  await opened;
  await hands.typeAhead();
  await application.page.getByRole("complementary", { name: "Files" }).getByRole("treeitem").first().waitFor();
}

/** A start finishes what the last one left. Whatever is still wrong when that should be over, stays wrong. */
async function judged(hands: Hands, killedAt: number): Promise<string[]> {
  const { application, memory } = hands;
  const latest = Date.now() + PATIENCE_MS;
  for (let look = 0; ; look += 1) {
    const files = readVault(application.vault);
    const problems = judge(files, memory, killedAt);
    if (problems.length > 0 && Date.now() < latest) {
      // Some handwriting may be on this device alone until its page is opened.
      if (look === 0 && problems.some((problem) => problem.endsWith(BY_HAND))) {
        await hands.restoreAll();
        await openPaper(hands);
      }
      await new Promise((resolve) => setTimeout(resolve, 200));
      continue;
    }
    // Reached only when the looking is over, as the same memory serves the next kill.
    forgetLost(files, memory);
    return problems;
  }
}
