import { parseArgs } from "node:util";
import {
  drawCase,
  drawVariant,
  type Failure,
  kindOf,
  playCase,
  playSeed,
  printCase,
  printSeed,
  shrink,
} from "./campaign";
import { vaultSync } from "./create-engine";
import { folderSync, ownerSync, readersSync, shareSync, stoppingSync } from "./create-share-engine";
import { Reached } from "./follows";
import { play } from "./run";

/** `npm run sync-model -- 1000 --seed 1`: so many runs, each with a seed of its own. */
export async function main(args: readonly string[]): Promise<number> {
  const { values, positionals } = parseArgs({
    args: [...args],
    allowPositionals: true,
    options: {
      seed: { type: "string", default: String(Date.now() % 1_000_000_000) },
      steps: { type: "string", default: "40" },
      /** Of a folder that several people share. */
      share: { type: "boolean", default: false },
      /** Of a vault with two devices that its owner shares some day. */
      owner: { type: "boolean", default: false },
      /** The same of one folder of the vault. */
      folder: { type: "boolean", default: false },
      /** And of one that they share no longer some day. */
      stop: { type: "boolean", default: false },
      /** Of a shared folder in which some may only read for a while. */
      readers: { type: "boolean", default: false },
      /** People have notes in it that nobody else may see. */
      private: { type: "boolean", default: false },
      /** Somebody has a new computer at some moment, or is new in the shared folder. */
      join: { type: "boolean", default: false },
      /** The server is restored from its backup now and then. */
      "set-back": { type: "boolean", default: false },
      /** It gives out old revisions as new ones. */
      lies: { type: "boolean", default: false },
      /** Tells every frame of the shortest failure, or of each run that is printed. */
      trace: { type: "boolean", default: false },
      /** Only names the seeds that fail, which is done much sooner. */
      brief: { type: "boolean", default: false },
      /** Plays runs that are like the one of the seed: if that fails, like the few steps that it takes. */
      like: { type: "boolean", default: false },
      /** Tells a hash of all that happened in each run: what only rearranges the engine changes none. */
      prints: { type: "boolean", default: false },
    },
  });
  const [times, first, length] = [Number(positionals[0] ?? 1000), Number(values.seed), Number(values.steps)];
  const sync = syncFor(values);
  const habits = {
    hasPrivateNotes: values.private,
    hasReaders: values.readers,
    isSetBack: values["set-back"],
    isLying: values.lies,
    hasJoiner: values.join,
  };
  const found = new Map<string, Failure[]>();
  const reached = new Reached();
  const itself = values.like ? await playSeed(sync, first, length, habits) : null;
  const whole = values.like ? drawCase(first, length, habits) : null;
  const alike = itself ? await shrink(sync, itself) : whole;
  for (let seed = first; seed < first + times; seed += 1) {
    if (values.prints) {
      const { print, story } = await printSeed(sync, seed, length, habits);
      console.log(`${seed} ${print}${values.trace ? `\n${story}` : ""}`);
      continue;
    }
    const failure = alike
      ? await playCase(sync, seed, drawVariant(alike, seed, habits), reached.add)
      : await playSeed(sync, seed, length, habits, reached.add);
    if (!failure) continue;
    const kind = kindOf(failure.result);
    console.log(`${seed}: ${failure.result.problem?.slice(0, 200)}`);
    found.set(kind, [...(found.get(kind) ?? []), failure]);
  }
  for (const [kind, failures] of values.brief ? [] : found) {
    console.log(`\n== ${failures.length} × ${kind}: seeds ${failures.slice(0, 10).map(({ seed }) => seed)}`);
    const shortest: Failure[] = [];
    for (const failure of failures.slice(0, 3)) shortest.push(await shrink(sync, failure));
    shortest.sort((a, b) => a.steps.length - b.steps.length);
    const [smallest] = shortest as [Failure];
    console.log(printCase(smallest));
    if (!values.trace) continue;
    const { log } = await play(sync, { ...smallest.setup, isTraced: true }, smallest.steps);
    console.log(log.join("\n"));
  }
  const failed = [...found.values()].reduce((sum, { length: count }) => sum + count, 0);
  console.log(`${times} runs of ${length} steps from seed ${first}: ${failed} failed`);
  if (!values.prints) console.log(reached.tell());
  return failed > 0 ? 1 : 0;
}

type Mode = "readers" | "stop" | "folder" | "owner" | "share";

function syncFor({ readers, stop, folder, owner, share }: Readonly<Record<Mode, boolean>>) {
  if (readers) return readersSync;
  if (stop) return stoppingSync;
  return folder ? folderSync : owner ? ownerSync : share ? shareSync : vaultSync;
}
