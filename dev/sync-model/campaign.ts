import { createHash } from "node:crypto";
import { createRandom } from "../sample-vault/sample-vault";
import type { EnginePorts, ModelSync } from "./engine";
import { play, type RunResult, type RunSetup, type Step } from "./run";

/** How often each thing happens. */
const WEIGHTS: readonly (readonly [Step[1], number])[] = [
  ["create", 10],
  ["edit", 14],
  ["type", 10],
  ["remove", 4],
  ["retouch", 3],
  ["set", 6],
  ["move", 9],
  ["swap", 2],
  ["renew", 2],
  ["moveFolder", 2],
  ["copy", 2],
  ["flatten", 1],
  ["createLong", 1],
  ["delete", 4],
  ["choose", 3],
  ["work", 16],
  ["pause", 8],
  ["connect", 8],
  ["disconnect", 5],
  ["start", 5],
  ["kill", 4],
  ["fault", 4],
  ["trouble", 3],
  ["full", 2],
  ["rest", 5],
];

/** Besides, where people have notes that nobody else may see. */
const PRIVATE_WEIGHTS: typeof WEIGHTS = [
  ["hide", 10],
  ["show", 4],
  ["jot", 14],
  ["attach", 8],
  ["mention", 8],
];

/** Besides, where some members may only read for a while. */
const READER_WEIGHTS: typeof WEIGHTS = [
  ["bar", 8],
  ["admit", 6],
];

/** Besides, where the server is restored from backups. */
const BACKUP_WEIGHTS: typeof WEIGHTS = [
  ["backUp", 6],
  ["setBack", 4],
];

/** Besides, where the server lies. */
const LIE_WEIGHTS: typeof WEIGHTS = [["repeat", 8]];

export interface ModelCase {
  readonly setup: RunSetup;
  readonly steps: readonly Step[];
}

export interface Failure extends ModelCase {
  readonly seed: number;
  readonly result: RunResult;
}

/** What people do besides writing together, and what becomes of their server. */
export interface Habits {
  readonly hasPrivateNotes?: boolean;
  readonly hasReaders?: boolean;
  readonly isSetBack?: boolean;
  readonly isLying?: boolean;
  /** Somebody has a new computer at some moment, or is new in the shared folder. */
  readonly hasJoiner?: boolean;
}

/** What happens in the run of a seed. */
export function drawCase(seed: number, length: number, habits: Habits = {}): ModelCase {
  const { hasPrivateNotes, hasReaders, isSetBack, isLying, hasJoiner } = habits;
  const random = createRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const devices = 2 + below(2);
  const some = (share: number) => Array.from({ length: devices }, (_, index) => index).filter(() => random() < share);
  // What a reader tidies out may make room for a file of which only the server has room for both.
  const setup = { devices, folding: some(hasReaders ? 0 : 0.2), late: some(0.2) };
  const weights = [
    ...WEIGHTS,
    ...(hasPrivateNotes ? PRIVATE_WEIGHTS : []),
    ...(hasReaders ? READER_WEIGHTS : []),
    ...(isSetBack ? BACKUP_WEIGHTS : []),
    ...(isLying ? LIE_WEIGHTS : []),
  ];
  const actions = weights.flatMap(([action, weight]) => Array.from({ length: weight }, () => action));
  const steps = Array.from({ length }, (): Step => [below(devices), actions[below(actions.length)]!, below(2 ** 31)]);
  // Drawn last, so that everything else stays as it was.
  const last = { indexed: some(hasPrivateNotes ? 1 : 0.4), forgetful: some(0.1), updating: some(0.6) };
  const withPrivateNotes = () => ({ hasNewcomers: true, pasting: some(0.4) });
  const all = { ...setup, ...last, ...(hasPrivateNotes && withPrivateNotes()) };
  const swift = random() < 0.5 ? some(1) : [];
  const at = below(length);
  const isTheirs = () => random() < 1 / (devices + 1);
  const joined = steps.map((step, index): Step => {
    if (index === at) return [0, "join", step[2]];
    return index > at && isTheirs() ? [devices, step[1], step[2]] : step;
  });
  return { setup: { ...all, swift }, steps: hasJoiner ? joined : steps };
}

export async function playSeed(
  sync: ModelSync,
  seed: number,
  length: number,
  habits: Habits = {},
  onTaken?: EnginePorts["onTaken"],
): Promise<Failure | null> {
  return playCase(sync, seed, drawCase(seed, length, habits), onTaken);
}

export async function playCase(
  sync: ModelSync,
  seed: number,
  { setup, steps }: ModelCase,
  onTaken?: EnginePorts["onTaken"],
): Promise<Failure | null> {
  const result = await play(sync, setup, steps, onTaken);
  return result.problem === null ? null : { seed, setup, steps, result };
}

/** Every frame, event and file of a run with their hash, and what went wrong in it. */
export async function printSeed(sync: ModelSync, seed: number, length: number, habits: Habits = {}) {
  const { setup, steps } = drawCase(seed, length, habits);
  const { problem, log } = await play(sync, { ...setup, isTraced: true }, steps);
  // What History keeps has a name that nobody else knows.
  const story = log.join("\n").replace(/--[0-9a-f]{8}(?=\.)/g, "");
  const hash = createHash("sha256").update(story).digest("hex").slice(0, 16);
  return { story, print: `${hash} ${problem?.split("\n")[0] ?? ""}`.trimEnd() };
}

/** Only an index tells which notes show a file. */
const NEED_INDEX: readonly Step[1][] = ["attach", "mention"];

/** Leaves out as many steps as it can, first halves and then ever fewer, as long as the same kind of problem is left. */
export async function shrink(sync: ModelSync, failure: Failure): Promise<Failure> {
  const kind = kindOf(failure.result);
  let smallest = failure;
  const tryWith = async (steps: readonly Step[], setup = smallest.setup): Promise<boolean> => {
    const result = await play(sync, setup, steps);
    if (kindOf(result) !== kind) return false;
    smallest = { ...smallest, setup, steps, result };
    return true;
  };
  for (let size = smallest.steps.length >> 1; size >= 1; size >>= 1) {
    for (let at = 0; at < smallest.steps.length; ) {
      const { steps } = smallest;
      if (!(await tryWith([...steps.slice(0, at), ...steps.slice(at + size)]))) at += size;
    }
  }
  for (const name of ["folding", "late", "indexed", "forgetful", "updating", "pasting", "swift"] as const) {
    const isNeeded = name === "indexed" && smallest.steps.some(([, action]) => NEED_INDEX.includes(action));
    if (!isNeeded) await tryWith(smallest.steps, { ...smallest.setup, [name]: [] });
  }
  await tryWith(smallest.steps, { ...smallest.setup, hasNewcomers: false });
  // What one step made needless may have stood before it.
  for (let at = smallest.steps.length - 1; at >= 0; at -= 1) await tryWith(smallest.steps.toSpliced(at, 1));
  return smallest;
}

/** A run that is much like another one: some steps happen elsewhere or to other files, and a few come between them. */
export function drawVariant({ setup, steps }: ModelCase, seed: number, habits: Habits = {}): ModelCase {
  const random = createRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const varied = steps.map(([device, action, number]): Step => {
    const isElsewhere = random() < 0.1;
    return [isElsewhere ? below(setup.devices) : device, action, random() < 0.4 ? below(2 ** 31) : number];
  });
  const isIndexed = (setup.indexed ?? []).length > 0;
  for (const [device, action, number] of drawCase(seed, 4, habits).steps) {
    if (!isIndexed && NEED_INDEX.includes(action)) continue;
    if (random() < 0.35) varied.splice(below(varied.length + 1), 0, [device % setup.devices, action, number]);
  }
  return { setup, steps: random() < 0.3 && varied.length > 3 ? varied.toSpliced(below(varied.length), 1) : varied };
}

/** A problem without the words and files that it names. */
export function kindOf({ problem }: RunResult): string {
  return (problem ?? "").split("\n")[0]!.replace(/\b(?:w\d+_|device-\d|\S*\.(?:md|png|txt|json)|\d+)\b,? ?/g, "");
}

/** As it stands in a table of cases. */
export function printCase({ setup, steps, result }: Failure): string {
  const lines = steps.map((step) => `    ${JSON.stringify(step)},`);
  const story = result.log.map((line) => `  // ${line}`);
  return [`  // ${result.problem}`, ...story, `  [${JSON.stringify(setup)}, [`, ...lines, "  ]],"].join("\n");
}
